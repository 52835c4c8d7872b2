// What the workstation and a video capture program tell each other: two numbers of 32 bits, low byte first,
// the kind and the length of the data, and then the data. Commands go to the program's standard input, its
// answers come from its standard output.
#pragma once

#include "acquisition/run/ScanOrder.h"

struct VideoMessage
{
    static constexpr quint32 kShort = 0; // the command's name alone
    static constexpr quint32 kRecord = 2;
    static constexpr quint32 kImageIsReady = 4; // this message and the next one name a file
    static constexpr quint32 kVideoIsReady = 5;

    quint32 kind = 0;
    QByteArray data = {};
};

QByteArray ToBytes(const VideoMessage& message);
// Takes the first message, once it is whole. Raises EAbort for what can't be one.
std::optional<VideoMessage> TakeMessage(QByteArray& received);

// A command with all that a picture or film needs. Fields that are left out are empty.
struct VideoCommand
{
    QString command;
    QString camera; // by its name in the program's settings
    QString mediaType = {};
    QString isGrey = {}; // "Y" or "N", like the next
    QString isVideo = {};
    QString tagFile = {};
    QString folder = {}; // where the program leaves its files
};
// Raises EAbort when a text is too long for its field.
VideoMessage MakeRecord(const VideoCommand& command);
VideoMessage MakeShort(const QString& command);

// The lines of the file that tells the program what to write into its images.
QStringList MakeTagLines(const ScanOrder& order, bool isVideo);
