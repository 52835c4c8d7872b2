/*
 * Gives each series a small picture as JPEG. MakeMissingThumbnails walks through all series by
 * number, Check decides from the files on disk what a series needs, and MakeThumbnail passes the
 * work to the thumbnail service. RenewThumbnail does the same for one series whose picture is out
 * of date.
 */
#include "database/store/SeriesThumbnails.h"

#include "database/connection/FixedConnectionPool.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/ImageNames.h"
#include "interfaces/ThumbnailFiles.h"

#include <QFileInfo>
#include <QImageReader>

namespace {

struct SeriesRow
{
    int id;
    QString stem;
};

std::vector<SeriesRow> NextSeries(const QString& databaseFile, int lastID)
{
    // Goes on behind the last number instead of skipping rows, so series that are deleted or added
    // during the walk don't shift the next thousand.
    TSqlQuery query(GetConnection(databaseFile),
        "SELECT FIRST 1000 id, seriesfilename FROM dicseries WHERE id > :last ORDER BY id");
    query.Bind("last", lastID).Exec();
    std::vector<SeriesRow> rows;
    while (query.Next())
        rows.push_back({query.GetInt(0), query.GetText(1)});
    return rows;
}

QString ThumbnailOf(const ImageDatabase& database, const QString& stem)
{
    return database.smallPics + ImageSubFolder(stem)
        + InstanceFileName(CompanionFileName(stem, Companion::Thumbnail), 1);
}

// Empty when none is there.
QString FirstImageOf(const ImageDatabase& database, int seriesID)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("ser.id = %1"), seriesID);
    // An image whose file can't be found is passed over, so one missing file doesn't cost the
    // series its thumbnail.
    for (const FoundImage& image : FindImages(filter, database))
        if (const auto path = GetPaths().FindFullPath(image.file, false); path->IsResolved())
            return path->GetFullImagePath();
    return {};
}

bool IsOldFormat(const QString& thumbnail)
{
    QImageReader reader(thumbnail);
    // The content decides, because a bitmap may lie under the same name as a JPEG; the ending
    // would tell nothing.
    reader.setDecideFormatFromContent(true);
    return reader.format() == "bmp";
}

struct WalkCounts
{
    int scheduled = 0;
    int converted = 0;
    int skipped = 0;
    int unchanged = 0;
};

// The number that counts the series, by what became of its thumbnail.
int WalkCounts::*Check(const ImageDatabase& database, const SeriesRow& series)
{
    // A JPEG stays. An old bitmap is made anew from an image of the series or, when no image is
    // there, saved again as JPEG under its own name. Without a thumbnail and an image, nothing can
    // be done.
    const QString thumbnail = ThumbnailOf(database, series.stem);
    const bool isThere = QFileInfo::exists(thumbnail);
    if (isThere && !IsOldFormat(thumbnail))
        return &WalkCounts::unchanged;
    const QString image = FirstImageOf(database, series.id);
    if (isThere) {
        // Loaded before the file is overwritten or removed.
        const QImage picture(thumbnail);
        if (image.isEmpty())
            return picture.save(thumbnail, "JPEG", 90) ? &WalkCounts::converted : &WalkCounts::skipped;
        QFile::remove(thumbnail);
    }
    if (image.isEmpty())
        return &WalkCounts::skipped;
    MakeThumbnail(image, thumbnail);
    // Counts as converted although the service may still have to make the file.
    return isThere ? &WalkCounts::converted : &WalkCounts::scheduled;
}

void LogCounts(const WalkCounts& counts)
{
    const int total = counts.scheduled + counts.converted + counts.skipped + counts.unchanged;
    const auto log = [](const QString& line) {
        LogMessage(QStringLiteral("Thumbnails"), QStringLiteral("Application"), line, LogLevel::Information);
    };
    log(QStringLiteral("Update finished."));
    log(QStringLiteral("%1 scheduled - will be created in Background.").arg(counts.scheduled));
    log(QStringLiteral("%1 converted to JPEG.").arg(counts.converted));
    log(QStringLiteral("%1 skipped - Dicomfile not available.").arg(counts.skipped));
    log(QStringLiteral("%1 unchanged JPEGs.").arg(counts.unchanged));
    log(QStringLiteral("%1 totally").arg(total));
}

}

void MakeThumbnail(const QString& imageFile, const QString& thumbnailFile)
{
    // Without the service nothing is made, and callers aren't told.
    if (const auto thumbnails = FindService<IThumbnailFiles>())
        thumbnails->MakeFile(imageFile, thumbnailFile);
}

void RenewThumbnail(const ImageDatabase& database, int seriesID, const QString& stem)
{
    const QString thumbnail = ThumbnailOf(database, stem);
    // The old picture goes even when no image is found to replace it, since it no longer fits.
    QFile::remove(thumbnail);
    if (const QString image = FirstImageOf(database, seriesID); !image.isEmpty())
        MakeThumbnail(image, thumbnail);
}

void MakeMissingThumbnails(std::stop_token stop)
{
    const auto thumbnails = RequireService<IThumbnailFiles>("IThumbnailFiles");
    const ImageDatabase database = GetCurrentDatabase();
    WalkCounts counts;
    int lastID = 0;
    for (auto rows = NextSeries(database.file, lastID); !rows.empty();
         rows = NextSeries(database.file, lastID))
        for (const SeriesRow& series : rows) {
            // The call comes first, and its answer picks the counter that is raised.
            ++(counts.*Check(database, series));
            // Without this the next query would answer the same series again.
            lastID = series.id;
            while (!thumbnails->IsIdle() && !stop.stop_requested()) // what the user looks at comes first
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            // A walk that is stopped logs nothing. The next one starts at the first series again,
            // but finds the finished ones unchanged.
            if (stop.stop_requested())
                return;
        }
    LogCounts(counts);
}
