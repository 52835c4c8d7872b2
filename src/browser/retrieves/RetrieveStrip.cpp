/*
 * Shows a line with text, bar and stop button for each lasting retrieve. The signals Started and
 * Ended make ListRetrieves compare its lines with the retrieves that run, while a timer renews
 * texts and bars as long as there are lines. The button only tells TRetrieves to stop; the line
 * goes when Ended comes back.
 */
#include "browser/retrieves/RetrieveStrip.h"

#include "browser/BrowserTexts.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/PushButton.h"

#include <QLabel>
#include <QProgressBar>
#include <QVBoxLayout>

namespace {

constexpr std::chrono::milliseconds kNewsInterval(200);

}

TRetrieveStrip::TRetrieveStrip(QWidget* parent)
    : QWidget(parent)
    , m_layout(new QVBoxLayout(this))
{
    m_layout->setContentsMargins({});
    m_news.setInterval(kNewsInterval);
    connect(&m_news, &QTimer::timeout, this, &TRetrieveStrip::ShowProgress);
    connect(&TRetrieves::Instance(), &TRetrieves::Started, this, &TRetrieveStrip::ListRetrieves);
    connect(&TRetrieves::Instance(), &TRetrieves::Ended, this, &TRetrieveStrip::ListRetrieves);
    // Retrieves that began before this strip was made send no Started any more.
    ListRetrieves();
}

void TRetrieveStrip::ListRetrieves()
{
    const std::vector<RetrievePtr> running = TRetrieves::Instance().GetLasting();
    // Lines of retrieves that go on keep their widgets; only the difference is removed or added.
    std::erase_if(m_lines, [&](const Line& line) {
        if (std::ranges::find(running, line.retrieve) != running.end())
            return false;
        line.widget->hide();
        // Deleted later, as the click on its own button may have ended the retrieve.
        line.widget->deleteLater();
        return true;
    });
    for (const RetrievePtr& retrieve : running)
        if (std::ranges::find(m_lines, retrieve, &Line::retrieve) == m_lines.end())
            m_lines.push_back(MakeLine(retrieve));
    setVisible(!m_lines.empty());
    if (m_lines.empty())
        m_news.stop();
    else
        m_news.start();
    ShowProgress();
}

TRetrieveStrip::Line TRetrieveStrip::MakeLine(const RetrievePtr& retrieve)
{
    const Line line{retrieve, new QWidget, new QLabel, new QProgressBar};
    line.text->setTextFormat(Qt::PlainText); // names come from other nodes
    line.progress->setTextVisible(false);
    line.progress->setFixedSize(160, 8);
    // The button holds a RetrievePtr of its own, so the retrieve exists as long as it can be
    // clicked.
    QPushButton* const stop =
        MakePushButton(text::Stop, [retrieve] { TRetrieves::Instance().Stop(retrieve); });
    stop->setToolTip(Text(text::StopRetrieveHint));
    auto* layout = new QHBoxLayout(line.widget);
    layout->setContentsMargins({});
    layout->addWidget(line.text);
    layout->addStretch();
    layout->addWidget(line.progress);
    layout->addWidget(stop);
    m_layout->addWidget(line.widget);
    return line;
}

void TRetrieveStrip::ShowProgress()
{
    for (const Line& line : m_lines) {
        line.text->setText(line.retrieve->GetProgressText());
        const int percent = line.retrieve->GetPercent();
        // With the range 0 to 0 Qt shows a busy bar. One image of 400 is 0.25 percent, which is
        // cut to 0, so the bar still just moves.
        line.progress->setRange(0, percent > 0 ? 100 : 0); // the bar just moves until the first image comes
        line.progress->setValue(percent);
    }
}
