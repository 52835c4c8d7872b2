// Shows where the slices of a stack lie.
#pragma once

#include "viewer/mpr/SliceStack.h"

#include <QWidget>

// A tick for each slice; the chosen part is brighter. Its ends are dragged.
class TSliceScale : public QWidget
{
    Q_OBJECT
public:
    TSliceScale(const SliceStack& stack, QWidget* parent);

    double GetFrom() const { return m_from; } // 0 to 1
    double GetTo() const { return m_to; }

    QSize sizeHint() const override { return {560, 92}; }

Q_SIGNALS:
    void Changed();

protected:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    QRectF Scale() const;
    double PlaceAt(double x) const;
    void MoveEnd(double place);

    std::vector<double> m_places; // of the slices, 0 to 1
    double m_from = 0;
    double m_to = 1;
    bool m_isUpperEnd = false; // which end of the range the user moves
};
