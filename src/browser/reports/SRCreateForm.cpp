/*
 * Lets the user write a text report on displayed images and stores it as a DICOM object in the
 * chosen study. WriteTextReport collects the images and passes them to a form that is used again
 * and again; the form finds their studies, keeps the chosen one in m_target and shows its names.
 * Create copies the fields and stores them in a thread; Created then clears and closes the form,
 * or leaves the text in place after a failure. m_target is replaced and not altered, so a thread
 * goes on with the one it was given.
 */
#include "browser/reports/SRCreateForm.h"

#include "browser/BrowserTexts.h"
#include "data/container/DataContainer.h"
#include "data/reports/SOPClassNames.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/store/ShownImage.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/DicomIdfrs.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/FormPlacement.h"
#include "frame/gui/PatientViews.h"
#include "frame/gui/PushButton.h"
#include "frame/gui/SingleWindow.h"
#include "frame/gui/WindowSize.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "interfaces/SmallPic.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"
#include "platform/MainThread.h"

#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPointer>
#include <QScrollArea>
#include <QSplitter>
#include <QVBoxLayout>

#include <thread>

namespace {

constexpr QSize kUsualSize(820, 680);
constexpr int kMargin = 12;
constexpr int kIconSize = 96;
// How often the names on the form are read again from the database, where others may correct them.
constexpr std::chrono::seconds kOthersInterval(15);

// The caption goes into the given column and the field into the next. The label is returned so
// that it can be hidden together with its field.
QLabel* AddLabel(QGridLayout& grid, int row, int column, text::Number caption, QWidget* field)
{
    auto* label = new QLabel(Text(caption));
    label->setBuddy(field);
    grid.addWidget(label, row, column);
    grid.addWidget(field, row, column + 1);
    return label;
}

QLabel* MakeFact()
{
    auto* fact = new QLabel;
    // Names come from stored data; without this, QLabel would take text that looks like markup for
    // rich text.
    fact->setTextFormat(Qt::PlainText);
    fact->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return fact;
}

// The thumbnail of the image, which is black until it has been drawn.
QPixmap PictureOf(const IDataItem& image)
{
    const auto* thumbnail = dynamic_cast<const ISmallPic*>(&image);
    if (thumbnail && !thumbnail->IsEmpty())
        return QPixmap::fromImage(thumbnail->GetBitmap());
    QPixmap nothing(kIconSize, kIconSize);
    nothing.fill(Qt::black);
    return nothing;
}

ReportedImage Describe(IImageItem& image)
{
    // Without a dataset only the class UID stays empty, as the other UIDs come from the item
    // itself.
    const TDataset* data = DatasetOf(&image);
    return {.sopClassUID = data ? data->GetString(tag::SOPClassUID) : QString(),
        .sopInstanceUID = image.GetSOPInstanceUID(),
        .seriesInstanceUID = image.GetStoredSeriesInstanceUID(),
        .studyInstanceUID = image.GetStudyInstanceUID()};
}

// An image shown in several views is listed once, at the place of its first view. Views whose item
// isn't an image are left out.
TfrmSRCreate::Images ImagesIn(const PatientViews& collected)
{
    TfrmSRCreate::Images images;
    for (const auto& view : collected.views)
        if (const auto image = Supports<IImageItem>(view->GetDataItem());
            image && std::ranges::find(images, image) == images.end())
            images.push_back(image);
    return images;
}

QString DescribeStudy(const TDBStudy& study)
{
    QStringList parts{DateToDisplayText(study.studyDate), study.studyDescription};
    // Missing parts are dropped, so a study without a date shows its description alone, and one
    // with neither shows "?".
    parts.removeAll(QString());
    return parts.isEmpty() ? QStringLiteral("?") : parts.join(QStringLiteral("  "));
}

}

void WriteTextReport(IViewerWindow& window)
{
    const auto active = Supports<IImageItem>(GetGUIManager()->GetActiveViewItem()->GetDataItem());
    const PatientViews collected = CollectPatientViews();
    if (!ConfirmWithoutOthers(collected))
        return;
    TfrmSRCreate::Images images = ImagesIn(collected);
    if (images.empty())
        images.push_back(active);
    // Becomes null when the parent window deletes the form; the next report then gets a new one.
    static QPointer<TfrmSRCreate> form;
    if (!form)
        form = new TfrmSRCreate(window.GetWidget());
    // The third list only widens the choice of studies. Its images don't get into the report.
    form->ShowForImages(active, images, ImagesIn(CollectPatientViews(false)));
    // The form is also shown when ShowForImages returned false: it then still holds the earlier
    // report, which the user sees again.
    ShowFor(window.GetWidget(), *form);
}

