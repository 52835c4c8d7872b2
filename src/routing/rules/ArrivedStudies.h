#pragma once

#include "interfaces/DataBase.h"
#include "routing/rules/Constraint.h"

#include <chrono>
#include <map>
#include <mutex>

// Studies of which new images have come, until the routing rules have looked at them. A note in the database
// of the study outlives the program; the time of the last image is only known here. From any thread.
class TArrivedStudies
{
public:
    struct Study
    {
        TImageKeys keys;                       // of patient and study
        std::vector<AssociationTitles> titles; // of all who sent some of it
        std::vector<int> notes;                // rows
    };

    // For each new image. Never raises: the image is stored whatever becomes of the note.
    void Add(const TUIDSet& image, const AssociationTitles& titles) noexcept;

    // Those whose last image came at least so long ago. What came before the program started counts from its
    // start. From then on, a new image makes a new note.
    std::vector<Study> TakeComplete(const QString& database, std::chrono::milliseconds quiet);

private:
    using Clock = std::chrono::steady_clock;
    using Key = std::vector<QString>; // of a note, with its database

    const Clock::time_point m_started = Clock::now();
    std::mutex m_mutex;
    std::map<Key, Clock::time_point> m_lastImages;
};
