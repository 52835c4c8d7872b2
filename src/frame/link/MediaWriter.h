// The outside program that writes discs, and reads them back.
#pragma once

#include "platform/Exception.h"

#include <QLockFile>
#include <QStringList>

#include <functional>
#include <map>
#include <stop_token>

class EMediaWriter : public Exception
{
    using Exception::Exception;
};

// How the program and the workstation tell each other what to write and how it went.
class TMediaWriterIni
{
public:
    // Without a name: the file beside the program. Raises EMediaWriter when it isn't there.
    explicit TMediaWriterIni(const QString& fileName = {});

    int ReadExitCode() const; // 0 stands for a failure
    QString ReadValue(const QString& key) const;
    void WriteValue(const QString& section, const QString& key, const QString& value);
    void WriteVolumeId(const QString& label);

private:
    QString m_fileName;
};

// The writer with its settings file and its drive. They are shared by all that write discs, in this program
// and in others: whoever makes such an object has them as long as it lives, and the next one waits.
class TMediaWriterExe
{
public:
    // Calls the function before it begins to wait. Raises EAbort after a stop, also in all that follows.
    explicit TMediaWriterExe(std::stop_token stop, const std::function<void()>& onWait = {});

    // Writes what a folder holds as a disc of that label. Waits for the program, and ends it when a stop is
    // requested. Raises EMediaWriter unless the program reports success.
    void Execute(const QString& sourceFolder, const QString& label);
    // The same by another program, which knows where it finds the disc and reports in
    // Burning/MediaWriter.ini.
    void ExecuteCommand(const QStringList& command, const QString& label);

    // The folder whose files stand for discs where there is no drive; empty when there is one.
    static QString GetImageFolder();
    // The file that stands for the disc written under this label; empty when there is none.
    static QString FindImage(const QString& label);

    // Reads every byte of the disc that was written under the label. Answers the MD5 sum of each file by its
    // path on the disc, as in "/6/7/I0001267.001". Raises as Execute does.
    std::map<QString, QByteArray> ReadBack(const QString& label);

private:
    const std::stop_token m_stop;
    QLockFile m_lock;
};