TfrmSRCreate::TfrmSRCreate(QWidget* parent)
    : QDialog(parent, Qt::Dialog | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint)
{
    setWindowTitle(Text(text::NewTextReport));
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    layout->setSpacing(kMargin);
    layout->addWidget(MakeHead());
    auto* texts = new QScrollArea; // with large fonts a small screen would have no room for the button below
    texts->setFrameShape(QFrame::NoFrame);
    texts->setWidgetResizable(true);
    texts->setWidget(MakeTexts());
    layout->addWidget(texts, 1);

    auto* row = new QHBoxLayout;
    m_note = new QLabel;
    m_note->setTextFormat(Qt::PlainText);
    m_note->setWordWrap(true);
    row->addWidget(m_note, 1);
    m_create = MakePushButton(text::CreateReport, [this] { Create(); });
    row->addWidget(m_create);
    layout->addLayout(row);
    ResizeToTexts(*this, kUsualSize);
    new TFormPlacement(*this, QStringLiteral("frmSRCreate"));
    // Needs the fields of head and texts as well as m_create, so it comes after all of them were
    // made.
    UpdateControls();
    if (const auto thumbnails = FindService<TThumbnails>())
        m_thumbnails = thumbnails->AddListener(this);
    m_changes = AddStoreListener(this);
    // The timer runs as long as the form lives; FollowNames returns at once while the form is
    // hidden.
    m_follow.callOnTimeout([this] { FollowNames(); });
    m_follow.start(kOthersInterval);
}

TfrmSRCreate::~TfrmSRCreate()
{
    DrawThumbnails({});
}

QWidget* TfrmSRCreate::MakeHead()
{
    m_patientName = MakeFact();
    m_birthdate = MakeFact();
    m_patientID = MakeFact();
    m_study = new QComboBox;
    // A long description of a study doesn't widen the window.
    m_study->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    connect(
        m_study, &QComboBox::activated, this, [this](int index) { Guarded([&] { ChooseStudy(index); }); });
    m_title = new QComboBox;
    for (const ReportTitle& title : ReportTitles())
        m_title->addItem(QLatin1String(title.meaning));
    m_completion = new QComboBox;
    m_completion->addItems({QStringLiteral("PARTIAL"), QStringLiteral("COMPLETE")});
    m_verification = new QComboBox;
    m_verification->addItems({QStringLiteral("UNVERIFIED"), QStringLiteral("VERIFIED")});
    m_observer = new QLineEdit;
    m_organization = new QLineEdit;
    for (QLineEdit* field : {m_observer, m_organization}) {
        field->setMaxLength(63); // a stored name has 64 characters at most, one of which is the mark "^"
        connect(field, &QLineEdit::textChanged, this, &TfrmSRCreate::UpdateControls);
    }
    // Connected only after the items were added: the first item changes the index, and
    // UpdateControls would run before m_create and the text fields exist.
    for (QComboBox* choice : {m_completion, m_verification})
        connect(choice, &QComboBox::currentIndexChanged, this, &TfrmSRCreate::UpdateControls);

    auto* head = new QWidget;
    auto* grid = new QGridLayout(head);
    grid->setContentsMargins({});
    grid->setHorizontalSpacing(kMargin);
    AddLabel(*grid, 0, 0, text::PatientName, m_patientName);
    AddLabel(*grid, 1, 0, text::PatientID, m_patientID);
    AddLabel(*grid, 2, 0, text::Birthdate, m_birthdate);
    AddLabel(*grid, 3, 0, text::Study, m_study);
    AddLabel(*grid, 4, 0, text::ReportTitle, m_title);
    AddLabel(*grid, 0, 2, text::Completion, m_completion);
    // Each group holds the captions too, so UpdateControls shows or hides them with their fields.
    m_verificationFields = {AddLabel(*grid, 1, 2, text::Verification, m_verification), m_verification};
    m_observerFields = {AddLabel(*grid, 2, 2, text::VerifiedBy, m_observer), m_observer,
        AddLabel(*grid, 3, 2, text::Organisation, m_organization), m_organization};
    for (const auto& fields : {m_verificationFields, m_observerFields})
        for (QWidget* field : fields) {
            QSizePolicy policy = field->sizePolicy();
            policy.setRetainSizeWhenHidden(true); // other fields don't move when these appear
            field->setSizePolicy(policy);
        }
    // Columns 1 and 3 hold the fields and share the spare width; the captions in 0 and 2 keep
    // theirs.
    grid->setColumnStretch(1, 1);
    grid->setColumnStretch(3, 1);
    return head;
}

