// Texts of ini, language, GDT and plain text files: Windows-1252.
#pragma once

#include <QByteArray>
#include <QString>

// Every byte has its own character, so bytes that became text come back unchanged.
QString AnsiToText(QByteArrayView bytes);

// Characters outside the code page become "?"; ask FitsAnsi first where none may be lost.
QByteArray TextToAnsi(QStringView text);
bool FitsAnsi(QStringView text);
