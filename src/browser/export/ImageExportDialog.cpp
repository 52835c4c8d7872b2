/*
 * Lets the user collect stored images and copies them into a folder as .dcm files. The dialog
 * shows the list of images, and Export takes a copy of it, fixes the folder and hands ExportImages
 * to RunExport. The images reported as done then leave the list, so what was not reached or failed
 * stays there for another try. A change of the list goes through UpdateButtons, which also wipes
 * the result of the last export.
 */
#include "browser/export/ImageExportDialog.h"

#include "browser/BrowserTexts.h"
#include "browser/export/CollectedFiles.h"
#include "export/AgreedPatients.h"
#include "export/ExportNames.h"
#include "export/ExportProgress.h"
#include "export/pictures/ExportTarget.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/PushButton.h"
#include "frame/gui/SingleWindow.h"
#include "frame/gui/WindowSize.h"
#include "frame/pages/Editor.h"

#include <QDesktopServices>
#include <QDir>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QUrl>
#include <QVBoxLayout>

namespace {

constexpr int kMargin = 16;

struct ExportedImages
{
    std::vector<ImageToExport> done; // in the folder, or left out by the user
    int written = 0;
};

// Exports the images, in the thread of the run.
ExportedImages ExportImages(TExportRun& run, const std::vector<ImageToExport>& images,
    TAgreedPatients patients, const DicomExportProfile& profile, const QString& folder)
{
    // Image and result lists may differ: an image of a patient who may not leave counts as done
    // but not as written. With 10 images, 3 of them held back, done has 10 entries and written is
    // 7.
    ExportedImages result;
    TUidMapper series;
    // The mapper and the names serve the whole run, so what they hold carries over from one image
    // to the next.
    TFreeFileNames names;
    for (const ImageToExport& image : images) {
        const QString source = QFileInfo(image.fileName).fileName();
        const bool goesOn = run.Do(source, [&] {
            const TStoredImageFile file(image);
            if (!patients.MayLeave(file.GetPatient()))
                return result.done.push_back(image);
            const QString target = names.Next(folder, file.GetName(), QStringLiteral(".dcm"));
            const QString note = file.Export(series, profile, target);
            if (!note.isEmpty())
                run.AddNote(QFileInfo(target).fileName() + QStringLiteral(": ") + note);
            // Comes after the export, so an image whose export throws is neither listed as done
            // nor counted.
            result.done.push_back(image);
            ++result.written;
        });
        // The images after this one never get into done and therefore stay in the list.
        if (!goesOn)
            break;
    }
    return result;
}

}

TImageExportDialog::TImageExportDialog(QWidget* parent)
    : QDialog(parent, Qt::Window)
    , m_files(new TCollectedFiles(ExportProfiles().DicomPairB, false, text::CollectedImages))
{
    setWindowTitle(Text(text::ExportSelectedHint));
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    layout->setSpacing(kMargin);
    layout->addWidget(m_files, 1);
    layout->addLayout(MakeFolder());
    layout->addLayout(MakeButtons());
    ResizeToTexts(*this, {760, 520});
    connect(m_files, &TCollectedFiles::Changed, this, &TImageExportDialog::UpdateButtons);
    // Needs the buttons and the result label, so it must follow MakeButtons.
    UpdateButtons();
}

QLayout* TImageExportDialog::MakeFolder()
{
    m_folder = new QLineEdit(GetExportFolder());
    auto* choose = new QPushButton(QStringLiteral("..."));
    choose->setToolTip(Text(text::Choose));
    // Buttons in a dialog can otherwise take the Enter key, which is meant for the export button.
    choose->setAutoDefault(false);
    connect(choose, &QPushButton::clicked, this, [this] { Guarded([this] { ChooseFolder(); }); });
    auto* layout = new QHBoxLayout;
    layout->addWidget(new QLabel(Text(text::ExportFolder)));
    layout->addWidget(m_folder, 1);
    layout->addWidget(choose);
    return layout;
}

QLayout* TImageExportDialog::MakeButtons()
{
    auto* layout = new QHBoxLayout;
    const auto add = [&](text::Number name, const std::function<void()>& run) {
        QPushButton* const button = MakePushButton(name, run);
        layout->addWidget(button);
        return button;
    };
    add(text::OpenExportFolder, [this] {
        if (QFileInfo(m_folder->text()).isDir())
            QDesktopServices::openUrl(QUrl::fromLocalFile(m_folder->text()));
    });
    m_clear = add(text::ClearTheList, [this] { m_files->Clear(); });
    m_result = new QLabel;
    layout->addWidget(m_result, 1, Qt::AlignRight);
    m_export = MakeStartButton(text::Export, [this] { Export(); });
    layout->addWidget(m_export);
    m_export->setDefault(true);
    add(text::Close, [this] { close(); });
    return layout;
}

void TImageExportDialog::UpdateButtons()
{
    const bool hasImages = !m_files->GetImages().empty();
    m_clear->setEnabled(hasImages);
    m_export->setEnabled(hasImages);
    m_result->clear();
}

void TImageExportDialog::ChooseFolder()
{
    // The leading colons pick the free function; the member of the same name would hide it. An
    // empty answer leaves the folder as it is.
    if (const QString folder = ::ChooseFolder(m_folder->text(), this); !folder.isEmpty())
        m_folder->setText(folder);
}

void TImageExportDialog::Export()
{
    const QString typed = m_folder->text().trimmed();
    const auto images = m_files->GetImages();
    if (typed.isEmpty() || images.empty())
        return m_folder->setFocus();
    // A relative entry counts from the present export folder: with D:/Export, "scans" becomes
    // D:/Export/scans. An absolute path stays as it is. This must come before UseExportFolder is
    // given the new folder.
    const QString folder = QDir(GetExportFolder()).absoluteFilePath(typed);
    LogInformation(
        QStringLiteral("Image Export Dialog"), QStringLiteral("Exporting %1 images.").arg(images.size()));
    UseExportFolder(folder);
    m_folder->setText(folder); // the next images go there, too
    const DicomExportProfile profile = m_files->GetProfile();
    ExportedImages exported;
    TExportRun run;
    // The agreement is built here, before the run begins, and each other capture refers to a local
    // variable. RunExport must therefore not return before the work is over.
    const auto work = [&, shown = TAgreedPatients(m_files->GetPatients())] {
        exported = ExportImages(run, images, shown, profile, folder);
    };
    RunExport(run, int(images.size()), work, this);
    m_files->Remove(exported.done);
    // Follows Remove, because a Changed signal from the list would clear this text again.
    m_result->setText(Text(text::ExportedImages).arg(exported.written));
}

TImageExportDialog* ShowImageExport(QWidget* parent, const std::vector<ImagedPatient>& patients)
{
    // Becomes null when the dialog is deleted, for instance with its parent, and the next call
    // then makes a new one.
    static QPointer<TImageExportDialog> dialog;
    if (!dialog)
        dialog = new TImageExportDialog(parent);
    if (!dialog->GetFiles().BeginFor(patients))
        return nullptr;
    ShowFor(parent, *dialog);
    return dialog;
}