QPlainTextEdit* TfrmSRCreate::AddMemo(QWidget& parent, text::Number caption)
{
    // A splitter takes a new child in as its next pane, so the order of the calls is the order
    // from top to bottom.
    auto* panel = new QWidget(&parent);
    auto* layout = new QVBoxLayout(panel);
    layout->setContentsMargins({});
    auto* memo = new QPlainTextEdit;
    // Tab leads to the next field and isn't written into the text.
    memo->setTabChangesFocus(true);
    auto* label = new QLabel(Text(caption));
    label->setBuddy(memo);
    layout->addWidget(label);
    layout->addWidget(memo, 1);
    connect(memo, &QPlainTextEdit::textChanged, this, &TfrmSRCreate::UpdateControls);
    return memo;
}

QWidget* TfrmSRCreate::MakeTexts()
{
    auto* splitter = new QSplitter(Qt::Vertical);
    splitter->setChildrenCollapsible(false);
    m_history = AddMemo(*splitter, text::History);
    m_findings = AddMemo(*splitter, text::Findings);
    m_conclusion = AddMemo(*splitter, text::Conclusion);

    auto* panel = new QWidget(splitter);
    auto* layout = new QVBoxLayout(panel);
    layout->setContentsMargins({});
    layout->addWidget(new QLabel(Text(text::Images)));
    m_list = new QListWidget;
    m_list->setViewMode(QListView::IconMode);
    m_list->setMovement(QListView::Static);
    m_list->setResizeMode(QListView::Adjust);
    // Keeps the images in one row, which scrolls sideways however many there are.
    m_list->setWrapping(false);
    m_list->setIconSize({kIconSize, kIconSize});
    m_list->setSelectionMode(QAbstractItemView::NoSelection);
    m_list->setFocusPolicy(Qt::NoFocus);
    // Room for the icon and three times the font height: with a height of 16 that is 96 + 48 =
    // 144.
    m_list->setMinimumHeight(kIconSize + 3 * fontMetrics().height());
    layout->addWidget(m_list);
    return splitter;
}

// Returns one entry for each study UID, the newest first. Images that aren't loaded or aren't
// found by FindShownImage are passed over.
std::vector<TfrmSRCreate::Study> TfrmSRCreate::FindStudies(const Images& images)
{
    std::vector<Study> studies;
    QSet<QString> known;
    for (const auto& image : images) {
        if (!image->GetLoaded() || known.contains(image->GetStudyInstanceUID()))
            continue;
        const auto shown = FindShownImage(*image);
        if (!shown)
            continue;
        // Noted only once an image was found, so a later image can still bring in a study whose
        // first image wasn't.
        known.insert(image->GetStudyInstanceUID());
        studies.push_back({.databaseFile = shown->databaseFile, .record = TDBStudy()});
        studies.back().record.LoadByID(shown->studyID, GetConnection(shown->databaseFile));
    }
    // Compares the date first and then the time, the latest in front. Studies with equal values
    // keep the order of their images.
    std::ranges::stable_sort(studies, std::greater(),
        [](const Study& study) { return std::pair(study.record.studyDate, study.record.studyTime); });
    return studies;
}

// Returns false when the form stays as it was, because a report is being stored or the user keeps
// the one begun for another study. The checks that raise come before the form is changed, so a
// begun text survives them.
bool TfrmSRCreate::ShowForImages(
    const std::shared_ptr<IImageItem>& active, const Images& images, const Images& onDisplay)
{
    if (m_isStoring)
        return false;
    for (const auto& image : images)
        if (!image->GetLoaded())
            throw Exception(Text(text::SaveImagesFirst));
    if (!FindShownImage(*active))
        throw Exception(Text(text::StudyChangedElsewhere));
    // The active image goes first, so its study comes before others of the same date and time.
    Images all{active};
    all.insert(all.end(), images.begin(), images.end());
    all.insert(all.end(), onDisplay.begin(), onDisplay.end());
    const std::vector<Study> studies = FindStudies(all);

    // Looks for the study of the current report among those found. Without a target none matches,
    // and the report counts as one for another study.
    const auto reported = std::ranges::find_if(
        studies, [this](const Study& study) { return m_target && study.IsReportedBy(*m_target); });
    const bool isOther = reported == studies.end();
    if (isOther && HasText() && !AskYesNo(Text(text::OtherReportBegun).arg(m_patient)))
        return false;
    if (isOther)
        Clear();
    // Text that is left here belongs to a study in the list, as Clear has removed it otherwise. If
    // that study is third, index 2 stays chosen; an empty form starts with the newest study at 0.
    const int chosen = HasText() ? static_cast<int>(reported - studies.begin()) : 0;
    if (!HasText()) {
        m_title->setCurrentIndex(UsualTitle(active->GetModality()));
        m_history->setFocus();
    }

    m_studies = studies;
    m_study->clear();
    for (const Study& study : m_studies)
        m_study->addItem(DescribeStudy(study.record));
    m_study->setEnabled(m_studies.size() > 1);
    m_study->setCurrentIndex(chosen);
    // The activated signal comes only from the user's choice and not from setCurrentIndex, so the
    // target has to be set by this call.
    ChooseStudy(chosen);
    FillImageList(images);
    return true;
}

