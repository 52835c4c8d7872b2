// Retrieves that end with the program before all images have come: a part of a study would look whole.
#pragma once

#include "browser/sources/DicomSource.h"

#include <QLockFile>

#include <span>

// Notes in a file what is still to come. The file lasts as long as this object, and longer when the program
// is killed.
class TRetrieveNote
{
public:
    explicit TRetrieveNote(const DicomNode& node);
    ~TRetrieveNote();
    TRetrieveNote(const TRetrieveNote&) = delete;
    TRetrieveNote& operator=(const TRetrieveNote&) = delete;

    void Write(std::span<const MoveRequest> rest);

private:
    const DicomNode m_node;
    const QString m_file;
    QLockFile m_lock;
};

// At the start, when images can be received: asks the user about what killed workstations were retrieving,
// and begins anew with it.
void ResumeRetrieves();
