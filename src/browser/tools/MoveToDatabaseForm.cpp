#include "browser/tools/MoveToDatabaseForm.h"

#include "browser/BrowserTexts.h"
#include "data/container/PatientTree.h"
#include "data/container/ViewsList.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/DatabaseName.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "interfaces/DataContainer.h"
#include "interfaces/ViewItem.h"
#include "platform/MainThread.h"
#include "viewer/views/CompanionFiles.h"

#include <QComboBox>
#include <QFileInfo>
#include <QFormLayout>
#include <QLabel>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>

#include <set>

namespace {

// Finds all databases but the one on display. The standard database comes first.
std::vector<TDatabaseItem> FindTargets()
{
    const TMultiDatabaseConfig& config = MultiDatabaseConfig();
    const std::optional<TDatabaseItem> current = config.ImageDatabase;
    std::vector<TDatabaseItem> targets;
    if (current && *current != config.GetStandardDatabase())
        targets.push_back(config.GetStandardDatabase());
    for (const TDatabaseItem& item : config.Databases.Get())
        if (item != current)
            targets.push_back(item);
    return targets;
}

// Stores what is drawn on open images, so that it goes along: usually that happens when they are closed.
void SaveOpenImages()
{
    const auto container = FindService<IDataContainer2>();
    if (!container)
        return;
    std::set<std::shared_ptr<TSeries>> series;
    for (const auto& image : container->SelectInstances([](const TInstance&) { return true; }))
        series.insert(image->GetSeries());
    for (const auto& each : series)
        if (const auto connection = each ? each->GetConnection() : nullptr)
            for (const auto& view : connection->GetViews().GetReadAccess())
                view->SaveState();
}

}

void TMoveToDatabaseForm::Execute(const std::vector<TImageKeys>& items, QWidget* parent)
{
    if (!items.empty())
        TMoveToDatabaseForm(items, parent).exec();
}

TMoveToDatabaseForm::TMoveToDatabaseForm(const std::vector<TImageKeys>& items, QWidget* parent)
    : QDialog(parent)
    , m_items(items)
    , m_targets(FindTargets())
    , m_choice(new QComboBox)
    , m_status(new QLabel)
    , m_progress(new QProgressBar)
    , m_start(new QPushButton(Text(text::CopyButton)))
{
    setWindowTitle(Text(text::CopyToDatabaseTitle));
    m_status->setTextFormat(Qt::PlainText);
    m_status->setWordWrap(true);
    m_status->setTextInteractionFlags(Qt::TextSelectableByMouse);
    m_progress->hide();
    for (const TDatabaseItem& target : m_targets)
        m_choice->addItem(target.name);
    connect(m_choice, &QComboBox::currentIndexChanged, this, &TMoveToDatabaseForm::CheckTarget);
    connect(m_start, &QPushButton::clicked, this, &TMoveToDatabaseForm::Start);
    auto* cancel = new QPushButton(Text(text::CancelQuestion));
    connect(cancel, &QPushButton::clicked, this, &TMoveToDatabaseForm::reject);

    auto* form = new QFormLayout;
    form->addRow(Text(text::CopyTo), m_choice);
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(m_start);
    buttons->addWidget(cancel);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(12);
    layout->addLayout(form);
    layout->addWidget(m_status, 1);
    layout->addWidget(m_progress);
    layout->addLayout(buttons);
    setMinimumWidth(460);
    CheckTarget();
}

TMoveToDatabaseForm::~TMoveToDatabaseForm()
{
    m_stop.request_stop();
    m_worker.Stop();
}

void TMoveToDatabaseForm::CheckTarget()
{
    const int index = m_choice->currentIndex();
    QString problem;
    if (index < 0) {
        problem = Text(text::NoOtherDatabase);
    } else {
        const DatabaseName name = ParseDatabaseName(m_targets.at(index).databaseFilepath);
        if (name.IsEmbedded() && !QFileInfo(name.path).isFile())
            problem = QStringLiteral("Databasefile %1 not found.").arg(name.path);
    }
    m_status->setText(problem);
    m_start->setEnabled(problem.isEmpty());
}

void TMoveToDatabaseForm::Start()
{
    SaveOpenImages();
    m_isRunning = true;
    m_start->setEnabled(false);
    m_choice->setEnabled(false);
    m_progress->setValue(0);
    m_progress->show();
    m_worker.Enqueue(m_targets.at(m_choice->currentIndex()));
}

void TMoveToDatabaseForm::Run(const TDatabaseItem& target)
{
    CopiedImages sum;
    QString error;
    const int count = static_cast<int>(m_items.size());
    try {
        if (const auto companions = FindService<TCompanionFiles>())
            companions->Flush();
        for (int i = 0; i < count; ++i) {
            const CopiedImages result = CopyImagesTo(
                target, m_items[i],
                [&](int index, int images) {
                    RunInMainThread([self = QPointer(this), item = m_items[i],
                                        percent = (i * 100 + index * 100 / images) / count] {
                        if (self)
                            self->ShowItem(item, percent);
                    });
                },
                m_stop.get_token());
            sum.copied += result.copied;
            sum.present += result.present;
            sum.failures += result.failures;
        }
    } catch (const Exception& failure) {
        error = failure.Message();
    }
    RunInMainThread([self = QPointer(this), sum, error] {
        if (self)
            self->Ended(sum, error);
    });
}

void TMoveToDatabaseForm::ShowItem(const TImageKeys& item, int percent)
{
    const text::Number level = !item.sopInstanceUID.isEmpty() ? text::ImageLevel
        : !item.seriesInstanceUID.isEmpty()                   ? text::SeriesLevel
                                                              : text::StudyLevel;
    m_status->setText(
        QStringLiteral("%1/%2 : %3")
            .arg(PersonNameToDisplayText(item.GetPatientName()), item.GetPatientID(), Text(level)));
    m_progress->setValue(percent);
}

// The window only closes by itself when everything was copied.
void TMoveToDatabaseForm::Ended(const CopiedImages& result, const QString& error)
{
    constexpr int kMostNamed = 10;
    m_isRunning = false;
    m_progress->hide();
    m_choice->setEnabled(true);
    if (m_stop.stop_requested())
        return QDialog::reject();
    if (result.failures.isEmpty() && error.isEmpty())
        return accept();
    QStringList lines{Text(text::CopyResult).arg(result.copied).arg(result.present)};
    if (!result.failures.isEmpty())
        lines << Text(text::CopyFailures).arg(result.failures.size()) << result.failures.mid(0, kMostNamed);
    if (result.failures.size() > kMostNamed)
        lines << QStringLiteral("...");
    if (!error.isEmpty())
        lines << error;
    m_status->setText(lines.join(u'\n'));
}

void TMoveToDatabaseForm::reject()
{
    if (m_isRunning)
        m_stop.request_stop();
    else
        QDialog::reject();
}
