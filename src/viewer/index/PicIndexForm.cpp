/*
 * Runs the thumbnails panel of a viewer window: a list of patients, buttons that step through
 * patients and series, and the index of pictures below. The key held by the index is the one
 * record of whose pictures are listed; ListPatients and UpdateButtons bring the combo box and the
 * buttons in line with it. Signals of the index and clicks run inside Guarded and end in calls on
 * the window's series grid, its layout manager or the closing functions. When the index reports
 * changed content, the patients are listed again, and if the listed one is gone another takes its
 * place.
 */
#include "viewer/index/PicIndexForm.h"

#include "data/container/CurrentPatient.h"
#include "data/container/DataContainer.h"
#include "data/container/SeriesConnection.h"
#include "data/container/StudyLoader.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/gui/ActiveWindowKeeper.h"
#include "frame/services/ServiceAccessors.h"
#include "frame/startup/Edition.h"
#include "interfaces/ViewItem.h"
#include "platform/DataFolder.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesPlacement.h"
#include "viewer/index/PicIndex.h"
#include "viewer/index/WindowOf.h"
#include "viewer/protocols/HangableStudies.h"
#include "viewer/protocols/LayoutManager.h"
#include "viewer/studies/CloseStudies.h"
#include "viewer/studies/OpenDocument.h"
#include "viewer/studies/UnsavedImages.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QDockWidget>
#include <QLabel>
#include <QMenu>
#include <QToolButton>

namespace {

// The panel is registered under this key and FindPicIndex looks it up by the same one, so both
// have to use this constant.
constexpr std::string_view kPicIndex = "{33C2BFB4-2007-4A7B-97F2-BAFD17944AF5}";

// Goes study by study, in the container's order. FindNeighbour returns places in this list, so its
// order decides what "previous" and "next" mean. A key that belongs to no patient gives an empty
// list.
std::vector<std::shared_ptr<TSeries>> SeriesOf(int patientKey)
{
    std::vector<std::shared_ptr<TSeries>> list;
    if (const auto patient = GetDataContainer2().GetPatientsList().Find(patientKey))
        for (const auto& study : patient->GetReadAccess())
            for (const auto& series : study->GetReadAccess())
                list.push_back(series);
    return list;
}

// A connection counts whichever window it belongs to, so this is true as well when only another
// window shows the patient.
bool IsShown(int patientKey)
{
    return std::ranges::any_of(
        SeriesOf(patientKey), [](const auto& series) { return series->GetConnection() != nullptr; });
}

// The patient to show when the former one was closed. One with images comes before one for whom images are
// awaited, and one whom no window shows before the others. -1 when nobody is loaded.
int FirstPatient(const TPatientsList& list)
{
    const auto patients = list.GetReadAccess();
    // Ranks run from 0 (no images yet) over 1 (images, but already shown) to 2 (images that no
    // window shows). max_element returns the first of equals, so with ranks 0, 1, 2, 2 the third
    // patient is taken.
    const auto rank = [](const auto& patient) {
        const int key = patient->GetKey();
        const bool hasImages =
            std::ranges::any_of(SeriesOf(key), [](const auto& series) { return HasImages(*series); });
        return !hasImages ? 0 : IsShown(key) ? 1 : 2;
    };
    const auto first = std::ranges::max_element(patients, {}, rank);
    return first == patients.end() ? -1 : (*first)->GetKey();
}

// Falls back from the name to the ID and then to a question mark, so that an entry of the list is
// never blank.
QString NameOf(const TPatient& patient)
{
    const TDicomIdfrs identifiers = patient.GetIdentifiers();
    const QString name = PersonNameToDisplayText(identifiers.GetPatientName());
    const QString id = identifiers.GetPatientID();
    return !name.isEmpty() ? name : !id.isEmpty() ? id : QStringLiteral("?");
}

// The date of birth in the patient's first image.
QString BirthDateOf(int patientKey)
{
    // The search ends at the first image that has a dataset, even if the date there is empty.
    for (const auto& series : SeriesOf(patientKey))
        if (const auto image = FirstImage(*series))
            if (const TDataset* data = DatasetOf(image.get()))
                return DicomDateToDisplayText(data->GetString(tag::PatientBirthDate));
    return {};
}

// Patients of one name are told apart by ID or date of birth.
QStringList NamesOf(const SharedList<std::shared_ptr<TPatient>>& patients)
{
    QStringList names;
    for (const auto& patient : patients)
        names << NameOf(*patient);
    // Duplicates are counted in the unchanged names while the additions go to this copy. Otherwise
    // the first of two equal names would be extended and the second would then look unique. Names
    // A, A, B with IDs 1 and 2 for the first two become "A (1)", "A (2)", "B". The result has one
    // entry per patient in the same order, on which ListPatients relies.
    QStringList shown = names;
    for (int i = 0; i < patients.Count(); ++i) {
        if (names.count(names[i]) == 1)
            continue;
        const QString id = patients[i]->GetIdentifiers().GetPatientID();
        // Looked up only without an ID, as it means a walk through the patient's series.
        const QString birthDate = id.isEmpty() ? BirthDateOf(patients[i]->GetKey()) : QString();
        if (!id.isEmpty())
            shown[i] += QStringLiteral(" (%1)").arg(id);
        else if (!birthDate.isEmpty())
            shown[i] += QStringLiteral(" * ") + birthDate;
    }
    return shown;
}

// Images that were made here and aren't stored yet hold their patient on the screen; opened files are still
// there afterwards.
std::vector<std::shared_ptr<TInstance>> AcquiredImagesOfOthers(int patientKey)
{
    // Either of the two options is enough, but the image must also be unsaved and belong to
    // another patient than the one given.
    constexpr DataItemOptions kAcquired = {DataItemOption::Scanned, DataItemOption::VideoFrame};
    return GetDataContainer2().SelectInstances([=](const TInstance& image) {
        const IDataItem& item = *image.GetDataItem();
        return image.GetKeys().patient != patientKey && IsUnsaved(item) && (item.GetOptions() & kAcquired);
    });
}

}

