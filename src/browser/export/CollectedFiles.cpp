/*
 * Collects images from several retrieves for one export, and shows them by way of a DICOMDIR that
 * is written into a temporary folder. The collector runs in the thread of the retrieve: it has the
 * keeper secure the file, then passes the image to the main thread, where it is listed.
 * RetrieveEnded has the directory written anew, which also drops doubles and renews size and
 * patients. The keeper owns the copies and is also the mark of the current list, so replacing it
 * shuts out images still on their way. BeginFor therefore comes before GetCollector.
 */
#include "browser/export/CollectedFiles.h"

#include "browser/BrowserTexts.h"
#include "browser/export/DoubleImages.h"
#include "browser/list/DataSelector.h"
#include "browser/sources/DicomDirSource.h"
#include "browser/tools/BusyThread.h"
#include "database/store/Companions.h"
#include "export/AgreedPatients.h"
#include "export/DicomDir.h"
#include "export/DicomOptionsDialog.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"
#include "platform/Drive.h"
#include "platform/MainThread.h"

#include <QButtonGroup>
#include <QDir>
#include <QFileInfo>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QRadioButton>
#include <QScopedValueRollback>
#include <QVBoxLayout>

namespace {

// The next start removes what a killed program leaves there.
QString TemporaryFolderName()
{
    const QString temporary = GetApplication()->GetTempDir();
    // QTemporaryDir makes only the last folder of its path, so the one above must exist.
    QDir().mkpath(temporary);
    return temporary + QStringLiteral("/Export-XXXXXX");
}

}

// Copies of files that may be gone before they are exported: the next disc may be asked for at once.
class TFileKeeper
{
public:
    // Answers where the image's file is from now on. Any thread may call it.
    QString Secure(const QString& fileName, const QString& sopInstanceUID, bool isTemporary)
    {
        // A file that doesn't exist is answered under its own name, as is one that lies where it
        // will stay.
        if (!IsExistingFile(fileName) || !(isTemporary || MayGo(fileName)))
            return fileName;
        // The lock is held while copying, so a second thread that asks for the same image waits
        // and gets the finished copy.
        const std::lock_guard lock(m_mutex);
        // This makes the entry at once, so the count that MakeFolder takes as the folder's name
        // includes it: the first file goes into folder "1".
        QString& copy = m_copies[{fileName, sopInstanceUID}]; // discs of two databases may name files alike
        if (!copy.isEmpty())
            return copy;
        const QFileInfo file(fileName);
        const QString target = MakeFolder() + file.fileName();
        CopyWholeFile(fileName, target);
        CopyCompanionFiles(fileName, target);
        // The companion files of images on archive discs lie beside them.
        if (IsImageFileName(file.fileName()))
            CopyCompanionFiles(
                GetApplication()->GetPicDir() + ImageSubFolder(file.fileName()) + file.fileName(), target);
        return copy = target;
    }

private:
    // One for each file: they may have the same names.
    QString MakeFolder()
    {
        if (!m_folder)
            m_folder.emplace(TemporaryFolderName());
        const QString folder = m_folder->filePath(QString::number(m_copies.size()));
        if (!m_folder->isValid() || !QDir().mkpath(folder))
            throw EInOutError(
                QStringLiteral("%1: %2").arg(GetApplication()->GetTempDir(), m_folder->errorString()));
        return folder + u'/';
    }
    static bool MayGo(const QString& fileName)
    {
        const DriveKind drive = GetDriveKind(fileName);
        // The slash at the end keeps a folder apart from others that begin alike: "/tmp/a" doesn't
        // count as above "/tmp/ab/file".
        const auto isBelow = [&](const QString& folder) {
            return QDir::cleanPath(fileName).startsWith(QDir::cleanPath(folder) + u'/');
        };
        return drive == DriveKind::Removable || drive == DriveKind::Optical
            || isBelow(GetApplication()->GetTempDir()) || isBelow(GetApplication()->GetOfflineCacheDir());
    }

