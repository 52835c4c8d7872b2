// The views of one patient, for what goes to nobody else: letters, mails, reports, films and prints. The
// functions that take views raise when one was closed while the user was asked (OpenViews.h).
#pragma once

#include "foundation/identity/ImagedPatient.h"

#include <memory>

class IDataItem;
class IViewItem;

struct PatientViews
{
    std::vector<std::shared_ptr<IViewItem>> views;
    int others = 0; // views of other patients, which are left out
    ImagedPatient patient{};
};

// What IGUIManager::CollectViewItems finds in all windows, but only that of the patient whose image is
// active. Without an active image it is the first one's patient.
PatientViews CollectPatientViews(bool onlySelected = true);
// The same of given views, for the patient of one image.
PatientViews KeepViewsOfPatient(std::vector<std::shared_ptr<IViewItem>> views, IDataItem& image);

// Tells the user that images of other patients are left out, when there are any. False when he doesn't go on.
bool ConfirmWithoutOthers(const PatientViews& collected);
bool ConfirmWithoutOthers(const ImagedPatient& patient, int others);
// The same when only so many can be taken: the others are left out.
bool ConfirmFirst(PatientViews& collected, int count);
