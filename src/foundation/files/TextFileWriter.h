// Plain text logs: lines of Windows-1252 text. The file is open only while a line is written, so several
// writers may share it.
#pragma once

#include <QString>

class TTextFileWriter
{
public:
    explicit TTextFileWriter(const QString& fileName);

    void WriteLine(const QString& text) const;
    void RewriteLine(const QString& text) const;

    // Add a line at the end. A line that can't be written is lost without an error.
    static void AppendLine(const QString& fileName, const QString& text, const QString& prefix);
    static void AppendPlainLine(const QString& fileName, const QString& text);
    static void AppendTimedLine(const QString& fileName, const QString& text);

    // Makes this the file's only line. Raises EInOutError when it can't be written.
    static void RewriteFile(const QString& fileName, const QString& text, const QString& prefix = {});

private:
    QString m_fileName;
};
