// The base of all panels.
#pragma once

#include "interfaces/GUIManager.h"

#include <QWidget>

// Shows the active view, whichever window it is in. Controls change settings of that view, and every change
// of a setting comes back here, so panels keep no state of their own and need not know each other.
class TExtForm : public QWidget, private IGUIListener
{
public:
    explicit TExtForm(QWidget* parent);

protected:
    // Null: no image is active. Called when the panel appears and, while it is visible, for a new active view
    // and for changes of its settings.
    virtual void ShowView(const std::shared_ptr<IViewItem>& view) = 0;

    // Where the controls go. They are scrolled when there is too little room, so that nothing under the mouse
    // moves away and the images keep their place.
    QWidget* AddScrolledContent();

    void showEvent(QShowEvent* event) override;
    void Refresh();

private:
    void ActiveViewPortChanged(IViewPort*, IViewPort*) override { Refresh(); }
    void ActiveSettingsChanged() override { Refresh(); }

    Subscription m_subscription;
};
