// Data sets and sequences: the tree of a DICOM object.
#pragma once

#include "foundation/dicom/Element.h"

#include <vector>

// An ordered list of elements that it owns. The order is that of insertion until Sort.
class TDataset
{
public:
    TDataset();
    ~TDataset();
    TDataset(const TDataset&) = delete;
    TDataset& operator=(const TDataset&) = delete;
    std::unique_ptr<TDataset> Clone() const;

    int GetCount() const { return static_cast<int>(m_elements.size()); }
    TElement& GetElement(int index) const; // raises EListError
    TElement* Find(DicomTag tag) const;    // the first with that tag, or null
    auto begin() const { return m_elements.begin(); }
    auto end() const { return m_elements.end(); }

    TElement& Add(std::unique_ptr<TElement> element);
    // Replaces an element of the same tag, or inserts the new one where its tag belongs.
    TElement& Put(std::unique_ptr<TElement> element);
    std::unique_ptr<TElement> Take(int index);
    bool Remove(DicomTag tag);
    void Clear();
    void Sort();

    // Short ways for the usual things. A missing, empty or unreadable value gives the default.
    QString GetString(DicomTag tag, const QString& missing = {}) const; // trimmed
    std::int64_t GetInt(DicomTag tag, std::int64_t missing = 0, int index = 0) const;
    double GetFloat(DicomTag tag, double missing = 0, int index = 0) const;
    TSequence* GetSequence(DicomTag tag) const;
    bool HasValue(DicomTag tag) const;

    // Change the element, or add it at its place. The dictionary gives the representation.
    void SetString(DicomTag tag, const QString& text);
    void SetInt(DicomTag tag, std::int64_t value);
    void SetFloat(DicomTag tag, double value);
    // The sequence of the tag, made when missing.
    TSequence& MakeSequence(DicomTag tag);

    // The value of (0008,0005) that texts of this data set are written in; an item has its parent's unless it
    // names one. Writing another value converts the texts there are. A text that doesn't fit turns all of
    // them to UTF-8.
    QByteArray GetCharacterSet() const;

    // Where the item's tag stood in the file: what the links of a DICOMDIR point to.
    std::uint64_t GetFilePosition() const { return m_filePosition; }

private:
    friend class TElement;
    friend class TSequence;
    friend class TDicomObject;
    friend class TDicomReader;
    friend class TDicomWriter;

    TElement& Insert(std::size_t index, std::unique_ptr<TElement> element);
    void SetParent(TDataset* parent);
    TDataset& GetCharacterSetOwner();
    // Converts the texts, unless one doesn't fit, and answers the set that they are in now.
    QByteArray ChangeCharacterSet(const QByteArray& characterSet);
    bool ConvertTexts(const QByteArray& from, const QByteArray& to);
    QByteArray EncodeText(const QString& text);
    bool HasPlainTexts() const;

    // Called before the data set is written: other programs must know in which set its texts are.
    void NameCharacterSet();
    void SortAll();

    std::vector<std::unique_ptr<TElement>> m_elements;
    TDataset* m_parent = nullptr;
    QByteArray m_characterSet;      // of the texts while neither this data set nor a parent names one
    bool m_undefinedLength = false; // an item read with undefined length
    std::uint64_t m_filePosition = 0;
};

// The items of a sequence element.
class TSequence
{
public:
    TSequence();
    ~TSequence();
    TSequence(const TSequence&) = delete;
    TSequence& operator=(const TSequence&) = delete;
    std::unique_ptr<TSequence> Clone() const;

    int GetCount() const { return static_cast<int>(m_items.size()); }
    TDataset& GetItem(int index) const; // raises EListError
    auto begin() const { return m_items.begin(); }
    auto end() const { return m_items.end(); }

    TDataset& Add(std::unique_ptr<TDataset> item = std::make_unique<TDataset>());
    std::unique_ptr<TDataset> Take(int index);

private:
    friend class TElement;
    friend class TDicomReader;
    friend class TDicomWriter;

    void SetOwner(TDataset* owner);

    std::vector<std::unique_ptr<TDataset>> m_items;
    TDataset* m_owner = nullptr; // the data set whose element holds this sequence
    bool m_undefinedLength = false;
};