void TfrmSRCreate::ChooseStudy(int index)
{
    const Study& study = m_studies[index];
    // Each choice makes a new target, by whose pointer FollowNames recognises an answer to an
    // earlier choice.
    m_target = std::make_shared<const TReportTarget>(study.record.id, study.databaseFile);
    const auto [patient, record] = m_target->Load();
    ShowNames(patient, record);
}

// The database is asked in a thread: the user can go on typing while it answers.
void TfrmSRCreate::FollowNames()
{
    // The exchange stands last, so the flag is set only when a query really starts. It also keeps
    // a slow database from gathering one thread after another.
    if (!isVisible() || !m_target || std::exchange(m_isFollowing, true))
        return;
    // The thread holds the target itself but only a weak pointer to the form, which may be deleted
    // meanwhile. The form is looked at in the main thread only.
    std::thread([form = QPointer(this), target = m_target] {
        std::optional<std::pair<TDBPatient, TDBStudy>> now;
        try {
            now = target->Load();
        } catch (const std::exception& error) { // the user will learn of it when he stores the report
            LogMessage({}, QStringLiteral("Report"), QString::fromUtf8(error.what()), LogLevel::Information);
        }
        RunInMainThread([form, target, now] {
            if (!form)
                return;
            // Reset after a failed query too, or the names would never be asked for again.
            form->m_isFollowing = false;
            // The user may have chosen another study since; the answer for the former one is
            // dropped.
            if (now && form->m_target == target)
                form->ShowNames(now->first, now->second);
        });
    }).detach();
}

void TfrmSRCreate::ShowNames(const TDBPatient& patient, const TDBStudy& study)
{
    m_patient = PersonNameToDisplayText(patient.patientName);
    m_patientName->setText(m_patient);
    m_patientID->setText(patient.patientID);
    m_birthdate->setText(DateToDisplayText(patient.birthDate));
    // Relies on the current item being the study of m_target. ShowForImages sets the index before
    // it calls ChooseStudy for this reason.
    m_study->setItemText(m_study->currentIndex(), DescribeStudy(study));
}

void TfrmSRCreate::FillImageList(const Images& images)
{
    // m_images and m_list are filled in step: ThumbnailChanged uses one index for both.
    m_images.clear();
    m_list->clear();
    for (const auto& image : images) {
        m_images.push_back(Describe(*image));
        const QString caption = UIDToModalityCode(m_images.back().sopClassUID) + QStringLiteral(" Image");
        // The list given as parent appends the item and owns it.
        new QListWidgetItem(PictureOf(*image), caption.trimmed(), m_list);
    }
    DrawThumbnails(images);
}

// Thumbnails are drawn in the background, as there may be hundreds.
void TfrmSRCreate::DrawThumbnails(const Images& images)
{
    const auto thumbnails = FindService<TThumbnails>();
    if (!thumbnails)
        return;
    std::vector<std::shared_ptr<TInstance>> instances;
    // Images that the data container has no instance for are left out and keep the picture they
    // got from PictureOf.
    for (const auto& image : images)
        if (auto instance = GetDataContainer2().FindInstance(TDicomIdfrs::CreateForItem(*image)))
            instances.push_back(std::move(instance));
    thumbnails->Draw(this, instances);
}

void TfrmSRCreate::ThumbnailChanged(const IDataItem& item)
{
    // Items that aren't in the list change nothing. The loop goes on after a match, so entries
    // with the same UID all get the new picture.
    for (int i = 0; i < m_list->count(); ++i)
        if (m_images[i].sopInstanceUID == item.GetSOPInstanceUID())
            m_list->item(i)->setIcon(PictureOf(item));
}

