#pragma once

#include "database/connection/ViewerDM2.h"
#include "interfaces/DataBase.h"
#include "routing/rules/Constraint.h"

#include <chrono>
#include <map>
#include <mutex>

// Studies of which new images have come, until the routing rules have looked at them. Notes in the database
// of the study outlive the program, and tell others on the same data when its last image came. From any
// thread.
class TArrivedStudies
{
public:
    struct Study
    {
        TImageKeys keys;                       // of patient and study
        std::vector<AssociationTitles> titles; // of all who sent some of it
        std::vector<int> notes;                // ids of their rows
    };

    // A study is complete when no image has come for so long.
    explicit TArrivedStudies(std::chrono::milliseconds quiet)
        : m_quiet(quiet)
    {
    }

    // For each new image. Never raises: the image is stored whatever becomes of the note.
    void Add(const TUIDSet& image, const AssociationTitles& titles) noexcept;

    // What came before the program started counts from its start.
    std::vector<Study> FindComplete(const QString& database) const;
    // Removes its notes. False when images have come since it was found, or it was corrected: then the
    // transaction has to be given up.
    bool Take(const Study& study, const IConnection& connection) const;

private:
    using Clock = std::chrono::steady_clock;
    using Key = std::vector<QString>; // of a note, with its database

    struct Note
    {
        int id = 0; // of its row
        Clock::time_point written;
    };

    const std::chrono::milliseconds m_quiet;
    const Clock::time_point m_started = Clock::now();
    std::mutex m_mutex;
    std::map<Key, Note> m_notes; // of studies that are arriving
};