    std::mutex m_mutex;
    // Made with the first copy. It is removed with the keeper, so the copies last as long as
    // anyone holds a share of that.
    std::optional<QTemporaryDir> m_folder;
    std::map<std::pair<QString, QString>, QString> m_copies;
};

namespace {

// Lists the collected images without opening any: they are in the image database.
class PreviewSource : public TDicomDirSource
{
public:
    using TDicomDirSource::TDicomDirSource;
    void Move(const MoveRequest&, const std::function<void(const MoveCounts&)>&, std::stop_token) override { }
};

TDataSelector* MakeList(text::Number title)
{
    BrowserLayout columns;
    columns.headers = DirectoryColumns();
    return new TDataSelector(Text(title), BrowserID::None, columns);
}

}

TCollectedFiles::TCollectedFiles(
    ProfilePair<DicomExportProfile>& profiles, bool hasCompanionFiles, text::Number title)
    : m_profiles(profiles)
    , m_keeper(std::make_shared<TFileKeeper>())
    , m_directory(TemporaryFolderName())
    , m_list(MakeList(title))
    , m_count(new QLabel)
{
    auto* row = new QHBoxLayout;
    row->addWidget(MakeProfiles(hasCompanionFiles));
    row->addStretch();
    row->addWidget(m_count);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(m_list, 1);
    layout->addLayout(row);
    ShowImages();
}

TCollectedFiles::~TCollectedFiles() = default;

QWidget* TCollectedFiles::MakeProfiles(bool hasCompanionFiles)
{
    auto* fields = new QWidget;
    auto* layout = new QHBoxLayout(fields);
    layout->setContentsMargins({});
    auto* choices = new QButtonGroup(this);
    // The buttons' ids and m_profiles.selected count from 1, the array from 0: id 2 stands for
    // profiles[1].
    for (int i = 0; i < 2; ++i) {
        auto* choice = new QRadioButton(m_profiles.profiles[i].name);
        choice->setToolTip(m_profiles.profiles[i].options.Describe());
        choice->setChecked(m_profiles.selected == i + 1);
        choices->addButton(choice, i + 1);
        layout->addWidget(choice);
    }
    connect(choices, &QButtonGroup::idClicked, this, [this](int id) { m_profiles.selected = id; });
    auto* options = new QPushButton(Text(text::OptionsButton));
    // Otherwise Enter could press this button when the widget is in a dialog.
    options->setAutoDefault(false);
    connect(options, &QPushButton::clicked, this, [this, choices, hasCompanionFiles] {
        DicomExportProfile& chosen = m_profiles.profiles[m_profiles.selected - 1];
        TDICOMExportOptionsDialog(chosen, hasCompanionFiles, this).exec();
        choices->checkedButton()->setToolTip(chosen.options.Describe());
    });
    layout->addWidget(options);
    return fields;
}

bool TCollectedFiles::BeginFor(const std::vector<ImagedPatient>& patients)
{
    // Collectors and images waiting for the main thread hold shares of the keeper. A count of 1
    // means that there are none, so an empty list is then free for any patient.
    if (m_files.GetCount() == 0 && m_keeper.use_count() == 1) // nothing is on its way, either
        m_begunFor.clear();
    const auto isOther = [&](const ImagedPatient& listed) {
        return std::ranges::none_of(
            patients, [&](const ImagedPatient& patient) { return IsSamePatient(patient, listed); });
    };
    // Asks when someone in the list is not in the new selection. A list for A takes a selection of
    // A and B without a question, but a list for A and B asks before one of A alone.
    if (std::ranges::any_of(m_begunFor, isOther)) {
        const Answer answer = AskYesNoCancel(
            Text(text::OtherPatientsInList).arg(NamePatients(m_begunFor), NamePatients(patients)));
        if (answer == Answer::Cancel)
            return false;
        if (answer == Answer::Yes) {
            // The keeper is replaced before Clear, which shows the list anew and may let waiting
            // images in meanwhile; these then belong to the former keeper and are refused. After
            // the answer "No" the new patients simply join the list.
            m_keeper = std::make_shared<TFileKeeper>(); // by which late images are known
            Clear();
            // Clear leaves these names alone, since Drop puts them back.
            m_missing.clear();
            m_begunFor.clear();
        }
    }
    for (const ImagedPatient& patient : patients)
        JoinPatient(m_begunFor, patient);
    return true;
}

