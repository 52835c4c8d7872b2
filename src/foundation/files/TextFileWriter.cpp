/*
 * Writes log lines in two ways: appending opens the file anew for each line, while rewriting
 * replaces it whole through SaveFile. The methods of an object only pass its file name to the
 * static functions.
 */
#include "foundation/files/TextFileWriter.h"

#include "foundation/files/SaveFile.h"
#include "platform/AnsiText.h"
#include "platform/ValueText.h"

#include <QFile>

TTextFileWriter::TTextFileWriter(const QString& fileName)
    : m_fileName(fileName)
{
}

void TTextFileWriter::WriteLine(const QString& text) const
{
    AppendPlainLine(m_fileName, text);
}

void TTextFileWriter::RewriteLine(const QString& text) const
{
    RewriteFile(m_fileName, text);
}

void TTextFileWriter::AppendLine(const QString& fileName, const QString& text, const QString& prefix)
{
    QFile file(fileName);
    // Append creates a missing file, but not its folder. Line and line end go in one write, to
    // stay together.
    if (file.open(QFile::Append))
        file.write(TextToAnsi(prefix + text) + "\r\n");
}

void TTextFileWriter::AppendPlainLine(const QString& fileName, const QString& text)
{
    AppendLine(fileName, text, {});
}

void TTextFileWriter::AppendTimedLine(const QString& fileName, const QString& text)
{
    AppendLine(fileName, text, QDateTime::currentDateTime().toString(kDateTimeFormat) + QStringLiteral(": "));
}

void TTextFileWriter::RewriteFile(const QString& fileName, const QString& text, const QString& prefix)
{
    SaveFile(fileName, TextToAnsi(prefix + text) + "\r\n");
}
