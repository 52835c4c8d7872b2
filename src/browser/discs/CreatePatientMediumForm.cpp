/*
 * Collects DICOM images from viewer windows and dropped files into one list, keeps track of whose
 * images these are, and turns the list into a disc that is handed to the burn thread. Items and
 * files take the same path: they are read on a busy thread, Collect sorts out what is no image,
 * JoinPatients asks about other patients, and the list's collector takes the rest. Create builds
 * the disc behind a progress window and starts the writing. The list's Changed signal leads to
 * Update, the burn thread's to ShowJobs, so buttons and job rows follow the state held elsewhere.
 */
#include "browser/discs/CreatePatientMediumForm.h"

#include "browser/BrowserTexts.h"
#include "browser/discs/PatientCDBurnThread.h"
#include "browser/export/CollectedFiles.h"
#include "browser/tools/BusyThread.h"
#include "data/items/FollowFile.h"
#include "export/ExportProgress.h"
#include "export/ExportRun.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/files/DirectoryHelper.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/gui/PushButton.h"
#include "frame/gui/SingleWindow.h"
#include "frame/gui/WindowSize.h"

#include <QCheckBox>
#include <QDesktopServices>
#include <QDragEnterEvent>
#include <QFileInfo>
#include <QLabel>
#include <QMimeData>
#include <QPointer>
#include <QVBoxLayout>

namespace {

constexpr int kMargin = 16;

// Without an ID and a date of birth nobody knows whether another study is of the same patient.
bool IsSurelySame(const ImagedPatient& known, const ImagedPatient& patient)
{
    const auto isKnown = [&](const QString& study) { return known.studies.contains(study); };
    // A patient without ID and birth date counts as the same when all his studies are known
    // already. With known studies A and B, a nameless record with study A is the same, one with A
    // and C is not. A record that lists no study at all passes, since all_of is true for an empty
    // list.
    return IsSamePatient(known, patient)
        && (!patient.identity.id.trimmed().isEmpty() || !patient.birthDate.isEmpty()
            || std::ranges::all_of(patient.studies, isKnown));
}

// Where the user finds his discs: as images, or as what his own program is given.
QString GetResultFolder()
{
    // The first folder that is set wins. With a command of the user's own the image folder is left
    // out, so the robot's folder comes first, then the command's, then the general one.
    const DiscSettings settings = DiscSettings::Get();
    const QString images = settings.command.isEmpty() ? TMediaWriterExe::GetImageFolder() : QString();
    for (const QString& folder : {images, settings.robotFolder, settings.commandFolder})
        if (!folder.isEmpty())
            return folder;
    return settings.folder;
}

}

// MakeButtons has to run before Update, which uses the buttons made there. ShowJobs is called once
// by hand because the burn thread is shared and may have discs in work from before this window was
// made.
TCreatePatientMediumForm::TCreatePatientMediumForm(QWidget* parent)
    : QDialog(parent)
    , m_files(new TCollectedFiles(ExportProfiles().DicomPairC, true, text::StudiesOnTheDisc))
    , m_jobs(new QVBoxLayout)
{
    setWindowTitle(Text(text::PatientDisc));
    setAcceptDrops(true);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    layout->setSpacing(kMargin);
    layout->addWidget(m_files, 1);
    layout->addLayout(MakeSwitches());
    layout->addLayout(m_jobs);
    layout->addLayout(MakeButtons());
    ResizeToTexts(*this, {760, 520});
    connect(m_files, &TCollectedFiles::Changed, this, &TCreatePatientMediumForm::Update);
    connect(&TPatientCDBurnThread::Instance(), &TPatientCDBurnThread::Changed, this,
        &TCreatePatientMediumForm::ShowJobs);
    Update();
    ShowJobs();
}

