#include "browser/queue/SendViewsDialog.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/store/SendJobs.h"
#include "export/DicomExporter.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "platform/TempFile.h"
#include "routing/queue/JobFile.h"

#include <QFileInfo>
#include <QProgressBar>
#include <QVBoxLayout>

namespace {

constexpr int kTries = 3;

QString NameOf(const IViewItem& view, std::size_t number)
{
    const auto item = view.GetImageItem();
    const QString patient = item ? item->GetPatientName() : QString();
    return QStringLiteral("%1 (%2)").arg(PersonNameToDisplayText(patient)).arg(number);
}

// The files don't need the database of their views, which may be one that can't be written to.
IConnection WritableQueue()
{
    const IConnection current = GetConnection();
    return IsReadOnly(current) ? GetConnection(MultiDatabaseConfig().GetStandardDatabase().databaseFilepath)
                               : current;
}

}

TSendViewsDialog::TSendViewsDialog(
    std::vector<std::shared_ptr<IViewItem>> views, const SendParameters& parameters, QWidget* parent)
    : QDialog(parent)
    , m_views(std::move(views))
    , m_parameters(parameters)
{
    setWindowTitle(Text(text::PreparingImages));
    m_progress = new QProgressBar(this);
    m_progress->setRange(0, int(m_views.size()));
    m_progress->setMinimumWidth(320);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->addWidget(m_progress);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    m_timer.callOnTimeout(this, &TSendViewsDialog::SendNext);
    m_timer.start(0); // one image at a time: the window stays alive
}

void TSendViewsDialog::SendNext()
{
    if (m_next == m_views.size()) {
        m_timer.stop();
        return accept();
    }
    const std::shared_ptr<IViewItem>& view = m_views[m_next++];
    try {
        Send(view);
    } catch (const Exception& error) {
        m_problems << NameOf(*view, m_next) + QStringLiteral(": ") + error.Message();
    }
    m_progress->setValue(int(m_next));
}

void TSendViewsDialog::Send(const std::shared_ptr<IViewItem>& view)
{
    QString series;
    if (const auto item = view->GetImageItem())
        series = item->GetStoredSeriesInstanceUID();
    if (TDicomExporter::PixelDataNeedsModification(*view, m_parameters.options))
        series = m_series.MapUid(series);
    const DicomExportResult result = TDicomExporter::ExportImage(view, series, m_parameters.options);

    const QString path = GetTempFileNameIn(GetApplication()->GetTempDir(), kJobFilePattern);
    try {
        SaveDicomObjectToFile(*result.object, path);
        AddJob(*result.object, path);
    } catch (...) {
        QFile::remove(path);
        throw;
    }
}

void TSendViewsDialog::AddJob(const TDicomObject& image, const QString& path)
{
    const TServerEntryDB& station = m_parameters.station;
    AddSendJobRow({.images = {.patient = PatientIdentity{.id = image.Data().GetString(tag::PatientID),
                                  .name = image.Data().GetString(tag::PatientName)}},
                      .fileName = QFileInfo(path).fileName(),
                      .priority = ToText(m_parameters.priority),
                      .description = station.description,
                      .aeTitle = station.aeTitle,
                      .host = station.hostname,
                      .port = station.port,
                      .protocol = m_parameters.protocol.Pack(),
                      .retries = kTries},
        WritableQueue(), m_parameters.anonymizerKey);
}
