/*
 * Draws the presets as small pictures of their film format and turns a press, drag and release of
 * the left button into Moved(from, to). The list doesn't reorder its own items: whoever receives
 * the signal moves the preset and calls Show again, which builds the items anew.
 */
#include "print/preview/PresetList.h"

#include "foundation/texts/DisplayText.h"
#include "print/dialogs/DisplayFormatPicture.h"

#include <QMouseEvent>
#include <QPainter>

namespace {

constexpr QSize kPictureSize(44, 56);

QIcon MakePicture(const QString& format, const QPalette& palette)
{
    QPixmap picture(kPictureSize);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    DrawDisplayFormat(painter, picture.rect(), Qt::black, palette.color(QPalette::Text), 0, format);
    return {picture};
}

}

TPresetList::TPresetList(QWidget* parent)
    : QListWidget(parent)
{
    setViewMode(IconMode);
    // Keeps the icon view from moving items by itself; the mouse handlers below do the dragging.
    setMovement(Static);
    setResizeMode(Adjust);
    setIconSize(kPictureSize);
    setGridSize(kPictureSize + QSize(28, 24));
    setTextElideMode(Qt::ElideMiddle); // many names differ at their end
    setMinimumHeight(kPictureSize.height() * 2);
}

void TPresetList::Show(const std::vector<TPrintPreset>& presets)
{
    clear();
    for (const TPrintPreset& preset : presets) {
        auto* item =
            new QListWidgetItem(MakePicture(preset[PrintList::DisplayFormats], palette()), preset.name, this);
        item->setToolTip(ToolTipText(preset.name));
    }
}

void TPresetList::mousePressEvent(QMouseEvent* event)
{
    QListWidget::mousePressEvent(event);
    // -1 means that nothing is dragged. A press beside the items gives it too, as the row of an
    // invalid index.
    m_dragged = event->button() == Qt::LeftButton ? indexAt(event->pos()).row() : -1;
}

void TPresetList::mouseMoveEvent(QMouseEvent* event)
{
    if (m_dragged >= 0 && indexAt(event->pos()).row() != m_dragged)
        viewport()->setCursor(Qt::DragMoveCursor);
}

void TPresetList::mouseReleaseEvent(QMouseEvent* event)
{
    viewport()->unsetCursor();
    const int from = std::exchange(m_dragged, -1);
    const int to = indexAt(event->pos()).row();
    if (from < 0 || to == from || !viewport()->rect().contains(event->pos()))
        return QListWidget::mouseReleaseEvent(event);
    // A drop beside the items means the end: with 3 presets, row 0 dropped there gives Moved(0,
    // 3).
    Q_EMIT Moved(from, to < 0 ? count() : to);
}