TPicIndexForm::TPicIndexForm(QWidget* parent)
    : TExtForm(parent)
    , m_patients(new QComboBox(this))
    , m_index(new TPicIndex(this))
{
    setObjectName(QStringLiteral("PicIndex"));
    // Keeps long patient names from widening the panel: the width follows the minimum length set
    // below, not the entries.
    m_patients->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_patients->setMinimumContentsLength(8);
    // This signal comes only from the user's choice, not from setCurrentIndex, so ListPatients can
    // set the row without choosing a patient again.
    connect(
        m_patients, &QComboBox::activated, this, [this](int row) { Guarded([&] { ChoosePatient(row); }); });

    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(0);
    m_priorPatient = AddButton(*buttons, "go-up", text::PreviousPatient, &TPicIndexForm::ShowPriorPatient);
    m_nextPatient = AddButton(*buttons, "go-down", text::NextPatient, &TPicIndexForm::ShowNextPatient);
    buttons->addStretch();
    m_priorSeries =
        AddButton(*buttons, "go-previous", text::PreviousSeriesShort, &TPicIndexForm::ShowPriorSeries);
    m_nextSeries = AddButton(*buttons, "go-next", text::NextSeriesShort, &TPicIndexForm::ShowNextSeries);
    buttons->addStretch();
    m_closeAll = AddButton(*buttons, "window-close", text::CloseAll, &TPicIndexForm::CloseAll);

    m_index->setContextMenuPolicy(Qt::CustomContextMenu);
    // Turns a method into a slot that runs in Guarded and hands on whatever arguments the signal
    // has, from none (ContentChanged) to two (PlaceClicked).
    const auto guard = [this](auto action) {
        return [this, action](const auto&... arguments) { Guarded([&] { (this->*action)(arguments...); }); };
    };
    connect(m_index, &TPicIndex::ImageClicked, this, guard(&TPicIndexForm::ShowImage));
    connect(m_index, &TPicIndex::ImageDoubleClicked, this, guard(&TPicIndexForm::OpenImage));
    connect(m_index, &TPicIndex::PlaceClicked, this, guard(&TPicIndexForm::ShowInArea));
    connect(m_index, &TPicIndex::customContextMenuRequested, this, guard(&TPicIndexForm::ShowMenu));
    connect(m_index, &TPicIndex::ContentChanged, this, guard(&TPicIndexForm::ListPatients));

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(4, 4, 0, 0);
    layout->setSpacing(4);
    layout->addWidget(m_patients);
    layout->addLayout(buttons);
    if (const QPixmap picture(DataPath(Edition().pictureIndexPicture)); !picture.isNull()) {
        auto* label = new QLabel(this);
        // The picture is only ever made smaller: with a limit of 120 one of 300 pixels shrinks to
        // 120, while one of 80 stays as it is.
        const int width = m_patients->minimumSizeHint().width(); // the panel can be made as narrow
        label->setPixmap(picture.scaledToWidth(std::min(picture.width(), width), Qt::SmoothTransformation));
        layout->addWidget(label, 0, Qt::AlignCenter);
    }
    layout->addWidget(m_index, 1);
    if (const auto container = FindService<IDataContainer2>())
        m_subscription = container->AddEventSink(this);
    // The list is still empty here, so this starts with the list, the patient buttons and the
    // closing button switched off.
    UpdateButtons();
}