QLayout* TCreatePatientMediumForm::MakeSwitches()
{
    TGUIGeneralConfig& config = GUIConfig();
    auto* layout = new QHBoxLayout;
    const auto add = [&](text::Number name, bool isOn, const std::function<void(bool)>& change) {
        auto* box = new QCheckBox(Text(name));
        box->setChecked(isOn);
        // Connected to clicked, which a setChecked from code doesn't raise. So ShowViewer can
        // untick a box without changing the stored setting.
        connect(box, &QCheckBox::clicked, this, [change](bool on) { Guarded([&] { change(on); }); });
        layout->addWidget(box);
        return box;
    };
    // Starts unticked; the real state is set by ShowViewer each time the window is shown, as it
    // depends on whether there is a viewer folder.
    m_copiesViewer = add(text::CopyViewerOntoDisc, false, [this, &config](bool isOn) {
        config.CopyCDFolderToMedium = isOn;
        config.SaveToDefaultFile();
        ShowViewer();
    });
    m_encrypts = add(text::EncryptDisc, config.EncryptPatientMedium,
        [&config](bool isOn) { config.EncryptPatientMedium = isOn; });
    m_encrypts->setToolTip(Text(text::EncryptDiscHint));
    m_clears = add(text::ClearListAfterwards, config.ClearPatCDContent, [&config](bool isOn) {
        config.ClearPatCDContent = isOn;
        // Written as a number: 1 when ticked, 0 when not.
        config.WriteStringValue(QStringLiteral("GUIPreferences"), QStringLiteral("ClearPatCDContent"),
            QString::number(int(isOn)));
    });
    layout->addStretch();
    return layout;
}

QLayout* TCreatePatientMediumForm::MakeButtons()
{
    auto* layout = new QHBoxLayout;
    const auto add = [&](text::Number name, const std::function<void()>& run) {
        QPushButton* const button = MakePushButton(name, run);
        layout->addWidget(button);
        return button;
    };
    add(text::OpenExportFolder, [] {
        const QString folder = GetResultFolder();
        // Also true when no folder is set at all, as an empty path is no directory.
        if (!QFileInfo(folder).isDir())
            throw Exception(Text(text::NoDiscYet));
        QDesktopServices::openUrl(QUrl::fromLocalFile(folder));
    });
    m_clear = add(text::ClearTheList, [this] { m_files->Clear(); });
    layout->addStretch();
    m_create = MakeStartButton(text::CreateDisc, [this] { Create(); });
    layout->addWidget(m_create);
    // Enter makes the disc unless another button that takes Enter has the focus.
    m_create->setDefault(true);
    add(text::Close, [this] { close(); });
    return layout;
}

// Runs on each change of the list. An empty list forgets its patients, so that the next images are
// not compared with those of a disc that is done or given up.
void TCreatePatientMediumForm::Update()
{
    const bool hasImages = !m_files->GetImages().empty();
    if (!hasImages)
        m_patients.clear();
    m_clear->setEnabled(hasImages);
    m_create->setEnabled(hasImages);
}

// Shows whether a viewer can go onto the disc. An installation may have got one since the window was opened.
void TCreatePatientMediumForm::ShowViewer()
{
    const QString viewer = TPatientMediumImageBuilder::GetCDFolder();
    // A missing viewer unticks and disables the box but leaves the setting as it is, so the user's
    // choice is back once a viewer is there.
    const bool isCopied = !viewer.isEmpty() && GUIConfig().CopyCDFolderToMedium;
    m_copiesViewer->setEnabled(!viewer.isEmpty());
    m_copiesViewer->setChecked(isCopied);
    // The list has to count the viewer's files too, since they take room on the same disc. Zero
    // takes them out again.
    m_files->SetSizeOfOthers(isCopied ? TDirectoryHelper::GetSize(viewer, true) : 0);
}

void TCreatePatientMediumForm::showEvent(QShowEvent* event)
{
    QDialog::showEvent(event);
    ShowViewer();
}

// Builds all rows anew from the jobs of the burn thread instead of changing single ones. This runs
// on each Changed, also in the middle of a click on Cancel, as Cancel raises that signal itself.
void TCreatePatientMediumForm::ShowJobs()
{
    while (QLayoutItem* row = m_jobs->takeAt(0)) {
        row->widget()->hide(); // hidden first and deleted later, as the click came from a button of this row
        row->widget()->deleteLater();
        // Deletes the layout's item and not the widget, which is why the widget is dealt with
        // separately before.
        delete row;
    }
    for (const auto& job : TPatientCDBurnThread::Instance().GetJobs()) {
        auto* row = new QWidget;
        auto* layout = new QHBoxLayout(row);
        layout->setContentsMargins({});
        auto* text = new QLabel(Text(text::DiscOfPatient).arg(job->disc.label, job->disc.patients.names)
            + QStringLiteral(": ") + job->status);
        // Names come from image data; as plain text, characters that look like markup are shown as
        // they are.
        text->setTextFormat(Qt::PlainText);
        text->setWordWrap(true);
        auto* cancel = new QPushButton(Text(text::Cancel));
        // Otherwise Enter would cancel a disc while this button has the focus.
        cancel->setAutoDefault(false);
        // A cancelled job stays listed until the worker has let go of it, but can't be cancelled
        // twice.
        cancel->setEnabled(!job->stop.stop_requested());
        // The lambda holds a share of the job, so the job outlives its removal from the thread's
        // list as long as this button exists.
        connect(
            cancel, &QPushButton::clicked, this, [job] { TPatientCDBurnThread::Instance().Cancel(*job); });
        layout->addWidget(text, 1);
        layout->addWidget(cancel);
        m_jobs->addWidget(row);
    }
}

