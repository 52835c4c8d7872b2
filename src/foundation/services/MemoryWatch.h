// Tells when the program holds too much memory, or the machine has too little left.
#pragma once

#include "platform/SystemMemory.h"

#include <QString>
#include <QTimer>

#include <functional>

class TMemoryWatch
{
public:
    TMemoryWatch();

    // It stands still until it is switched on.
    void SetEnabled(bool on);
    void Check(const SystemMemory& memory);

    // Both get the megabytes as text, as "1700MB". They are called once, until there is enough memory again.
    std::function<void(const QString&)> OnProcessMemoryHigh;
    std::function<void(const QString&)> OnAvailableMemoryLow;

private:
    QTimer m_timer;
    bool m_reported = false;
};
