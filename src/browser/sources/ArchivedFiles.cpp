/*
 * Turns the file names in a row's text into images to load. ParseArchivedFiles splits the text
 * into names and media; LoadArchivedFiles looks for the names in the search paths, compares the
 * UIDs in the files with those of the row, and asks for a medium where a file isn't found. The
 * images are collected first and go to LoadFiles together, at the end.
 */
#include "browser/sources/ArchivedFiles.h"

#include "browser/BrowserTexts.h"
#include "browser/query/MediaRequestorForm.h"
#include "browser/sources/RowTranslator.h"
#include "browser/sources/ViewerWish.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/Paths.h"
#include "interfaces/DataContainer.h"
#include "interfaces/ImageNames.h"

namespace {

constexpr int kMostParts = 0xFFFF; // files of a series, which are numbered

// Accepts "I0000123.001", but not an empty name, "..", "a/b" or "C:x".
bool IsPlainName(const QString& name)
{
    static const QString kForbidden = QStringLiteral("/\\:");
    return !name.isEmpty() && !name.startsWith(u'.')
        && std::ranges::none_of(name, [](QChar c) { return kForbidden.contains(c) || !c.isPrint(); });
}

// Reads whose image the file is, and which one. Nothing when it doesn't belong to the row.
std::optional<ItemIdentity> IdentifyImage(const QString& file, const TImageKeys& keys)
{
    TDicomObject image;
    try {
        // A file that can't be read counts as one of another row, and the search goes on with the
        // next.
        image.LoadFromFile(file);
    } catch (const Exception&) {
        return {};
    }
    const auto isOther = [&](DicomTag tag, const QString& expected) {
        // A UID that the row doesn't name rules nothing out.
        return !expected.isEmpty() && image.Data().GetString(tag) != expected;
    };
    if (isOther(tag::StudyInstanceUID, keys.studyInstanceUID)
        || isOther(tag::SeriesInstanceUID, keys.seriesInstanceUID)
        || isOther(tag::SOPInstanceUID, keys.sopInstanceUID))
        return {};
    ItemIdentity identity;
    identity.sopInstanceUID = image.Data().GetString(tag::SOPInstanceUID);
    return identity;
}

std::optional<LoadItem> FindImage(const QString& name, const TImageKeys& keys)
{
    // Several folders may hold a file of this name with different images, so the first that fits
    // the row is taken, not the first found.
    for (const QString& file : GetPaths().FindInSearchPaths(name))
        if (const std::optional<ItemIdentity> identity = IdentifyImage(file, keys))
            return LoadItem{.fileName = file, .identity = *identity, .loaded = true};
    return {};
}

std::optional<LoadItem> FindOrRequestImage(const QString& name, const QString& medium, const TImageKeys& keys)
{
    std::optional<LoadItem> found = FindImage(name, keys);
    if (found || medium.isEmpty())
        return found;
    // The search serves as the test for the right medium. It only answers yes or no there, so it
    // is repeated below to get the image.
    if (!RequestMedium(medium, [=] { return FindImage(name, keys).has_value(); }))
        throw EMoveCancelled(QStringLiteral("Archivemediarequest aborted by User."));
    return FindImage(name, keys);
}

}

std::vector<ArchivedFile> ParseArchivedFiles(const QString& text)
{
    std::vector<ArchivedFile> files;
    for (const QString& entry : text.split(u',', Qt::SkipEmptyParts)) {
        // Without an "@" the second section is empty, which means no medium.
        const ArchivedFile file{entry.section(u'@', 0, 0).trimmed(), entry.section(u'@', 1).trimmed()};
        if (IsPlainName(file.name))
            files.push_back(file);
    }
    return files;
}

void LoadArchivedFiles(const MoveRequest& request, const std::vector<ArchivedFile>& files,
    const std::function<void(const MoveCounts&)>& notify, const std::stop_token& stop)
{
    const TImageKeys keys = ImageKeysOf(request.keys);
    // The remaining are names, but the completed are images: a series of 30 lowers the one by 1
    // and raises the other by 30.
    MoveCounts counts{.remaining = static_cast<int>(files.size())};
    std::vector<LoadItem> items;
    for (const auto& [name, medium] : files) {
        // A name without a number stands for all images of its series.
        const bool isSeries = !name.contains(u'.');
        std::optional<LoadItem> item =
            FindOrRequestImage(isSeries ? InstanceFileName(name, 1) : name, medium, keys);
        --counts.remaining;
        if (!item) {
            ++counts.failed;
            LogWarning(QStringLiteral("QR-Move"), QStringLiteral("Failed to locate File. '%1'").arg(name));
        }
        // A single file ends the loop after one round. A series goes on with parts 2, 3 and so on
        // until a number isn't found; no medium is asked for here.
        for (int part = 2; item && !stop.stop_requested(); ++part) {
            items.push_back(std::move(*item));
            ++counts.completed;
            item =
                isSeries && part <= kMostParts ? FindImage(InstanceFileName(name, part), keys) : std::nullopt;
        }
        // What was collected so far is dropped, so a stopped request loads nothing.
        if (stop.stop_requested())
            return;
        notify(counts);
    }
    if (items.empty())
        throw EInOutError(Text(text::NoImageFound));

    LoadFiles(request.wish, std::move(items));
}
