// Writes a text on an image.
#pragma once

#include "interfaces/ViewItem.h"

#include <QLineEdit>

#include <functional>

// Lies over the image until the user is done: by Enter, by going elsewhere, or when another image comes into
// the tile. Esc gives the change up. It deletes itself.
class TLabelEditor : public QLineEdit
{
public:
    TLabelEditor(
        IViewPort& viewPort, QPointF middle, const QString& text, std::function<void(const QString&)> accept);
    ~TLabelEditor() override; // the tile may delete it while the user writes

    // Called before images go, so that what is being written stays with them.
    static void EndAll();

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void FitText();
    void End(bool isAccepted);

    IViewPort& m_viewPort;
    const std::weak_ptr<IViewItem> m_view;
    const int m_frame;
    const QPointF m_middle;
    std::function<void(const QString&)> m_accept;
};
