#pragma once

#include <QWidget>

// Stays in front until the viewer is there.
class TWaitScreen : public QWidget
{
    Q_OBJECT
public:
    explicit TWaitScreen(QWidget* parent);

protected:
    void paintEvent(QPaintEvent* event) override;
};
