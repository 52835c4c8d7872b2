/*
 * Shows the DICOM header of the active image as a tree, with the path and size of its file above.
 * ShowView decides which item is shown, hands it to SetItem and its file name to ShowFile. SetItem
 * notes the selected and the topmost row as paths of tags, refills the model and looks these paths
 * up among the new rows. Folding is done by the view, whose signals pass each change on to the
 * model for the texts of the row.
 */
#include "viewer/inspector/HeaderInspector.h"

#include "foundation/files/FileUtilities.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesArea.h"

#include <QDesktopServices>
#include <QDir>
#include <QFileInfo>
#include <QFormLayout>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QToolButton>
#include <QUrl>

namespace {

// Shows the whole value, to be selected and copied.
class ValueDelegate : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    // The base class fills the line with the model's EditRole text, which is the value uncut.
    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&, const QModelIndex&) const override
    {
        auto* editor = new QLineEdit(parent);
        editor->setFrame(false);
        editor->setReadOnly(true);
        return editor;
    }
    // The base class would offer the text to the model when the editor closes; a header is never
    // written back.
    void setModelData(QWidget*, QAbstractItemModel*, const QModelIndex&) const override { }
};

// Whether the next image comes before anybody has read the header of this one. Frames of a film share theirs.
bool IsPassing(const IViewItem& view)
{
    // A view whose owner is no TSeriesArea does not count as playing. While 60 single images play,
    // the header stays empty; a film of 60 frames keeps its own.
    auto* area = dynamic_cast<TSeriesArea*>(view.GetOwner());
    const auto image = Supports<IImageItem>(view.GetDataItem());
    return area && area->GetCine().IsPlaying() && !(image && image->IsMultiFrame());
}

}

THeaderInspector::THeaderInspector(QWidget* parent)
    : QTreeView(parent)
    , m_model(new THeaderModel(this))
{
    setModel(m_model);
    setItemDelegateForColumn(THeaderModel::Value, new ValueDelegate(this));
    setEditTriggers(SelectedClicked | DoubleClicked);
    setExpandsOnDoubleClick(false); // it would do so in the first column only
    // A double click on a sequence with items only folds it, because the model's flags() does not
    // let its cells be edited.
    connect(this, &QTreeView::doubleClicked, this, &THeaderInspector::SwitchFold);
    setUniformRowHeights(true);
    setIndentation(12);
    setAlternatingRowColors(true);
    setTextElideMode(Qt::ElideRight);
    // Widths are counted in average letters, so they follow the font: at 7 pixels a letter the tag
    // gets 24 * 7 = 168. The value, as last column, takes the rest.
    const int letter = fontMetrics().averageCharWidth();
    for (const auto& [column, letters] :
        {std::pair(THeaderModel::Tag, 24), std::pair(THeaderModel::Representation, 5),
            std::pair(THeaderModel::Length, 12), std::pair(THeaderModel::Description, 34)})
        setColumnWidth(column, letters * letter);
    // These signals also come when SetItem expands rows, so the model's mark follows every change
    // of the fold.
    connect(
        this, &QTreeView::expanded, m_model, [this](const QModelIndex& i) { m_model->SetUnfolded(i, true); });
    connect(this, &QTreeView::collapsed, m_model,
        [this](const QModelIndex& i) { m_model->SetUnfolded(i, false); });
}

void THeaderInspector::SetItem(const std::shared_ptr<IDataItem>& item)
{
    if (item == m_model->GetItem())
        return;
    // An empty table has no place to note, so the paths from the last filled one stay. That
    // carries the place over the null item shown while a series plays.
    if (m_model->rowCount() > 0) {
        m_selected = m_model->PathOf(currentIndex());
        m_top = m_model->PathOf(indexAt({0, 0}));
    }
    m_model->SetItem(item);
    if (const QModelIndex same = m_model->Find(m_selected); same.isValid()) {
        // Find has already made the rows down to this one; the sequences above it must still be
        // opened for it to be seen.
        for (QModelIndex above = same.parent(); above.isValid(); above = above.parent())
            expand(above);
        setCurrentIndex(same);
    }
    // This comes last, because making a row current may itself scroll the table.
    ScrollTo(m_model->Find(m_top));
}

void THeaderInspector::ScrollTo(const QModelIndex& top)
{
    if (top.isValid())
        scrollTo(top, PositionAtTop);
    else
        scrollToTop();
}

bool THeaderInspector::SwitchFold(const QModelIndex& cell)
{
    // Only the first column has children in the model, whichever cell was clicked.
    const QModelIndex row = cell.siblingAtColumn(0);
    if (!m_model->hasChildren(row))
        return false;
    setExpanded(row, !isExpanded(row));
    return true;
}

void THeaderInspector::keyPressEvent(QKeyEvent* event)
{
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (!isEnter || !SwitchFold(currentIndex()))
        QTreeView::keyPressEvent(event);
}

THeaderInspectorForm::THeaderInspectorForm(QWidget* parent)
    : TExtForm(parent)
    , m_location(new QLabel(this))
    , m_size(new QLabel(this))
    , m_openFolder(new QToolButton(this))
    , m_inspector(new THeaderInspector(this))
{
    setObjectName(QStringLiteral("HeaderInspector"));
    setWindowTitle(Text(text::DICOMHeader));
    for (QLabel* label : {m_location, m_size}) {
        // Otherwise a path with angle brackets could be taken for rich text.
        label->setTextFormat(Qt::PlainText);
        label->setTextInteractionFlags(Qt::TextSelectableByMouse);
        // A long path must not force the form to be wide; the label ignores the width of its text.
        label->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    }
    m_openFolder->setIcon(QIcon::fromTheme(QStringLiteral("folder-open")));
    m_openFolder->setToolTip(Text(text::OpenTheFolder));
    connect(m_openFolder, &QToolButton::clicked, this, [this] { Guarded([this] { OpenFolder(); }); });

    auto* location = new QHBoxLayout;
    location->addWidget(m_location, 1);
    location->addWidget(m_openFolder);
    auto* file = new QFormLayout;
    file->addRow(Text(text::FileName), location);
    file->addRow(Text(text::SizeInBytes), m_size);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(file);
    layout->addWidget(m_inspector, 1);
    setMinimumSize(420, 260);
}

void THeaderInspectorForm::ShowView(const std::shared_ptr<IViewItem>& view)
{
    // Null goes through both calls below: the table empties, the labels clear and the button
    // hides.
    const auto item = view && !IsPassing(*view) ? view->GetDataItem() : nullptr;
    m_inspector->SetItem(item);
    ShowFile(item ? item->GetFileName() : QString());
}

void THeaderInspectorForm::ShowFile(const QString& fileName)
{
    m_fileName = fileName;
    const std::int64_t size = GetFileSize64(fileName);
    m_location->setText(QDir::toNativeSeparators(QDir::cleanPath(fileName)));
    m_size->setText(fileName.isEmpty()
            ? QString()
            : QStringLiteral("%1   (%2 Bytes)").arg(FormatFileSize(size), QLocale().toString(qint64(size))));
    m_openFolder->setVisible(!fileName.isEmpty());
}

void THeaderInspectorForm::OpenFolder()
{
    // The folder may have gone since the image was shown; then nothing opens.
    if (const QString folder = QFileInfo(m_fileName).path(); QFileInfo(folder).isDir())
        QDesktopServices::openUrl(QUrl::fromLocalFile(folder));
}