// Only a complete report can be verified.
void TfrmSRCreate::UpdateControls()
{
    // Index 1 is "COMPLETE" here and "VERIFIED" below, by the order in which MakeHead adds the
    // items.
    const bool isComplete = m_completion->currentIndex() == 1;
    // A change of the index calls this method once more from within; that call finds 0 already set
    // and goes no deeper.
    if (!isComplete)
        m_verification->setCurrentIndex(0);
    const bool isVerified = m_verification->currentIndex() == 1;
    for (QWidget* field : m_verificationFields)
        field->setVisible(isComplete);
    for (QWidget* field : m_observerFields)
        field->setVisible(isVerified);
    // Blanks alone don't count as a name. Both fields matter only for a verified report.
    const bool lacksName =
        isVerified && (m_observer->text().trimmed().isEmpty() || m_organization->text().trimmed().isEmpty());
    m_create->setEnabled(!lacksName && !m_isStoring);
    m_create->setToolTip(lacksName ? Text(text::VerifiedNeedsName) : QString());
    // m_begun exists just while there is text: it is made with the first visible character, kept
    // during further typing and given up when the texts are empty again.
    if (!HasText())
        m_begun.reset();
    else if (!m_begun)
        m_begun.emplace();
}

bool TfrmSRCreate::HasText() const
{
    return std::ranges::any_of(std::array{m_history, m_findings, m_conclusion},
        [](const QPlainTextEdit* memo) { return !memo->toPlainText().trimmed().isEmpty(); });
}

// Observer and organization stay for the next report. Emptying the texts runs UpdateControls,
// which gives up m_begun; going back to "PARTIAL" also takes the verification back.
void TfrmSRCreate::Clear()
{
    for (QPlainTextEdit* memo : {m_history, m_findings, m_conclusion})
        memo->clear();
    m_completion->setCurrentIndex(0); // the next report begins as an incomplete one
}

// QDialog passes both accept and reject through here, so the list of thumbnails to draw is emptied
// however the form is closed.
void TfrmSRCreate::done(int result)
{
    DrawThumbnails({});
    QDialog::done(result);
}

// Escape and the close button of the window end here. The form stays open during storing, and text
// is discarded only after the user agreed.
void TfrmSRCreate::reject()
{
    if (m_isStoring || (HasText() && !AskYesNo(Text(text::DiscardReport))))
        return;
    Clear();
    QDialog::reject();
}

TextReport TfrmSRCreate::Gather() const
{
    // The hidden fields may still hold names from an earlier choice, so they are passed on only
    // for a verified report.
    const bool isVerified = m_verification->currentIndex() == 1;
    return {.title = m_title->currentIndex(),
        .isComplete = m_completion->currentIndex() == 1,
        .verifiedBy = isVerified ? m_observer->text().trimmed() : QString(),
        .organization = isVerified ? m_organization->text().trimmed() : QString(),
        .history = m_history->toPlainText(),
        .findings = m_findings->toPlainText(),
        .conclusion = m_conclusion->toPlainText(),
        .images = m_images};
}

void TfrmSRCreate::Create()
{
    m_isStoring = true;
    setEnabled(false);
    m_note->setText(Text(text::StoringReport));
    // The captures are made before the thread starts, so Gather reads the fields in the main
    // thread and the thread works on a copy. The TOpenReport passes on to the last lambda and
    // lives until the outcome was handled, even if the form is gone.
    std::thread([form = QPointer(this), target = m_target, report = Gather(),
                    counted = std::make_shared<TOpenReport>()] {
        QString fault;
        try {
            // The report gets the names that Store has just loaded, which may be newer than those
            // on the form.
            target->Store([&](const TDBPatient& patient, const TDBStudy& study, const QString& object) {
                WriteTextReport(report, patient, study, object);
            });
        } catch (const std::exception& error) {
            // An exception that left the thread would end the program, so its text is carried to
            // the main thread instead.
            fault = QString::fromUtf8(error.what());
        }
        RunInMainThread([form, fault, counted] {
            if (form)
                Guarded([&] { form->Created(fault); });
        });
    }).detach();
}

void TfrmSRCreate::Created(const QString& error)
{
    // Has to be reset before UpdateControls, which keeps the button disabled while it is set.
    m_isStoring = false;
    setEnabled(true);
    m_note->clear();
    if (error.isEmpty()) {
        // accept doesn't go through reject, so the user isn't asked about discarding a report that
        // is stored.
        Clear();
        accept();
    }
    UpdateControls();
    // Comes last, when the form can be used again. The text is still there, and the user can try
    // once more.
    if (!error.isEmpty())
        ShowMessage(Text(text::ReportNotStored) + QStringLiteral("\n\n") + error, MessageKind::Error);
}
