/*
 * Shows the menu of a patient disc: buttons that start the DICOM viewer or open the web page or
 * the manual, each of them enabled just when the constructor found its file. StartViewer launches
 * the viewer as a separate process, puts up a wait screen and starts a timer. LookAtViewer then
 * polls the process and the deadline, while a change of the application state tells that another
 * window took over. These paths meet in EndWaiting, which takes the wait screen away and frees the
 * button again.
 */
#include "launcher/StartScreen.h"

#include "launcher/WaitScreen.h"

#include <QApplication>
#include <QDateTime>
#include <QDesktopServices>
#include <QDir>
#include <QFileInfo>
#include <QMessageBox>
#include <QPainter>
#include <QProcess>
#include <QPushButton>
#include <QScreen>
#include <QSvgRenderer>
#include <QUrl>

#include <csignal>

namespace {

using namespace std::chrono_literals;

constexpr auto kLookEvery = 100ms;
constexpr qint64 kLongestWait = 15'000; // milliseconds

// The first of the names that the disc has.
QString Find(const QString& disc, std::initializer_list<const char*> names)
{
    // The order decides: viewer goes before viewer.exe when the disc has both. A folder of that
    // name doesn't count, and an empty answer later keeps the button disabled.
    for (const char* name : names)
        if (const QString path = QDir(disc).filePath(QLatin1String(name)); QFileInfo(path).isFile())
            return path;
    return {};
}

}

TStartScreen::TStartScreen(const QString& disc)
    : QWidget(nullptr, Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowCloseButtonHint)
    , m_viewer(Find(disc, {"viewer", "viewer.exe"}))
    , m_webPage(Find(disc, {"index.htm"}))
    , m_manual(Find(disc, {"readme.txt"}))
{
    Q_INIT_RESOURCE(launcher);
    setWindowTitle(QStringLiteral("CD Paziente"));
    setFixedSize(567, 404);
    m_startViewer = AddButton(
        {3, 306, 214, 50}, QStringLiteral("VISUALIZZATORE DICOM\nuso professionale"), 16, QFont::Bold);
    QPushButton* web =
        AddButton({223, 306, 194, 50}, QStringLiteral("VISUALIZZATORE WEB\nvisualizzazione veloce"), 15);
    QPushButton* manual = AddButton({423, 306, 139, 50}, QStringLiteral("MANUALE  CD"), 15);
    QPushButton* end = AddButton({3, 362, 559, 36}, QStringLiteral("FINE"), 15);
    m_startViewer->setEnabled(!m_viewer.isEmpty());
    web->setEnabled(!m_webPage.isEmpty());
    manual->setEnabled(!m_manual.isEmpty());

    connect(m_startViewer, &QPushButton::clicked, this, &TStartScreen::StartViewer);
    connect(web, &QPushButton::clicked, this,
        [this] { QDesktopServices::openUrl(QUrl::fromLocalFile(m_webPage)); });
    connect(manual, &QPushButton::clicked, this,
        [this] { QDesktopServices::openUrl(QUrl::fromLocalFile(m_manual)); });
    connect(end, &QPushButton::clicked, this, &QWidget::close);
    connect(&m_look, &QTimer::timeout, this, &TStartScreen::LookAtViewer);
    // This program is no longer the active one when the viewer has opened its window.
    connect(qApp, &QGuiApplication::applicationStateChanged, this, [this](Qt::ApplicationState state) {
        if (state != Qt::ApplicationActive)
            EndWaiting();
    });
    // Needs the fixed size set above: rect() is 567 by 404, so its centre (283, 201) is taken off
    // the centre of the free screen area.
    move(screen()->availableGeometry().center() - rect().center());
}

QPushButton* TStartScreen::AddButton(
    const QRect& place, const QString& caption, int letters, QFont::Weight weight)
{
    constexpr int kMargin = 8;
    auto* button = new QPushButton(caption, this);
    button->setGeometry(place);
    QFont font = button->font();
    font.setWeight(weight);
    // Tries 16, 15, 14 and so on until the widest line fits: a button 214 wide leaves 198 for it.
    // The weight is set before, since bold letters take more room.
    do // not every computer has a font as narrow as the captions were made for
        font.setPixelSize(letters--);
    while (QFontMetrics(font).size(0, caption).width() > place.width() - 2 * kMargin);
    button->setFont(font);
    return button;
}

void TStartScreen::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.fillRect(rect(), Qt::white);
    QSvgRenderer(QStringLiteral(":/launcher/banner.svg")).render(&painter, {103, 64, 360, 175});
}

// The viewer goes on when the start screen is closed.
void TStartScreen::StartViewer()
{
    if (!QProcess::startDetached(m_viewer, {}, QFileInfo(m_viewer).path(), &m_process)) {
        QMessageBox::warning(
            this, windowTitle(), QStringLiteral("Impossibile avviare il visualizzatore: ") + m_viewer);
        return;
    }
    // One viewer at a time: the button stays off until EndWaiting.
    m_startViewer->setEnabled(false);
    m_wait = new TWaitScreen(this);
    m_wait->show();
    m_deadline = QDateTime::currentMSecsSinceEpoch() + kLongestWait;
    m_look.start(kLookEvery);
}

void TStartScreen::LookAtViewer()
{
    // Signal 0 is not delivered; the call just tells whether the process still exists.
    const bool isRunning = ::kill(static_cast<pid_t>(m_process), 0) == 0;
    if (!isRunning || QDateTime::currentMSecsSinceEpoch() > m_deadline)
        EndWaiting();
}

void TStartScreen::EndWaiting()
{
    m_look.stop();
    // There may be no wait screen, as when the user leaves the program before starting anything.
    if (m_wait) {
        m_wait->hide();
        m_wait->deleteLater(); // not at once: it may be the one that reports the loss of the keyboard
        m_wait.clear();
    }
    m_startViewer->setEnabled(!m_viewer.isEmpty());
}