void TCreatePatientMediumForm::AddItems(
    const std::vector<std::shared_ptr<IDataItem>>& items, const std::vector<OpenedStudy>& studies)
{
    std::vector<File> files;
    // The vector is filled on the busy thread and read right after Run, so Run must not return
    // before the lambda has ended.
    TBusyThread().Run([&] {
        for (const auto& item : items) {
            FollowFile(*item);
            const TDataset* data = DatasetOf(item.get());
            const IImageItem* image = dynamic_cast<const IImageItem*>(item.get());
            // An item without a dataset gets an empty class UID and is thereby sorted out in
            // Collect, where the user is told its name.
            files.push_back(
                {item->GetFileName(), PatientOf(*item), data ? data->GetString(tag::SOPClassUID) : QString(),
                    item->GetSOPInstanceUID(), image ? image->GetTransferSyntaxUID() : QString()});
        }
    });
    Collect(std::move(files), false, studies);
}

void TCreatePatientMediumForm::AddFiles(const QStringList& fileNames)
{
    std::vector<File> files;
    TBusyThread().Run([&] {
        for (const QString& name : fileNames) {
            // Names that lead to no file are passed over silently, such as those of dropped links
            // that aren't local.
            if (!IsExistingFile(name))
                continue;
            TDicomObject object;
            try {
                object.LoadFromFile(name);
            } catch (const Exception&) { // a file that can't be read has no UID
            }
            const TDataset& data = object.Data();
            files.push_back({name, PatientOf(data), data.GetString(tag::SOPClassUID),
                data.GetString(tag::SOPInstanceUID), object.GetTransferSyntax()});
        }
    });
    Collect(std::move(files), true);
}

// The common end of AddItems and AddFiles. Files without a SOP class or instance UID are named in
// a warning and left out; the others go on. Of three files with one picture among them, the
// warning names the picture and two are collected. When nothing is left, or the user cancels, the
// list stays as it was and the studies aren't followed either.
void TCreatePatientMediumForm::Collect(
    std::vector<File> files, bool areTemporary, const std::vector<OpenedStudy>& studies)
{
    QStringList others; // pictures and the like
    // The predicate also gathers the names, so one pass both removes the files and prepares the
    // warning.
    std::erase_if(files, [&others](const File& file) {
        const bool isOther = file.sopClassUID.isEmpty() || file.sopInstanceUID.isEmpty();
        if (isOther)
            others << QFileInfo(file.name).fileName();
        return isOther;
    });
    if (!others.isEmpty())
        ShowMessage(Text(text::NoImagesForDisc) + u'\n' + JoinFirst(others), MessageKind::Warning);
    if (files.empty() || !JoinPatients(files))
        return;
    const TImageCallback collect = m_files->GetCollector(areTemporary);
    TBusyThread().Run([&] {
        for (const File& file : files)
            collect(file.name, file.sopClassUID, file.sopInstanceUID, file.transferSyntaxUID);
    });
    // The studies are told after their files, which come to the main thread the same way.
    RunInMainThread([list = QPointer(m_files), studies] {
        if (list)
            Guarded([&] {
                list->RetrieveEnded(true, MoveTarget::Callback);
                list->Follow(studies);
                list->TakeLater();
            });
    });
}

// False when the user wants neither a common disc nor a new list.
bool TCreatePatientMediumForm::JoinPatients(const std::vector<File>& files)
{
    std::vector<ImagedPatient> imaged;
    for (const File& file : files)
        imaged.push_back(file.patient);
    // Merges the files' patients first, so a hundred images of one patient lead to one comparison
    // and one name in the question.
    const std::vector<ImagedPatient> coming = ::JoinPatients(imaged);
    std::vector<ImagedPatient> all = m_patients;
    std::vector<ImagedPatient> others;
    // Everybody who comes is joined into the copy; those who match nobody on the list are also
    // noted for the question.
    for (const ImagedPatient& patient : coming) {
        if (std::ranges::none_of(
                m_patients, [&](const ImagedPatient& known) { return IsSurelySame(known, patient); }))
            others.push_back(patient);
        JoinPatient(all, patient);
    }
    // An empty list takes several patients at once without a question. Otherwise, with A listed
    // and A and B coming, the question names A and B: Yes empties the list and keeps only what
    // comes, No puts both on one disc, Cancel changes nothing.
    if (!m_patients.empty() && !others.empty()) {
        const Answer answer = AskYesNoCancel(
            Text(text::OtherPatientsOnDisc).arg(NamePatients(m_patients), NamePatients(others)));
        if (answer == Answer::Cancel)
            return false;
        if (answer == Answer::Yes) {
            // Clearing the list can bring Update to empty m_patients. That does no harm as the
            // result is in a local copy, which is stored only below.
            m_files->Clear();
            all = coming;
        }
    }
    m_patients = all;
    return true;
}