QToolButton* TPicIndexForm::AddButton(
    QLayout& row, const char* icon, text::Number hint, void (TPicIndexForm::*press)())
{
    auto* button = new QToolButton(this);
    button->setIcon(QIcon::fromTheme(QLatin1String(icon)));
    button->setToolTip(Text(hint));
    button->setAutoRaise(true);
    // A click on a button leaves the keyboard focus where it is; only the Tab key moves it here.
    button->setFocusPolicy(Qt::TabFocus);
    connect(button, &QToolButton::clicked, this, [this, press] { Guarded([&] { (this->*press)(); }); });
    row.addWidget(button);
    return button;
}

void TPicIndexForm::ShowView(const std::shared_ptr<IViewItem>&)
{
    // What the series buttons can reach depends on the series in the window's first area, which
    // may have changed with the view.
    UpdateButtons();
}

void TPicIndexForm::PatientRequested(const std::shared_ptr<TPatient>& patient)
{
    // Only the panel in the window that loads follows the request; panels of other windows keep
    // their patient.
    const auto windows = FindService<IViewerWindows>();
    if (windows && windows->GetLoadingWindow() == WindowOf(this))
        m_index->SetPatient(patient->GetKey());
}

void TPicIndexForm::ListPatients()
{
    const auto container = FindService<IDataContainer2>();
    if (!container)
        return;
    const auto patients = container->GetPatientsList().GetReadAccess();
    // Equal counts and every key found mean the same patients. The order isn't compared, which is
    // why the names below are set by key and not by position.
    const bool isSame = patients.Count() == m_patients->count()
        && std::ranges::all_of(
            patients, [&](const auto& patient) { return m_patients->findData(patient->GetKey()) >= 0; });
    const QStringList names = NamesOf(patients);
    if (!isSame) { // an unchanged list stays as it is: the user may have opened it
        m_patients->clear();
        for (int i = 0; i < patients.Count(); ++i)
            m_patients->addItem({}, patients[i]->GetKey());
    }
    // Names can change though the patients don't, for instance when details arrive with the
    // images. Only texts that differ are set, which leaves an open list undisturbed.
    for (int i = 0; i < patients.Count(); ++i)
        if (const int row = m_patients->findData(patients[i]->GetKey());
            m_patients->itemText(row) != names[i])
            m_patients->setItemText(row, names[i]);
    // Also true at the start, when the index has key -1, which no entry carries.
    if (m_patients->findData(m_index->GetPatientKey()) < 0) {
        // Has to be read before SetPatient replaces the key.
        const bool wasClosed = m_index->GetPatientKey() >= 0; // else this is the first patient
        m_index->SetPatient(FirstPatient(container->GetPatientsList()));
        if (wasClosed) // later, since other patients may be closed with this one
            QMetaObject::invokeMethod(
                this, [this] { Guarded([this] { FillEmptyWindow(); }); }, Qt::QueuedConnection);
    }
    // Needed after each refill, since a combo box selects its first entry by itself when it is
    // filled. With nobody loaded the row becomes -1. UpdateButtons reads this row and so comes
    // afterwards.
    m_patients->setCurrentIndex(m_patients->findData(m_index->GetPatientKey()));
    UpdateButtons();
}

