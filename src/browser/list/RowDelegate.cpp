/*
 * Paints the rows of a browser and tells their height and tool tips. The depth of a row picks the
 * header whose columns it shows, and ForEachCell turns these into rectangles for both paint and
 * helpEvent, so that a tool tip matches the cell under the pointer. CellWidth scales stored widths
 * with the height of the text, and ColumnWidth is the way back from the screen. The geometry
 * follows the font of the view, even for rows that FontOf gives a smaller one.
 */
#include "browser/list/RowDelegate.h"
#include "foundation/texts/DisplayText.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QHelpEvent>
#include <QPainter>
#include <QToolTip>

namespace {

constexpr int kUsualTextHeight = 16; // for which the widths of columns are meant
constexpr int kCellMargin = 3;       // as in the headers

// A font lower than 16 pixels counts as 16, so small fonts don't make columns narrower than their
// stored widths; one of 24 makes them half as wide again.
int TextHeight(const QFont& font)
{
    return std::max(QFontMetrics(font).height(), kUsualTextHeight);
}

// Paints an icon. On a selected row its lines have the colour of the texts.
void PaintIcon(QPainter& painter, const QRect& place, const QIcon& icon, const QStyleOptionViewItem& option)
{
    QPixmap picture = icon.pixmap(place.size());
    if (option.state.testFlag(QStyle::State_Selected) && !picture.isNull()) {
        QPainter tint(&picture);
        // SourceIn keeps the transparency of the icon and replaces its colours, so only its lines
        // are tinted and not the square around them.
        tint.setCompositionMode(QPainter::CompositionMode_SourceIn);
        tint.fillRect(picture.rect(), option.palette.color(QPalette::HighlightedText));
    }
    // On a screen with a pixel ratio of 2, a pixmap of 32 pixels covers only 16 units. Centring
    // needs the latter, and also copes with an icon smaller than its place.
    QRect middle(QPoint(), picture.deviceIndependentSize().toSize());
    middle.moveCenter(place.center());
    painter.drawPixmap(middle.topLeft(), picture);
}

// Refers to a column of the list given to ForEachCell and mustn't be kept longer than that list.
struct Cell
{
    QRect rect;
    const TTagItem& column;
};

// Visits the visible cells from left to right, after the icon and a gap of 4. With a text height
// of 16 and a row starting at 0, columns of 50, hidden and 80 give cells at 20 and 70.
template <class Visit>
void ForEachCell(const TTagItems& columns, const QRect& row, const QFont& font, Visit visit)
{
    int x = row.left() + TRowDelegate::IconSize(font) + 4;
    for (const TTagItem& column : columns) {
        const int width = TRowDelegate::CellWidth(column, font);
        if (width > 0)
            visit(Cell{{x, row.top(), width, row.height()}, column});
        x += width;
    }
}

}

TRowDelegate::TRowDelegate(const TStudyRows& rows, QObject* parent)
    : QStyledItemDelegate(parent)
    , m_rows(rows)
{
}

int TRowDelegate::IconSize(const QFont& font)
{
    return TextHeight(font);
}

int TRowDelegate::RowHeight(const QFont& font)
{
    // Dividing and multiplying by 2 makes the height even: 16 gives 21 and then 20.
    return TextHeight(font) * 4 / 3 / 2 * 2;
}

int TRowDelegate::CellWidth(const TTagItem& column, const QFont& font)
{
    constexpr int kWidest = 4000; // pixels; a stored layout may say more
    // The stored width is limited before it is scaled, so 0 counts as 5. At a text height of 24, a
    // width of 100 becomes 150 pixels.
    return column.visible ? std::clamp(column.headerWidth, 5, kWidest) * TextHeight(font) / kUsualTextHeight
                          : 0;
}

int TRowDelegate::ColumnWidth(int cellWidth, const QFont& font)
{
    const int height = TextHeight(font);
    // Rounds up, because CellWidth rounds down. At a text height of 20, a width of 81 is 101
    // pixels on the screen, and (1616 + 19) / 20 is 81 again; rounding down would give 80, and the
    // column would shrink each time it is stored.
    return (cellWidth * kUsualTextHeight + height - 1) / height;
}

const TTagItems& TRowDelegate::ColumnsOf(const TQuerySet& row) const
{
    const BrowserLayout& layout = m_rows.GetLayout();
    // The row must lie at a depth for which this view has a header, as the optional is read
    // without a test. The result refers into the layout and lasts no longer than that does.
    return layout.headers[*HeaderOfDepth(layout.viewKind, RowDepth(row) - 1)];
}

QFont TRowDelegate::FontOf(const TQuerySet& row, const QFont& font) const
{
    QFont result = font;
    // Only rows below the top ones have a grandparent and get the smaller font. QFontInfo is asked
    // because a font set in pixels has no point size of its own.
    if (m_rows.GetLayout().options.testFlag(dsIncreaseFontSize) && row.parent->parent)
        result.setPointSizeF(QFontInfo(font).pointSizeF() - 1);
    return result;
}

QColor TRowDelegate::TextColour(const TQuerySet& row, const QStyleOptionViewItem& option) const
{
    const bool isSelected = option.state.testFlag(QStyle::State_Selected);
    const BrowserLayout& layout = m_rows.GetLayout();
    // Comes before the test for the selection, so archived rows keep a colour of their own when
    // selected. A selected row counts as dark, whatever the base colour.
    if (IsArchived(row)) {
        const bool isDark = isSelected || option.palette.base().color().lightness() < 128;
        return isDark ? QColor(Qt::cyan).lighter(170) : option.palette.color(QPalette::Link);
    }
    if (isSelected)
        return option.palette.color(QPalette::HighlightedText);
    const bool isDimmed = layout.options.testFlag(dsHeaderHighlight)
        && HeaderOfDepth(layout.viewKind, RowDepth(row) - 1) != m_currentHeader;
    return option.palette.color(isDimmed ? QPalette::PlaceholderText : QPalette::Text);
}

