// How DCMMail.ini holds passwords: enciphered, as a line of text. Other programs that read the file need the
// key, which lies in a file of its own.
#pragma once

#include <QByteArray>
#include <QString>

// Below the data folder. Only the user may read it.
inline constexpr QLatin1String kMailKeyIni("Config/MailKey.ini");

// Makes the key when there is none.
QString EncryptMailPassword(const QString& plain);
// Raises Exception for what was enciphered with another key.
QString DecryptMailPassword(const QString& stored);

QString UUEncode(const QByteArray& bytes);
// Raises Exception for a line that has another form.
QByteArray UUDecode(const QString& line);
