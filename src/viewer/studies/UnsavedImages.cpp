#include "viewer/studies/UnsavedImages.h"

#include "data/container/DataContainer.h"
#include "data/container/SeriesConnection.h"
#include "filters/measurements/LabelEditor.h"
#include "foundation/dicom/Element.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataBase.h"
#include "viewer/studies/ImageImport.h"
#include "viewer/studies/UnsavedDataDialog.h"
#include "viewer/views/CompanionFiles.h"

#include <QFileInfo>

#include <future>
#include <map>
#include <thread>

namespace {

using Images = std::vector<std::shared_ptr<TInstance>>;

// Copies of stored images needn't be stored. A database that doesn't answer in time, as on a server that is
// away, knows none.
void DropCopiesOfStored(Images& images)
{
    constexpr std::chrono::seconds kPatience(2);
    using Files = std::map<QString, QString>; // and the UIDs of their images
    Files files;
    for (const auto& image : images)
        if (IDataItem& item = *image->GetDataItem(); item.GetOptions().testFlag(DataItemOption::OpenedFile)
            && !HasOwnChanges(*image) && IsStillInItsFile(item))
            files[item.GetFileName()] = item.GetSOPInstanceUID();
    const auto database = FindService<IDataBase>();
    if (files.empty() || !database)
        return;

    std::packaged_task<Files()> search([database, files] {
        Files stored = files;
        std::erase_if(
            stored, [&](const auto& file) { return !database->FindStored(file.first, file.second); });
        return stored;
    });
    std::future<Files> answer = search.get_future();
    std::thread(std::move(search)).detach();
    if (answer.wait_for(kPatience) != std::future_status::ready)
        return;
    try {
        const Files stored = answer.get();
        std::erase_if(
            images, [&](const auto& image) { return stored.contains(image->GetDataItem()->GetFileName()); });
    } catch (const std::exception& error) {
        LogWarning(QStringLiteral("Application"), QString::fromUtf8(error.what()));
    }
}

void TellFailures(const std::vector<TUnsavedDataDialog::Failure>& failures)
{
    constexpr std::size_t kMostLines = 10;
    QStringList lines{Translated(QStringLiteral("#50851")), QString()};
    for (const auto& [image, reason] : failures) {
        const IDataItem& item = *image->GetDataItem();
        const QString line = QStringLiteral("%1, %2: %3")
                                 .arg(PersonNameToDisplayText(item.GetPatientName()),
                                     QFileInfo(item.GetFileName()).fileName(), reason);
        LogError(QStringLiteral("Application"), QStringLiteral("Image was not imported: ") + line);
        if (lines.size() < static_cast<qsizetype>(kMostLines))
            lines << line;
        else if (lines.back() != QLatin1String("..."))
            lines << QStringLiteral("...");
    }
    ShowMessage(lines.join('\n'), MessageKind::Error);
}

}

bool HasOwnChanges(const TInstance& image)
{
    const auto isDrawn = [](const auto& setting) {
        return IsMeasurement(*setting) && setting->GetUserRevision() > 0;
    };
    const auto isText = [](const auto& element) {
        return element->GetTag() != tag::WindowCenter && element->GetTag() != tag::WindowWidth;
    };
    IDataItem& item = *image.GetDataItem();
    const auto view = FindView(image);
    return (view && std::ranges::any_of(GetLastingSettings(*view), isDrawn))
        || std::ranges::any_of(item.LastViewSettings(), isDrawn)
        || std::ranges::any_of(OverridesOf(item), isText);
}

bool MayGo(const std::vector<std::shared_ptr<TInstance>>& going, QWidget* parent)
{
    TLabelEditor::EndAll();
    Images unsaved;
    std::ranges::copy_if(going, std::back_inserter(unsaved),
        [](const auto& instance) { return IsUnsaved(*instance->GetDataItem()); });
    DropCopiesOfStored(unsaved);
    if (unsaved.empty())
        return true;
    TUnsavedDataDialog dialog(unsaved, parent);
    if (dialog.exec() != QDialog::Accepted)
        return false;

    if (!dialog.GetFailures().empty()) {
        // What is drawn from now on belongs to the stored images.
        const auto import = RequireService<IImageImport>("IImageImport");
        for (const auto& [image, file] : dialog.GetStored())
            import->ReplaceByStored(image->GetDataItem(), file);
        TellFailures(dialog.GetFailures());
        return false;
    }
    for (const auto& [image, file] : dialog.GetStored())
        image->GetDataItem()->SetLoaded(true);
    for (const auto& image : unsaved)
        GetDataContainer2().RemoveDataItem(image->GetDataItem());
    return true;
}
