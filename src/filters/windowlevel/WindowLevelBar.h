// A bar that shows a window within the range of an image's values, and changes it.
#pragma once

#include "interfaces/FrameFacts.h"

#include <QBasicTimer>
#include <QWidget>

// High values lie at the top. Dragging the slider moves the level, dragging one of its ends makes the window
// wider or narrower while the other end stays.
class TWindowLevelBar : public QWidget
{
    Q_OBJECT
public:
    struct Values
    {
        double low = 0; // low to high is the range; where the window leaves it, it grows after the drag
        double high = 1;
        GreyWindow window{};
        double leastWidth = 1; // of the window
        bool inverted = false; // high values are dark
    };

    explicit TWindowLevelBar(QWidget* parent);

    void SetValues(const Values& values);
    const Values& GetValues() const { return m_values; }

    QSize sizeHint() const override { return {44, 180}; }
    QSize minimumSizeHint() const override { return {44, 120}; }

Q_SIGNALS:
    void WindowChanged(const GreyWindow& window); // by the user
    void RangeChanged();                          // a drag has ended, which may make it grow

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    enum class Part
    {
        None,
        UpButton,
        DownButton,
        Above, // the track over the slider
        Below,
        Slider,
        SliderTop,
        SliderBottom
    };
    struct Span
    {
        int top;
        int bottom;
    };

    int TrackLength() const;
    int PixelOf(double value) const;
    Span SliderSpan() const;
    Part PartAt(int y) const;
    double SmallStep() const;
    double LargeStep() const;

    void PaintRamp(QPainter& painter, QRect place) const;
    void Step();
    void DragTo(int y);
    void ChangeWindow(GreyWindow window);

    Values m_values;
    Part m_pressed = Part::None;
    int m_pressedY = 0;
    Values m_start; // when the drag began; its range holds until the drag ends
    QBasicTimer m_repeat;
};
