/*
 * Shows a short text over the images and hides it again by a timer, which each new text restarts.
 */
#include "viewer/window/StatusText.h"

namespace {

// Milliseconds. Some texts are sentences, but images lie below them.
constexpr int kShortest = 750;
constexpr int kLongest = 2000;
// 5 letters make 400 ms and are raised to 750; 15 make 1200; from 25 on it stays at 2000.
constexpr int kPerLetter = 80;
constexpr int kDistanceFromEdge = 30;

}

TStatusText::TStatusText(QWidget* parent)
    : QLabel(parent)
{
    setAttribute(Qt::WA_TransparentForMouseEvents);
    setTextFormat(Qt::PlainText);
    setStyleSheet(QStringLiteral("color: #E6E8EC; background: rgba(22, 24, 28, 190); border-radius: 6px;"
                                 " padding: 4px 16px; font-size: 32px;"));
    hide();
    m_end.setSingleShot(true);
    connect(&m_end, &QTimer::timeout, this, &QWidget::hide);
}

void TStatusText::ShowText(QWidget& images, const QString& text)
{
    // A new parent hides the label; show() below brings it back.
    if (parentWidget() != &images)
        setParent(&images);
    setText(text);
    // Off first, so that adjustSize measures the text unwrapped.
    setWordWrap(false);
    adjustSize();
    const QSize room = images.size();
    if (const int widest = room.width() - 2 * kDistanceFromEdge; width() > widest) {
        setWordWrap(true);
        resize(widest, heightForWidth(widest));
    }
    move((room.width() - width()) / 2, room.height() - height() - kDistanceFromEdge);
    raise();
    show();
    m_end.start(std::clamp(kPerLetter * static_cast<int>(text.size()), kShortest, kLongest));
}
