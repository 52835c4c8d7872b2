// Windows that close themselves when their work is done.
#pragma once

#include <QThread>
#include <QTimer>
#include <QWidget>

#include <functional>

// A member of such a window, which takes every step by it that may close the window. A step waits while a
// dialog is open that came later than the window: whoever opened the dialog goes on in the window afterwards,
// and a message has to be read.
class TSelfClosing
{
public:
    explicit TSelfClosing(QWidget& window)
        : m_window(window)
    {
    }

    void Take(std::function<void()> step)
    {
        constexpr std::chrono::milliseconds kInterval(50);
        if (QThread::currentThread()->loopLevel() <= m_level)
            return step();
        QTimer::singleShot(kInterval, &m_window, [this, step = std::move(step)] { Take(step); });
    }

private:
    QWidget& m_window;
    const int m_level = QThread::currentThread()->loopLevel(); // each dialog has an event loop within others
};
