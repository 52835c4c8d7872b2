/*
 * Puts corrected headers into loaded images and regroups their series where the headers now name
 * another patient. TakeCorrections first gives the images their new headers, while the series
 * nodes still carry the former keys, so comparing the two shows which images have to leave. Each
 * concerned series then either goes over as a whole through Move, leaving its uncorrected images
 * behind, or stays and gives up its corrected ones.
 */
#include "data/container/CorrectedImages.h"

#include "data/container/SeriesConnection.h"
#include "interfaces/SourceFile.h"
#include "interfaces/ViewItem.h"

#include <map>

namespace {

// True when the image holds its corrected header now. Otherwise a new load is queued and false
// returned, so the caller leaves this image out of the regrouping.
bool TakeHeader(IDataContainer2& container, const CorrectedImage& image)
{
    const std::shared_ptr<IDataItem> item = image.image->GetDataItem();
    const auto file = Supports<ISourceFile>(item);
    if (image.now == item || (file && file->TakeHeader(*image.now)))
        return true;
    LoadItem again = LoadAgain(*item);
    again.fileName = image.now->GetFileName(); // an image on a share may have a newer local copy
    again.options |= DataItemOption::NoHangingProtocol;
    again.replaced = item;
    container.GetDataLoader().Load(again);
    return false;
}

bool IsActive(const TInstance& image)
{
    const auto view = FindView(image);
    return view && view->IsViewPortActive();
}

std::vector<std::shared_ptr<TInstance>> TakeOut(
    TSeries& series, const std::function<bool(const std::shared_ptr<TInstance>&)>& isWanted)
{
    std::vector<std::shared_ptr<TInstance>> images;
    for (const auto& image : series.GetReadAccess())
        if (isWanted(image))
            images.push_back(image);
    // Removal waits until the search is over, so the series doesn't change while it is walked
    // through.
    for (const auto& image : images)
        series.Remove(*image);
    return images;
}

// Hangs the series under the target study and unites it with a series of the same key there, so
// that only one of the two nodes remains.
void Move(IDataContainer2& container, const std::shared_ptr<TSeries>& series, const TDicomIdfrs& target)
{
    const auto join = [](TSeries& images, TSeries& seen) {
        // An image whose key the other series holds already is taken out and not added, so no key
        // occurs twice.
        for (const auto& image : TakeOut(images, [](const auto&) { return true; }))
            if (!seen.ContainsKey(image->GetKey()))
                seen.Add(image);
    };
    const auto former = series->GetStudy();
    // Others may have come under the new name, or were corrected earlier: all join those that the user sees.
    const auto others = container.GetOrAddStudy(target)->Find(series->GetKey());
    // The other node stays only when it alone has a connection. If both or neither have one, the
    // series that is moved takes in the images of the other.
    if (others && others->GetConnection() && !series->GetConnection()) {
        join(*series, *others);
        former->Remove(*series);
        return;
    }
    if (others)
        join(*others, *series);
    const auto study = container.GetOrAddStudy(target); // it may have gone with them
    // This also replaces the date of a study that the target patient had before.
    study->SetDateTime(former->GetDateTime());
    study->Add(series);
    former->Remove(*series);
}

}

// The UID lets the loader find a stored file that was moved, and refuse a file that holds another
// image by now.
LoadItem LoadAgain(const IDataItem& item)
{
    return {.fileName = item.GetFileName(),
        .fullPath = item.GetFullPath(),
        .identity = {.sopInstanceUID = item.GetSOPInstanceUID()},
        .options = item.GetOptions(),
        .loaded = item.GetLoaded(),
        .studyRelation = item.GetStudyRelation()};
}

void TakeCorrections(IDataContainer2& container, const std::vector<CorrectedImage>& images)
{
    std::map<std::shared_ptr<TInstance>, bool> taken; // and whether their study was parted
    std::vector<std::shared_ptr<TSeries>> concerned;  // in the order of their images
    for (const CorrectedImage& image : images)
        if (const auto series = image.image->GetSeries(); // else it was closed meanwhile
            series && series->GetRoot() && TakeHeader(container, image)) {
            // Only images with their new header in place get here. An image listed twice keeps the
            // isParted of its first entry.
            taken.emplace(image.image, image.isParted);
            if (std::ranges::find(concerned, series) == concerned.end())
                concerned.push_back(series);
        }
    for (const auto& series : concerned) {
        // Copied before anything moves, as the former keys are needed to the end of this round.
        const NodeKeys former = series->GetKeys();
        // Only the patient key is compared: a correction that leaves the patient as he was moves
        // nothing.
        const auto isMoved = [&](const std::shared_ptr<TInstance>& image) {
            return taken.contains(image)
                && TDicomIdfrs::CreateForItem(*image->GetDataItem()).GetPatientKey() != former.patient;
        };
        const auto images = series->GetReadAccess();
        const auto first = std::ranges::find_if(images, isMoved);
        if (first == images.end()) // also when they have joined another part of the series
            continue;
        const TDicomIdfrs now = TDicomIdfrs::CreateForItem(*(*first)->GetDataItem());
        const bool isParted = taken.at(*first);
        // The place on the screen belongs to the image that the user works on.
        const bool isPlaceKept = std::ranges::any_of(
            images, [&](const auto& image) { return IsActive(*image) && !isMoved(image); });
        // With A and B corrected and C not: if the user works on C, isPlaceKept is true and A and
        // B are taken out. Otherwise C is taken out and the series moves with A and B.
        const auto others =
            TakeOut(*series, [&](const auto& image) { return isMoved(image) == isPlaceKept; });
        // This must come before the others are added: those not corrected still name the former
        // patient, and would find this very series there if it hadn't left.
        if (!isPlaceKept)
            Move(container, series, now);
        for (const auto& image : others)
            if (const auto own = container.GetOrAddSeries(TDicomIdfrs::CreateForItem(*image->GetDataItem()));
                !own->ContainsKey(image->GetKey()))
                own->Add(image);
        if (!isParted && container.GetCurrentPatientKey() == former.patient
            && container.GetCurrentStudyKey() == former.study)
            container.SetCurrentPatientKey(now.GetPatientKey()); // new images of the study follow
    }
}
