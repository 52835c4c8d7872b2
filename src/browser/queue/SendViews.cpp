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

struct ChosenImages
{
    PatientViews images;
    bool isPartial = false; // others are still being loaded
};

ChosenImages Find(ImageScope scope, IDataItem& active)
{
    PatientViews images = KeepViewsOfPatient(GetViewsOf(FindMeantImages(scope)), active);
    const bool mayBePartial = scope != ImageScope::Selected || images.views.size() > 1;
    const bool isPartial = mayBePartial && IsAnyBeingLoaded(images.views);
    return {std::move(images), isPartial};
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

// Other images may come to the screen while the user chooses a station: he means those of before.
void SendViewerImages(const IViewItem& active, QWidget* parent)
{
    const ChosenImages selected = Find(ImageScope::Selected, *active.GetDataItem());
    const ChosenImages all = Find(ImageScope::ShownSeries, *active.GetDataItem());
    WarnWithoutService();
    TSendConfirmDialog choice(SendQuestion::ChosenViews, true, parent);
    choice.ShowCounts(selected.images.views.size(), all.images.views.size());
    if (!choice.Execute())
        return;
    const auto& [images, isPartial] = choice.SendSelectedOnly() ? selected : all;
    RequireOpen(images.views);
    if (ConfirmWithoutOthers(images) && (!isPartial || AskOkCancel(Text(text::OthersBeingLoaded))))
        Send(images.views, choice, parent);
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
