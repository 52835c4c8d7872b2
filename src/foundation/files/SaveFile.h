#pragma once

#include <QByteArrayView>
#include <QString>

// Replaces the file in one step. Raises EInOutError with the reason; the former file stays then.
void SaveFile(const QString& path, QByteArrayView content);
