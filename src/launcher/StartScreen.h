#pragma once

#include <QPointer>
#include <QTimer>
#include <QWidget>

class QPushButton;
class TWaitScreen;

// What a patient sees first of his disc.
class TStartScreen : public QWidget
{
    Q_OBJECT
public:
    // The folder of the disc.
    explicit TStartScreen(const QString& disc);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QPushButton* AddButton(
        const QRect& place, const QString& caption, int letters, QFont::Weight weight = QFont::Normal);
    void StartViewer();
    void LookAtViewer();
    void EndWaiting();

    const QString m_viewer; // this and the next two are files; empty when the disc lacks them
    const QString m_webPage;
    const QString m_manual;

    QPushButton* m_startViewer;
    QPointer<TWaitScreen> m_wait;
    QTimer m_look;
    qint64 m_process = 0;
    qint64 m_deadline = 0;
};
