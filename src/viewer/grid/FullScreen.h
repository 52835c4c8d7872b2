// One image on the whole screen.
#pragma once

#include "interfaces/GUIManager.h"

#include <QPointer>
#include <QWidget>

class QPushButton;
class TViewPort;

// Takes a viewport out of its area, which goes on working on it, and puts it back when the user presses
// Escape or the button, or when the viewport has nothing to show any more or another one of the window became
// the active one.
class TFullScreen : public QWidget, private IGUIListener
{
public:
    explicit TFullScreen(QWidget* viewerWindow);
    ~TFullScreen() override;

    // Nothing happens while one is shown.
    void ShowViewPort(TViewPort& viewPort);
    // Puts the viewport back before its area parts with it. Nothing happens when it is where it belongs.
    static void GiveBack(const TViewPort& viewPort);

protected:
    void hideEvent(QHideEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    void ActiveViewPortChanged(IViewPort*, IViewPort*) override;
    bool IsOver() const;
    void Return();

    QPointer<TViewPort> m_viewPort;
    QPushButton* m_back;
    Subscription m_subscription;
};
