/*
 * Shows the latest error or warning as a button that is visible while the log counts any. Refresh
 * reads the counters and the last line of the error channel; a click opens the log window, resets
 * the counters and refreshes, which hides the button again.
 */
#include "viewer/window/ErrorIndicator.h"

#include "foundation/log/LogAdapter.h"
#include "foundation/log/LogForm.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/PluginServices.h"

#include <QStyle>

namespace {

constexpr int kUsualTextWidth = 800;
constexpr int kRoomForOthers = 250; // pixels for the other fields of the status bar

// Null when there is no log service or when it is another kind than TLogAdapter.
std::shared_ptr<TLogAdapter> FindLog()
{
    return std::dynamic_pointer_cast<TLogAdapter>(FindService<ILogMessage>());
}

QString LastMessage(const TLogAdapter& log)
{
    const auto channel = log.Channels()->Find(kErrorChannel);
    if (!channel)
        return {};
    const auto lines = channel->GetLines(channel->GetCount() - 1, 1);
    return lines.empty() ? QString() : lines.front().text;
}

}

TErrorIndicator::TErrorIndicator(QWidget* parent)
    : QToolButton(parent)
{
    setAutoRaise(true);
    setFocusPolicy(Qt::NoFocus);
    setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    setMinimumWidth(iconSize().width()); // a long text mustn't keep the window wide
    setIcon(style()->standardIcon(QStyle::SP_MessageBoxWarning));
    connect(this, &QToolButton::clicked, this, [this] { Guarded([this] { OpenLog(); }); });
    Refresh();
}

void TErrorIndicator::Refresh()
{
    const auto log = FindLog();
    const int count = log ? log->GetErrorCount() + log->GetWarningCount() : 0;
    setVisible(count > 0);
    if (count == 0)
        return;
    const QString message = LastMessage(*log);
    // The text may grow with the window: at 1920 pixels it gets 1670, at 900 the usual 800.
    const int width = std::max(kUsualTextWidth, window()->width() - kRoomForOthers);
    // Shortened before the ampersands are doubled, so that the width is measured on the text as
    // shown. A single ampersand would mark a shortcut key.
    QString text = fontMetrics().elidedText(message, Qt::ElideMiddle, width);
    setText(text.replace('&', QLatin1String("&&")));
    // The message is filled in last, so a %1 within it isn't taken for a placeholder.
    setToolTip(QStringLiteral("Errors: %1\n%2").arg(count).arg(message));
}

void TErrorIndicator::OpenLog()
{
    const auto log = FindLog();
    if (!log)
        return;
    // The form is kept for later clicks and belongs to the window as its parent.
    if (!m_logForm)
        m_logForm = new TLogForm(log->Channels(), window());
    m_logForm->ShowErrors();
    log->ResetCounters();
    Refresh();
}
