// Images that are sent otherwise than they are stored.
#pragma once

#include "routing/queue/JobImages.h"

#include <memory>

struct OutgoingForm
{
    QString transferSyntax = {}; // empty when the image goes as it is stored
    int quality = 100;           // of a lossy compression
    QString anonymizerKey = {};  // empty when the image isn't made anonymous
    bool areLettersChecked = false;

    bool IsAsStored() const { return transferSyntax.isEmpty() && anonymizerKey.isEmpty(); }
};

// The form that was chosen for a job. The key is empty unless the protocol wants anonymous images.
OutgoingForm FormOf(const JobProtocol& protocol, const QString& anonymizerKey);

// The form of one image of the job: letters are only accepted in pictures that the user could see.
OutgoingForm FormFor(const JobImage& image, OutgoingForm form);

// A copy of an image in such a form, in the folder for temporary files. It is deleted with the object.
class TOutgoingCopy
{
public:
    // Raises EAbort when the copy can't be made.
    TOutgoingCopy(const QString& source, const OutgoingForm& form);
    ~TOutgoingCopy();
    TOutgoingCopy(const TOutgoingCopy&) = delete;
    TOutgoingCopy& operator=(const TOutgoingCopy&) = delete;

    const QString& GetPath() const { return m_path; }

private:
    const QString m_path;
};
