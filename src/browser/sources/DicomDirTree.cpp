/*
 * Turns the flat list of directory records into a tree of four levels. The constructor makes
 * indices of the links, copies them with the level of each record into m_records, follows the
 * chains from the root and then places the records that no link reached. Nodes refer to each other
 * by index into m_nodes. The node number in a record tells that it has its place, so none is added
 * twice.
 */
#include "browser/sources/DicomDirTree.h"

#include "data/items/DicomDirectory.h"

#include <QSet>

#include <unordered_set>

namespace {

// A type that isn't listed gives -1. Such a record gets no node, but a chain still goes on through
// its next link.
int LevelOfType(const QString& type)
{
    if (type == QLatin1String("PATIENT"))
        return TDicomDirTree::Patient;
    if (type == QLatin1String("STUDY"))
        return TDicomDirTree::Study;
    if (type == QLatin1String("SERIES"))
        return TDicomDirTree::Series;
    static const QSet<QString> files = {QStringLiteral("IMAGE"), QStringLiteral("RT DOSE"),
        QStringLiteral("RT STRUCTURE SET"), QStringLiteral("RT PLAN"), QStringLiteral("RT TREAT RECORD"),
        QStringLiteral("PRESENTATION"), QStringLiteral("WAVEFORM"), QStringLiteral("SR DOCUMENT"),
        QStringLiteral("KEY OBJECT DOC"), QStringLiteral("SPECTROSCOPY"), QStringLiteral("RAW DATA"),
        QStringLiteral("REGISTRATION"), QStringLiteral("FIDUCIAL"), QStringLiteral("ENCAP DOC"),
        QStringLiteral("VALUE MAP")};
    return files.contains(type) ? TDicomDirTree::Image : -1;
}

}

TDicomDirTree::TDicomDirTree(TDataset& directory)
    : m_sequence(directory.GetSequence(tag::DirectoryRecordSequence))
{
    if (!m_sequence)
        return;
    // Must come before the links are read, as they serve as indices into m_records from here on.
    ResolveDirectoryLinks(directory);
    m_records.reserve(m_sequence->GetCount());
    for (const auto& record : *m_sequence)
        m_records.push_back({LevelOfType(record->GetString(tag::DirectoryRecordType)),
            GetDirectoryLink(*record, tag::OffsetOfTheNextDirectoryRecord),
            GetDirectoryLink(*record, tag::OffsetOfReferencedLowerLevelDirectoryEntity)});

    AddChain(GetDirectoryLink(directory, tag::OffsetOfTheFirstDirectoryRecordOfTheRootDirectoryEntity),
        Patient, -1);
    // From the top down: once a level is done, all its records have nodes and can be parents for
    // the next.
    for (int level = Patient; level <= Image; ++level)
        AddUnreached(level);
}

// Records that no link leads to belong to the one of the level above that comes before them. Where that one
// is damaged or missing, they stand together under an unnamed one: never under another patient.
void TDicomDirTree::AddUnreached(int level)
{
    int parent = -1;
    for (int i = 0; i < static_cast<int>(m_records.size()); ++i) {
        const Record& record = m_records[i];
        if (record.level == level - 1) {
            parent = record.node;
        } else if (record.level < level) {
            // After a series, a new patient and then a lone image, the image must not go to that
            // series. A record of an unlisted type cuts the tie as well.
            parent = -1;
        } else if (record.level == level && record.node < 0) {
            // Kept as the parent for those that follow: three lone images in a row share one
            // unnamed series.
            if (parent < 0 && level != Patient)
                parent = AddUnnamed(level - 1);
            AddChain(i, level, parent);
        }
    }
}

int TDicomDirTree::AddNode(int record, int level, int parent)
{
    // Callers get an index and no reference, because m_nodes may move when it grows.
    const int node = GetCount();
    m_nodes.push_back(
        {record < 0 ? nullptr : &m_sequence->GetItem(record), static_cast<Level>(level), parent, {}});
    (parent < 0 ? m_patients : m_nodes[parent].children).push_back(node);
    if (record >= 0)
        m_records[record].node = node;
    return node;
}

// The record and those that follow it by their links, then what lies below each. A record that was reached
// before stays where it is, and ends the chain.
void TDicomDirTree::AddChain(int record, int level, int parent)
{
    std::vector<int> added;
    std::unordered_set<int> passedOver; // links of damaged media lead in circles
    while (record >= 0) {
        // Records of another level are passed over, and passedOver ends a circle such as 3, 5, 3.
        // For records of the right level the node number does that.
        const Record& current = m_records[record];
        if (current.level == level) {
            if (current.node >= 0)
                break;
            AddNode(record, level, parent);
            added.push_back(record);
        } else if (!passedOver.insert(record).second) {
            break;
        }
        record = current.next;
    }
    // Only levels recurse, never the links of a chain, so at most four calls are nested however
    // many records there are.
    if (level < Image)
        for (const int above : added)
            AddChain(m_records[above].lower, level + 1, m_records[above].node);
}

int TDicomDirTree::AddUnnamed(int level)
{
    // For a lone image this makes a patient, then a study, then the series, all without records.
    return AddNode(-1, level, level == Patient ? -1 : AddUnnamed(level - 1));
}

std::vector<int> TDicomDirTree::CollectImages(int node) const
{
    // An image stands for itself, so a single image and a whole patient can be asked for alike.
    if (m_nodes[node].level == Image)
        return {node};
    std::vector<int> images;
    for (const int child : m_nodes[node].children) {
        const std::vector<int> below = CollectImages(child);
        images.insert(images.end(), below.begin(), below.end());
    }
    return images;
}
