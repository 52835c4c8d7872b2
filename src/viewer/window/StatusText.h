// What a key has just done, over the images.
#pragma once

#include <QLabel>
#include <QTimer>

// Large letters above the lower edge of the images that go by themselves. The mouse doesn't notice them.
class TStatusText : public QLabel
{
public:
    explicit TStatusText(QWidget* images);

    void ShowText(const QString& text);

private:
    QTimer m_end;
};