TImageCallback TCollectedFiles::GetCollector(bool areTemporary)
{
    return [areTemporary, keeper = m_keeper, list = QPointer(this)](const QString& fileName,
               const QString& sopClassUID, const QString& sopInstanceUID, const QString& transferSyntaxUID) {
        // Copying happens here, in the calling thread, and doesn't hold up the main thread.
        const ImageToExport image{keeper->Secure(fileName, sopInstanceUID, areTemporary), sopInstanceUID};
        // The keeper stays alive until the image is listed, and with it the copy.
        RunInMainThread([list, image, sopClassUID, transferSyntaxUID, keeper] {
            // The widget may have been deleted, or its list begun anew, since the collector was
            // made.
            if (list && list->m_keeper == keeper)
                list->Add(image, sopClassUID, transferSyntaxUID);
        });
    };
}

void TCollectedFiles::Add(
    const ImageToExport& image, const QString& sopClassUID, const QString& transferSyntaxUID)
{
    try {
        // An image that can't be added is noted for RetrieveEnded, and the others go on.
        m_files.AddFile(image.fileName, sopClassUID, image.sopInstanceUID, transferSyntaxUID);
    } catch (const EAbort&) {
        m_missing << QDir::toNativeSeparators(image.fileName);
    }
}

void TCollectedFiles::RetrieveEnded(bool, MoveTarget target)
{
    if (target != MoveTarget::Callback)
        return;
    // Shown before the message, so that the list is up to date behind it. Taking the names out of
    // the member has each told once.
    ShowImages();
    if (const QStringList missing = std::exchange(m_missing, {}); !missing.isEmpty())
        ShowMessage(Text(text::ImagesWithoutFile) + u'\n' + JoinFirst(missing), MessageKind::Warning);
}

void TCollectedFiles::Follow(const std::vector<OpenedStudy>& studies)
{
    for (const OpenedStudy& study : studies)
        if (std::ranges::none_of(
                m_studies, [&](const OpenedStudy& known) { return IsSameStudy(known, study); }))
            m_studies.push_back(study);
}

bool TCollectedFiles::TakeLater()
{
    // A copy, since calls from other threads may change the member meanwhile.
    QSet<QString> known = m_known;
    for (const TStoreItem& item : m_files.Items())
        known << item.sopInstanceUID;
    // Made here and not in the thread, because it reads m_keeper.
    const TImageCallback collect = GetCollector();
    bool hasCome = false;
    TBusyThread().Run([&, studies = m_studies] {
        for (const OpenedStudy& study : studies) {
            for (const FoundImage& image : FindImages(ImagesOf(study), study.database)) {
                const QString& uid = image.record.sopInstanceUID;
                if (known.contains(uid))
                    continue;
                known << uid;
                hasCome = true;
                // An image whose file isn't found is not skipped: it goes to the collector with
                // the path where it is expected.
                const auto path = GetPaths().FindFullPath(image.file, true);
                collect(path->IsResolved() ? path->GetFullImagePath() : ExpectedPath(image.file),
                    image.record.sopClassUID, uid, image.transferSyntaxUID);
            }
        }
    });
    // United and not assigned, as the member may have grown meanwhile. The UIDs stay when an image
    // is removed from the list, so the next call doesn't bring it back.
    m_known.unite(known);
    if (hasCome) {
        ServeSynchronizedCalls(); // the last images may not be listed yet
        RetrieveEnded(true, MoveTarget::Callback);
    }
    return hasCome;
}

