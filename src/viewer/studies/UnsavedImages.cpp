/*
 * Decides whether images may leave the display, and first offers to store those that aren't
 * stored. MayGo waits for a running import, gathers candidates with FindUnsaved, marks with
 * FindUntouched those whose files are still as they were, drops copies of stored images and opens
 * the dialog, which calls back for newcomers. Its sets known and untouched grow with these calls,
 * so an image is asked about once. The listed images are removed only after "OK" without a
 * failure; otherwise the answer is no, and those that were stored are replaced by their stored
 * copies.
 */
#include "viewer/studies/UnsavedImages.h"

#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/SeriesConnection.h"
#include "filters/measurements/LabelEditor.h"
#include "foundation/dicom/Element.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/WindowSize.h"
#include "interfaces/DataBase.h"
#include "viewer/ViewerTexts.h"
#include "viewer/studies/ImageImport.h"
#include "viewer/studies/UnsavedDataDialog.h"
#include "viewer/views/CompanionFiles.h"

#include <QFileInfo>
#include <QProgressDialog>
#include <QTimer>

#include <future>
#include <map>
#include <set>
#include <thread>

namespace {

using Images = std::vector<std::shared_ptr<TInstance>>;

// Images of a disc are still there when they go. What the user has drawn on them isn't: then their whole
// series is to be kept. So is the rest of a series of which he has stored an image.
Images FindUnsaved(const Images& going)
{
    // Two passes, as the image that decides for a series may come after others of it. If one of
    // three images of a disc has a drawing, all three are returned.
    std::set<std::shared_ptr<TSeries>> kept;
    for (const auto& image : going)
        if (const IDataItem& item = *image->GetDataItem();
            item.GetLoaded() || (!IsUnsaved(item) && HasOwnChanges(*image)))
            kept.insert(image->GetSeries());
    Images unsaved;
    std::ranges::copy_if(going, std::back_inserter(unsaved), [&](const auto& image) {
        const IDataItem& item = *image->GetDataItem();
        const auto series = image->GetSeries(); // null when its stored copy has replaced it
        return series && (IsUnsaved(item) || (!item.GetLoaded() && kept.contains(series)));
    });
    return unsaved;
}

// The images whose files still lie where they were opened, as they are on display.
std::set<std::shared_ptr<TInstance>> FindUntouched(const Images& images)
{
    constexpr DataItemOptions kFromOutside = {DataItemOption::OpenedFile, DataItemOption::FromMedium};
    std::set<std::shared_ptr<TInstance>> untouched;
    // An item with neither option, such as a mere scan, is never untouched.
    for (const auto& image : images)
        if (const IDataItem& item = *image->GetDataItem();
            (item.GetOptions() & kFromOutside) && !HasOwnChanges(*image) && IsStillInItsFile(item))
            untouched.insert(image);
    return untouched;
}

// Copies of stored images needn't be stored. A database that doesn't answer in time, as on a server that is
// away, knows none.
void DropCopiesOfStored(Images& images, const std::set<std::shared_ptr<TInstance>>& untouched)
{
    constexpr std::chrono::seconds kPatience(2);
    using Files = std::map<QString, QString>; // file names, and the UIDs of their images
    Files files;
    // Only untouched images are looked up: one with changes differs from its stored copy.
    for (const auto& image : images)
        if (untouched.contains(image))
            files[image->GetDataItem()->GetFileName()] = image->GetDataItem()->GetSOPInstanceUID();
    const auto database = FindService<IDataBase>();
    if (files.empty() || !database)
        return;

    // The search owns copies of what it needs, for it may go on after this function has returned.
    // A future from std::async would wait in its destructor for the search to end; this one
    // doesn't.
    std::packaged_task<Files()> search([database, files] {
        Files stored = files;
        std::erase_if(
            stored, [&](const auto& file) { return !database->FindStored(file.first, file.second); });
        return stored;
    });
    std::future<Files> answer = search.get_future();
    std::thread(std::move(search)).detach();
    // The list stays whole then, and the user is asked about images that may be stored already.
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

// Whether files that were opened together with one of the images are still being loaded.
bool AreMoreComing(const Images& images)
{
    return std::ranges::any_of(GetLoadActions().GetAll(), [&](const auto& action) {
        // A stopped load brings nothing more; were it counted, the dialog would wait on for its
        // files.
        if (!action->IsPending() || action->GetStopped())
            return false;
        const QStringList& names = action->GetFileList();
        const QSet<QString> files(names.begin(), names.end());
        return std::ranges::any_of(
            images, [&](const auto& image) { return files.contains(image->GetDataItem()->GetFileName()); });
    });
}

void TellFailures(const std::vector<TUnsavedDataDialog::Failure>& failures)
{
    constexpr std::size_t kMostLines = 10;
    constexpr qsizetype kHeading = 2;
    QStringList lines{Text(text::ImagesNotStored), QString()};
    for (const auto& [image, reason] : failures) {
        if (reason.isEmpty())
            continue;
        const IDataItem& item = *image->GetDataItem();
        const QString line = QStringLiteral("%1, %2: %3")
                                 .arg(PersonNameToDisplayText(item.GetPatientName()),
                                     QFileInfo(item.GetFileName()).fileName(), reason);
        LogError(QStringLiteral("Application"), QStringLiteral("Image was not imported: ") + line);
        // The heading and the empty line count as well: eight failures are shown, and a ninth adds
        // the dots. All that have a reason are logged.
        if (lines.size() < static_cast<qsizetype>(kMostLines))
            lines << line;
        else if (lines.back() != QLatin1String("..."))
            lines << QStringLiteral("...");
    }
    if (lines.size() > kHeading)
        ShowMessage(lines.join('\n'), MessageKind::Error);
}

}

bool WaitForImport(QWidget* parent)
{
    const auto import = FindService<IImageImport>();
    if (!import || !import->IsBusy())
        return true;
    // A range from 0 to 0 shows that work is going on without saying how much. "Cancel" ends only
    // the waiting, not the import.
    QProgressDialog progress(Text(text::ImagesBeingStored), Text(text::CancelQuestion), 0, 0, parent);
    progress.setWindowTitle(Text(text::UnsavedImages));
    progress.setWindowModality(Qt::ApplicationModal);
    ResizeToTexts(progress, {420, 110});
    QTimer watch;
    watch.callOnTimeout([&] {
        if (!import->IsBusy())
            progress.accept();
    });
    watch.start(50);
    return progress.exec() == QDialog::Accepted;
}

bool HasOwnChanges(const TInstance& image)
{
    const auto isDrawn = [](const auto& setting) {
        // A measurement at user revision 4 and stored revision 3 is a change; at 3 and 3 it isn't.
        return IsMeasurement(*setting) && setting->GetUserRevision() > setting->GetStoredRevision();
    };
    const auto isText = [](const auto& element) {
        // Another brightness or contrast alone is no reason to ask; any other element that was
        // overridden is.
        return element->GetTag() != tag::WindowCenter && element->GetTag() != tag::WindowWidth;
    };
    IDataItem& item = *image.GetDataItem();
    const auto view = FindView(image);
    // Drawings may be with the open view or in the settings that the item has kept, so both are
    // searched.
    return (view && std::ranges::any_of(GetLastingSettings(*view), isDrawn))
        || std::ranges::any_of(item.LastViewSettings(), isDrawn)
        || std::ranges::any_of(OverridesOf(item), isText);
}

bool MayGo(const std::vector<std::shared_ptr<TInstance>>& going, QWidget* parent)
{
    // The list stays the same, so later calls by the dialog find nothing new.
    return MayGo([&] { return going; }, parent);
}

bool MayGo(const GoingImages& findGoing, QWidget* parent)
{
    TLabelEditor::EndAll();
    if (const auto import = FindService<IImageImport>(); import && !import->CanStore())
        return true;
    if (!WaitForImport(parent))
        return false;
    std::set<std::shared_ptr<TInstance>> known;
    std::set<std::shared_ptr<TInstance>> untouched;
    const auto findNew = [&] {
        Images images = FindUnsaved(findGoing());
        // An image that was seen before is dropped, also one that turned out to be a copy of a
        // stored one. Whether it is untouched is decided once, when it first turns up.
        std::erase_if(images, [&](const auto& image) { return !known.insert(image).second; });
        untouched.merge(FindUntouched(images));
        return images;
    };
    Images unsaved = findNew();
    DropCopiesOfStored(unsaved, untouched);
    if (unsaved.empty())
        return true;
    // If five were found and three are left, two were copies, and newcomers are compared, too.
    // Otherwise they aren't: the search may take two seconds each time, and the dialog asks often.
    const bool hasCopies = unsaved.size() < known.size();
    // A disc is taken away: what is asked about of it belongs to a series that is kept.
    const auto wouldBeLost = [&](const std::shared_ptr<TInstance>& image) {
        // A scan is ticked, an unchanged file from a folder isn't, and an image from a disc is.
        return !untouched.contains(image)
            || image->GetDataItem()->GetOptions().testFlag(DataItemOption::FromMedium);
    };
    TUnsavedDataDialog dialog(
        unsaved, wouldBeLost,
        [&] {
            TUnsavedDataDialog::Newcomers newcomers{findNew(), AreMoreComing(unsaved)};
            if (hasCopies)
                DropCopiesOfStored(newcomers.images, untouched);
            return newcomers;
        },
        parent);
    const bool isAccepted = dialog.exec() == QDialog::Accepted;
    // Images that couldn't be stored stay on display, so the answer is no even after "OK".
    if (!isAccepted || !dialog.GetFailures().empty()) {
        // What is drawn from now on belongs to the stored images.
        const auto import = RequireService<IImageImport>("IImageImport");
        for (const auto& [image, file] : dialog.GetStored())
            import->ReplaceByStored(image->GetDataItem(), file);
        if (!dialog.GetFailures().empty())
            TellFailures(dialog.GetFailures());
        return false;
    }
    // They are about to be removed, so they are only marked as stored, not replaced.
    for (const auto& [image, file] : dialog.GetStored())
        image->GetDataItem()->SetLoaded(true);
    for (const auto& image : dialog.GetImages())
        GetDataContainer2().RemoveDataItem(image->GetDataItem());
    return true;
}
