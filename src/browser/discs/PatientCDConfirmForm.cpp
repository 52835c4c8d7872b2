/*
 * Puts images from the viewer onto a patient's disc. AddToPatientDisc lets the dialog ask for the
 * active image, the selected ones or all open ones, collects the items, joins what they tell about
 * their patients, drops those of other patients and hands the rest to the form that makes discs.
 * The helpers filter what is open and, when all images are wanted, warn while some are still being
 * loaded. Items are held as shared pointers throughout, because the questions take time in which
 * more images may arrive.
 */
#include "browser/discs/PatientCDConfirmForm.h"

#include "browser/BrowserTexts.h"
#include "browser/discs/CreatePatientMediumForm.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/MeantImages.h"
#include "foundation/identity/DicomIdfrs.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/Command.h"
#include "frame/gui/PatientViews.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/MadePicture.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QRadioButton>
#include <QVBoxLayout>

namespace {

using Items = std::vector<std::shared_ptr<IDataItem>>;

// What is still to come of such a series is taken from there.
bool IsOpenedFromDatabase(const QString& series, const std::vector<OpenedStudy>& studies)
{
    return std::ranges::any_of(
        studies, [&](const OpenedStudy& study) { return study.series.contains(series); });
}

// Whether an image that is still being loaded would be missing on the disc.
bool IsMissing(const TLoadAction& loading, const std::vector<OpenedStudy>& studies)
{
    // An action that is no longer pending doesn't count. The series key is turned into the UID
    // first, as OpenedStudy lists its series by UID.
    return loading.IsPending()
        && !IsOpenedFromDatabase(GetIDService().GetSeriesUID(loading.GetKeys().series), studies);
}

// The same of a series that a station still sends: nobody knows how many images come.
bool IsStillSent(const IDataItem& image, const std::vector<OpenedStudy>& studies)
{
    // The suffix has to go before the comparison: with it, a series from the database wouldn't be
    // found in the studies, and the user would be warned for nothing.
    return !IsOpenedFromDatabase(StripSeriesUIDSuffix(image.GetSeriesInstanceUID()), studies)
        && IsBeingLoaded(image, true);
}

// What was computed from a series has no file.
Items Collect(ImageScope scope)
{
    Items items;
    for (const MeantImage& image : FindMeantImages(scope))
        if (!Supports<IMadePicture>(image.item))
            items.push_back(image.item);
    return items;
}

// Takes the list by value, so that the caller's own stays whole. AddToPatientDisc relies on this:
// of 5 selected images, 2 with another patient key, the dialog counts 3, but all 5 go on to the
// comparison of patients at the end.
Items KeepOf(int patientKey, Items items)
{
    std::erase_if(items, [=](const auto& item) { return GetPatientKey(*item) != patientKey; });
    return items;
}

// Asks at most once, whether loading actions or sending stations are the reason. If the user
// cancels, the list is empty, and AddToPatientDisc ends at its last check without opening the
// form.
Items CollectAll(int patientKey, const std::vector<OpenedStudy>& studies)
{
    const Items items = KeepOf(patientKey, Collect(ImageScope::Open));
    const auto loading = GetLoadActions().GetAll();
    if ((std::ranges::any_of(loading, [&](const auto& action) { return IsMissing(*action, studies); })
            || std::ranges::any_of(items, [&](const auto& item) { return IsStillSent(*item, studies); }))
        && !AskOkCancel(Text(text::DiscBeforeAllIsLoaded)))
        return {};
    return KeepOf(patientKey, Collect(ImageScope::Open)); // more may have come meanwhile
}

}

TPatientCDConfirmForm::TPatientCDConfirmForm(std::size_t selected, std::size_t open, QWidget* parent)
    : QDialog(parent)
    , m_focused(new QRadioButton(Text(text::TheActiveImage)))
    , m_selected(new QRadioButton(TextWithCount(text::TheSelectedImages, selected)))
    , m_all(new QRadioButton(TextWithCount(text::AllOpenImages, open)))
{
    constexpr int kMargin = 16;
    setWindowTitle(Text(text::AddToDiscTitle));
    m_focused->setChecked(true);
    auto* question = new QLabel(Text(text::WhichImagesForDisc));
    question->setWordWrap(true);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    layout->setSpacing(kMargin / 2);
    // The widgets were made without a parent. The layout gives them to the dialog, which then
    // deletes them, and as children of one parent the radio buttons exclude each other.
    for (QWidget* widget : {static_cast<QWidget*>(question), static_cast<QWidget*>(m_focused),
             static_cast<QWidget*>(m_selected), static_cast<QWidget*>(m_all)})
        layout->addWidget(widget);
    layout->addSpacing(kMargin / 2);
    layout->addWidget(buttons);
    layout->setSizeConstraint(QLayout::SetFixedSize);
}

TPatientCDConfirmForm::CopyMode TPatientCDConfirmForm::GetCopyMode() const
{
    // One button is always checked: the constructor checks the first, and a click can only move
    // the mark. So All needs no test of its own.
    if (m_focused->isChecked())
        return CopyMode::Focused;
    return m_selected->isChecked() ? CopyMode::Selected : CopyMode::All;
}

void AddToPatientDisc(const CommandContext& context)
{
    QWidget* window = context.window.GetWidget();
    // Without an image the window is opened for what it lists already, and for files that are dropped there.
    const std::shared_ptr<IDataItem> active = context.view ? context.view->GetDataItem() : nullptr;
    if (!active) {
        ShowPatientMediumForm(window);
        return;
    }
    const int key = GetPatientKey(*active);
    const Items selected = Collect(ImageScope::Selected); // the next scan becomes the active image
    TPatientCDConfirmForm choice(
        KeepOf(key, selected).size(), KeepOf(key, Collect(ImageScope::Open)).size(), window);
    if (choice.exec() != QDialog::Accepted)
        return;
    Items items{active};
    std::vector<OpenedStudy> studies;
    if (choice.GetCopyMode() == TPatientCDConfirmForm::CopyMode::All) {
        // Asked only for All and before CollectAll, which needs the studies to tell what can still
        // be taken from the database. For the other choices the list stays empty.
        studies = GetOpenedStudies(PatientOf(*active));
        items = CollectAll(GetPatientKey(*active), studies);
    } else if (choice.GetCopyMode() == TPatientCDConfirmForm::CopyMode::Selected)
        items = selected;
    std::vector<MeantImage> chosen{{active}}; // which tells whose the others are
    for (const auto& item : items)
        chosen.push_back({item});
    // Comes after the dialog and the question in CollectAll, as the views may have changed while
    // these were open. The active image is checked too, even when it isn't among the items.
    RequireOpen(chosen);
    std::vector<ImagedPatient> known;
    // JoinStudy fills the list, which starts empty, and answers an index into it. The entry is
    // returned as a copy, since a later call may make the vector grow.
    const auto patientOf = [&](const IDataItem& item) { return known[JoinStudy(known, PatientOf(item))]; };
    // This pass only fills the list; its results are dropped. The patient is looked up afterwards,
    // when the data of each item has been joined.
    for (const auto& item : items)
        patientOf(*item);
    const ImagedPatient patient = patientOf(*active);
    // Asked again with the joined patient, who may be known by more than the active image alone
    // told.
    if (!studies.empty())
        studies = GetOpenedStudies(patient);
    const auto others =
        std::erase_if(items, [&](const auto& item) { return !IsSamePatient(patientOf(*item), patient); });
    if (!items.empty() && ConfirmWithoutOthers(patient, int(others)))
        ShowPatientMediumForm(window).AddItems(items, studies);
}
