// Keeps the second click of a double click from what it wasn't meant for.
#pragma once

#include <QObject>
#include <QPointer>
#include <QWidget>

class QMouseEvent;

// Many people click everything twice. Only what has got the first click hears the second: no button of a
// window that has opened since, and no row or button that has come to this place. The menu that the first
// click has opened stays open, and the window in front.
class TDoubleClickGuard : public QObject
{
public:
    TDoubleClickGuard();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void NoteFirst(const QMouseEvent& click);
    bool MayHearSecond(const QMouseEvent& click);

    QPointer<QWidget> m_clicked; // by the first click
    QPointer<QWidget> m_menu;    // or list, that was open then
    QPointer<QWidget> m_opened;  // window, or brought to the front, since then
    bool m_isRefused = false;    // the second click, of which the release is still to come
};
