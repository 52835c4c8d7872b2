/*
 * Narrows views down to those of one patient and asks the user before any are left out. Collecting
 * drops and counts the views of others; the functions that confirm look again after the question
 * whether the images that stay are still open.
 */
#include "frame/gui/PatientViews.h"

#include "foundation/identity/PersonName.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/gui/OpenViews.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "interfaces/GUIManager.h"
#include "interfaces/ViewItem.h"

PatientViews CollectPatientViews(bool onlySelected)
{
    const auto gui = GetGUIManager();
    auto views = gui->CollectViewItems(onlySelected);
    if (views.empty())
        return {};
    const auto active = gui->GetActiveViewItem();
    const auto image = (active ? active : views.front())->GetDataItem();
    return KeepViewsOfPatient(std::move(views), *image);
}

PatientViews KeepViewsOfPatient(std::vector<std::shared_ptr<IViewItem>> views, IDataItem& image)
{
    RequireOpen(views);
    PatientViews result{std::move(views)};
    std::vector<ImagedPatient> studies;
    const auto patientOf = [&](const IDataItem& item) {
        return studies[JoinStudy(studies, PatientOf(item))];
    };
    // Enters the patients of all views first, so that the lookups below are made in the complete
    // list and not only among the views that came before.
    for (const auto& view : result.views)
        patientOf(*view->GetDataItem());
    result.patient = patientOf(image);
    // Of five views with two of another patient, three stay in their order and others becomes 2.
    result.others = static_cast<int>(std::erase_if(result.views,
        [&](const auto& view) { return !IsSamePatient(patientOf(*view->GetDataItem()), result.patient); }));
    return result;
}

bool ConfirmWithoutOthers(const PatientViews& collected)
{
    if (collected.views.empty())
        return true;
    RequireOpen(collected.views);
    if (!ConfirmWithoutOthers(collected.patient, collected.others))
        return false;
    RequireOpen(collected.views);
    return true;
}

bool ConfirmWithoutOthers(const ImagedPatient& patient, int others)
{
    const QString name = PatientToDisplayText(patient.identity, DateOfDicomText(patient.birthDate));
    return others == 0
        || AskOkCancel(others == 1 ? Text(text::OtherPatientLeftOut).arg(name)
                                   : Text(text::OtherPatientsLeftOut).arg(name, QString::number(others)),
            Answer::Ok);
}

bool ConfirmFirst(PatientViews& collected, int count)
{
    const int tooMany = static_cast<int>(collected.views.size()) - count;
    if (tooMany <= 0)
        return true;
    // With 12 views and a count of 10, tooMany is 2 and the last two go. The list is cut before
    // the question, so it stays short even when the user declines.
    collected.views.resize(count);
    if (!AskOkCancel(Text(text::TooManyPictures).arg(count).arg(tooMany), Answer::Ok))
        return false;
    RequireOpen(collected.views);
    return true;
}
