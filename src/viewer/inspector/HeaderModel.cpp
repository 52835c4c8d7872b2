/*
 * Turns a DICOM dataset into the rows of a tree and words their cells. SetItem makes the nodes of
 * the top level; those below a sequence are made by fetchMore, which the view calls on unfolding
 * and Find on its way down a path. An index carries a bare pointer to its node, and a node one to
 * its element, so the model keeps the item for as long as it shows its nodes. The functions before
 * the class's methods make the texts, which data() cuts for the table and gives whole to the
 * editor.
 */
#include "viewer/inspector/HeaderModel.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataItem.h"
#include "platform/Exception.h"
#include "platform/ValueText.h"
#include "viewer/ViewerTexts.h"

#include <QColor>

namespace {

constexpr int kMostValues = 256;        // of an element in its cell; look-up tables have 65,536
constexpr qsizetype kMostLetters = 300; // in the table; the editor has them all

constexpr QColor kSequence(0xD9, 0xA4, 0x6B);

QString Hex(uint value, int digits)
{
    // The width is a minimum, filled with zeros: 0x10 with 4 digits gives "0010".
    return QStringLiteral("%1").arg(value, digits, 16, QLatin1Char('0')).toUpper();
}

QString TagText(DicomTag tag)
{
    // The upper 16 bits are the group, the lower 16 the element: 0x00100020 becomes "(0010,0020)".
    return QStringLiteral("(%1,%2)").arg(Hex(tag >> 16, 4), Hex(tag & 0xFFFF, 4));
}

// The number with as few digits as tell it.
QString FloatText(const TElement& element, int index)
{
    const double value = element.GetFloatValue(index);
    if (element.GetVR() == VR::FD)
        return FloatToText(value);
    // The value was widened from a 32-bit float, so more digits would show noise: 0.1 would read
    // 0.10000000149. Digits are added until the text gives the same float again; 16777216 needs 8.
    // Nine are enough for any float, and that limit also ends the loop for NaN, which equals
    // nothing.
    for (int digits = 6;; ++digits) {
        const QString text = QString::number(value, 'g', digits);
        if (digits >= 9 || text.toFloat() == static_cast<float>(value))
            return text;
    }
}

QString JoinValues(const TElement& element, QString (*textOf)(const TElement&, int))
{
    // An empty value is not asked for its multiplicity and gives an empty text.
    const int count = element.GetValueLength() > 0 ? element.GetVM() : 0;
    QStringList texts;
    for (int i = 0; i < std::min(count, kMostValues); ++i)
        texts << textOf(element, i);
    // 65,536 values give 256 texts and the dots; exactly 256 give no dots. The backslash below is
    // DICOM's own separator.
    if (count > kMostValues)
        texts << QStringLiteral("...");
    return texts.join('\\');
}

QString BinaryText(const TElement& element)
{
    if (element.GetTag() == tag::RecognitionCode)
        return QString::fromLatin1(element.GetRawData());
    const QByteArray version =
        element.GetTag() == tag::FileMetaInformationVersion ? element.GetRawData() : QByteArray();
    // Other binary values end here too, with an empty cell. The bytes 0 and 1 give "$00, $01";
    // without the cast to uchar a byte above 7F could turn negative and print eight digits.
    if (version.size() < 2)
        return {};
    return QStringLiteral("$%1, $%2")
        .arg(Hex(static_cast<uchar>(version[0]), 2), Hex(static_cast<uchar>(version[1]), 2));
}

}

QString DescribeElement(const TElement& element)
{
    const uint group = element.GetTag() >> 16;
    const uint number = element.GetTag() & 0xFFFF;
    // Odd groups are private in DICOM. There (0009,0010) becomes "PRV Private Allocator 10" and
    // (0009,1001) "PRV Private Tag". The group length, number 0, must be tested first, or it would
    // pass for an allocator.
    if (group % 2 == 0)
        return element.GetDescription();
    if (number == 0 && element.GetVR() == VR::UL)
        return QStringLiteral("PRV Private Tag Group Length");
    return number < 0x0100 ? QStringLiteral("PRV Private Allocator ") + Hex(number & 0xFF, 2)
                           : QStringLiteral("PRV Private Tag");
}

