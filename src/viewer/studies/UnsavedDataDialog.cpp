/*
 * Asks which images to store and stores them on a thread of its own while the dialog stays open.
 * Row n of the list belongs to m_images[n], so both grow together and only at the end. After "OK",
 * Store starts the thread, each result comes back to the main thread through TakeResult, and
 * Finish either closes the dialog or has AddNewcomers store what has come meanwhile. m_asked above
 * 0 means that the user has decided, a joinable m_thread that storing is under way.
 */
#include "viewer/studies/UnsavedDataDialog.h"

#include "data/container/PatientTree.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/WindowSize.h"
#include "interfaces/DataItem.h"
#include "interfaces/SmallPic.h"
#include "platform/MainThread.h"
#include "viewer/ViewerTexts.h"
#include "viewer/studies/ImageImport.h"
#include "viewer/studies/SmallPicRenderer.h"

#include <QDialogButtonBox>
#include <QHeaderView>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QTimer>
#include <QTreeWidget>
#include <QVBoxLayout>

namespace {

constexpr int kWouldBeLost = Qt::UserRole; // of the first column

QString KindOf(const IDataItem& item)
{
    constexpr std::pair<DataItemOption, text::Number> kKinds[] = {
        {DataItemOption::Scanned, text::Scanner},
        {DataItemOption::VideoFrame, text::VideoPage},
        {DataItemOption::TemporaryFile, text::Picture},
        {DataItemOption::TemporaryCopy, text::File},
    };
    // The first match wins: an item with both Scanned and TemporaryFile is shown as from the
    // scanner.
    for (const auto& [option, text] : kKinds)
        if (item.GetOptions().testFlag(option))
            return Text(text);
    const bool isDicomFile =
        item.GetOptions() & (DataItemOptions(DataItemOption::OpenedFile) | DataItemOption::FromMedium);
    return isDicomFile ? QStringLiteral("(.dcm)") : QStringLiteral("...");
}

}

TUnsavedDataDialog::TUnsavedDataDialog(
    const Images& images, WouldBeLost wouldBeLost, FindNewcomers findNewcomers, QWidget* parent)
    : QDialog(parent)
    , m_images(images)
    , m_wouldBeLost(std::move(wouldBeLost))
    , m_findNewcomers(std::move(findNewcomers))
    , m_explanation(new QLabel(this))
    , m_list(new QTreeWidget(this))
    , m_preview(new QLabel(this))
    , m_progress(new QProgressBar(this))
    , m_buttons(new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel, this))
    , m_timer(new QTimer(this))
{
    setWindowTitle(Text(text::UnsavedImages));
    m_list->setHeaderLabels({QString(), Text(text::Kind), Text(text::PatientID), Text(text::PatientName)});
    m_list->setRootIsDecorated(false);
    QPalette colours = m_list->palette(); // the style draws the frames of check boxes in the window colour
    colours.setColor(QPalette::Window, colours.color(QPalette::Text));
    m_list->setPalette(colours);
    m_list->setColumnWidth(0, 30);
    m_list->setColumnWidth(1, 90);
    m_list->setColumnWidth(2, 120);
    for (const auto& image : m_images)
        AddRow(image);
    TellWhatWouldBeLost();
    // Connected before the first row is made current below, so that this already draws its
    // preview.
    connect(m_list, &QTreeWidget::currentItemChanged, this, [this] { Guarded([this] { ShowPreview(); }); });

    const auto makeLabel = [this](text::Number text) {
        auto* label = new QLabel(Text(text), this);
        label->setWordWrap(true);
        return label;
    };
    m_preview->setFixedSize(200, 200);
    m_preview->setScaledContents(true);
    auto* side = new QVBoxLayout;
    side->addWidget(makeLabel(text::Preview));
    side->addWidget(m_preview);
    side->addStretch();
    auto* middle = new QHBoxLayout;
    middle->addWidget(m_list, 1);
    middle->addLayout(side);

    auto* choice = new QHBoxLayout;
    for (const bool checked : {true, false}) {
        auto* button = new QPushButton(Text(checked ? text::SelectAll : text::SelectNone), this);
        // Otherwise Enter could press this button instead of "OK".
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, [this, checked] { SetAllChecked(checked); });
        choice->addWidget(button);
    }
    choice->addWidget(m_progress, 1);
    choice->addStretch();
    choice->addWidget(m_buttons);
    m_progress->hide();
    m_progress->setRange(0, static_cast<int>(m_images.size()));
    m_buttons->button(QDialogButtonBox::Ok)->setText(Text(text::OK));
    m_buttons->button(QDialogButtonBox::Cancel)->setText(Text(text::CancelQuestion));
    connect(m_buttons, &QDialogButtonBox::accepted, this, &TUnsavedDataDialog::accept);
    connect(m_buttons, &QDialogButtonBox::rejected, this, &TUnsavedDataDialog::reject);

    auto* layout = new QVBoxLayout(this);
    m_explanation->setWordWrap(true);
    layout->addWidget(m_explanation);
    layout->addWidget(makeLabel(text::SelectImagesToStore));
    layout->addLayout(middle, 1);
    layout->addLayout(choice);
    ResizeToTexts(*this, {700, 480});
    m_list->setCurrentItem(m_list->topLevelItem(0));
    m_buttons->button(QDialogButtonBox::Ok)->setFocus();
    connect(m_timer, &QTimer::timeout, this, [this] { Guarded([this] { AddNewcomers(); }); });
    m_timer->start(200);
}

