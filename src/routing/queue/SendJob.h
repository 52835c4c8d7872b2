// A job of the send queue: a row of a database.
#pragma once

#include "database/store/SendJobs.h"

#include <set>

enum class JobStatus
{
    Pending,
    Sending,
    Failed,
    Finished
};

enum class JobPriority
{
    Low,
    Medium,
    High
};

QString ToText(JobStatus status);     // "Pending", as rows and lists have it
QString ToText(JobPriority priority); // "LOW", "MED" or "HIGH"
// An unknown text leaves the value as it was.
void ReadText(const QString& text, JobStatus& status);
void ReadText(const QString& text, JobPriority& priority);

// How the images of a job are sent. Its row has it as a number, in which the bits mean something else than in
// that of a station.
struct JobProtocol
{
    bool isEmail = false;
    int compression = 0; // see Compression.h
    bool anonymize = false;
    bool areLettersChecked = false; // the user sends pictures that may have letters in them

    int Pack() const;
    static JobProtocol Unpack(int number);

    // "[C, A] " for a job whose images are compressed and made anonymous
    QString Marks() const;

    bool operator==(const JobProtocol&) const = default;
};

// Images that the node refuses for good.
struct RefusedImages
{
    std::set<int> ids = {};
    QString reason = {};  // what the node said of the first one, for the user
    QString station = {}; // the settings of the station then: with others it may take the images

    // A text for the job's row, empty without images.
    QString Pack() const;
    static RefusedImages Unpack(const QString& text);

    bool operator==(const RefusedImages&) const = default;
};

using JobTarget = std::pair<QString, int>; // host and port; all mails have the same target

struct TSendJob
{
    QString database; // that has the row of the job and its images
    int id = -1;
    QString description;
    QString aeTitle;
    int port = 0;
    QString host;
    JobPriority priority = JobPriority::Medium;
    JobStatus status = JobStatus::Pending;
    QDateTime studyDate;
    QDateTime created;
    QDateTime sent;
    int retries = 0;
    int maxRetries = 0;
    QString message;
    int instances = 0;
    TImageKeys images; // the stored images that are sent, or
    QString fileName;  // the file in the folder for temporary files
    JobProtocol protocol;
    int lastChecked = 0; // row of the last image that was there when the user accepted letters in them

    // What earlier tries have done. The node has all images whose rows have an id up to that of the last
    // sent one, except the unsent.
    int lastSent = 0;
    std::vector<int> unsent;
    RefusedImages refused;        // tried again when the user restarts the job or changes the station
    QString uidKey;               // replaces the UIDs of anonymous images alike in all tries
    JobNews news = JobNews::None; // what has happened since the last try began
    QString taking;               // tells the last try from all others, also of other programs

    JobTarget GetTarget() const { return protocol.isEmail ? JobTarget{} : JobTarget{host.toLower(), port}; }

    bool operator==(const TSendJob&) const = default;
};
