/*
 * Keeps a tree of data sets, elements and sequences in which each text can be decoded while parts
 * come, go and move. Elements enter through Insert, which sets their owner, and Take hands them
 * out again; a sequence passes its owner on to its items as their parent. The parent links serve
 * the lookup of the character set: the nearest data set upward that names one decides, and if none
 * does, m_characterSet of the topmost. Whatever changes that set has to convert the texts below it
 * as well, which ConvertTexts does.
 */
#include "foundation/dicom/Dataset.h"

#include "foundation/dicom/CharacterSet.h"
#include "foundation/dicom/DicomException.h"

#include <algorithm>

namespace {

// A const list still gives a changeable object, because the constness of the list doesn't reach
// what its pointers own. The test for a negative index must come before the cast, which would turn
// -1 into a huge number.
template <class List> auto& CheckedAt(const List& list, int index)
{
    if (index < 0 || std::size_t(index) >= list.size())
        throw EListError(QStringLiteral("ListIndexError"));
    return *list[index];
}

template <class List> auto TakeAt(List& list, int index)
{
    CheckedAt(list, index);
    auto taken = std::move(list[index]);
    list.erase(list.begin() + index);
    return taken;
}

}

// New data sets write their texts in UTF-8, which is what ISO_IR 192 stands for.
// TDicomObject::Clear replaces this by the default set.
TDataset::TDataset()
    : m_characterSet(QByteArrayLiteral("ISO_IR 192"))
{
}

TDataset::~TDataset() = default;

std::unique_ptr<TDataset> TDataset::Clone() const
{
    auto copy = std::make_unique<TDataset>();
    // The copy has no parent to ask, so it takes the inherited set along. This must precede the
    // elements: when (0008,0005) with the same value is added, ChangeCharacterSet then sees no
    // difference and leaves the texts alone.
    copy->m_characterSet = GetCharacterSet();
    copy->m_undefinedLength = m_undefinedLength;
    copy->m_filePosition = m_filePosition;
    copy->m_elements.reserve(m_elements.size());
    for (const auto& element : m_elements)
        copy->Add(element->Clone());
    return copy;
}

TElement& TDataset::GetElement(int index) const
{
    return CheckedAt(m_elements, index);
}

// Looks at one element after the other, since the list needn't be sorted.
TElement* TDataset::Find(DicomTag tag) const
{
    for (const auto& element : m_elements)
        if (element->GetTag() == tag)
            return element.get();
    return nullptr;
}

// The texts are converted before the element is in the list, because GetCharacterSet must still
// answer the set they were written in. The result refers to the element itself and not to its
// place in the vector, so it stays valid when SetOwner leads to further insertions.
TElement& TDataset::Insert(std::size_t index, std::unique_ptr<TElement> element)
{
    if (element->GetTag() == tag::SpecificCharacterSet)
        element->SetRawData(ChangeCharacterSet(element->GetRawData()));
    TElement& inserted = **m_elements.insert(m_elements.begin() + index, std::move(element));
    inserted.SetOwner(this);
    return inserted;
}

TElement& TDataset::Add(std::unique_ptr<TElement> element)
{
    return Insert(m_elements.size(), std::move(element));
}

// The new element goes in before the former one is erased: if both are (0008,0005), the former
// still tells Insert from which set to convert. Without a former element the place is before the
// first greater tag, so 20 put into 10, 30 gives 10, 20, 30. In an unsorted list that is merely
// the first greater one met.
TElement& TDataset::Put(std::unique_ptr<TElement> element)
{
    const DicomTag tag = element->GetTag();
    const auto same = std::ranges::find(m_elements, tag, [](const auto& other) { return other->GetTag(); });
    if (same != m_elements.end()) {
        const TElement* former = same->get();
        TElement& inserted = Insert(same - m_elements.begin(), std::move(element));
        // The former element may have moved: for a text that the character set lacks, Insert adds an element
        // that names another set.
        std::erase_if(m_elements, [&](const auto& other) { return other.get() == former; });
        return inserted;
    }
    const auto next =
        std::ranges::find_if(m_elements, [&](const auto& other) { return other->GetTag() > tag; });
    return Insert(next - m_elements.begin(), std::move(element));
}

std::unique_ptr<TElement> TDataset::Take(int index)
{
    // The texts keep their bytes when the element that names their set goes. The set is therefore
    // remembered first, for a data set that has no parent to ask.
    if (GetElement(index).GetTag() == tag::SpecificCharacterSet)
        m_characterSet = GetCharacterSet();
    std::unique_ptr<TElement> taken = TakeAt(m_elements, index);
    taken->SetOwner(nullptr);
    return taken;
}