void TPicIndexForm::FillEmptyWindow()
{
    // Everything is looked up afresh, because the queued call from ListPatients runs later, when
    // the window's content or the patients may have changed again.
    IViewerWindow* const window = WindowOf(this);
    const auto container = FindService<IDataContainer2>();
    const auto patient = container ? container->GetPatientsList().Find(m_index->GetPatientKey()) : nullptr;
    if (!window || !patient || IsShown(patient->GetKey())) // images that another window shows stay there
        return;
    // One occupied area is enough to leave the whole window as it is.
    ISeriesGrid& grid = window->GetSeriesGrid();
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        if (!grid.GetSeriesArea(i)->IsEmpty())
            return;
    const TActiveWindowKeeper keeper; // the user may work in another window, and closed the patient there
    TLayoutManager::Of(*window).ShowPatient(*patient);
}

void TPicIndexForm::UpdateButtons()
{
    // Row -1 switches off both patient buttons. With three patients and row 2, the way back is
    // open and the way forward is not.
    const int row = m_patients->currentIndex();
    m_patients->setEnabled(m_patients->count() > 0);
    m_priorPatient->setEnabled(row > 0);
    m_nextPatient->setEnabled(row >= 0 && row < m_patients->count() - 1);
    m_closeAll->setEnabled(m_patients->count() > 0);
    m_priorSeries->setEnabled(FindNeighbour(-1) >= 0);
    m_nextSeries->setEnabled(FindNeighbour(1) >= 0);
}

void TPicIndexForm::ChoosePatient(int row)
{
    const int key = m_patients->itemData(row).toInt();
    // Choosing the listed patient again has a use: it brings the images back into a window that
    // has become empty.
    if (key == m_index->GetPatientKey())
        FillEmptyWindow();
    // MayGo stands last, so it is consulted only when the patient would really change.
    if (row >= 0 && key != m_index->GetPatientKey() && MayGo(AcquiredImagesOfOthers(key), this)) {
        m_index->SetPatient(key);
        TurnToPatient(GetDataContainer2(), key);
        IViewerWindow* const window = WindowOf(this);
        const auto patient = GetDataContainer2().GetPatientsList().Find(key);
        // When patients may be mixed, only the index turns to the new patient and the window keeps
        // its images.
        if (window && patient && !GUIConfig().MixPatientMode) {
            LeaveFormerRequests(window->GetWindowTag());
            TLayoutManager::Of(*window).ShowPatient(*patient);
        }
    }
    // Runs even if the change was refused: the combo box already stands on the user's choice and
    // is set back to the patient of the index here.
    ListPatients();
}

void TPicIndexForm::ShowPriorPatient()
{
    ChoosePatient(m_patients->currentIndex() - 1);
}

void TPicIndexForm::ShowNextPatient()
{
    ChoosePatient(m_patients->currentIndex() + 1);
}

