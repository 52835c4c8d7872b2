#pragma once

#include "interfaces/Filter.h"
#include "print/preview/FilmPages.h"

#include <QWidget>

class TSeriesGrid;

// What a print shows of each image.
struct PrintDrawings
{
    bool annotations = true;
    bool measurements = false;
    bool overlays = true;
    bool scoutLines = false;
};

// The pages of a film, one at a time, in its shape. The user changes window, zoom and place of the images as
// in a viewer window; images of one series follow each other.
class TFilmPreview : public QWidget, private IFilterEvents
{
    Q_OBJECT
public:
    explicit TFilmPreview(QWidget* parent = nullptr);
    ~TFilmPreview() override;

    // The views are copies, which nobody else changes.
    void SetViews(PrintFields views);
    // An EAbort tells what is wrong with the Image Display Format.
    void SetDisplayFormat(const QString& format);
    void SetPage(const PrintPage& page);
    void SetDrawings(const PrintDrawings& drawings);
    // Shows black and white exchanged, as the printer will do it.
    void SetReversed(bool isReversed);
    // Shows the images as they come out when each is printed with all its pixels.
    void ShowWholeImages();

    const PrintFields& GetFields() const { return m_fields; } // of all pages
    int GetFieldCount() const;                                // of one page
    int GetPageCount() const { return static_cast<int>(m_fields.size()) / GetFieldCount(); }
    int GetPage() const { return m_page; }

    void ShowPage(int page); // the nearest that there is
    void RemoveActive();     // image, from the film
    void ResetZoom();        // of the active image
    // Lets keys turn the pages and choose an image while the focus is there.
    void AddKeysTo(QWidget& place);

Q_SIGNALS:
    void PageChanged();

protected:
    void resizeEvent(QResizeEvent*) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    void FilterChanged(const std::shared_ptr<IFilterSetting>& setting) override;

    void MakeFields();
    void UpdateScoutLines();
    void ApplyDrawings() const;
    void PlaceGrid();
    void ActivateNext(int step);
    std::shared_ptr<IViewItem> GetActive() const; // null when the user works elsewhere

    TSeriesGrid* m_grid;
    PrintPage m_paper;
    QString m_format;
    PrintFields m_views;  // all images in their order
    PrintFields m_fields; // the same on their pages
    PrintDrawings m_drawings;
    int m_page = 0;
    int m_wheelDelta = 0;
    bool m_isReversed = false;
    bool m_isSharing = false;
    std::vector<Subscription> m_subscriptions;
};