// Goes through Take, so that removing (0008,0005) leaves its value in m_characterSet. Of several
// elements with the tag only the first goes.
bool TDataset::Remove(DicomTag tag)
{
    const auto found =
        std::ranges::find(m_elements, tag, [](const auto& element) { return element->GetTag(); });
    if (found == m_elements.end())
        return false;
    Take(static_cast<int>(found - m_elements.begin()));
    return true;
}

void TDataset::Clear()
{
    m_elements.clear();
}

// Stable, so that among elements of the same tag Find still meets the same one first.
void TDataset::Sort()
{
    std::ranges::stable_sort(m_elements, {}, [](const auto& element) { return element->GetTag(); });
}

// A value of blanks alone has a length and therefore gives an empty string, not the default. An
// element that holds no text gives the default.
QString TDataset::GetString(DicomTag tag, const QString& missing) const
{
    const TElement* element = Find(tag);
    if (!element || element->GetValueLength() == 0 || !IsTextVR(element->GetVR()))
        return missing;
    return element->GetAsString().trimmed();
}

std::int64_t TDataset::GetInt(DicomTag tag, std::int64_t missing, int index) const
{
    const TElement* element = Find(tag);
    return element ? element->AsInt(index).value_or(missing) : missing;
}

double TDataset::GetFloat(DicomTag tag, double missing, int index) const
{
    const TElement* element = Find(tag);
    return element ? element->AsFloat(index).value_or(missing) : missing;
}

TSequence* TDataset::GetSequence(DicomTag tag) const
{
    const TElement* element = Find(tag);
    return element ? element->GetSequence() : nullptr;
}

// A sequence without items counts as having no value, like an element of length 0.
bool TDataset::HasValue(DicomTag tag) const
{
    const TElement* element = Find(tag);
    if (!element)
        return false;
    const TSequence* sequence = element->GetSequence();
    return sequence ? sequence->GetCount() > 0 : element->GetValueLength() > 0;
}

void TDataset::SetString(DicomTag tag, const QString& text)
{
    if (TElement* element = Find(tag))
        element->SetAsString(text);
    else
        Put(TElement::CreateFromString(tag, text));
}

// A new element gets its representation when it is made, so PixelRepresentation has to be set
// before the elements that depend on it. While it is missing they are made unsigned.
void TDataset::SetInt(DicomTag tag, std::int64_t value)
{
    TElement* element = Find(tag);
    if (!element) {
        // Elements that hold pixel values are signed when the pixels are.
        const bool isSigned = GetInt(tag::PixelRepresentation) != 0;
        element = &Put(TElement::CreateFromData(tag, {}, ResolveVR(DicomDictVR(tag), isSigned)));
    }
    element->SetIntValue(value);
}

void TDataset::SetFloat(DicomTag tag, double value)
{
    TElement* element = Find(tag);
    if (!element)
        element = &Put(TElement::CreateFromData(tag, {}));
    element->SetFloatValue(value);
}

// An element of this tag that holds no sequence is replaced by Put, and its value is lost.
TSequence& TDataset::MakeSequence(DicomTag tag)
{
    if (TSequence* sequence = GetSequence(tag))
        return *sequence;
    return *Put(TElement::CreateFromSequence(tag, std::make_unique<TSequence>())).GetSequence();
}

// Climbs until a data set names a set or has no parent. For an item in an item whose parents name
// none, this is the root.
TDataset& TDataset::GetCharacterSetOwner()
{
    TDataset* dataset = this;
    while (dataset->m_parent && !dataset->HasValue(tag::SpecificCharacterSet))
        dataset = dataset->m_parent;
    return *dataset;
}

QByteArray TDataset::GetCharacterSet() const
{
    const TDataset& owner = const_cast<TDataset*>(this)->GetCharacterSetOwner();
    const TElement* element = owner.Find(tag::SpecificCharacterSet);
    // The value is trimmed because DICOM pads to even lengths: "ISO 2022 IR 100" has 15 characters
    // and is stored with a blank behind it.
    return element && element->GetValueLength() > 0 ? element->GetRawData().trimmed() : owner.m_characterSet;
}

// The caller must store the answer as the value of (0008,0005), since the texts may already be in
// UTF-8 instead of the set asked for.
QByteArray TDataset::ChangeCharacterSet(const QByteArray& characterSet)
{
    const QByteArray current = GetCharacterSet();
    if (characterSet.trimmed() == current || ConvertTexts(current, characterSet))
        return characterSet;
    ConvertTexts(current, kUtf8CharacterSet);
    return kUtf8CharacterSet;
}

