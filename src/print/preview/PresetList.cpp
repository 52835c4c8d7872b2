#include "print/preview/PresetList.h"

#include "print/dialogs/DisplayFormatPicture.h"

#include <QDropEvent>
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
    setMovement(Snap);
    setResizeMode(Adjust);
    setDragDropMode(InternalMove);
    setIconSize(kPictureSize);
    setGridSize(kPictureSize + QSize(28, 24));
    setWordWrap(true);
    setMinimumHeight(kPictureSize.height() * 2);
}

void TPresetList::Show(const std::vector<TPrintPreset>& presets)
{
    clear();
    for (const TPrintPreset& preset : presets) {
        auto* item =
            new QListWidgetItem(MakePicture(preset[PrintList::DisplayFormats], palette()), preset.name, this);
        item->setToolTip(preset.name.toHtmlEscaped());
    }
}

// The list itself moves nothing: it is filled anew.
void TPresetList::dropEvent(QDropEvent* event)
{
    const int to = indexAt(event->position().toPoint()).row();
    const int from = currentRow();
    event->setDropAction(Qt::IgnoreAction);
    event->accept();
    if (from >= 0)
        Q_EMIT Moved(from, to < 0 ? count() : to);
}
