// The place in the status bar that tells of errors.
#pragma once

#include <QToolButton>

class TLogForm;

// Shows the last message of the log's errors and warnings until the user has looked at them: a click opens
// the log window.
class TErrorIndicator : public QToolButton
{
public:
    explicit TErrorIndicator(QWidget* parent);

    void Refresh(); // after the log has changed

private:
    void OpenLog();

    TLogForm* m_logForm = nullptr; // made on first use
};
