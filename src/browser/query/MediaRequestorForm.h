// Asks the user to insert a disc of the archive.
#pragma once

#include "browser/sources/SourceThreads.h"

#include <QDialog>
#include <QTimer>

// The window closes by itself when the disc is there.
class TMediaRequestorForm : public QDialog
{
    Q_OBJECT
public:
    TMediaRequestorForm(const QString& label, std::function<bool()> isThere, QWidget* parent = nullptr);

private:
    // Looks for the disc in a thread, as a drive may take its time.
    void Look();

    const std::function<bool()> m_isThere;
    bool m_isLooking = false;
    QTimer m_again;
    TSourceThreads m_threads;
};

// Asks for a disc, as a MediaRequestor does. Any thread may call it.
bool RequestMedium(const QString& label, const std::function<bool()>& isThere);
