// Takes a hand that slips for one that hasn't moved.
#pragma once

#include <QObject>
#include <QPoint>

class QMouseEvent;

// A click marks no second row of a list and no part of a text, and chooses nothing in the menu that it has
// opened, unless the mouse goes some way. A double click marks the whole number in a field, not what stands
// on one side of its point or sign.
class TSlipGuard : public QObject
{
public:
    TSlipGuard();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    bool IsSlip(const QObject& widget, const QMouseEvent& event);
    void ReleaseInPlace(QWidget& rows, const QMouseEvent& event) const;

    QPoint m_place;          // of the last click, on the screen
    bool m_isStill = false;  // since then
    bool m_isSecond = false; // click of a double click: the whole word or number stays marked
    bool m_isInMenu = false; // that was open before the click
};