void TRowDelegate::PaintLevel(
    QPainter& painter, const QRect& place, const TQuerySet& row, const QStyleOptionViewItem& option) const
{
    // In the hidden phase of the blinking a row at work gets no icon at all, nor the cross below.
    if (!m_isBlinkShown && (row.moveState == msPending || row.findState == FindState::Running))
        return;
    // The header index less one is the line of the table; 0 and 1 both lead to the first line. The
    // second entry of a line is for an open row and differs only for folders.
    const int level = std::max(0, *HeaderOfDepth(m_rows.GetLayout().viewKind, RowDepth(row) - 1) - 1);
    static const char* const kIcons[][2] = {{"im-user", "im-user"}, {"folder", "folder-open"},
        {"view-list-icons", "view-list-icons"}, {"image-x-generic", "image-x-generic"}};
    // Where patients have no rows of their own, the top rows are studies.
    const bool isTopStudy = m_rows.GetLayout().viewKind == vkPatientStudyView && !row.parent->parent;
    const QIcon icon = QIcon::fromTheme(
        QLatin1String(kIcons[isTopStudy ? 1 : level][option.state.testFlag(QStyle::State_Open)]));
    PaintIcon(painter, place, icon, option);
    if (row.findState == FindState::Failed) {
        // The cross covers the lower right quarter: on an icon of 16 pixels it is 8 wide, with
        // lines of 2.
        const QRect corner = place.adjusted(place.width() / 2, place.height() / 2, 0, 0);
        painter.save();
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(QColor(0xE0, 0x3C, 0x3C), std::max(2, place.width() / 8)));
        painter.drawLine(corner.topLeft(), corner.bottomRight());
        painter.drawLine(corner.topRight(), corner.bottomLeft());
        painter.restore();
    }
}

void TRowDelegate::paint(
    QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    const TQuerySet& row = *m_rows.GetRow(index);
    const QStyle* style = option.widget ? option.widget->style() : QApplication::style();
    // The background with selection and hover goes first, since everything else is painted over
    // it.
    style->drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, option.widget);

    const int iconSize = IconSize(option.font);
    PaintLevel(*painter,
        {option.rect.left(), option.rect.top() + (option.rect.height() - iconSize) / 2, iconSize, iconSize},
        row, option);

    const QFont font = FontOf(row, option.font);
    const QFontMetrics metrics(font);
    painter->save();
    painter->setFont(font);
    painter->setPen(TextColour(row, option));
    // The cells are measured with the font of the view, not with the smaller one that the texts
    // may have; helpEvent does the same.
    ForEachCell(ColumnsOf(row), option.rect, option.font, [&](const Cell& cell) {
        const QRect place = cell.rect.adjusted(kCellMargin, 0, -kCellMargin, 0);
        const Qt::Alignment alignment = cell.column.alignment == alRight ? Qt::AlignRight
            : cell.column.alignment == alCenter                          ? Qt::AlignHCenter
                                                                         : Qt::AlignLeft;
        // Line breaks in a value become spaces before it is cut to the width of the cell, as a row
        // shows a single line.
        const QString text =
            metrics.elidedText(CellText(row, cell.column).simplified(), Qt::ElideRight, place.width());
        painter->drawText(place, alignment | Qt::AlignVCenter | Qt::TextSingleLine, text);
    });
    painter->restore();

    if (option.state.testFlag(QStyle::State_HasFocus)) {
        QStyleOptionFocusRect focus;
        // Copies just the part that both kinds of option share, such as rectangle, state and
        // palette. The frame then leaves out the icon.
        focus.QStyleOption::operator=(option);
        focus.backgroundColor = option.palette.color(QPalette::Base);
        focus.rect.adjust(iconSize + 2, 0, 0, 0);
        style->drawPrimitive(QStyle::PE_FrameFocusRect, &focus, painter, option.widget);
    }
}

QSize TRowDelegate::sizeHint(const QStyleOptionViewItem& option, const QModelIndex&) const
{
    // The cells are laid out by ForEachCell, so only the height matters here. It is taken from the
    // view's font for rows of all levels.
    return {0, RowHeight(option.font)};
}

bool TRowDelegate::helpEvent(
    QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option, const QModelIndex& index)
{
    if (event->type() != QEvent::ToolTip || !index.isValid())
        return false;
    // The tool tip has the text that doesn't fit into its cell, and on the icon what went wrong.
    const TQuerySet& row = *m_rows.GetRow(index);
    const QFont font = FontOf(row, view->font());
    QString text = event->pos().x() < option.rect.left() + IconSize(view->font()) ? row.problem : QString();
    ForEachCell(ColumnsOf(row), option.rect, view->font(), [&](const Cell& cell) {
        const QString content = CellText(row, cell.column);
        // Must measure as paint does, with the font of the row and both margins: a cell of 100
        // pixels has room for 94.
        if (cell.rect.contains(event->pos())
            && QFontMetrics(font).horizontalAdvance(content) > cell.rect.width() - 2 * kCellMargin)
            text = content;
    });
    QToolTip::showText(event->globalPos(), ToolTipText(text), view);
    return true;
}
