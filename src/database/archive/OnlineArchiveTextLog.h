#pragma once

#include <QDate>
#include <QFile>

// What one run of the online archive moved, for someone who looks for an image years later.
class TOnlineArchiveTextLog
{
public:
    // Makes a new file in the folder. Raises Exception when it can't.
    explicit TOnlineArchiveTextLog(const QString& folder);

    void WriteJobHeader(
        bool scheduled, const QString& source, const QString& rule, const QString& destination);
    void WritePatientHeader(const QString& name, const QString& id);
    void WriteStudyLine(const QString& description, QDate date);
    void WriteLine(const QString& text = {});

private:
    QFile m_file;
};