TUnsavedDataDialog::~TUnsavedDataDialog() = default;

// An image that comes later is ticked as the user has left the last one before it, of those that would be
// lost or of the others.
void TUnsavedDataDialog::AddRow(const std::shared_ptr<TInstance>& image)
{
    const bool wouldBeLost = m_wouldBeLost(image);
    Qt::CheckState state = wouldBeLost ? Qt::Checked : Qt::Unchecked;
    // The new row isn't in the list yet, so the search meets only earlier ones. If the last row
    // that would be lost was unticked, a new one that would be lost comes unticked, whatever the
    // other kind has.
    for (int i = m_list->topLevelItemCount() - 1; i >= 0; --i)
        if (const QTreeWidgetItem* former = m_list->topLevelItem(i);
            former->data(0, kWouldBeLost).toBool() == wouldBeLost) {
            state = former->checkState(0);
            break;
        }
    const IDataItem& item = *image->GetDataItem();
    auto* row = new QTreeWidgetItem(m_list,
        {QString(), KindOf(item), item.GetPatientID(), PersonNameToDisplayText(item.GetPatientName())});
    row->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsUserCheckable);
    row->setCheckState(0, state);
    row->setData(0, kWouldBeLost, wouldBeLost);
}

void TUnsavedDataDialog::TellWhatWouldBeLost()
{
    int lost = 0;
    for (int i = 0; i < m_list->topLevelItemCount(); ++i)
        lost += m_list->topLevelItem(i)->data(0, kWouldBeLost).toBool();
    // Of three rows, three lost give the first text, one or two the second, none the third. An
    // empty list counts as all.
    const bool areAll = lost == m_list->topLevelItemCount();
    m_explanation->setText(Text(areAll ? text::UnsavedImagesWouldBeLost
            : lost > 0                 ? text::SomeImagesWouldBeLost
                                       : text::ImagesNotStoredHere));
}

void TUnsavedDataDialog::AddNewcomers()
{
    // Each call brings only what is new, so its whole result must be taken over at once.
    const Newcomers newcomers = m_findNewcomers();
    for (const auto& image : newcomers.images) {
        m_images.push_back(image);
        AddRow(image);
    }
    if (!newcomers.images.empty())
        TellWhatWouldBeLost();
    // While a thread runs, newcomers only get a row; Finish calls this again, and they are stored
    // then.
    if (m_asked > 0 && !m_thread.joinable())
        StoreNewcomers(newcomers.areMoreComing);
}

void TUnsavedDataDialog::SetAllChecked(bool checked)
{
    for (int i = 0; i < m_list->topLevelItemCount(); ++i)
        m_list->topLevelItem(i)->setCheckState(0, checked ? Qt::Checked : Qt::Unchecked);
}