QString ElementValueText(const TElement& element)
{
    try {
        switch (element.GetVR()) {
        case VR::FL:
        case VR::FD:
            return JoinValues(element, FloatText);
        case VR::SL:
        case VR::SS:
        case VR::UL:
        case VR::US:
            return JoinValues(
                element, [](const TElement& e, int i) { return QString::number(e.GetIntValue(i)); });
        case VR::AT:
            return JoinValues(element, [](const TElement& e, int i) { return TagText(e.GetTagValue(i)); });
        default:
            return IsTextVR(element.GetVR()) ? element.GetAsString() : BinaryText(element);
        }
    } catch (const Exception& error) { // a damaged value; the others are worth reading
        return error.Message();
    }
}

THeaderModel::THeaderModel(QObject* parent)
    : QAbstractItemModel(parent)
    , m_root(std::make_unique<Node>())
{
}

THeaderModel::~THeaderModel() = default;

void THeaderModel::SetItem(const std::shared_ptr<IDataItem>& item)
{
    // Indexes handed out earlier point to nodes that are destroyed here; the reset makes the views
    // drop them.
    beginResetModel();
    m_root = std::make_unique<Node>();
    m_item = item;
    if (const TDataset* data = DatasetOf(item.get()))
        AddElements(*m_root, *data, 0, m_root->children);
    // The root has no element, which MakeChildren would ask for its sequence. This mark makes
    // canFetchMore refuse the root.
    m_root->isFetched = true;
    endResetModel();
}

void THeaderModel::AddElements(
    Node& parent, const TDataset& data, int item, std::vector<std::unique_ptr<Node>>& list)
{
    // Rows count on through all items of a sequence: two items of three elements give rows 0 to 2
    // with item 0 and 3 to 5 with item 1. Each node has its own allocation, so pointers to it hold
    // when the list grows or moves.
    for (const auto& element : data)
        list.push_back(std::make_unique<Node>(Node{.element = element.get(),
            .parent = &parent,
            .row = static_cast<int>(list.size()),
            .item = item}));
}

std::vector<std::unique_ptr<THeaderModel::Node>> THeaderModel::MakeChildren(Node& parent)
{
    std::vector<std::unique_ptr<Node>> list;
    const TSequence* sequence = parent.element->GetSequence();
    for (int i = 0; sequence && i < sequence->GetCount(); ++i)
        AddElements(parent, sequence->GetItem(i), i, list);
    return list;
}

THeaderModel::Node& THeaderModel::NodeOf(const QModelIndex& index) const
{
    // An invalid index stands for the root, as usual in Qt models.
    return index.isValid() ? *static_cast<Node*>(index.internalPointer()) : *m_root;
}

THeaderModel::Path THeaderModel::PathOf(QModelIndex index) const
{
    Path path;
    // The walk goes upwards, so each step is put in front. An element in the second item of a
    // top-level sequence gives {0, tag of the sequence}, {1, tag of the element}. An invalid index
    // gives an empty path.
    for (; index.isValid(); index = index.parent()) {
        const Node& node = NodeOf(index);
        path.insert(path.begin(), {node.item, node.element->GetTag()});
    }
    return path;
}

QModelIndex THeaderModel::Find(const Path& path)
{
    QModelIndex found;
    // Children must be fetched before they are searched, since a sequence never unfolded has none
    // yet. The item is compared as well, because the same tag recurs in each item. A missing step,
    // like an empty path, gives an invalid index.
    for (const Step& step : path) {
        fetchMore(found);
        const auto& children = NodeOf(found).children;
        const auto child = std::ranges::find_if(children,
            [&](const auto& node) { return node->item == step.item && node->element->GetTag() == step.tag; });
        if (child == children.end())
            return {};
        found = createIndex((*child)->row, 0, child->get());
    }
    return found;
}

void THeaderModel::SetUnfolded(const QModelIndex& index, bool unfolded)
{
    // The view owns the state of the fold; this copy only serves the texts in data(), so the whole
    // row is announced as changed.
    NodeOf(index).isUnfolded = unfolded;
    Q_EMIT dataChanged(index.siblingAtColumn(0), index.siblingAtColumn(ColumnCount - 1));
}

