// What other nodes are sending to this workstation, a line for each retrieve, with a button that ends it.
#pragma once

#include "browser/retrieves/Retrieves.h"

#include <QTimer>
#include <QWidget>

class QLabel;
class QProgressBar;
class QVBoxLayout;

// The strip takes no room while nothing is retrieved.
class TRetrieveStrip : public QWidget
{
    Q_OBJECT
public:
    explicit TRetrieveStrip(QWidget* parent = nullptr);

private:
    struct Line
    {
        RetrievePtr retrieve;
        QWidget* widget;
        QLabel* text;
        QProgressBar* progress;
    };
    void ListRetrieves();
    Line MakeLine(const RetrievePtr& retrieve);
    void ShowProgress();

    QVBoxLayout* m_layout;
    std::vector<Line> m_lines;
    QTimer m_news;
};
