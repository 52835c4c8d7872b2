// The place in the status bar that tells of errors.
#pragma once

#include <QToolButton>

class QTimer;
class TLogForm;

// Stays until the user has looked at the log's errors and warnings: a click opens the log window. The last
// message stands beside the icon for a while. It would else seem to belong to what the user does later.
class TErrorIndicator : public QToolButton
{
public:
    explicit TErrorIndicator(QWidget* parent);

    void Refresh(); // after the log has changed

private:
    void OpenLog();

    TLogForm* m_logForm = nullptr; // made on first use
    QTimer* m_textEnd;
};
