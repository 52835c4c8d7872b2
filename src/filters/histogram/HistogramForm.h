// The histogram of the active image, with its window.
#pragma once

#include "filters/histogram/Histogram.h"
#include "frame/panels/ExtForm.h"

class IImageItem;
class QComboBox;
class QLabel;
class QScrollBar;

class THistogramForm : public TExtForm
{
public:
    explicit THistogramForm(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    class Box; // paints the columns

    void ShowFile(const IImageItem* image);
    bool Count(const std::shared_ptr<IImageItem>& image);
    void UpdateScrollBar();
    void PaintColumns(QPainter& painter, QSize size) const;

    QComboBox* m_display;
    QComboBox* m_scale;
    Box* m_box;
    QScrollBar* m_scroll;
    QLabel* m_lowest;
    QLabel* m_highest;
    QLabel* m_fileName;
    QLabel* m_fileSize;

    std::weak_ptr<IImageItem> m_counted;
    HistogramCounts m_counts; // empty without an image
    HistogramRange m_range;   // the part of the counts that is shown
    HistogramRange m_window;
};