// Works in two passes, so that one text that doesn't fit leaves all of them as they were. Items
// that name their own set are passed over together with what is below them, and plain texts keep
// their bytes. Elements mustn't be removed between the passes, as the changes hold pointers to
// them.
bool TDataset::ConvertTexts(const QByteArray& from, const QByteArray& to)
{
    std::vector<std::pair<TElement*, QByteArray>> changes;
    const auto collect = [&](const auto& self, const TDataset& dataset) -> bool {
        for (const auto& element : dataset) {
            if (const TSequence* sequence = element->GetSequence()) {
                for (const auto& item : *sequence)
                    if (!item->HasValue(tag::SpecificCharacterSet) && !self(self, *item))
                        return false;
            } else if (IsTextVR(element->GetVR()) && !IsPlainText(element->GetRawData())) {
                auto bytes = EncodeDicomText(DecodeDicomText(element->GetRawData(), from), to);
                if (!bytes)
                    return false;
                changes.emplace_back(element.get(), std::move(*bytes));
            }
        }
        return true;
    };
    if (!collect(collect, *this))
        return false;
    for (auto& [element, bytes] : changes)
        element->SetRawData(std::move(bytes));
    return true;
}

// The set is changed where it is named or inherited from, so the parent's texts and those of
// sibling items are converted too. A Greek omega written into an item under an ISO_IR 100 parent
// turns the texts that share this set to UTF-8.
QByteArray TDataset::EncodeText(const QString& text)
{
    if (const auto bytes = EncodeDicomText(text, GetCharacterSet()))
        return *bytes;
    GetCharacterSetOwner().SetString(tag::SpecificCharacterSet, QString::fromLatin1(kUtf8CharacterSet));
    return text.toUtf8();
}

// Looks into all items, also those that name a set of their own.
bool TDataset::HasPlainTexts() const
{
    return std::ranges::all_of(m_elements, [](const auto& element) {
        if (const TSequence* sequence = element->GetSequence())
            return std::ranges::all_of(*sequence, [](const auto& item) { return item->HasPlainTexts(); });
        return !IsTextVR(element->GetVR()) || IsPlainText(element->GetRawData());
    });
}

void TDataset::NameCharacterSet()
{
    // An empty m_characterSet is the default set, which needs no name.
    if (!HasValue(tag::SpecificCharacterSet) && !m_characterSet.isEmpty() && !HasPlainTexts())
        SetString(tag::SpecificCharacterSet, QString::fromLatin1(m_characterSet));
}

void TDataset::SortAll()
{
    Sort();
    for (const auto& element : m_elements)
        if (const TSequence* sequence = element->GetSequence())
            for (const auto& item : *sequence)
                item->SortAll();
}

void TDataset::SetParent(TDataset* parent)
{
    // Read before m_parent changes, because the answer depends on the old parent. An item in
    // ISO_IR 100 that comes under a parent in ISO_IR 192 has its texts converted; one that names
    // its own set keeps them.
    const QByteArray current = GetCharacterSet();
    if (parent && !HasValue(tag::SpecificCharacterSet) && current != parent->GetCharacterSet()
        && !ConvertTexts(current, parent->GetCharacterSet())) {
        parent->GetCharacterSetOwner().SetString(
            tag::SpecificCharacterSet, QString::fromLatin1(kUtf8CharacterSet));
        ConvertTexts(current, kUtf8CharacterSet);
    }
    // A detached item can no longer inherit, so it remembers the set that its texts are in.
    if (!parent)
        m_characterSet = current;
    m_parent = parent;
}

TSequence::TSequence() = default;
TSequence::~TSequence() = default;

// The copy has no owner and its items have no parent until SetOwner is called. Until then each
// item knows its set from TDataset::Clone.
std::unique_ptr<TSequence> TSequence::Clone() const
{
    auto copy = std::make_unique<TSequence>();
    copy->m_undefinedLength = m_undefinedLength;
    copy->m_items.reserve(m_items.size());
    for (const auto& item : m_items)
        copy->m_items.push_back(item->Clone());
    return copy;
}

TDataset& TSequence::GetItem(int index) const
{
    return CheckedAt(m_items, index);
}

// The item mustn't be null. In a sequence that has no owner yet it stays without a parent, and
// SetOwner makes up for that later.
TDataset& TSequence::Add(std::unique_ptr<TDataset> item)
{
    m_items.push_back(std::move(item));
    if (m_owner)
        m_items.back()->SetParent(m_owner);
    return *m_items.back();
}

std::unique_ptr<TDataset> TSequence::Take(int index)
{
    std::unique_ptr<TDataset> taken = TakeAt(m_items, index);
    taken->SetParent(nullptr);
    return taken;
}

void TSequence::SetOwner(TDataset* owner)
{
    m_owner = owner;
    for (const auto& item : m_items)
        item->SetParent(owner);
}