int TPicIndexForm::FindNeighbour(int step) const
{
    IViewerWindow* const window = WindowOf(this);
    if (!window || !FindService<IDataContainer2>())
        return -1;
    const auto list = SeriesOf(m_index->GetPatientKey());
    // Only the first area counts, whatever the others show.
    const auto connection = window->GetSeriesGrid().GetSeriesArea(0)->GetConnection();
    // Nothing is found when the first area is empty or shows another patient's series.
    const auto shown = std::ranges::find(list, connection ? connection->GetSeries() : nullptr);
    const auto from =
        shown == list.end() ? -1 : shown - list.begin(); // begins with the first one when nothing is shown
    // Series without images are skipped: from place 1, with place 2 still empty, a step of 1 gives
    // 3. When nothing is shown, a step of 1 starts at 0, while a step of -1 starts at -2 and finds
    // nothing, so there is no way back.
    for (auto i = from + step; i >= 0 && i < std::ssize(list); i += step)
        if (HasImages(*list[i]))
            return static_cast<int>(i);
    return -1;
}

void TPicIndexForm::ShowFrom(int series)
{
    // The -1 of FindNeighbour ends here without any change to the grid.
    if (IViewerWindow* const window = WindowOf(this); window && series >= 0)
        ShowSeries(window->GetSeriesGrid(), m_index->GetPatientKey(), series, true);
    UpdateButtons();
}

void TPicIndexForm::ShowPriorSeries()
{
    ShowFrom(FindNeighbour(-1));
}

void TPicIndexForm::ShowNextSeries()
{
    ShowFrom(FindNeighbour(1));
}

void TPicIndexForm::CloseAll()
{
    CloseAllPatients(this);
}

// The image appears where its series is on the screen, else in the area that the user works in.
void TPicIndexForm::ShowImage(const std::shared_ptr<TInstance>& image)
{
    const auto series = image->GetSeries();
    if (!series || !CanBeViewed(*image->GetDataItem()))
        return;
    // An existing connection is used even if it lies in another window, so the series isn't moved
    // from there.
    auto connection = series->GetConnection();
    if (!connection) {
        IViewerWindow* const window = WindowOf(this);
        ISeriesArea* area = GetGUIManager()->GetFocusedSeriesArea();
        // The focused area is taken only if it belongs to this panel's window; otherwise, or
        // without a focused one, the first area of this window is used.
        if (window && (!area || area->GetSeriesGrid() != &window->GetSeriesGrid()))
            area = window->GetSeriesGrid().GetSeriesArea(0);
        connection = series->Connect(area);
    }
    if (!connection)
        return;
    // This must come before the view is looked up by the image's key, or a removed image would
    // have no view to find.
    series->ShowInstance(*image); // the user may have removed it from the area
    ISeriesArea* const area = connection->GetSeriesArea();
    area->ShowView(connection->GetViews().IndexOfKey(image->GetKey()));
    IViewerWindow* const shownIn = area->GetSeriesGrid()->GetOwner();
    if (shownIn && shownIn != WindowOf(this))
        shownIn->BringToFront(); // keys and panels go to the image
}

void TPicIndexForm::OpenImage(const std::shared_ptr<TInstance>& image)
{
    // ShowImage is only the fallback for items that OpenDocument doesn't take.
    if (!OpenDocument(*image->GetDataItem()))
        ShowImage(image);
}

void TPicIndexForm::ShowInArea(const std::shared_ptr<TSeries>& series, int area)
{
    IViewerWindow* const window = WindowOf(this);
    ISeriesArea* const target = window ? window->GetSeriesGrid().GetSeriesArea(area) : nullptr;
    const auto images = series->GetReadAccess();
    // OpenDocument is asked last because it acts: nothing may open when there is no target or no
    // image. The first image stands for the whole series.
    if (!target || images.IsEmpty() || OpenDocument(*images[0]->GetDataItem()))
        return;
    // Unlike ShowImage, this connects the series to the chosen area even if it is already shown
    // elsewhere.
    if (series->Connect(target))
        target->ShowView(0);
}

