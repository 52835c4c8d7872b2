// Redraws the views while the user drags.
#pragma once

#include <QTimer>

// Renders the views of the active series area again, at most every 40 ms however often it is asked.
class TRefreshTimer
{
public:
    TRefreshTimer();
    void Start();

private:
    QTimer m_timer;
};
