#pragma once

#include "frame/config/viewer/HangingProtocolConfig.h"

#include <QWidget>

// Shows how a hanging protocol divides a window into series and images. A click or the arrow keys choose a
// series.
class TTilingPreview : public QWidget
{
    Q_OBJECT
public:
    explicit TTilingPreview(QWidget* parent = nullptr);

    void SetProtocol(const std::optional<THPProtocol>& protocol, int area);

    QSize sizeHint() const override;

Q_SIGNALS:
    void AreaChosen(int area);

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    QRect RectOf(int area) const;
    int GetCount() const
    {
        return m_protocol ? m_protocol->seriesAreaColumns * m_protocol->seriesAreaRows : 0;
    }

    std::optional<THPProtocol> m_protocol;
    int m_area = 0;
};
