/*
 * Builds an SRDocument from a DICOM dataset in two passes over the content tree. The first pass
 * creates the items, numbers them and has the row of each value type read the value; the second
 * follows references between items, which may point forward and so need the finished tree. The
 * facts about the whole document are copied before that. Trouble on the way doesn't stop the
 * reading but sets isIncomplete, which stays set once it is true.
 */
#include "data/reports/StructuredReport.h"

#include "data/reports/ValueTypes.h"
#include "foundation/dicom/Dataset.h"
#include "interfaces/DataItem.h"
#include "interfaces/SourceFile.h"

namespace {

// The index of a term in the list is the value of the enum, so both must keep the same order:
// "CONTAINS" is at 1, as is RelationshipType::Contains. Terms that aren't listed give None and
// don't mark the document as incomplete.
RelationshipType ToRelationship(const QString& term)
{
    // The first entry only holds the place of None. The test for an empty term keeps it from being
    // matched.
    static constexpr const char* kTerms[] = {"", "CONTAINS", "HAS PROPERTIES", "HAS OBS CONTEXT",
        "HAS ACQ CONTEXT", "INFERRED FROM", "SELECTED FROM", "HAS CONCEPT MOD"};
    const auto found = std::ranges::find_if(
        kTerms, [&](const char* known) { return !term.isEmpty() && term == QLatin1String(known); });
    return found == std::end(kTerms) ? RelationshipType::None : static_cast<RelationshipType>(found - kTerms);
}

// Walks down one level for each number. 1.3.2 starts at the root, takes its third child and then
// the second child of that. It is a template so that the same walk serves the const Find and
// Resolve, which changes the item it finds.
template <class Item> Item* FindItem(Item& root, const std::vector<int>& position)
{
    // There is just one root, so a path has to begin with 1. An empty path is refused here too,
    // before its first element is read.
    if (position.empty() || position[0] != 1)
        return nullptr;
    Item* item = &root;
    for (const int place : std::span(position).subspan(1)) {
        // Places come from the data and count from 1, so both ends are checked before the index is
        // used.
        if (place < 1 || place > std::ssize(item->children))
            return nullptr;
        item = &item->children[place - 1];
    }
    return item;
}

// Read must have gone through the whole tree before Resolve starts. One Reader serves one
// document, since the count of items runs on across all calls of Read.
class Reader
{
public:
    explicit Reader(SRDocument& document)
        : m_document(document)
    {
    }

    // Items that can't be read keep their places, too, since references count them.
    void Read(const TDataset& data, ContentItem& item)
    {
        // The presence of an identifier decides, whatever the value type says.
        const bool isReference = data.Find(tag::ReferencedContentItemIdentifier) != nullptr;
        // Counted before the children, so numbers follow reading order: the root is 1, its first
        // child 2, and that child's own children come before its next sibling.
        item.number = ++m_count;
        item.relationship = ToRelationship(data.GetString(tag::RelationshipType));
        item.type = isReference ? ValueType::ByReference : ToValueType(data.GetString(tag::ValueType));
        item.name = ReadCode(data, tag::ConceptNameCodeSequence);
        item.observed = data.GetString(tag::ObservationDateTime);
        if (!GetRow(item.type).read(data, item))
            m_document.isIncomplete = true;

        const TSequence* content = data.GetSequence(tag::ContentSequence);
        if (!content)
            return;
        // Sized once, before the recursion, so that the references to children handed down stay
        // valid.
        item.children.resize(content->GetCount());
        for (int i = 0; i < content->GetCount(); ++i)
            Read(content->GetItem(i), item.children[i]);
    }

