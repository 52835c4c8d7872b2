#pragma once

#include <QByteArray>
#include <QString>

// Makes a file with a key that only the user may read. Another program may make it at the same time: the
// first one stays. Raises EInOutError when there is none afterwards.
void MakeKeyFile(const QString& path, const QByteArray& content);
