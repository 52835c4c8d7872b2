// The window from which old studies go to discs and to the online archive.
#pragma once

#include "database/archive/DiscArchive.h"
#include "frame/gui/SelfClosing.h"
#include "platform/Worker.h"

#include <QDialog>

class QComboBox;
class QLabel;
class QProgressBar;
class QPushButton;
class QRadioButton;
class QTabWidget;

// One for the program: what is open comes to the front.
void ShowArchive(QWidget* parent);

class TArchiveForm : public QDialog
{
    Q_OBJECT
public:
    explicit TArchiveForm(QWidget* parent = nullptr);
    ~TArchiveForm() override;

protected:
    void reject() override; // ends a run first

private:
    // None is the value of m_running before the first run; the other two match the pages that have
    // a start button.
    enum class Kind
    {
        None,
        Disc,
        Online
    };
    class Progress;

    QWidget* MakeDiscPage();
    QWidget* MakeOnlinePage();
    QWidget* MakeLogPage();
    void PrepareDiscPage();
    void PrepareOnlinePage();

    void StartDisc();
    void StartOnline();
    // The run takes a stop token, but the jobs of m_worker take no argument, so a token has to be
    // bound to it before it can be queued.
    void Begin(
        Kind kind, std::function<void(const std::stop_token&)> run, std::function<void(QString)> ended);
    void End(const std::function<void(QString)>& ended, const QString& error);
    void StopRun();
    void UpdateButtons();
    void DiscEnded(const QString& error);
    void ShowStudy(const OldStudy& study, int index, int count);

    QTabWidget* m_pages;
    QPushButton* m_discStart;
    QLabel* m_label;
    QLabel* m_folder;
    QRadioButton* m_compressed;
    QRadioButton* m_uncompressed;
    QComboBox* m_size;
    QLabel* m_status;
    QProgressBar* m_discProgress;

    QPushButton* m_onlineStart;
    QLabel* m_schedule;
    QLabel* m_archive;
    QLabel* m_age;
    QLabel* m_study;
    QLabel* m_free;
    QProgressBar* m_onlineProgress;

    TSelfClosing m_end{*this};
    Kind m_running = Kind::None;
    bool m_closesAfterRun = false;
    // A stop source stays stopped once it has been asked to stop, so a further run needs a fresh
    // one.
    std::stop_source m_stop;
    // The worker's own token is dropped here: a job ends early only through a token that it
    // carries itself. Standing last, the worker is destroyed first, while the members above still
    // exist.
    TWorker<std::function<void()>> m_worker{
        QStringLiteral("Archive"), [](const std::function<void()>& run, std::stop_token) { run(); }};
};
