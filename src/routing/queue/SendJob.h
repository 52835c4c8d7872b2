// A job of the send queue: a row of a database.
#pragma once

#include "interfaces/DataBase.h"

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
    QString reason = {};  // of the first one, as the user reads it
    QString station = {}; // its settings when it refused them: with others it may take them

    // A text for the job's row, empty without images.
    QString Pack() const;
    static RefusedImages Unpack(const QString& text);

    bool operator==(const RefusedImages&) const = default;
};

using JobTarget = std::pair<QString, int>; // host and port; for all mail the same

struct TSendJob
{
    QString database; // whose row it is, and where its images are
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
    TImageKeys images; // what is sent; or
    QString fileName;  // a file in the folder for temporary files
    JobProtocol protocol;
    int lastChecked = 0; // row of the last image that was there when the user accepted letters in them

    // What earlier tries have done: ids of image rows.
    int lastSent = 0;         // the node has all up to this one, but
    std::vector<int> unsent;  // not these
    RefusedImages refused;    // are tried again only when the user restarts the job or changes the station
    QString uidKey;           // replaces the UIDs of anonymous images alike in all tries
    bool isCorrected = false; // its images were, since the last try began

    JobTarget GetTarget() const { return protocol.isEmail ? JobTarget{} : JobTarget{host.toLower(), port}; }

    bool operator==(const TSendJob&) const = default;
};
