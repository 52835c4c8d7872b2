/*
 * Draws the lines of the chosen log channel and lets the user scroll through them. Other threads
 * only add to TLogChannels; while the window is shown, a timer compares the revision number and,
 * when it has moved, Refresh fits the scroll bars to the new lines and asks for a repaint.
 * paintEvent then fetches just the visible rows. m_topLines remembers the place in each channel
 * that was scrolled back, and a channel without an entry follows its end.
 */
#include "foundation/log/DBGWindow.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QPainter>
#include <QScrollBar>

#include <algorithm>

namespace {
constexpr int kMargin = 5;
constexpr int kRefreshMs = 100; // lines come from any thread, thousands a second at times
}

TDBGWindow::TDBGWindow(QWidget* parent, std::shared_ptr<TLogChannels> channels)
    : QAbstractScrollArea(parent)
    , m_channels(channels ? std::move(channels) : std::make_shared<TLogChannels>())
{
    QFont font(QStringLiteral("Courier New"), 9);
    font.setStyleHint(QFont::Monospace);
    setFont(font);
    setFocusPolicy(Qt::ClickFocus);

    m_refresh.setInterval(kRefreshMs);
    connect(&m_refresh, &QTimer::timeout, this, &TDBGWindow::Refresh);
    connect(verticalScrollBar(), &QScrollBar::valueChanged, this, [this](int line) {
        if (line == verticalScrollBar()->maximum())
            m_topLines.erase(GetObservedItem());
        else
            m_topLines[GetObservedItem()] = line;
    });
}

void TDBGWindow::SetObservedItem(const QString& channel)
{
    m_channels->GetOrAdd(channel);
    m_observed = channel;
    UpdateScrollBars();
}

QString TDBGWindow::GetObservedItem() const
{
    return m_observed.isEmpty() ? m_channels->Names().value(0) : m_observed;
}

void TDBGWindow::CopyToClipboard() const
{
    const auto channel = m_channels->Find(GetObservedItem());
    QGuiApplication::clipboard()->setText(channel ? channel->GetText() : QString());
}

void TDBGWindow::paintEvent(QPaintEvent*)
{
    QPainter painter(viewport());
    painter.fillRect(viewport()->rect(), palette().base());
    const auto channel = m_channels->Find(GetObservedItem());
    if (!channel)
        return;

    const int height = LineHeight();
    // One row more for the line that is cut off at the bottom: a height of 100 with lines of 15
    // gives 6 + 1 rows.
    const auto rows = static_cast<std::size_t>(viewport()->height() / height + 1);
    int baseline = painter.fontMetrics().ascent();
    for (const LogLine& line :
        channel->GetLines(static_cast<std::size_t>(verticalScrollBar()->value()), rows)) {
        painter.setPen(ColorOf(line.kind));
        painter.drawText(kMargin - horizontalScrollBar()->value(), baseline, line.text);
        baseline += height;
    }
}

void TDBGWindow::resizeEvent(QResizeEvent*)
{
    UpdateScrollBars();
}

void TDBGWindow::showEvent(QShowEvent* event)
{
    QAbstractScrollArea::showEvent(event);
    // The timer rests while the window is hidden, so what came meanwhile is fetched now and not at
    // the first tick.
    Refresh();
    m_refresh.start();
}

void TDBGWindow::hideEvent(QHideEvent* event)
{
    QAbstractScrollArea::hideEvent(event);
    m_refresh.stop();
}

void TDBGWindow::Refresh()
{
    // TLogChannels raises the number after a line is in, so a number seen here has its line
    // already, and a line added during the update brings another number for the next tick.
    if (const std::uint64_t revision = m_channels->Revision();
        std::exchange(m_revision, revision) == revision)
        return;
    UpdateScrollBars();
    if (const qsizetype count = m_channels->Names().size(); std::exchange(m_channelCount, count) != count)
        Q_EMIT ChannelsChanged();
}

// A view that stands at the end follows the new lines; one that was scrolled back stays where it is.
void TDBGWindow::UpdateScrollBars()
{
    const auto channel = m_channels->Find(GetObservedItem());
    const int lines = channel ? static_cast<int>(channel->GetCount()) : 0;
    const int page = viewport()->height() / LineHeight();
    // With 200 lines and a page of 30 the end is 170, and a remembered place of 50 stays 50. With
    // only 60 lines the end is 30, and the place is held there.
    const int end = std::max(0, lines - page);
    const auto topLine = m_topLines.find(GetObservedItem());
    const int top = topLine == m_topLines.end() ? end : std::min(topLine->second, end);

    QScrollBar* vertical = verticalScrollBar();
    {
        // A new range or value sends valueChanged, and the handler would record the position as if
        // the user had scrolled there.
        const QSignalBlocker keepPlace(vertical);
        vertical->setPageStep(page);
        vertical->setRange(0, end);
        vertical->setValue(top);
    }
    const int width = fontMetrics().horizontalAdvance(u'M');
    // Characters times the width of one, which suits a monospaced font: 100 characters of 7 pixels
    // give 710 with both margins.
    const int longest = channel ? static_cast<int>(channel->GetLongestLine()) * width + 2 * kMargin : 0;
    horizontalScrollBar()->setSingleStep(width);
    horizontalScrollBar()->setPageStep(viewport()->width());
    horizontalScrollBar()->setRange(0, std::max(0, longest - viewport()->width()));
    viewport()->update();
}

int TDBGWindow::LineHeight() const
{
    return fontMetrics().lineSpacing();
}

QColor TDBGWindow::ColorOf(LineKind kind) const
{
    const bool dark = palette().base().color().lightness() < 128;
    switch (kind) {
    case LineKind::Notice:
        return dark ? QColor(0xE5, 0xC0, 0x7B) : QColor(0x80, 0x60, 0x00);
    case LineKind::Warning:
        return dark ? QColor(0x5F, 0xC8, 0xC0) : QColor(0x00, 0x70, 0x70);
    case LineKind::Error:
        return dark ? QColor(0xF0, 0x7A, 0x78) : QColor(0xB0, 0x10, 0x10);
    default:
        return palette().color(QPalette::Text);
    }
}
