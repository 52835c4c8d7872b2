// What a key has just done, over the images.
#pragma once

#include <QLabel>
#include <QTimer>

// Large letters that go by themselves. The mouse doesn't notice them.
class TStatusText : public QLabel
{
public:
    explicit TStatusText(QWidget* parent);

    // Shows the text above the lower edge of that widget.
    void ShowText(QWidget& images, const QString& text);

private:
    QTimer m_end;
};
