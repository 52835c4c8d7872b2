// Brings a disc from its folder to whoever writes it.
#pragma once

#include "export/discs/DiscFolder.h"
#include "frame/link/MediaWriter.h"

// The settings for discs for patients.
struct DiscSettings
{
    // Discs are put together in this folder.
    QString folder;
    // A program of the user's that writes discs in place of the usual one. It finds the disc in its own
    // folder, or in that of the robot, whose path it is given.
    QStringList command = {};
    QString commandFolder = {};
    QString robotFolder = {};

    // Raises when something is set that can't work.
    static DiscSettings Get();
    // All folders in which a disc may have been put together, also those of former settings.
    static QStringList GetFolders();
};

// Writes one disc. As long as the object lives no other program of the workstation writes one.
class TImageBurner
{
public:
    // Waits until no other disc is written, and calls onWait before. Raises EAbort after a stop.
    TImageBurner(DiscSettings settings, const TDiscFolder& disc, QString label, const std::stop_token& stop,
        const std::function<void()>& onWait);
    // Removes what was copied for the user's program or for the robot, unless the robot has taken it over.
    ~TImageBurner();

    // Writes the disc, and may be tried again after a failure. Answers the file that stands for the disc, if
    // there is one.
    QString Burn();

private:
    void GiveToCommand();
    QString GiveToRobot(); // returns the folder that the robot has for the disc

    const DiscSettings m_settings;
    const TDiscFolder& m_disc;
    const QString m_label;
    const std::stop_token m_stop;
    TMediaWriterExe m_writer;
    QStringList m_handedOver; // files and folders that the destructor removes
};