QModelIndex THeaderModel::index(int row, int column, const QModelIndex& parent) const
{
    const auto& children = NodeOf(parent).children;
    return row >= 0 && row < std::ssize(children) ? createIndex(row, column, children[row].get())
                                                  : QModelIndex();
}

QModelIndex THeaderModel::parent(const QModelIndex& child) const
{
    Node* const parent = child.isValid() ? NodeOf(child).parent : nullptr;
    // A row of the top level has the root as parent, which must appear as an invalid index. Other
    // parents are always given in column 0, the only one with children.
    return parent && parent->element ? createIndex(parent->row, 0, parent) : QModelIndex();
}

int THeaderModel::rowCount(const QModelIndex& parent) const
{
    return parent.column() > 0 ? 0 : static_cast<int>(NodeOf(parent).children.size());
}

int THeaderModel::columnCount(const QModelIndex&) const
{
    return ColumnCount;
}

bool THeaderModel::hasChildren(const QModelIndex& parent) const
{
    const Node& node = NodeOf(parent);
    if (!node.element)
        return !node.children.empty();
    // The dataset answers here, not the list of nodes: a sequence of three items can be unfolded
    // though rowCount still says 0.
    const TSequence* sequence = node.element->GetSequence();
    return parent.column() == 0 && sequence && sequence->GetCount() > 0;
}

bool THeaderModel::canFetchMore(const QModelIndex& parent) const
{
    return !NodeOf(parent).isFetched && hasChildren(parent);
}

void THeaderModel::fetchMore(const QModelIndex& parent)
{
    if (!canFetchMore(parent))
        return;
    Node& node = NodeOf(parent);
    // Marked even if nothing comes of it, so that a sequence with nothing but empty items is not
    // asked again.
    node.isFetched = true;
    auto children = MakeChildren(node);
    if (children.empty())
        return;
    // The children are made beforehand because their number is needed here; the list may change
    // only between begin and end.
    beginInsertRows(parent, 0, static_cast<int>(children.size()) - 1);
    node.children = std::move(children);
    endInsertRows();
}

Qt::ItemFlags THeaderModel::flags(const QModelIndex& index) const
{
    const Qt::ItemFlags flags = QAbstractItemModel::flags(index);
    // The cell itself never has children, so the first column is asked whether this is a sequence
    // with items.
    const bool isText = index.column() == Value && !hasChildren(index.siblingAtColumn(0));
    return isText ? flags | Qt::ItemIsEditable : flags; // can be selected
}

QVariant THeaderModel::data(const QModelIndex& index, int role) const
{
    const Node& node = NodeOf(index);
    const TElement* element = node.element;
    const bool isSequence = element && element->GetVR() == VR::SQ;
    // An invalid index leads to the root and ends here.
    if (!element)
        return {};
    if (role == Qt::ForegroundRole && isSequence)
        return kSequence;
    if (role != Qt::DisplayRole && role != Qt::EditRole)
        return {};
    switch (index.column()) {
    case Tag:
        return TagText(element->GetTag());
    case Representation:
        return QString::fromLatin1(VRName(element->GetVR()).data(), 2);
    case Length:
        return isSequence ? QString::fromLatin1(node.isUnfolded ? "[-]" : "[+]")
                          : QString::number(element->GetValueLength());
    case Description:
        return DescribeElement(*element);
    case Value: {
        if (isSequence)
            return QString::fromLatin1(node.isUnfolded ? "(Expanded)" : "(Collapsed)");
        const QString text = ElementValueText(*element);
        // Cutting first spares simplified() the work on a long value. It then turns line breaks
        // into blanks, which keeps the cell to one line.
        return role == Qt::EditRole ? text : text.left(kMostLetters).simplified();
    }
    }
    return {};
}

QVariant THeaderModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    // In the order of Column; the test of the section below keeps the access from running past the
    // end.
    constexpr text::Number kTitles[] = {
        text::Tag, text::VR, text::ElementLength, text::ElementDescription, text::ElementValue};
    if (role != Qt::DisplayRole || orientation != Qt::Horizontal || section >= ColumnCount)
        return {};
    return Text(kTitles[section]);
}
