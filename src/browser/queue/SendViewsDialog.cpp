/*
 * Renders views into DICOM files and puts one job for each patient into the send queue. A timer
 * without delay takes one view at a time through TakeNext and Render, which saves the picture into
 * the folder of its patient. Only when all views have had their turn does AddJobs write the jobs,
 * so cancelling before that leaves nothing in the queue. A folder belongs to the dialog as long as
 * its entry is in m_pictures; once queued, the entry is taken out and the folder is left to the
 * job.
 */
#include "browser/queue/SendViewsDialog.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/store/SendJobs.h"
#include "export/DicomExporter.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "interfaces/DataItem.h"
#include "routing/queue/JobFile.h"
#include "routing/queue/StationProtocol.h"

#include <QDir>
#include <QProgressBar>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

constexpr int kTries = 3;

// The number tells apart several views of one patient; it is the place in the list, counted from
// 1.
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
    auto* cancel = new QPushButton(Text(text::CancelQuestion), this);
    cancel->setAutoDefault(false); // an Enter that was meant for the question before must not cancel
    layout->addWidget(cancel, 0, Qt::AlignRight);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    m_timer.callOnTimeout(this, &TSendViewsDialog::TakeNext);
    m_timer.start(0); // one image at a time: the window stays alive
}

// What is still listed here has no job: everything after a cancel, otherwise the patients whose
// job couldn't be added or who have no saved picture. Folders of queued jobs are no longer listed
// and must stay.
TSendViewsDialog::~TSendViewsDialog()
{
    for (const Pictures& pictures : m_pictures)
        QDir(pictures.folder).removeRecursively();
}

void TSendViewsDialog::TakeNext()
{
    // The jobs are added in a turn of their own after the last view. The timer stops first, since
    // another turn would add them again.
    if (m_next == m_views.size()) {
        m_timer.stop();
        AddJobs();
        return accept();
    }
    // Counted on before rendering, so a view that fails is passed over, not tried again, and the
    // bar still moves. m_next is then also the number from 1 that NameOf shows.
    const std::shared_ptr<IViewItem>& view = m_views[m_next++];
    try {
        Render(view);
    } catch (const Exception& error) {
        m_problems << NameOf(*view, m_next) + QStringLiteral(": ") + error.Message();
    }
    m_progress->setValue(int(m_next));
}

void TSendViewsDialog::Render(const std::shared_ptr<IViewItem>& view)
{
    QString series;
    if (const auto item = view->GetImageItem())
        series = item->GetStoredSeriesInstanceUID();
    // Changed pixels mustn't pass for the stored series, so such images get a new series UID.
    // m_series lives as long as the dialog, which lets later views of the same series find the
    // same new one.
    if (TDicomExporter::PixelDataNeedsModification(*view, m_parameters.options))
        series = m_series.MapUid(series);
    const DicomExportResult result = TDicomExporter::ExportImage(view, series, m_parameters.options);

    Pictures& pictures = PicturesOf(*result.object);
    // The number is taken for good only when the file is saved. With a count of 4 the picture
    // becomes number 5; if saving fails, the partial file is removed, the count stays 4 and the
    // next picture is number 5 again.
    const QString path = PictureInFolder(pictures.folder, pictures.count + 1);
    try {
        SaveDicomObjectToFile(*result.object, path);
    } catch (...) {
        QFile::remove(path);
        throw;
    }
    ++pictures.count;
}

// Finds the patient by the ID and name in the exported object, not in the view. A folder is made
// only for a patient who isn't listed yet. The reference holds until the next new patient, because
// the vector may then move its entries.
TSendViewsDialog::Pictures& TSendViewsDialog::PicturesOf(const TDicomObject& image)
{
    const TImageKeys patient{.patient = PatientIdentity{.id = image.Data().GetString(tag::PatientID),
                                 .name = image.Data().GetString(tag::PatientName)}};
    const auto found = std::ranges::find(m_pictures, patient, &Pictures::patient);
    return found == m_pictures.end() ? m_pictures.emplace_back(patient, MakeJobFolder()) : *found;
}

void TSendViewsDialog::AddJobs()
{
    // The condition does the work: true means that the job is queued and the entry goes, false
    // leaves the folder to the destructor. std::erase_if asks once for each entry, so no patient
    // is queued twice.
    std::erase_if(m_pictures, [this](const Pictures& pictures) {
        if (pictures.count == 0)
            return false;
        try {
            AddJob(pictures);
            return true;
        } catch (const Exception& error) {
            m_problems << PersonNameToDisplayText(pictures.patient.GetPatientName()) + QStringLiteral(": ")
                    + error.Message();
            return false;
        }
    });
}

// The job gets only the last part of the folder's path as its file name, not the whole path.
void TSendViewsDialog::AddJob(const Pictures& pictures)
{
    const TServerEntryDB& station = m_parameters.station;
    AddSendJobRow({.images = pictures.patient,
                      .fileName = QFileInfo(pictures.folder).fileName(),
                      .priority = ToText(m_parameters.priority),
                      .description = station.description,
                      .aeTitle = station.aeTitle,
                      .host = HostOf(station),
                      .port = station.port,
                      .protocol = m_parameters.protocol.Pack(),
                      .retries = kTries},
        WritableQueue(), m_parameters.anonymizerKey);
}
