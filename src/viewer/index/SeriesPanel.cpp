/*
 * Lays out and paints one series of the thumbnail index: an optional study heading, lines of
 * information, the pictures, a progress bar, numbered place buttons and the image count. The
 * constructor works out the positions from top to bottom, and PlaceFooter completes them with the
 * total height. Painting and hit testing take their rectangles from the same functions, so a click
 * meets what was painted. Coordinates are relative to the panel's top left corner. The layout
 * keeps the picture count it was built with, so a changed series or look needs a new panel.
 */
#include "viewer/index/SeriesPanel.h"

#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/IDService.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/ColorFontConfig.h"
#include "frame/config/viewer/PicIndexConfig.h"
#include "interfaces/SmallPic.h"
#include "viewer/ViewerTexts.h"
#include "viewer/index/InfoLine.h"

#include <QGuiApplication>
#include <QIcon>
#include <QPainter>
#include <QPalette>
#include <QPixmapCache>

namespace {

constexpr int kHeaderHeight = 26;
constexpr int kMargin = 4;
constexpr int kLineGap = 2;
constexpr int kPictureGap = 2;
// Height kept at the lower end of the panel; the line painted there takes only its first pixel
// row.
constexpr int kSeparator = 3;
// The widest a button gets; PlaceFooter makes buttons narrower when a row of them wouldn't fit.
constexpr QSize kButton(20, 16);
constexpr int kButtonGap = 1;
// Pictures of this width or less get no icon for unsaved images, as it would hide too much of
// them.
constexpr int kSmallestWithIcon = 48; // pixels of a picture

constexpr QColor kProgress(179, 191, 206);
constexpr QColor kNoPicture(24, 26, 30);
constexpr int kIconGroundAlpha = 180;

QString StudyText(const IDataItem& item)
{
    // The cast only satisfies DatasetOf, which wants a pointer that isn't const; the data is just
    // read here.
    const TDataset* data = DatasetOf(const_cast<IDataItem*>(&item));
    if (!data)
        return {};
    switch (PicIndexConfig().FieldForStudySeperator) {
    case 0:
        return DicomDateToDisplayText(data->GetString(tag::StudyDate));
    case 1:
        return data->GetString(tag::StudyID);
    default:
        return data->GetString(tag::AccessionNumber);
    }
}

// A picture is scaled once and kept, as a page of the index has many of them.
QPixmap ScaledPicture(const QImage& picture, int size)
{
    // Qt gives an image a new cache key when its content changes, so a redrawn thumbnail doesn't
    // meet its old pixmap. The size belongs to the key because the number of columns changes it.
    const QString key = QStringLiteral("index %1 %2").arg(picture.cacheKey()).arg(size);
    QPixmap scaled;
    if (!QPixmapCache::find(key, &scaled)) {
        scaled =
            QPixmap::fromImage(picture.scaled(size, size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
        QPixmapCache::insert(key, scaled);
    }
    return scaled;
}

void PaintPicture(QPainter& painter, const QRect& place, const std::shared_ptr<IDataItem>& item)
{
    const auto thumbnail = Supports<ISmallPic>(item);
    if (thumbnail && !thumbnail->IsEmpty())
        painter.drawPixmap(place.topLeft(), ScaledPicture(thumbnail->GetBitmap(), place.width()));
    else
        painter.fillRect(place, kNoPicture);
    if (IsUnsaved(*item) && place.width() > kSmallestWithIcon) {
        // The icon keeps three pixels from the edges: in a picture covering 0 to 99 it covers 77
        // to 96.
        const QRect icon(place.right() - 22, place.bottom() - 22, 20, 20);
        QColor ground = QGuiApplication::palette().color(QPalette::Button); // icons are drawn for this ground
        ground.setAlpha(kIconGroundAlpha);
        painter.fillRect(icon, ground);
        QIcon::fromTheme(QStringLiteral("document-save")).paint(&painter, icon);
    }
}

void PaintMark(QPainter& painter, const QRect& place)
{
    painter.setPen(ColorFontConfig().FocusColor.Get());
    painter.setBrush(Qt::NoBrush);
    // Both frames lie outside the picture. For one covering 4 to 103 the lines run at 3 and 104,
    // then at 2 and 105, which just fills the gap of two pixels between neighbours.
    painter.drawRect(place.adjusted(-1, -1, 0, 0));
    painter.drawRect(place.adjusted(-2, -2, 1, 1));
}

// The request by which the images of the series arrive. It names the stored series.
std::shared_ptr<TLoadAction> FindRequest(const TSeries& series, const IDataItem& first)
{
    const NodeKeys keys = series.GetKeys();
    const TLoadActions2& actions = GetLoadActions();
    TIDService& ids = GetIDService();
    // The UID of a series here may carry a suffix that the request doesn't know, so the key is
    // taken from the bare UID.
    const auto bySeries = actions.FindBySeries(
        ids.GetSeriesKey(StripSeriesUIDSuffix(ids.GetSeriesUID(keys.series))), keys.patient);
    // A request that is no longer pending doesn't end the search, which widens from the series to
    // the study, the patient and at last the file name.
    if (bySeries && bySeries->IsPending())
        return bySeries;
    if (auto action = actions.FindByStudy(keys.study, true))
        return action;
    if (auto action = actions.FindByPatient(keys.patient, true))
        return action;
    return actions.FindByFileName(first.GetFileName(), true);
}

}

SeriesPanel::SeriesPanel(
    const std::shared_ptr<TSeries>& series, SeriesLook look, bool hasHeader, const IndexStyle& style)
    : m_series(series)
    , m_look(look)
    , m_hasHeader(hasHeader)
    , m_places(style.places)
{
    // A stack is laid out as one column with one picture, whatever number of columns the look
    // remembers. The number of columns is a divisor below and must be at least 1.
    const int columns = look.isStack ? 1 : look.columns;
    const int count = series->GetCount();
    const int inner = style.width - 2 * kMargin;
    m_pictureCount = look.isStack ? std::min(count, 1) : count;
    // The gaps lie only between columns: an inner width of 200 with 3 columns gives (200 - 4) / 3
    // = 65 pixels. A very narrow panel still gets 8.
    m_pictureSize = std::max(8, (inner - (columns - 1) * kPictureGap) / columns);
    m_picturesTop = (hasHeader ? kHeaderHeight : 0) + kMargin
        + static_cast<int>(style.infos.size()) * (style.lineHeight + kLineGap);
    // Rounded up, so 7 pictures in 3 columns take 3 rows. An empty series keeps the room of one
    // row.
    const int rows = std::max(1, (m_pictureCount + columns - 1) / columns);
    m_barTop = m_picturesTop + rows * (m_pictureSize + kPictureGap);
    // Comes last, since the footer starts from m_barTop.
    PlaceFooter(style);
}

void SeriesPanel::PlaceFooter(const IndexStyle& style)
{
    const int inner = style.width - 2 * kMargin;
    const int count = QFontMetrics(style.font).horizontalAdvance(QString::number(m_series->GetCount()));
    m_footerTop = m_barTop + style.progressHeight + kPictureGap;
    // Shares the row among n buttons with n - 1 gaps: 100 pixels and 6 places give 101 / 6 - 1 =
    // 15, and 6 * 15 + 5 = 95 fits. The places need at least one column, as it is a divisor.
    m_buttonWidth = std::clamp((inner + kButtonGap) / m_places.width() - kButtonGap, 1, kButton.width());
    const int bottom = m_footerTop + m_places.height() * (kButton.height() + kButtonGap);
    // The count stands beside the buttons if it fits, else on a line below them. With 100 pixels,
    // 4 buttons take 4 * 21 = 84 and leave 16 for the number.
    const bool isBeside = m_places.width() * (m_buttonWidth + kButtonGap) + count <= inner;
    m_countTop = isBeside ? m_footerTop : bottom;
    m_height = std::max(bottom, m_countTop + style.lineHeight) + kMargin + kSeparator;
}

QRect SeriesPanel::GetPictureRect(int image) const
{
    const int columns = m_look.isStack ? 1 : m_look.columns;
    const int step = m_pictureSize + kPictureGap;
    // Pictures fill row by row: with 3 columns, image 5 lies in column 2 of row 1, both counted
    // from 0.
    return {kMargin + image % columns * step, m_picturesTop + image / columns * step, m_pictureSize,
        m_pictureSize};
}

QRect SeriesPanel::GetPlaceRect(int place) const
{
    const QPoint corner(kMargin + place % m_places.width() * (m_buttonWidth + kButtonGap),
        m_footerTop + place / m_places.width() * (kButton.height() + kButtonGap));
    return {corner, QSize(m_buttonWidth, kButton.height())};
}

SeriesPanel::Range SeriesPanel::GetImages(int top, int bottom) const
{
    const int columns = m_look.isStack ? 1 : m_look.columns;
    const int step = m_pictureSize + kPictureGap;
    // Heights above the pictures count as row 0.
    const auto rowAt = [&](int y) { return std::max(0, y - m_picturesTop) / step; };
    if (bottom <= m_picturesTop)
        return {};
    // Whole rows are returned, with the end exclusive, as bottom is too. With 3 columns, a step of
    // 67 and pictures from 30 on, the strip from 100 to 160 touches only row 1 and gives images 3
    // to 6, without 6. Below the last row both ends equal the count, so the range is empty.
    return {std::min(m_pictureCount, rowAt(top) * columns),
        std::min(m_pictureCount, (rowAt(bottom - 1) + 1) * columns)};
}

int SeriesPanel::ImageAt(QPoint point) const
{
    // A strip one pixel high narrows the search to one row; the rectangles then rule out points in
    // the gaps.
    const Range row = GetImages(point.y(), point.y() + 1);
    for (int image = row.first; image < row.end; ++image)
        if (GetPictureRect(image).contains(point))
            return image;
    return -1;
}

int SeriesPanel::PlaceAt(QPoint point) const
{
    for (int place = 0; place < m_places.width() * m_places.height(); ++place)
        if (GetPlaceRect(place).contains(point))
            return place;
    return -1;
}

void SeriesPanel::Paint(
    QPainter& painter, const IndexStyle& style, int top, int bottom, const Marks& marks) const
{
    const auto images = m_series->GetReadAccess();
    if (images.IsEmpty())
        return;
    const auto& first = images[0]->GetDataItem();
    painter.setFont(style.font);
    if (m_hasHeader)
        PaintHeader(painter, style, *first);
    PaintInfos(painter, style, *first);
    const Range visible = GetImages(top, bottom);
    // The series may have shrunk since the layout was made, so the current count limits the loop
    // as well.
    for (int i = visible.first; i < std::min(visible.end, images.Count()); ++i) {
        const auto& item = images[i]->GetDataItem();
        PaintPicture(painter, GetPictureRect(i), item);
        // The one picture of a stack stands for all its images, so it is marked when any of them
        // is the active one.
        const bool isActive = m_look.isStack
            ? std::ranges::any_of(
                images, [&](const auto& image) { return image->GetDataItem().get() == marks.active; })
            : item.get() == marks.active;
        if (isActive)
            PaintMark(painter, GetPictureRect(i));
    }
    PaintFooter(painter, style, *first, marks.place);
}

void SeriesPanel::PaintHeader(QPainter& painter, const IndexStyle& style, const IDataItem& first) const
{
    const QRect place(0, 0, style.width, kHeaderHeight);
    const QPalette palette = QGuiApplication::palette();
    painter.fillRect(place, palette.color(QPalette::Button));
    painter.setPen(palette.color(QPalette::ButtonText));
    QFont bold = style.font;
    bold.setBold(true);
    painter.setFont(bold);
    const QFontMetrics metrics(bold);
    const QString study = StudyText(first);
    const QString full = Text(text::StudyHeading) + ' ' + study;
    const int room = place.width() - 2 * kMargin;
    // When room is short the heading word goes first, and only then is the study's own text cut.
    painter.drawText(place, Qt::AlignCenter | Qt::TextSingleLine,
        metrics.horizontalAdvance(full) <= room ? full : metrics.elidedText(study, Qt::ElideRight, room));
    // PaintInfos measures with the normal font but doesn't set it, so the bold one must not stay
    // in the painter.
    painter.setFont(style.font);
}

void SeriesPanel::PaintInfos(QPainter& painter, const IndexStyle& style, IDataItem& first) const
{
    painter.setPen(style.colour);
    const QFontMetrics metrics(style.font);
    // Starts and advances just as the constructor counts the lines, so the last one ends above the
    // pictures. A change to one needs the same change in the other.
    int y = (m_hasHeader ? kHeaderHeight : 0) + kMargin;
    for (const QString& line : style.infos) {
        const QRect place(kMargin, y - kLineGap / 2, style.width - 2 * kMargin, style.lineHeight);
        painter.drawText(place, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine,
            metrics.elidedText(ExpandInfoLine(first, line), Qt::ElideRight, place.width()));
        y += style.lineHeight + kLineGap;
    }
}

void SeriesPanel::PaintFooter(
    QPainter& painter, const IndexStyle& style, const IDataItem& first, int hovered) const
{
    const QPalette palette = QGuiApplication::palette();
    // The layout reserves the bar's height in any case, so nothing moves when a request ends and
    // the bar disappears.
    if (const auto request = FindRequest(*m_series, first)) {
        // Failed images count as done, else the bar could never fill after a failure. With 30
        // loaded and 10 failed of 80 it is half full.
        const double done = request->GetLoadedCount() + request->GetFailedCount();
        QRect bar(kMargin, m_barTop, style.width - 2 * kMargin, style.progressHeight);
        painter.fillRect(bar, palette.color(QPalette::Button));
        bar.setWidth(qRound(bar.width() * std::min(1.0, done / request->GetExpectedCount())));
        painter.fillRect(bar, kProgress);
    }
    for (int place = 0; place < m_places.width() * m_places.height(); ++place) {
        const QRect button = GetPlaceRect(place);
        // A hovered place of -1 matches no button.
        painter.fillRect(button, palette.color(place == hovered ? QPalette::Highlight : QPalette::Button));
        painter.setPen(palette.color(place == hovered ? QPalette::HighlightedText : QPalette::ButtonText));
        painter.drawText(button, Qt::AlignCenter, QString::number(place + 1));
    }
    painter.setPen(style.colour);
    painter.drawText(QRect(0, m_countTop, style.width - kMargin, style.lineHeight),
        Qt::AlignRight | Qt::AlignVCenter, QString::number(m_series->GetCount()));
    painter.fillRect(0, m_height - kSeparator, style.width, 1, palette.color(QPalette::Mid));
}
