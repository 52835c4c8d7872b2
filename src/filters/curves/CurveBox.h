// A tone curve whose pivots can be dragged.
#pragma once

#include "interfaces/ToneCurve.h"

#include <QWidget>

// The pivots keep their order from left to right.
class TCurveBox : public QWidget
{
    Q_OBJECT
public:
    explicit TCurveBox(QWidget* parent);

    void SetCurve(const ToneCurve& curve, bool isFixed);
    const ToneCurve& GetCurve() const { return m_curve; }

    QSize sizeHint() const override { return {300, 300}; }
    QSize minimumSizeHint() const override { return {160, 160}; }

Q_SIGNALS:
    void CurveChanged(const ToneCurve& curve); // by the user

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent*) override { m_dragged = -1; }

private:
    QPointF ToScreen(QPointF point) const;
    QPointF ToCurve(QPointF position) const;

    ToneCurve m_curve;
    bool m_isFixed = true;
    int m_dragged = -1; // no pivot
};
