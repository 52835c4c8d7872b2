// Images that are sent otherwise than they are stored.
#pragma once

#include "routing/queue/JobImages.h"

#include <memory>

struct OutgoingForm
{
    QString transferSyntax = {}; // empty: as stored
    int quality = 100;           // of a lossy one
    QString anonymizerKey = {};  // empty: as it is
    bool areLettersChecked = false;

    bool IsAsStored() const { return transferSyntax.isEmpty() && anonymizerKey.isEmpty(); }
};

// As it was chosen for a job. The key is that of the anonymizer; none unless the protocol wants one.
OutgoingForm FormOf(const JobProtocol& protocol, const QString& anonymizerKey);

// Of one image of the job: letters are only accepted in pictures that the user could see.
OutgoingForm FormFor(const JobImage& image, OutgoingForm form);

// A copy in that form, in the folder for temporary files. It is deleted with the object.
class TOutgoingCopy
{
public:
    // Raises EAbort when it can't be made.
    TOutgoingCopy(const QString& source, const OutgoingForm& form);
    ~TOutgoingCopy();
    TOutgoingCopy(const TOutgoingCopy&) = delete;
    TOutgoingCopy& operator=(const TOutgoingCopy&) = delete;

    const QString& GetPath() const { return m_path; }

private:
    const QString m_path;
};
