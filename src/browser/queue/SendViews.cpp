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

namespace {

using Views = std::vector<std::shared_ptr<IViewItem>>;

void WarnWithoutService()
{
    if (IsDicomServiceRunning())
        return;
    LogMessage(QStringLiteral("Check dicom Service present"), QStringLiteral("Application"),
        QStringLiteral("Dicom service not present!"), LogLevel::Error);
    ShowMessage(Text(text::DicomServiceNotRunning));
}

// The answer is false when the user cancels.
bool Send(const Views& views, const TSendConfirmDialog& choice, QWidget* parent)
{
    if (views.empty())
        return true;
    JobProtocol protocol = choice.GetProtocol();
    const bool mayHaveLetters = std::ranges::any_of(views, [](const auto& view) {
        const TDataset* data = DatasetOf(view->GetDataItem().get());
        return data && data->GetString(tag::BurnedInAnnotation) != u"NO"
            && OftenHasLetters(data->GetString(tag::SOPClassUID), data->GetString(tag::Modality));
    });
    if (!ConfirmLetters(protocol, mayHaveLetters))
        return false;
    const bool hasTypedText = std::ranges::any_of(views, [](const auto& view) {
        const auto drawn = FindMeasurements(*view);
        return drawn && HasTypedText(drawn->GetValues().graphics);
    });
    if (protocol.anonymize && hasTypedText && choice.GetExportOptions().includeMeasurementsOverlay
        && !AskOkCancel(Text(text::TypedTextsNotAnonymous), Answer::Ok))
        return false;
    RequireOpen(views);
    TSendViewsDialog sending(views,
        {choice.GetStation(), choice.GetPriority(), protocol, choice.GetAnonymizerKey(),
            choice.GetExportOptions()},
        parent);
    if (sending.exec() != QDialog::Accepted)
        return false;
    if (!sending.GetProblems().isEmpty())
        ShowMessage(
            Text(text::CannotSendImages) + u'\n' + JoinFirst(sending.GetProblems()), MessageKind::Warning);
    return true;
}

}

// Another patient's images may become the active ones while the user chooses.
void SendViewerImages(const IViewItem& active, QWidget* parent)
{
    WarnWithoutService();
    TSendConfirmDialog choice(SendQuestion::ChosenViews, true, parent);
    if (!choice.Execute())
        return;
    const std::shared_ptr<IDataItem> image = RequireOpen(active);
    const PatientViews chosen =
        KeepViewsOfPatient(GetGUIManager()->CollectViewItems(choice.SendSelectedOnly()), *image);
    if (!ConfirmWithoutOthers(chosen))
        return;
    const Views& views = chosen.views;
    if (views.size() < 2 || !IsAnyBeingLoaded(views) || AskOkCancel(Text(text::OthersBeingLoaded)))
        Send(views, choice, parent);
}

bool SendItems(const Views& views, QWidget* parent)
{
    if (views.empty())
        return false;
    WarnWithoutService();
    TSendConfirmDialog choice(SendQuestion::Views, true, parent);
    return choice.Execute() && Send(views, choice, parent);
}
