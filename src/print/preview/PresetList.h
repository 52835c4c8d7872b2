#pragma once

#include "print/parameters/PrintParam.h"

#include <QListWidget>

// The presets of a printer as small films. The user drags them into another order.
class TPresetList : public QListWidget
{
    Q_OBJECT
public:
    explicit TPresetList(QWidget* parent = nullptr);

    void Show(const std::vector<TPrintPreset>& presets);

Q_SIGNALS:
    void Moved(int from, int to);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    int m_dragged = -1;
};
