/*
 * Works out which images of a job still have to go to the node, and notes afterwards which have
 * arrived. The images come either from the files that lie with the job or from a search in its
 * database. The progress is kept as the highest id sent and a sorted list of the gaps below it:
 * NoteSent writes both, and the next search reads them.
 */
#include "routing/queue/JobImages.h"

#include "database/store/FoundImages.h"
#include "database/store/PictureFolder.h"
#include "database/store/SendJobs.h"
#include "foundation/texts/Texts.h"
#include "routing/MissingImages.h"
#include "routing/RoutingTexts.h"
#include "routing/queue/JobFile.h"

#include <QFileInfo>

namespace {

bool IsOpen(const TSendJob& job, int id)
{
    // With lastSent 10 and unsent {4, 7}, the ids 4, 7 and 11 are open and 5 isn't. The search
    // needs unsent sorted.
    return id > job.lastSent || std::ranges::binary_search(job.unsent, id);
}

// Pictures that lie with their job, and have no row in the database: their numbers serve as ids.
JobImages FindPictures(const TSendJob& job)
{
    const QString path = JobFilePath(job);
    if (!QFileInfo(path).isDir())
        return {.images = {{.path = path}}, .ids = {0}, .total = 1};
    JobImages result;
    result.total = job.instances;
    for (int number = 1; number <= job.instances; ++number) {
        if (!IsOpen(job, number))
            continue;
        // Noted before the picture is sorted out, because NoteSent has to keep refused and missing
        // ones as unsent.
        result.ids.push_back(number);
        const QString picture = PictureInFolder(path, number);
        if (job.refused.ids.contains(number))
            result.refused << Text(text::RefusedPicture).arg(number);
        else if (QFileInfo::exists(picture))
            result.images.push_back({.id = number, .path = picture});
        else
            ++result.missing;
    }
    return result;
}

}

JobImages FindJobImages(const TSendJob& job)
{
    if (!job.fileName.isEmpty())
        return FindPictures(job);

    const ImageDatabase database = FindDatabase(job.database);
    std::vector<FoundImage> found = FindImages(SelectForJob(job.images), database);
    // Ascending ids let NoteSent build a sorted list of gaps, on which IsOpen relies.
    std::ranges::sort(found, {}, [](const FoundImage& image) { return image.record.instanceDBID; });
    JobImages result;
    result.total = int(found.size());
    TImageLocator locator({});
    std::vector<FoundImage> missing;
    for (const FoundImage& image : found) {
        const int id = image.record.instanceDBID;
        if (!IsOpen(job, id))
            continue;
        result.ids.push_back(id);
        if (job.refused.ids.contains(id)) {
            result.refused
                << Text(text::RefusedImage).arg(image.record.seriesNumber).arg(image.instanceNumber);
            continue;
        }
        // Where the transfer syntax is left empty, SendPart checks the file itself before sending
        // it.
        const auto path = locator.Find(image);
        if (path->IsResolved()) // archive discs may have compressed the image: only the file tells
            result.images.push_back(
                {id, path->GetFullImagePath(), image.record.sopClassUID, image.record.sopInstanceUID,
                    image.mediaLabel.isEmpty() ? image.transferSyntaxUID : QString(), id > job.lastChecked});
        else if (path->HasMediaInfo())
            ++result.onDiscs;
        else
            missing.push_back(image);
    }
    result.missing = int(missing.size());
    // Absent folders matter only when something is missing, so otherwise they aren't looked for.
    result.mayComeBack = !missing.empty() && !FindAbsentFolders(database.pictures).isEmpty();
    result.whichMissing = TellMissing(missing, database.pictures);
    return result;
}

void NoteSent(TSendJob& job, const std::vector<int>& ids, const std::set<int>& sent)
{
    if (sent.empty())
        return;
    // A late success in a gap, such as 4 when lastSent is 10, must not lower the limit.
    job.lastSent = std::max(job.lastSent, *sent.rbegin());
    // The list can be rebuilt because ids holds all that was open. With ids {3, 5, 8, 9}, sent {3,
    // 8} and lastSent 2, lastSent becomes 8 and unsent {5}; 9 stays open because it is greater.
    job.unsent.clear();
    for (const int id : ids)
        if (id < job.lastSent && !sent.contains(id))
            job.unsent.push_back(id);
}
