#include "browser/queue/ViewerSendQueueForm.h"

#include "database/store/FoundImages.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "platform/MainThread.h"
#include "routing/queue/JobQueue.h"

#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QScreen>
#include <QTabWidget>
#include <QTreeView>
#include <QVBoxLayout>

namespace {

using namespace std::chrono_literals;

std::shared_ptr<const JobListRow> RowOf(const TSendJob& job)
{
    return std::make_shared<const JobListRow>(JobListRow{job.id,
        {ToText(job.status), job.aeTitle, ToText(job.priority),
            job.protocol.Marks() + NormalizeDicomPersonName(job.images.patientName), job.images.patientID,
            DateToDisplayText(job.studyDate.date()),
            DateToDisplayText(job.created.date()) + u' ' + TimeToDisplayText(job.created.time()),
            QString::number(job.instances), job.message}});
}

}

TViewerSendQueueForm::TViewerSendQueueForm()
{
    setWindowTitle(QStringLiteral("#7598"));
    setWindowFlag(Qt::WindowStaysOnTopHint);
    setMinimumSize(710, 320);

    m_pages = new QTabWidget(this);
    m_waitingList = MakeJobList(m_waiting, m_pages);
    m_waitingList->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_finishedList = MakeJobList(m_finished, m_pages);
    m_pages->addTab(m_waitingList, QStringLiteral("#10100"));
    m_pages->addTab(m_finishedList, QStringLiteral("#10101"));
    m_fault = new QLabel(this);
    m_send = new QPushButton(QStringLiteral("#10105"), this);
    m_send->setToolTip(QStringLiteral("#51105"));
    m_delete = new QPushButton(QStringLiteral("#10104"), this);
    m_delete->setToolTip(QStringLiteral("#51106"));
    auto* close = new QPushButton(QStringLiteral("#10106"), this);
    close->setToolTip(QStringLiteral("#51107"));

    auto* buttons = new QHBoxLayout;
    buttons->addWidget(m_send);
    buttons->addWidget(m_delete);
    buttons->addWidget(m_fault, 1);
    buttons->addWidget(close);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(12);
    layout->addWidget(m_pages);
    layout->addLayout(buttons);
    TranslateWindow(*this);
    resize(1180, 480);
    move(screen()->availableGeometry().center() - rect().center());

    connect(m_send, &QPushButton::clicked, this, [this] { ChangeSelected(RestartJob); });
    connect(m_delete, &QPushButton::clicked, this, [this] { ChangeSelected(DeleteJob); });
    connect(close, &QPushButton::clicked, this, &QWidget::hide);
    connect(m_pages, &QTabWidget::currentChanged, this, &TViewerSendQueueForm::UpdateButtons);
    m_timer.callOnTimeout(this, &TViewerSendQueueForm::Refresh);
}

void TViewerSendQueueForm::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    Refresh();
    UpdateButtons();
    m_timer.start(1s);
}

void TViewerSendQueueForm::Refresh()
{
    if (!isVisible())
        return m_timer.stop();
    if (std::exchange(m_isReading, true))
        return;
    const QString database = GetCurrentDatabase().file;
    if (std::exchange(m_database, database) != database) {
        m_waiting.Clear();
        m_finished.Clear();
        m_jobs.clear();
        m_finishedSince = {};
    }
    m_threads.Start(QStringLiteral("QueueWindow"),
        [form = QPointer(this), database, since = m_finishedSince](std::stop_token stop) {
            const auto answer = std::make_shared<Answer>(Read(database, since));
            if (!stop.stop_requested())
                RunInMainThread([form, answer] {
                    if (form)
                        form->Show(*answer);
                });
        });
}

TViewerSendQueueForm::Answer TViewerSendQueueForm::Read(
    const QString& database, const QDateTime& finishedSince)
{
    Answer answer;
    answer.database = database;
    answer.finishedSince = finishedSince;
    try {
        for (TSendJob& job : LoadJobs(database, finishedSince)) {
            if (job.status == JobStatus::Finished) {
                answer.finished.push_back(RowOf(job));
                answer.finishedSince = std::max(answer.finishedSince, job.sent);
            } else {
                answer.waiting.push_back(RowOf(job));
                answer.jobs.emplace(job.id, std::move(job));
            }
        }
    } catch (const Exception& error) {
        answer.fault = error.Message();
    }
    return answer;
}

void TViewerSendQueueForm::Show(Answer& answer)
{
    m_isReading = false;
    if (answer.database != m_database)
        return;
    if (m_fault->text() != answer.fault) {
        m_fault->setText(answer.fault);
        if (!answer.fault.isEmpty())
            LogError(QStringLiteral("Send queue"), answer.fault);
    }
    if (!answer.fault.isEmpty())
        return;
    m_jobs = std::move(answer.jobs);
    m_finishedSince = answer.finishedSince;
    m_waiting.RemoveIf([this](const JobListRow& row) { return !m_jobs.contains(row.id); });
    m_waiting.Show(answer.waiting);
    m_finished.Show(answer.finished);
    SelectSomething();
}

void TViewerSendQueueForm::SelectSomething()
{
    for (QTreeView* list : {m_waitingList, m_finishedList})
        if (list->model()->rowCount() > 0 && !list->selectionModel()->hasSelection())
            list->setCurrentIndex(list->model()->index(0, 0));
}

void TViewerSendQueueForm::UpdateButtons()
{
    const bool isWaiting = m_pages->currentWidget() == m_waitingList;
    m_send->setEnabled(isWaiting);
    m_delete->setEnabled(isWaiting);
}

void TViewerSendQueueForm::ChangeSelected(bool (*change)(const TSendJob& job))
{
    std::vector<TSendJob> selected;
    for (const int id : SelectedJobs(*m_waitingList))
        if (const TSendJob& job = m_jobs.at(id); job.status != JobStatus::Sending)
            selected.push_back(job);
    m_threads.Start(
        QStringLiteral("QueueWindow"), [form = QPointer(this), change, selected](std::stop_token) {
            try {
                for (const TSendJob& job : selected)
                    change(job);
            } catch (const Exception& error) {
                LogError(QStringLiteral("Send queue"), error.Message());
            }
            RunInMainThread([form] {
                if (form)
                    form->Refresh();
            });
        });
}
