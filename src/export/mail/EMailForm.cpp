/*
 * Collects the text of a mail, the choice of images and one of two picture profiles, and turns
 * them into JPEG files and a draft in the user's mail program. The constructor settles which
 * images are on offer, and Start filters the selection once more before using it. The pictures are
 * made from copies, in a new folder and under a run that can be cancelled. Without a picture the
 * folder is removed and the dialog stays open; otherwise the mail program gets the files and the
 * dialog closes.
 */
#include "export/mail/EMailForm.h"

#include "data/container/MeantImages.h"
#include "export/ExportProgress.h"
#include "export/ExportTexts.h"
#include "export/mail/MailProgram.h"
#include "export/pictures/ExportViews.h"
#include "export/pictures/SavePicture.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ExportProfiles.h"
#include "frame/gui/OpenViews.h"
#include "frame/gui/WindowSize.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"
#include "viewer/exchange/MakePicture.h"
#include "viewer/views/ViewItemCloner.h"

#include <QDir>
#include <QGroupBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QVBoxLayout>

namespace {

constexpr int kSpacing = 16;
constexpr int kMostPictures = 41; // of one mail
constexpr int kQuality = 95;

QRadioButton* AddChoice(QLayout& layout, const QString& caption, const QString& hint)
{
    auto* choice = new QRadioButton(caption);
    choice->setToolTip(hint);
    layout.addWidget(choice);
    return choice;
}

// Falls back on a neutral text, so a patient without a name still gives the mail a subject.
QString SubjectOf(const IViewItem& view)
{
    const QString patient = PersonNameToDisplayText(view.GetDataItem()->GetPatientName());
    return patient.isEmpty() ? QStringLiteral("Image File") : patient;
}

}

TEMailForm::TEMailForm(const std::shared_ptr<IViewItem>& active, QWidget* parent)
    : QDialog(parent)
    , m_active(active)
    , m_selected(
          KeepViewsOfPatient(GetViewsOf(FindMeantImages(ImageScope::Selected)), *active->GetDataItem()))
    , m_text(new QPlainTextEdit)
{
    // Views without an image can't become pictures. They go before MakeScope runs, since it shows
    // the count and decides by it whether the selection can be chosen.
    std::erase_if(m_selected.views, [](const auto& view) { return !view->GetImageItem(); });
    setWindowTitle(Text(text::SendImagesByMail));
    auto* start = new QPushButton(Text(text::OpenMailProgram));
    start->setToolTip(Text(text::OpenMailProgramHint));
    start->setDefault(true);
    connect(start, &QPushButton::clicked, this, [this] { Guarded([this] { Start(); }); });
    auto* cancel = new QPushButton(Text(text::CancelQuestion));
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);

    auto* choices = new QHBoxLayout;
    choices->setSpacing(kSpacing);
    choices->addWidget(MakeScope(), 1);
    choices->addWidget(MakeProfiles(), 1);
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(start);
    buttons->addWidget(cancel);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(kSpacing, kSpacing, kSpacing, kSpacing);
    layout->setSpacing(kSpacing);
    layout->addWidget(m_text, 1);
    layout->addLayout(choices);
    layout->addLayout(buttons);
    ResizeToTexts(*this, {560, 420});
    m_text->setPlaceholderText(Text(text::TextOfTheMail));
    m_text->setFocus();
}

QWidget* TEMailForm::MakeScope()
{
    auto* box = new QGroupBox(Text(text::Images));
    auto* layout = new QVBoxLayout(box);
    const std::size_t count = m_selected.views.size();
    m_onlyActive = AddChoice(*layout, Text(text::ActiveImageOnly), Text(text::ActiveImageOnlyHint));
    auto* selected =
        AddChoice(*layout, TextWithCount(text::AllSelectedImages, count), Text(text::SelectedImagesHint));
    // With three images the selection is enabled and checked at first. With one or none it would
    // add nothing, so it is disabled and the active image is checked.
    selected->setEnabled(count > 1);
    (count > 1 ? selected : m_onlyActive)->setChecked(true);
    return box;
}

QWidget* TEMailForm::MakeProfiles()
{
    auto* box = new QGroupBox(Text(text::ExportProfile));
    auto* layout = new QVBoxLayout(box);
    // This refers to the stored profiles, so a click changes the choice at once and cancelling the
    // dialog doesn't take it back. MakePictures later reads it from there through Selected().
    auto& pair = ExportProfiles().BitmapPairA;
    for (const int number : {1, 2}) {
        const BitmapExportProfile& profile = pair.profiles[number - 1];
        QRadioButton* choice = AddChoice(*layout, profile.name, profile.options.Describe());
        choice->setChecked(pair.selected == number);
        connect(choice, &QRadioButton::clicked, this, [&pair, number] { pair.selected = number; });
    }
    return box;
}

void TEMailForm::Start()
{
    PatientViews chosen{{m_active}};
    if (!m_onlyActive->isChecked()) { // somebody may have moved a study while the text was written
        chosen = KeepViewsOfPatient(m_selected.views, *RequireOpen(*m_active));
        // The second filter sees just the views that the constructor kept. Those it sorted out
        // earlier are added again, so that ConfirmWithoutOthers hears of both groups.
        chosen.others += m_selected.others;
    }
    // Both questions come before MakeMailFolder: after a refusal there is no folder to remove.
    if (!ConfirmWithoutOthers(chosen) || !ConfirmFirst(chosen, kMostPictures))
        return;
    const QString subject = SubjectOf(*chosen.views.front());
    const QString folder = MakeMailFolder();
    const QStringList pictures = MakePictures(chosen, folder);
    if (pictures.isEmpty()) {
        QDir(folder).removeRecursively(); // the window stays open with the text, for another try
        return;
    }
    // If this raises, accept isn't reached: the dialog keeps the text, and the pictures stay in
    // the folder that the message names.
    OpenMail(subject, m_text->toPlainText(), pictures);
    accept();
}

// Answers the files; none when the user cancels. He is told which pictures can't be made, and the mail goes
// with the others.
QStringList TEMailForm::MakePictures(const PatientViews& chosen, const QString& folder)
{
    // The views are copied before the run begins, so the pictures don't depend on what the viewer
    // shows while they are written.
    ExportedViews copies;
    for (const auto& view : chosen.views)
        copies.push_back(TViewItemCloner::CloneViewItem(view));
    QStringList pictures;
    const auto make = [&] {
        for (std::size_t i = 0; i < copies.size(); ++i) {
            // The names count from 1 in the order of the views. If the second of three pictures
            // fails, the mail carries 1.jpg and 3.jpg.
            const QString name = QStringLiteral("%1.jpg").arg(i + 1);
            const bool goesOn = m_run.Do(name, [&] {
                const auto options = WithSize(ExportProfiles().BitmapPairA.Selected().options, *copies[i], 1);
                SaveJpeg(MakePicture(copies[i], options), folder + u'/' + name, kQuality);
                // The file joins the list after SaveJpeg has returned, so a picture that raised an
                // error is never attached.
                pictures << folder + u'/' + name;
            });
            if (!goesOn)
                return;
        }
    };
    RunExport(m_run, int(copies.size()), make, this);
    // Cancelling also drops the pictures that were already written. Start takes the empty list as
    // the sign to remove the folder with them.
    return m_run.WasCancelled() ? QStringList() : pictures;
}
