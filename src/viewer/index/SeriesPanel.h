// One series in the picture index.
#pragma once

#include <QColor>
#include <QFont>
#include <QRect>
#include <QStringList>

#include <memory>

class IDataItem;
class QPainter;
class TSeries;

// What all series of an index have in common.
struct IndexStyle
{
    int width = 0;
    QSize places{1, 1}; // columns and rows of the window
    QStringList infos;  // lines above the pictures
    QFont font;
    QColor colour;
    int lineHeight = 0;
    int progressHeight = 0;
};

// One picture that stands for the series, or all its images side by side.
struct SeriesLook
{
    bool isStack = true;
    int columns = 4;

    bool operator==(const SeriesLook&) const = default;
};

// From the top: the header of the study, when this is its first series; the lines; the pictures; a bar while
// images arrive; a button for each place of the window, and the number of images. All points count from the
// panel's top left corner.
class SeriesPanel
{
public:
    SeriesPanel(
        const std::shared_ptr<TSeries>& series, SeriesLook look, bool hasHeader, const IndexStyle& style);

    const std::shared_ptr<TSeries>& GetSeries() const { return m_series; }
    int GetHeight() const { return m_height; }

    struct Range
    {
        int first = 0;
        int end = 0;
    };
    // Images of the series that have a picture between these heights.
    Range GetImages(int top, int bottom) const;
    int ImageAt(QPoint point) const; // -1: there is none
    int PlaceAt(QPoint point) const; // of the button there; -1: there is none

    // What lies between the heights. The active image is marked, and the button under the mouse.
    struct Marks
    {
        const IDataItem* active = nullptr;
        int place = -1;
    };
    void Paint(QPainter& painter, const IndexStyle& style, int top, int bottom, const Marks& marks) const;

private:
    void PlaceFooter(const IndexStyle& style);
    QRect GetPictureRect(int image) const;
    QRect GetPlaceRect(int place) const;
    void PaintHeader(QPainter& painter, const IndexStyle& style, const IDataItem& first) const;
    void PaintInfos(QPainter& painter, const IndexStyle& style, IDataItem& first) const;
    void PaintFooter(QPainter& painter, const IndexStyle& style, const IDataItem& first, int place) const;

    std::shared_ptr<TSeries> m_series;
    SeriesLook m_look;
    bool m_hasHeader;
    QSize m_places;
    int m_pictureCount;
    int m_pictureSize;
    int m_picturesTop;
    int m_barTop;
    int m_footerTop;
    int m_buttonWidth;
    int m_countTop; // top of the number of images, which stands beside the buttons or, when these need the
                    // room, below them
    int m_height;
};
