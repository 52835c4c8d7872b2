/*
 * Holds an item's thumbnail and paints the pictures for items that have none. Assigned pictures
 * are scaled to fit and centred on a black square, whose side is one atomic setting for the whole
 * program. The mutex guards just the held picture; scaling and painting work on local images
 * outside it. A new size applies to squares made afterwards, while thumbnails already held keep
 * theirs.
 */
#include "data/items/SmallPic.h"

#include "data/DataTexts.h"
#include "foundation/texts/Texts.h"

#include <QPainter>
#include <QPainterPath>

#include <atomic>

namespace {

std::atomic<int> thumbnailSize = 150;

QImage BlackSquare()
{
    const int size = GetThumbnailSize();
    QImage square(size, size, QImage::Format_RGB32);
    square.fill(Qt::black);
    return square;
}

}

int GetThumbnailSize()
{
    return thumbnailSize;
}

void SetThumbnailSize(int size)
{
    thumbnailSize = std::clamp(size, 64, 512);
}

bool TSmallPic::IsEmpty() const
{
    const std::lock_guard lock(m_mutex);
    return m_picture.isNull();
}

QImage TSmallPic::GetBitmap() const
{
    const std::lock_guard lock(m_mutex);
    return m_picture.isNull() ? BlackSquare() : m_picture;
}

void TSmallPic::Assign(const QImage& picture)
{
    // A null picture leaves the present thumbnail as it is; Clear is the way to empty it.
    if (picture.isNull())
        return;
    QImage square = BlackSquare();
    // At size 150 a picture of 600 x 400 becomes 150 x 100 and is drawn at (0, 25), with black
    // bars above and below.
    const QImage scaled = picture.scaled(square.size(), Qt::KeepAspectRatio, Qt::SmoothTransformation);
    QPainter(&square).drawImage(
        (square.width() - scaled.width()) / 2, (square.height() - scaled.height()) / 2, scaled);
    const std::lock_guard lock(m_mutex);
    m_picture = square;
}

void TSmallPic::Clear()
{
    const std::lock_guard lock(m_mutex);
    m_picture = {};
}

void TSmallPic::LoadFromJPEGFile(const QString& fileName)
{
    // An unreadable file gives a null image, which Assign ignores.
    if (!fileName.isEmpty())
        Assign(QImage(fileName)); // also the bitmaps that older installations stored under these names
}

// Drawn in hundredths of the thumbnail.
QImage PaintDocument(const QString& label, QRgb colour)
{
    QImage picture = BlackSquare();
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.scale(picture.width() / 100.0, picture.height() / 100.0);
    painter.setPen(Qt::NoPen);

    QPainterPath sheet;
    sheet.addPolygon(QPolygonF({{22, 8}, {62, 8}, {78, 24}, {78, 92}, {22, 92}}));
    painter.fillPath(sheet, QColor(0xE6, 0xE9, 0xEC));
    QPainterPath fold;
    fold.addPolygon(QPolygonF({{62, 8}, {62, 24}, {78, 24}}));
    painter.fillPath(fold, QColor(0xB4, 0xBB, 0xC2));
    for (const int line : {34, 42, 50})
        painter.fillRect(30, line, line == 50 ? 26 : 40, 3, QColor(0xA0, 0xA8, 0xB0));

    // Painted after the sheet, so that it covers the sheet's lower part and juts out on the left,
    // from 14 where the sheet begins at 22.
    painter.fillRect(14, 60, 58, 22, QColor::fromRgb(colour));
    QFont font(QStringLiteral("DejaVu Sans"));
    // The scale applies to the font, too: 17 becomes 25.5 pixels at size 150.
    font.setPixelSize(17);
    font.setBold(true);
    painter.setFont(font);
    painter.setPen(Qt::white);
    painter.drawText(QRectF(14, 60, 58, 22), Qt::AlignCenter, label);
    return picture;
}

QImage GetFailurePicture()
{
    QImage picture = BlackSquare();
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.scale(picture.width() / 100.0, picture.height() / 100.0);
    painter.setPen(QPen(QColor(0xB0, 0x7A, 0x3A), 5));
    painter.drawEllipse(QPointF(50, 40), 18, 18);
    // The ends lie 12.5 from the centre both ways, about 17.7 in all, so the stroke just meets the
    // circle of radius 18.
    painter.drawLine(QPointF(37.5, 52.5), QPointF(62.5, 27.5));
    QFont font(QStringLiteral("DejaVu Sans"));
    font.setPixelSize(9);
    painter.setFont(font);
    painter.setPen(QColor(0xB4, 0xBB, 0xC2));
    painter.drawText(QRectF(4, 66, 92, 30), Qt::AlignHCenter | Qt::TextWordWrap, Text(text::ImageNotShown));
    return picture;
}
