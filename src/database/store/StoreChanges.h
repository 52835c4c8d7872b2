// Who shows what is stored hears when that has changed.
#pragma once

#include "interfaces/PatientIdentity.h"
#include "platform/ObserverList.h"

#include <QStringList>

class IStoreListener
{
public:
    virtual ~IStoreListener() = default;
    // In the main thread, soon after this program has stored, corrected or deleted images: once for many
    // changes.
    virtual void ImagesChanged() = 0;
    // In the main thread, when a correction of this program has given a patient another name or ID, or one of
    // his studies to another patient. The UIDs are those of the studies that it concerns.
    virtual void PatientCorrected(const PatientIdentity& /*former*/, const QStringList& /*studies*/) { }
};

Subscription AddStoreListener(IStoreListener* listener);

// For those who change images. Any thread.
void TellImagesChanged();
void TellPatientCorrected(const PatientIdentity& former, const QStringList& studies);