    // Looks up what references stand for. One that leads to itself, or to an item that it is a part of, leads
    // nowhere.
    void Resolve(ContentItem& item, std::vector<int>& place)
    {
        // "place" is the path of this item. An item at 1.2.1 that refers to 1.2 has its target's
        // path as the beginning of its own, so it is a loop; a reference to 1.3 is none. The sizes
        // are compared first because std::equal would otherwise read beyond the end of "place". An
        // empty position also counts as a loop.
        if (item.type == ValueType::ByReference) {
            const bool isLoop = item.position.size() <= place.size()
                && std::equal(item.position.begin(), item.position.end(), place.begin());
            if (ContentItem* target = isLoop ? nullptr : FindItem(m_document.root, item.position)) {
                target->isReferenceTarget = true;
                item.referencedNumber = target->number;
            } else {
                // referencedNumber stays 0, and ShowLink then says that the item is missing.
                m_document.isIncomplete = true;
            }
        }
        // Starts at 0 because it is raised before each child, so the first child gets 1. The pop
        // below restores the path for the caller's next sibling.
        place.push_back(0);
        for (ContentItem& child : item.children) {
            ++place.back();
            Resolve(child, place);
        }
        place.pop_back();
    }

private:
    SRDocument& m_document;
    int m_count = 0;
};

std::vector<VerifyingObserver> ReadObservers(const TDataset& data)
{
    std::vector<VerifyingObserver> observers;
    if (const TSequence* sequence = data.GetSequence(tag::VerifyingObserverSequence))
        for (const auto& item : *sequence)
            observers.push_back({item->GetString(tag::VerificationDateTime),
                item->GetString(tag::VerifyingObserverName), item->GetString(tag::VerifyingOrganization)});
    return observers;
}

// Collects the classes of all objects below the studies and series of a reference.
void AddClasses(const TDataset& data, QStringList& classes)
{
    // One entry for each object, so a class that occurs several times is listed several times.
    if (data.HasValue(tag::ReferencedSOPClassUID))
        classes << data.GetString(tag::ReferencedSOPClassUID);
    for (const DicomTag below : {tag::ReferencedSeriesSequence, tag::ReferencedSOPSequence})
        if (const TSequence* sequence = data.GetSequence(below))
            for (const auto& item : *sequence)
                AddClasses(*item, classes);
}

QStringList ReadPredecessors(const TDataset& data)
{
    QStringList classes;
    if (const TSequence* sequence = data.GetSequence(tag::PredecessorDocumentsSequence))
        for (const auto& item : *sequence)
            AddClasses(*item, classes);
    return classes;
}

}

const ContentItem* SRDocument::Find(const std::vector<int>& position) const
{
    return FindItem(root, position);
}

SRDocument ReadReport(const TDataset& data, bool isWhole)
{
    SRDocument document;
    const std::pair<QString SRDocument::*, DicomTag> texts[] = {
        {&SRDocument::sopClassUID, tag::SOPClassUID},
        {&SRDocument::patientName, tag::PatientName},
        {&SRDocument::patientID, tag::PatientID},
        {&SRDocument::patientBirthDate, tag::PatientBirthDate},
        {&SRDocument::patientSex, tag::PatientSex},
        {&SRDocument::referringPhysician, tag::ReferringPhysicianName},
        {&SRDocument::manufacturer, tag::Manufacturer},
        {&SRDocument::completionFlag, tag::CompletionFlag},
        {&SRDocument::completionFlagDescription, tag::CompletionFlagDescription},
        {&SRDocument::verificationFlag, tag::VerificationFlag},
        {&SRDocument::contentDate, tag::ContentDate},
        {&SRDocument::contentTime, tag::ContentTime},
    };
    for (const auto& [text, tag] : texts)
        document.*text = data.GetString(tag);
    document.predecessors = ReadPredecessors(data);
    document.verifyingObservers = ReadObservers(data);

    Reader reader(document);
    reader.Read(data, document.root);
    // Resolve expects the path of the item that it is given, and the root's path is 1.
    std::vector<int> place{1};
    reader.Resolve(document.root, place);
    // A report without content may be whole, as some have nothing but a title. It was cut off when the flag
    // is missing that every report has just before the content.
    const bool isCutOff = document.root.children.empty() && !data.HasValue(tag::VerificationFlag);
    // Adds to what both passes have found; a plain assignment would lose it.
    document.isIncomplete |= !isWhole || isCutOff;
    return document;
}

SRDocument ReadReport(IDataItem& item)
{
    const TDataset* data = DatasetOf(&item);
    const auto* source = Supports<ISourceFile>(&item);
    // A source that can't tell whether it is whole is taken as whole. Without a dataset the result
    // is an empty document marked as incomplete.
    return data ? ReadReport(*data, !source || source->IsWhole()) : SRDocument{.isIncomplete = true};
}