void TPicIndexForm::ShowMenu(const QPoint& point)
{
    // The entries below hold this pointer too, so the series object outlives the open menu even if
    // it is closed meanwhile.
    const auto series = m_index->SeriesAt(point);
    QMenu menu;
    if (series)
        AddLooks(menu, series);
    const auto add = [&](text::Number text, const char* icon, bool isPossible, auto action) {
        QAction* entry = menu.addAction(QIcon::fromTheme(QLatin1String(icon)), Text(text));
        entry->setEnabled(isPossible);
        connect(entry, &QAction::triggered, this, [action] { Guarded(action); });
    };
    add(text::CloseSeries, "list-remove", series != nullptr, [=, this] { CloseSeries(series, this); });
    // Offered only over a series, yet it closes the patient of the index, whose key is read when
    // the entry is chosen.
    add(text::ClosePatient, "list-remove-user", series != nullptr,
        [this] { ClosePatient(m_index->GetPatientKey(), this); });
    add(text::CloseAll, "window-close", m_closeAll->isEnabled(), [this] { CloseAll(); });
    // For a scroll area Qt reports this point in coordinates of the viewport, so it fits SeriesAt
    // and is mapped from the viewport here.
    menu.exec(m_index->viewport()->mapToGlobal(point));
}

void TPicIndexForm::AddLooks(QMenu& menu, const std::shared_ptr<TSeries>& series)
{
    const SeriesLook look = m_index->GetLook(*series);
    // Makes a slot that sets a complete look, fixed while the menu is built.
    const auto set = [=, this](SeriesLook changed) {
        return [=, this] { Guarded([&] { m_index->SetLook(*series, changed); }); };
    };
    QAction* stack = menu.addAction(Text(text::ShowAsStack));
    stack->setCheckable(true);
    stack->setChecked(look.isStack);
    // The columns are kept when stacking is switched on, so switching it off restores them: three
    // columns become a stack and then three columns again.
    connect(stack, &QAction::triggered, this, set({!look.isStack, look.columns}));
    QMenu* columns = menu.addMenu(Text(text::Layout));
    columns->setEnabled(!look.isStack);
    for (int count = 1; count <= 6; ++count) {
        QAction* entry = columns->addAction(QString::number(count));
        entry->setCheckable(true);
        entry->setChecked(look.columns == count);
        connect(entry, &QAction::triggered, this, set({false, count}));
    }
    menu.addSeparator();
}

TPicIndex* FindPicIndex(const IViewerWindow& window)
{
    const QDockWidget* const panel = window.FindPanel(kPicIndex);
    return panel ? panel->findChild<TPicIndex*>() : nullptr;
}

void RegisterPicIndex()
{
    const auto manager = GetPluginManager();
    manager->AddPanels({{.guid = kPicIndex,
        .name = "PicIndex",
        .title = text::Thumbnails,
        .icon = "view-list-icons",
        .command = {"{F28576C0-9A15-424F-87CA-C6072C63735F}", "actShowPicIndex"},
        .make = [](QWidget* parent) { return new TPicIndexForm(parent); },
        .allowed = Qt::RightDockWidgetArea,
        .hasOwnColumn = true}});
    // Works without the panel: it takes the command's window as parent and asks the container
    // itself whether anybody is loaded.
    manager->AddCommands({{.guid = "{04366CDA-D010-499D-9E06-D0A4DC3C3574}",
        .name = "actRemoveAll",
        .category = "PicIndex",
        .caption = text::CloseAll,
        .hint = text::CloseAllPatients,
        .icon = "window-close",
        .keys = "Ctrl+D",
        .run = [](const CommandContext& c) { CloseAllPatients(c.window.GetWidget()); },
        .isPossible =
            [](const CommandContext&) {
                const auto container = FindService<IDataContainer2>();
                return container && container->GetPatientsList().GetCount() > 0;
            }}});
}
