/*
 * Shows a small frameless window with three lines of text and a moving light below them, centred
 * on the screen. It knows nothing of progress: the light runs by the clock for as long as the
 * window exists.
 */
#include "launcher/WaitScreen.h"

#include <QElapsedTimer>
#include <QLabel>
#include <QPainter>
#include <QScreen>
#include <QTimer>

namespace {

// A dark red light that runs from left to right.
class RunningLight : public QWidget
{
public:
    explicit RunningLight(QWidget* parent)
        : QWidget(parent)
    {
        m_time.start();
        m_tick.callOnTimeout(this, [this] { update(); });
        m_tick.start(20);
    }

protected:
    void paintEvent(QPaintEvent*) override
    {
        constexpr int kLength = 100;
        constexpr int kMillisecondsAPixel = 5;
        // Goes by the clock, not by the ticks, so a late tick doesn't slow the light. With a width
        // of 249 a round has 349 places and takes 1745 ms: at 0 the light is still left of the
        // widget, at 500 ms its head is at 100.
        const int place = int(m_time.elapsed() / kMillisecondsAPixel % (width() + kLength));
        QLinearGradient light(place - kLength, 0, place, 0);
        light.setColorAt(0, Qt::white);
        light.setColorAt(1, QColor(128, 0, 0));
        QPainter painter(this);
        painter.fillRect(rect(), Qt::white);
        painter.fillRect(QRect(place - kLength, 0, kLength, height()), light);
    }

private:
    QElapsedTimer m_time;
    QTimer m_tick;
};

}

TWaitScreen::TWaitScreen(QWidget* parent)
    : QWidget(parent, Qt::Dialog | Qt::FramelessWindowHint)
{
    setFixedSize(393, 183);
    struct Line
    {
        int top;
        int letters; // height in pixels
        const char* text;
    };
    constexpr Line kLines[] = {{16, 16, "Attendere  il caricamento del visualizzatore"},
        {48, 15, "Data l'elevata qualità iconografica il tempo di "},
        {72, 15, "download potrebbe raggiungere 5 minuti"}};
    for (const Line& line : kLines) {
        // The texts hold an accented letter, so they have to be read as UTF-8.
        auto* label = new QLabel(QString::fromUtf8(line.text), this);
        QFont font(QStringLiteral("Antique Olive Roman"));
        font.setPixelSize(line.letters);
        label->setFont(font);
        label->move(16, line.top);
    }
    (new RunningLight(this))->setGeometry(64, 120, 249, 33);
    move(screen()->availableGeometry().center() - rect().center());
}

void TWaitScreen::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.fillRect(rect(), palette().button());
    painter.setPen(Qt::gray);
    // drawRect paints one pixel more than the width and height; without the -1 the right and lower
    // edges would fall outside.
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
}
