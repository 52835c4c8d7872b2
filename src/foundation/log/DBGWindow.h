// Shows the lines of one log channel.
#pragma once

#include "foundation/log/LogChannels.h"

#include <QAbstractScrollArea>
#include <QTimer>

#include <map>

class TDBGWindow : public QAbstractScrollArea
{
    Q_OBJECT
public:
    // The window has channels of its own, unless it is given those of another log.
    explicit TDBGWindow(QWidget* parent = nullptr, std::shared_ptr<TLogChannels> channels = nullptr);

    TLogChannels& Channels() { return *m_channels; }
    // May be called from any thread.
    void AddLine(const QString& channel, const QString& text, LineKind kind = LineKind::Plain)
    {
        m_channels->AddLine(channel, text, kind);
    }

    // Until one is chosen, the oldest channel is shown.
    void SetObservedItem(const QString& channel);
    QString GetObservedItem() const;
    void CopyToClipboard() const;

Q_SIGNALS:
    void ChannelsChanged(); // there are new ones

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    void Refresh();
    void UpdateScrollBars();
    int LineHeight() const;
    QColor ColorOf(LineKind kind) const;

    std::shared_ptr<TLogChannels> m_channels;
    QString m_observed;
    std::map<QString, int> m_topLines; // each channel keeps its place
    std::uint64_t m_revision = 0;
    qsizetype m_channelCount = 0;
    QTimer m_refresh;
};
