// The elements of a DICOM object as a tree.
#pragma once

#include "foundation/dicom/Tag.h"

#include <QAbstractItemModel>

class IDataItem;
class TDataset;
class TElement;

// Below a sequence stand the elements of all its items, one after the other. Rows are made when their
// sequence is unfolded: objects with hundreds of frames have a hundred thousand.
class THeaderModel : public QAbstractItemModel
{
    Q_OBJECT
public:
    enum Column
    {
        Tag,
        Representation,
        Length,
        Description,
        Value,
        ColumnCount
    };

    explicit THeaderModel(QObject* parent);
    ~THeaderModel() override;

    // Keeps the item. Null, or an item without header, leaves the table empty.
    void SetItem(const std::shared_ptr<IDataItem>& item);
    const std::shared_ptr<IDataItem>& GetItem() const { return m_item; }

    // Where a row stands, to find it again in another object; not valid when that has no such row.
    struct Step
    {
        int item; // of the sequence
        DicomTag tag;
    };
    using Path = std::vector<Step>;
    Path PathOf(QModelIndex index) const;
    QModelIndex Find(const Path& path);
    // Sequences say whether they are unfolded.
    void SetUnfolded(const QModelIndex& index, bool unfolded);

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& child) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    bool hasChildren(const QModelIndex& parent = {}) const override;
    bool canFetchMore(const QModelIndex& parent) const override;
    void fetchMore(const QModelIndex& parent) override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;
    QVariant data(const QModelIndex& index, int role) const override; // EditRole: the whole value
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

private:
    struct Node
    {
        const TElement* element = nullptr; // null in the root
        Node* parent = nullptr;
        int row = 0;
        int item = 0; // of the parent's sequence
        bool isFetched = false;
        bool isUnfolded = false;
        std::vector<std::unique_ptr<Node>> children{};
    };

    Node& NodeOf(const QModelIndex& index) const;
    static std::vector<std::unique_ptr<Node>> MakeChildren(Node& parent);
    static void AddElements(
        Node& parent, const TDataset& data, int item, std::vector<std::unique_ptr<Node>>& list);

    std::shared_ptr<IDataItem> m_item;
    std::unique_ptr<Node> m_root;
};

// The texts of an element's cells.
QString DescribeElement(const TElement& element);
QString ElementValueText(const TElement& element);
