/*
 * Copies the selected images of the current database into another one, through a single store that
 * is opened on the target. Each image is located, stored, and then followed by its companion files
 * and its diagnosis. One that the target had already takes the same path, so it still gets what it
 * lacks. A failed image is noted and logged, and the next one follows, but an unavailable store
 * ends the run with its exception.
 */
#include "database/store/CopyImages.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "database/store/Companions.h"
#include "foundation/services/Log.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"

#include <QDir>
#include <QFileInfo>

namespace {

void Report(const QString& text)
{
    LogMessage(QStringLiteral("Moving Data"), QStringLiteral("Multidatabase"), text, LogLevel::Warning);
}

}

void CopyFindings(const FoundImage& image, const QString& fromDatabase, const QString& toDatabase)
{
    // The row is read by its ID in the source but written by the image's UID, since row IDs hold
    // only within one database.
    TSqlQuery found(GetConnection(fromDatabase), "SELECT diagnosis FROM dicinstance WHERE id = :id");
    if (!found.Bind("id", image.record.instanceDBID).ExecFirst() || found.GetText(0).isEmpty())
        return;
    // COALESCE makes a NULL diagnosis count as empty, as a comparison of NULL with 0 would skip
    // the row.
    TSqlQuery(GetConnection(toDatabase),
        "UPDATE dicinstance SET diagnosis = :diagnosis WHERE tag00080018 = :image AND "
        "COALESCE(CHAR_LENGTH(diagnosis), 0) = 0")
        .Bind("diagnosis", found.GetText(0))
        .Bind("image", image.record.sopInstanceUID)
        .Exec();
}

CopiedImages CopyImagesTo(const TDatabaseItem& target, const TImageKeys& keys,
    const std::function<void(int, int)>& onImage, const std::stop_token& stop)
{
    const ImageLevel level = LevelOf(keys);
    if (level == ImageLevel::Patient)
        throw Exception(QStringLiteral("Moving complete data of patient is not supported."));
    const ImageDatabase database = GetCurrentDatabase();
    const std::vector<FoundImage> images = FindImages(SelectByKeys(keys, level), database);
    if (images.empty())
        throw Exception(level == ImageLevel::Study
                ? QStringLiteral("Study not found or Study containes zero SopInstances.")
                : level == ImageLevel::Series
                ? QStringLiteral("Serie not found or serie containes zero SopInstances.")
                : QStringLiteral("SopInstance not found."));

    const auto store = GetDataBase()->OpenStoreOn(&target);
    TImageLocator locator({}, false);
    CopiedImages result;
    // A stop takes effect between images, so one that was begun is finished, and the counts so far
    // are returned as usual.
    for (std::size_t i = 0; i < images.size() && !stop.stop_requested(); ++i) {
        // Reported before the work: three images give 0, 1 and 2 of 3.
        onImage(static_cast<int>(i), static_cast<int>(images.size()));
        const FoundImage& image = images[i];
        QString failure;
        try {
            const auto path = locator.Find(image);
            if (path->IsResolved()) {
                bool isPresent = false;
                try {
                    store->Store(path->GetFullImagePath());
                } catch (const EDBStoreSOPInstanceOfAnother&) {
                    // Left to the outer handler as a failure: the target's image with this UID is
                    // a different one, and mustn't get these companions and findings.
                    throw;
                } catch (const EDBStoreSOPInstanceAlreadyExists&) {
                    isPresent = true;
                }
                if (const QString stored = store->GetResult().storagePath; !stored.isEmpty())
                    CopyCompanionFiles(ExpectedPath(image.file), stored);
                CopyFindings(image, database.file, target.databaseFilepath);
                // Counted last, so an image whose companions or findings raise isn't counted,
                // although it is stored.
                ++(isPresent ? result.present : result.copied);
            } else if (image.mediaLabel.isEmpty()) {
                failure = QStringLiteral("Source file not found");
            } else {
                failure = QStringLiteral("Source file is archived to storage media - ") + image.mediaLabel;
            }
        } catch (const EDBStoreUnavailable&) {
            throw; // the next images would fare no better
        } catch (const Exception& error) {
            failure = error.Message();
        }
        if (!failure.isEmpty()) {
            result.failures << image.file.name + QStringLiteral(": ") + failure;
            Report(result.failures.back());
        }
    }
    return result;
}
