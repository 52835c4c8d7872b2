// How a disc gets from its folder to whoever writes it.
#pragma once

#include "export/discs/DiscFolder.h"
#include "frame/link/MediaWriter.h"

// What is set about discs for patients.
struct DiscSettings
{
    // Where discs are put together
    QString folder;
    // A program of the user's in place of the usual one. It finds the disc in its folder, or in that of the
    // robot, whose path it is given.
    QStringList command = {};
    QString commandFolder = {};
    QString robotFolder = {};

    // Raises when something is set that can't work.
    static DiscSettings Get();
    // Where a disc may have been put together, whatever is set now
    static QStringList GetFolders();
};

// Writes one disc. Nobody else writes one as long as the object lives.
class TImageBurner
{
public:
    // Waits for others, and tells so first. Raises EAbort after a stop.
    TImageBurner(DiscSettings settings, const TDiscFolder& disc, QString label, const std::stop_token& stop,
        const std::function<void()>& onWait);
    // What the user's program has read goes again, and what the robot hasn't written.
    ~TImageBurner();

    // May be tried again after a failure. Answers the file that stands for the disc, if there is one.
    QString Burn();

private:
    void GiveToCommand();
    QString GiveToRobot(); // answers where

    const DiscSettings m_settings;
    const TDiscFolder& m_disc;
    const QString m_label;
    const std::stop_token m_stop;
    TMediaWriterExe m_writer;
    QStringList m_handedOver; // files and folders that go again
};