void TUnsavedDataDialog::ShowPreview()
{
    const int row = m_list->indexOfTopLevelItem(m_list->currentItem());
    if (row < 0)
        return m_preview->clear();
    const auto& item = m_images[row]->GetDataItem();
    const auto picture = Supports<ISmallPic>(item);
    m_preview->setPixmap(
        QPixmap::fromImage(picture && !picture->IsEmpty() ? picture->GetBitmap() : TryRenderSmallPic(item)));
}

void TUnsavedDataDialog::accept()
{
    Images chosen;
    for (int i = 0; i < m_list->topLevelItemCount(); ++i)
        if (m_list->topLevelItem(i)->checkState(0) == Qt::Checked)
            chosen.push_back(m_images[i]);
    // With nothing ticked the dialog closes as accepted, and the caller finds no failures.
    if (chosen.empty())
        return QDialog::accept();

    if (chosen.size() < m_images.size())
        m_timer->stop(); // a user who leaves images out doesn't want all newcomers, either
    // All images count as decided, not only the ticked ones: with three of five ticked this is 5,
    // and the timer no longer runs.
    m_asked = m_images.size();
    m_list->setEnabled(false);
    m_progress->show();
    m_importer = RequireService<IImageImport>("IImageImport")->CreateImporter();
    Store(chosen);
}

void TUnsavedDataDialog::Store(const Images& images)
{
    m_buttons->setEnabled(false);
    // Failures count as done, too. After five results, two newcomers give a range of 7 that starts
    // at 5.
    const auto done = static_cast<int>(m_stored.size() + m_failures.size());
    m_progress->setRange(0, done + static_cast<int>(images.size()));
    m_progress->setValue(done);
    // The thread works on copies, as m_images may grow meanwhile. No exception may leave it, since
    // that would end the program.
    m_thread = std::jthread([this, images, importer = m_importer] {
        for (const auto& image : images) {
            QString file;
            QString error;
            try {
                file = importer->Import(image->GetDataItem());
            } catch (const EImportCancelled&) {
                // The user has taken his wish back: there is neither a file nor an error.
            } catch (const std::exception& failure) {
                error = QString::fromUtf8(failure.what());
            }
            // m_stored and m_failures are changed only in the main thread and so need no lock.
            // Finish is posted after the last result, which it counts on.
            RunInMainThread([=, this] { TakeResult(image, file, error); });
        }
        RunInMainThread([this] { Finish(); });
    });
}

void TUnsavedDataDialog::reject()
{
    // Esc and the close button come here, too. The thread is joinable from Store until Finish has
    // joined it, so the dialog can't go while results are still on their way.
    if (!m_thread.joinable())
        QDialog::reject();
}

void TUnsavedDataDialog::TakeResult(
    const std::shared_ptr<TInstance>& image, const QString& file, const QString& error)
{
    // A cancelled import has neither file nor error and comes among the failures with an empty
    // reason.
    if (!file.isEmpty())
        m_stored.push_back({image, file});
    else
        m_failures.push_back({image, error});
    m_progress->setValue(static_cast<int>(m_stored.size() + m_failures.size()));
}

void TUnsavedDataDialog::Finish()
{
    // The thread has nothing left to do once it has posted this call, so the wait is short.
    // Without the join it would stay joinable, and neither reject nor StoreNewcomers would get
    // through.
    m_thread.join();
    if (m_timer->isActive())
        AddNewcomers();
    else
        QDialog::accept();
}

void TUnsavedDataDialog::StoreNewcomers(bool areMoreComing)
{
    // With m_asked at 5 and seven images, those at 5 and 6 are stored, whether ticked or not.
    const Images newcomers(m_images.begin() + static_cast<std::ptrdiff_t>(m_asked), m_images.end());
    m_asked = m_images.size();
    if (!newcomers.empty())
        return Store(newcomers);
    if (!areMoreComing)
        return QDialog::accept();
    m_buttons->setEnabled(true); // the medium may be slow: the user needn't wait
    // Only "Cancel" is left to press; it ends the wait, and what was stored so far stays in
    // m_stored. The timer goes on asking until newcomers come or none are expected.
    m_buttons->button(QDialogButtonBox::Ok)->setEnabled(false);
}
