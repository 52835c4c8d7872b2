/*
 * Sends views as they are displayed, by way of two dialogs: one for the choice of station and
 * options, one that renders and queues. SendViewerImages starts from the active view and keeps to
 * its patient, while SendItems takes the images it is given. Both warn first when the DICOM
 * service isn't running, then hand the views and the filled-in choice to Send, which asks about
 * letters and typed texts before it renders anything. Time passes at each question, so views are
 * looked up or checked again after it.
 */
#include "browser/queue/SendViews.h"

#include "browser/BrowserTexts.h"
#include "browser/queue/SendViewsDialog.h"
#include "export/DrawnPlanes.h"
#include "export/pictures/ExportViews.h"
#include "filters/measurements/MeasurementSetting.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/OpenViews.h"
#include "frame/gui/PatientViews.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "routing/anonymous/Anonymizer.h"
#include "routing/queue/SendQueueRunner.h"

#include <QTimer>

namespace {

using Views = std::vector<std::shared_ptr<IViewItem>>;

// Only warns and logs: the caller goes on, as jobs can be put into the queue without the service.
void WarnWithoutService()
{
    if (IsDicomServiceRunning())
        return;
    LogMessage(QStringLiteral("Check dicom Service present"), QStringLiteral("Application"),
        QStringLiteral("Dicom service not present!"), LogLevel::Error);
    ShowMessage(Text(text::DicomServiceNotRunning));
}

// Images of other patients don't leave.
std::size_t Count(const std::vector<MeantImage>& images, const IDataItem& active)
{
    const ImagedPatient patient = PatientOf(active);
    return std::size_t(std::ranges::count_if(
        images, [&](const MeantImage& image) { return IsSamePatient(PatientOf(*image.item), patient); }));
}

// The answer is false when the user cancels.
bool Send(const Views& views, const TSendConfirmDialog& choice, QWidget* parent)
{
    if (views.empty())
        return true;
    JobProtocol protocol = choice.GetProtocol();
    // Only an explicit NO in Burned In Annotation rules a picture out; with another value or none,
    // its SOP class and modality decide. Views without a dataset don't count.
    const bool mayHaveLetters = std::ranges::any_of(views, [](const auto& view) {
        const TDataset* data = DatasetOf(view->GetDataItem().get());
        return data && data->GetString(tag::BurnedInAnnotation) != u"NO"
            && OftenHasLetters(data->GetString(tag::SOPClassUID), data->GetString(tag::Modality));
    });
    if (!ConfirmLetters(protocol, mayHaveLetters))
        return false;
    // Typed texts matter only when all three hold: the images go anonymously, a view has such
    // texts, and the export profile draws measurements into the images. Otherwise the user isn't
    // asked.
    const bool hasTypedText = std::ranges::any_of(views, [](const auto& view) {
        const auto drawn = FindMeasurements(*view);
        return drawn && HasTypedText(drawn->GetValues().graphics);
    });
    if (protocol.anonymize && hasTypedText && choice.GetExportOptions().includeMeasurementsOverlay
        && !AskOkCancel(Text(text::TypedTextsNotAnonymous), Answer::Ok))
        return false;
    // Stands after the questions, since a view may be closed while one of them is open.
    RequireOpen(views);
    TSendViewsDialog sending(views,
        {choice.GetStation(), choice.GetPriority(), protocol, choice.GetAnonymizerKey(),
            choice.GetExportOptions()},
        parent);
    if (sending.exec() != QDialog::Accepted)
        return false;
    // Views or jobs that failed are named, but the answer stays true: false is kept for a user who
    // cancels.
    if (!sending.GetProblems().isEmpty())
        ShowMessage(
            Text(text::CannotSendImages) + u'\n' + JoinFirst(sending.GetProblems()), MessageKind::Warning);
    return true;
}

}

// More images may come while the user chooses a station, and the next scan becomes the active one: he has
// selected those of before.
void SendViewerImages(const IViewItem& active, QWidget* parent)
{
    // Held until the end, so that the patient remains known even if the active view is closed
    // while the dialog is open.
    const std::shared_ptr<IDataItem> image = RequireOpen(active);
    const std::vector<MeantImage> selected = FindMeantImages(ImageScope::Selected);
    WarnWithoutService();
    TSendConfirmDialog choice(SendQuestion::ChosenViews, true, parent);
    // The selected images were fixed before the dialog opened, but those of the shown series are
    // looked up anew each second, so the second number grows while a scan is still arriving.
    const auto showCounts = [&] {
        choice.ShowCounts(Count(selected, *image), Count(FindMeantImages(ImageScope::ShownSeries), *image));
    };
    showCounts();
    QTimer counts;
    counts.callOnTimeout(showCounts);
    counts.start(std::chrono::seconds(1));
    if (!choice.Execute())
        return;
    // Later questions let events run too, and the timer would go on counting for a dialog that is
    // already answered.
    counts.stop();
    const bool onlySelected = choice.SendSelectedOnly();
    // Looked up once more for "all", so that images which came after the last count go along.
    const auto images = onlySelected ? selected : FindMeantImages(ImageScope::ShownSeries);
    RequireOpen(images);
    const PatientViews chosen = KeepViewsOfPatient(GetViewsOf(images), *image);
    if (chosen.views.empty())
        throw Exception(Text(text::ImagesClosedMeanwhile));
    if (!ConfirmWithoutOthers(chosen))
        return;
    // A single view that the user selected goes without the question about loading. Three selected
    // views, or all of a series even if it shows just one, bring it up when any of them is still
    // being loaded.
    const bool mayBePartial = !onlySelected || chosen.views.size() > 1;
    if (!mayBePartial || !IsAnyBeingLoaded(chosen.views) || AskOkCancel(Text(text::OthersBeingLoaded)))
        Send(chosen.views, choice, parent);
}

// Views are made after the choice: the next scan may have taken the place of one on the screen by then.
bool SendItems(const std::vector<MeantImage>& images, QWidget* parent)
{
    if (images.empty())
        return false;
    WarnWithoutService();
    TSendConfirmDialog choice(SendQuestion::Views, true, parent);
    return choice.Execute() && Send(GetViewsOf(images), choice, parent);
}
