// The outside program that writes discs, and reads them back.
#pragma once

#include "platform/Exception.h"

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
    void WriteValue(const QString& section, const QString& key, const QString& value);
    void WriteVolumeId(const QString& label);

private:
    QString m_fileName;
};

class TMediaWriterExe
{
public:
    // Writes what a folder holds as a disc of that label. Waits for the program, and ends it when a stop is
    // requested. Raises EMediaWriter unless the program reports success, EAbort after a stop.
    static void Execute(const QString& sourceFolder, const QString& label, const std::stop_token& stop);

    // Reads every byte of the disc that was written under the label. Answers the MD5 sum of each file by its
    // path on the disc, as in "/6/7/I0001267.001". Raises as Execute does.
    static std::map<QString, QByteArray> ReadBack(const QString& label, const std::stop_token& stop);
};