std::vector<ImageToExport> TCollectedFiles::GetImages() const
{
    std::vector<ImageToExport> images;
    for (int i = 0; i < m_files.GetCount(); ++i)
        images.push_back({m_files.GetFilePath(i), m_files.Items()[i].sopInstanceUID});
    return images;
}

void TCollectedFiles::Remove(const std::vector<ImageToExport>& images)
{
    QSet<QString> gone;
    for (const ImageToExport& image : images)
        gone << image.fileName;
    Drop(gone);
    // An empty list follows no studies any more, otherwise TakeLater would fill it again. A fresh
    // keeper lets the old one go, and its copies with it.
    if (m_files.GetCount() == 0) {
        m_studies.clear();
        m_known.clear();
        if (m_keeper.use_count() == 1) // no retrieve needs its copies
            m_keeper = std::make_shared<TFileKeeper>();
    }
    ShowImages();
}

void TCollectedFiles::Drop(const QSet<QString>& fileNames)
{
    const QStringList missing = m_missing; // files that a running retrieve lacks, told when it ends
    // The list is built anew from the files that stay. The indexes of an item point into the
    // tables of the former list, so the texts themselves are handed to Add.
    const auto former = std::exchange(m_files, TStoreImages());
    for (int i = 0; i < former.GetCount(); ++i) {
        const TStoreItem& item = former.Items()[i];
        if (const QString fileName = former.GetFilePath(i); !fileNames.contains(fileName))
            Add({fileName, item.sopInstanceUID}, former.SOPClasses()[item.sopClassIndex],
                former.TransferSyntaxes()[item.transferSyntaxIndex]);
    }
    m_missing = missing;
}

void TCollectedFiles::ShowImages()
{
    // Set before the return below: a call that comes while another is at work leaves its wish
    // here, and the loop of that other one goes round again.
    m_isOutdated = true;
    if (m_isBeingShown) // more have come while the directory was written
        return;
    const QScopedValueRollback showing(m_isBeingShown, true);
    QStringList others;
    while (std::exchange(m_isOutdated, false)) {
        // The thread works on a copy, since images may be added to m_files while it runs. The flag
        // was taken back before copying, so whatever comes later sets it again.
        const TStoreImages files = m_files;
        DicomDirResult shown;
        DoubleImages doubles;
        if (files.GetCount() > 0)
            TBusyThread().Run([&] {
                doubles = FindDoubleImages(files);
                // With doubles no directory is written in this round. An image listed twice takes
                // two rounds: the first drops one file, the second finds none and writes.
                if (doubles.copies.isEmpty() && doubles.others.isEmpty())
                    shown = WriteDicomDir(files, m_directory.path());
            });
        if (const QStringList dropped = doubles.copies + doubles.others; !dropped.isEmpty()) {
            // Dropped by name, so images that came during the search stay. Copies go silently; the
            // others are gathered over all rounds and told at the end.
            Drop({dropped.begin(), dropped.end()});
            others << doubles.others;
            m_isOutdated = true;
        }
        m_size = shown.size;
        m_patients = shown.patients;
    }
    m_list->SetSource(m_files.GetCount() > 0 ? std::make_shared<PreviewSource>(m_directory.path()) : nullptr);
    m_list->Query();
    ShowSize();
    Q_EMIT Changed();
    if (!others.isEmpty())
        ShowMessage(Text(text::OthersOfSameNumber) + u'\n' + JoinFirst(others), MessageKind::Warning);
}

void TCollectedFiles::SetSizeOfOthers(std::int64_t size)
{
    m_sizeOfOthers = size;
    ShowSize();
}

void TCollectedFiles::ShowSize()
{
    const int count = m_files.GetCount();
    // Without images the label is empty, whatever the size of the others.
    m_count->setText(count > 0
            ? ImageCountToDisplayText(count) + QStringLiteral(", ") + FormatFileSize(m_size + m_sizeOfOthers)
            : QString());
}