// Makes the disc. The answer has no folder when the user wants no disc.
PatientDisc TCreatePatientMediumForm::MakeDisc(const DiscSettings& settings)
{
    // Images, options and switches are read here, before the run starts, so that its work touches
    // no widgets.
    const auto images = m_files->GetImages();
    const TPatientMediumOptions options{m_files->GetProfile(), m_copiesViewer->isChecked(), m_patients};
    const bool isEncrypted = m_encrypts->isChecked();
    PatientDisc disc;
    QString failure;
    TExportRun run;
    TExportProgress progress(run, int(images.size()), this);
    progress.setWindowTitle(Text(text::CreatingDisc));
    run.Start(int(images.size()), [&] {
        try {
            // The run leaves its result and its error in local variables; neither is looked at
            // until the progress window has closed.
            disc = MakePatientDisc(run, images, options, isEncrypted, settings);
        } catch (const EAbort&) { // the user wants no disc
        } catch (const std::exception& error) {
            failure = QString::fromUtf8(error.what());
        }
    });
    progress.exec();
    if (!failure.isEmpty())
        throw Exception(Text(text::DiscNotCreated) + u'\n' + failure);
    if (run.WasCancelled()) { // the user has cancelled too late for the run to notice
        WithdrawPassword(disc);
        return {};
    }
    return disc;
}

// Makes the disc and passes it on to be written. The settings are read once, so the disc is
// written with the same ones it was made with, even if they change in between.
void TCreatePatientMediumForm::Create()
{
    const DiscSettings settings = DiscSettings::Get();
    // Runs on every way out, also after a cancel or an exception.
    const auto atEnd = qScopeGuard([this] {
        if (ViewerInternalConfig().CloseBurnForm)
            hide();
    });
    // Takes in images that have come late before the disc is made, so they don't lead to the
    // question below at once.
    m_files->TakeLater();
    PatientDisc disc = MakeDisc(settings);
    // More images may come while the disc is being made. On Yes the finished disc is given up, its
    // password withdrawn, and a new one is made from the longer list; on No it is written as it
    // is. A cancelled remake has no folder, which ends the loop and then the method.
    while (disc.folder && m_files->TakeLater() && AskYesNo(Text(text::MoreHaveComeForDisc), Answer::Yes)) {
        WithdrawPassword(disc);
        disc = MakeDisc(settings);
    }
    if (!disc.folder)
        return;
    // Has to come before the disc is moved away, and before the list is cleared, which empties the
    // patients again.
    for (const ImagedPatient& patient : disc.patients.all) // the user isn't asked about these again
        JoinPatient(m_patients, patient);
    TPatientCDBurnThread::Instance().Start(std::move(disc), settings);
    if (m_clears->isChecked())
        m_files->Clear();
}

// Without an accepted drag Qt sends no drop, so dropEvent can count on URLs.
void TCreatePatientMediumForm::dragEnterEvent(QDragEnterEvent* event)
{
    if (!event->mimeData()->hasUrls())
        return;
    event->setDropAction(Qt::CopyAction); // a program that is told of a move may delete the files
    event->accept();
}

void TCreatePatientMediumForm::dropEvent(QDropEvent* event)
{
    QStringList files;
    for (const QUrl& url : event->mimeData()->urls())
        files << url.toLocalFile();
    event->setDropAction(Qt::CopyAction);
    event->accept();
    // The program from which files are dropped waits for the end of this event, so they are added later.
    QMetaObject::invokeMethod(
        this, [this, files] { Guarded([&] { AddFiles(files); }); }, Qt::QueuedConnection);
}

TCreatePatientMediumForm& ShowPatientMediumForm(QWidget* parent)
{
    // Becomes null by itself when the window is deleted, and the next call makes a new one.
    static QPointer<TCreatePatientMediumForm> form;
    if (!form)
        form = new TCreatePatientMediumForm(nullptr);
    ShowBefore(parent, *form);
    return *form;
}
