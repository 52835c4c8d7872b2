// Windows that come back where the user left them, also at the next start.
#pragma once

#include <QObject>

class QWidget;

// Belongs to its window. To be made when that has its usual size.
class TFormPlacement : public QObject
{
public:
    TFormPlacement(QWidget& window, const QString& section); // of the file that keeps the places of windows

    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QWidget& m_window;
    const QString m_section;
};
