#include "viewer/window/StatusText.h"

namespace {

constexpr int kShortest = 750;  // milliseconds
constexpr int kPerLetter = 100; // likewise: some texts are sentences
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
    if (parentWidget() != &images)
        setParent(&images);
    setText(text);
    adjustSize();
    const QSize room = images.size();
    move((room.width() - width()) / 2, room.height() - height() - kDistanceFromEdge);
    raise();
    show();
    m_end.start(std::max(kShortest, kPerLetter * static_cast<int>(text.size())));
}
