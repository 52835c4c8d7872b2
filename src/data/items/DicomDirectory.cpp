/*
 * Replaces the file positions by which directory records name each other with indices into the
 * record sequence. ResolveDirectoryLinks must run before GetDirectoryLink, and once per data set:
 * a second run would take indices for positions.
 */
#include "data/items/DicomDirectory.h"

#include <unordered_map>

void ResolveDirectoryLinks(TDataset& directory)
{
    const TSequence* records = directory.GetSequence(tag::DirectoryRecordSequence);
    if (!records)
        return;
    std::unordered_map<std::uint64_t, int> indexOfPlace;
    // Gathered in full first, as a link may lead to a later record. Of two records at one position
    // the first counts.
    for (int i = 0; i < records->GetCount(); ++i)
        indexOfPlace.try_emplace(records->GetItem(i).GetFilePosition(), i);

    const auto resolve = [&](TDataset& data, DicomTag link) {
        if (!data.HasValue(link))
            return;
        // With records at 400 and 720, a link of 720 becomes 1. One that hits no record becomes
        // -1, stored as 4294967295 and turned back by the cast in GetDirectoryLink.
        const auto record = indexOfPlace.find(static_cast<std::uint64_t>(data.GetInt(link)));
        const int index = record == indexOfPlace.end() ? -1 : record->second;
        data.SetInt(link, static_cast<std::uint32_t>(index)); // the element holds unsigned numbers
    };
    resolve(directory, tag::OffsetOfTheFirstDirectoryRecordOfTheRootDirectoryEntity);
    for (const auto& record : *records) {
        resolve(*record, tag::OffsetOfTheNextDirectoryRecord);
        resolve(*record, tag::OffsetOfReferencedLowerLevelDirectoryEntity);
    }
}

int GetDirectoryLink(const TDataset& record, DicomTag link)
{
    return static_cast<std::int32_t>(record.GetInt(link, -1));
}
