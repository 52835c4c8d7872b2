/*
 * Lists the studies of a folder that has a DICOMDIR, and starts a program for the report of the
 * focused study. The folder comes from the box, which FindDiscs fills, or from the file dialog;
 * both ways end in OpenDisc, which gives the list a new source and queries it. A change of focus
 * runs FindReport, which sets m_report, and ShowReport passes that file on.
 */
#include "browser/query/DiscPage.h"

#include "browser/BrowserTexts.h"
#include "browser/sources/DicomDirSource.h"
#include "foundation/files/DefaultProgram.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/services/ServiceAccessors.h"

#include <QComboBox>
#include <QDir>
#include <QFileDialog>
#include <QMimeDatabase>
#include <QProcess>
#include <QPushButton>

namespace {

bool HasDirectory(const QString& folder)
{
    return QFileInfo::exists(folder + QStringLiteral("/DICOMDIR"));
}

// The disc that the program runs from, and those that are written down in the settings.
QStringList FindDiscs()
{
    QStringList folders;
    const QString own = QDir::cleanPath(GetApplication()->GetMainDir());
    // The program's own folder is tried first, then the one above it; the first with a DICOMDIR
    // ends the search.
    for (const QString& folder : {own, QFileInfo(own).path()})
        if (HasDirectory(folder)) {
            // The DICOMDIR may be a link: the disc is where the file itself lies.
            folders << QFileInfo(folder + QStringLiteral("/DICOMDIR")).canonicalPath();
            break;
        }
    folders << PatientListConfig().DicomDirPaths.Get();
    folders.removeDuplicates();
    return folders;
}

}

TDiscPage::TDiscPage(IViewerWindow& window)
    : TStudyPage(window,
        {.caption = text::StudiesOnTheDisc,
            .id = BrowserID::Directory,
            .columns = DirectoryColumns(),
            .mayDelete = false,
            .open = text::Retrieve,
            .stripHeight = &TViewerInternalConfig::PatListLocalSMPPanelHeight})
    , m_discs(MakePlaceChoice(text::DiscHint))
    , m_showReport(MakePageButton(text::ShowDiscReport, text::ShowDiscReport))
{
    m_discs->setMinimumContentsLength(40);
    m_discs->addItems(FindDiscs());
    // This signal tells of the user's choices only, even when he picks the same disc again.
    // Setting the text in code doesn't raise it, so SelectDisc has to call OpenDisc itself.
    connect(m_discs, &QComboBox::activated, this, [this] { Guarded([this] { OpenDisc(); }); });
    QPushButton* select = MakePageButton(text::OpenDiscButton, text::OpenDisc);
    connect(select, &QPushButton::clicked, this, [this] { Guarded([this] { SelectDisc(); }); });
    AddChoices({m_discs, select});
    connect(m_showReport, &QPushButton::clicked, this, [this] { Guarded([this] { ShowReport(); }); });
    Arrange({m_showReport});
    connect(&GetList(), &TDataSelector::FocusChanged, this, [this] { Guarded([this] { FindReport(); }); });
    FindReport();
}

void TDiscPage::SelectDisc()
{
    TViewerInternalConfig& config = ViewerInternalConfig();
    const QString file = QFileDialog::getOpenFileName(this, Text(text::OpenDisc),
        config.LastDicomDirDirectory, QStringLiteral("DICOMDIR (DICOMDIR dicomdir)"));
    if (file.isEmpty())
        return;
    const QString folder = QFileInfo(file).path();
    // The folder above is kept, so that the next dialog starts among the neighbouring discs: for
    // /data/cd1/DICOMDIR that is /data.
    config.LastDicomDirDirectory = QFileInfo(folder).path();
    config.SaveToDefaultFile();
    if (m_discs->findText(folder) < 0)
        m_discs->addItem(folder);
    m_discs->setCurrentText(folder);
    OpenDisc();
}

void TDiscPage::OpenDisc()
{
    const QString folder = m_discs->currentText();
    Q_EMIT StatusChanged(folder.isEmpty() ? Text(text::ChooseDicomDir) : QString());
    if (folder.isEmpty())
        return;
    // This has to go before the list changes: FindReport keeps an existing m_reports, and would
    // search the former folder for studies of the new one.
    m_reports.reset();
    GetList().SetCaption(folder);
    GetList().SetSource(
        std::make_shared<TDicomDirSource>(folder, ViewerInternalConfig().SortSeriesByNumberInMove));
    FocusList();
    GetList().Query();
}

void TDiscPage::FindReport()
{
    const TQuerySet* row = GetList().GetFocusedRow();
    // Climbs from the focused row to the nearest one with a StudyInstanceUID. From a row above the
    // studies it ends at null, which leaves m_report empty and the button disabled.
    while (row && !FindItem(row->items, tag::StudyInstanceUID))
        row = row->parent;
    m_report.clear();
    if (row) {
        TQueryItems study = row->items;
        if (row->parent) // the patient, where he has a row of his own
            std::ranges::copy(row->parent->items, std::back_inserter(study));
        if (!m_reports)
            m_reports.emplace(m_discs->currentText());
        m_report = m_reports->Find(study);
    }
    m_showReport->setEnabled(!m_report.isEmpty());
    m_showReport->setToolTip(ToolTipText(m_report));
}

// The button is enabled only while m_report isn't empty. A type without a program and a program
// that doesn't start give the same message, with the MIME type of the file.
void TDiscPage::ShowReport()
{
    const QStringList program = DefaultProgramFor(m_report);
    if (program.isEmpty() || !QProcess::startDetached(program.front(), program.mid(1)))
        throw Exception(
            Text(text::NoProgramForDocument).arg(QMimeDatabase().mimeTypeForFile(m_report).name()));
}
