// Texts of ini, language, GDT and plain text files: Windows-1252.
#pragma once

#include <QByteArray>
#include <QString>

// Every byte has its own character, so bytes that became text come back unchanged.
QString AnsiToText(QByteArrayView bytes);

// Characters outside the code page become "?"; ask FitsAnsi first where none may be lost.
QByteArray TextToAnsi(QStringView text);
bool FitsAnsi(QStringView text);

// The text of a file that people edit or other programs write: Unicode with a mark or as UTF-8 without one,
// as editors store it today, else Windows-1252.
QString DecodeText(const QByteArray& content);
// Encodes the text of such a file: in Windows-1252 wherever that suffices, since older programs know nothing
// else, else in UTF-8 with its mark.
QByteArray EncodeText(const QString& text);
