/*
 * Shows the series of the focused row as a grid of thumbnails and hands the selected ones to the
 * browser to be retrieved or deleted. A new focus or refreshed rows lead to ShowSeries, which
 * fills the list with placeholders and has LoadPictures replace them from a thread. Item i of the
 * model belongs to entry i of m_pictures; both the selection and the arriving pictures rely on
 * that. When m_pictures is exchanged, the loading for the former list is told to stop.
 */
#include "browser/list/PicList.h"

#include "foundation/services/Guarded.h"
#include "foundation/texts/DisplayText.h"
#include "platform/MainThread.h"

#include <QKeyEvent>
#include <QPainter>

namespace {

constexpr int kPictureSize = 96;
constexpr int kMargin = 6;

// Compares what identifies and describes a series but not its loader, so that a list that differs
// only in its thumbnails counts as the same.
bool IsSameSeries(const SeriesPicture& one, const SeriesPicture& other)
{
    const auto text = [](const SeriesPicture& series) {
        return std::tie(series.seriesUID, series.seriesDate, series.seriesDescription, series.record);
    };
    return text(one) == text(other);
}

QPixmap PlaceHolder(const QPalette& palette)
{
    QPixmap picture(kPictureSize, kPictureSize);
    picture.fill(palette.color(QPalette::Button));
    QPainter painter(&picture);
    // An inset of 32 on each side leaves 96 - 64 = 32 pixels for the icon in the middle.
    QIcon::fromTheme(QStringLiteral("view-list-icons"))
        .paint(&painter, picture.rect().adjusted(32, 32, -32, -32));
    return picture;
}

}

TPicList::TPicList(TDataSelector& browser, QWidget* parent)
    : QListView(parent)
    , m_browser(browser)
{
    setModel(&m_items);
    setViewMode(IconMode);
    setMovement(Static);
    setResizeMode(Adjust);
    setUniformItemSizes(true);
    setSelectionMode(MultiSelection);
    setEditTriggers(NoEditTriggers);
    setWordWrap(false);
    setTextElideMode(Qt::ElideRight);
    setIconSize({kPictureSize, kPictureSize});
    FitToFont();
    connect(&browser, &TDataSelector::FocusChanged, this, &TPicList::ShowSeries);
    connect(&browser.GetRows(), &TStudyRows::Refreshed, this, &TPicList::ShowSeries);
    connect(this, &QListView::clicked, this, [this] { m_browser.DeselectOthers(); });
    connect(this, &QListView::doubleClicked, this, [this](const QModelIndex& series) {
        // The first click of the pair has already toggled the series, so it may be deselected by
        // now. MoveSelectedSeries works on the selection, hence the series is put into it for the
        // call, beside any others that are selected.
        selectionModel()->select(series, QItemSelectionModel::Select);
        Guarded([this] { MoveSelectedSeries(); });
        selectionModel()->select(series, QItemSelectionModel::Deselect);
    });
}

TPicList::~TPicList()
{
    m_loading.request_stop(); // pictures may be on their way from a thread that has ended
}

void TPicList::FitToFont()
{
    // The date serves only to measure how wide a displayed date gets in this font.
    const int date = fontMetrics().horizontalAdvance(DicomDateToDisplayText(QStringLiteral("20001230")));
    // Below the picture there is room for two lines, the date and the description. With a font
    // height of 16 and a date narrower than the picture, a cell is 96 + 24 = 120 wide and 96 + 18
    // + 32 = 146 high.
    setGridSize({std::max(kPictureSize, date) + 4 * kMargin,
        kPictureSize + 3 * kMargin + 2 * fontMetrics().height()});
}

void TPicList::changeEvent(QEvent* event)
{
    QListView::changeEvent(event);
    if (event->type() == QEvent::FontChange)
        FitToFont();
}

void TPicList::ShowSeries()
{
    const TQuerySet* top = m_browser.GetFocusedTopRow();
    const auto pictures = top ? top->thumbnails : nullptr;
    // The same list, or none as before: nothing is rebuilt, so icons, selection and a running
    // thread are left alone.
    if (pictures == m_pictures)
        return;
    const bool isSame = pictures && m_pictures && std::ranges::equal(*pictures, *m_pictures, IsSameSeries);
    // The old list is held until the end of the method, because the pointers in "selected" point
    // into it.
    const auto before = std::exchange(m_pictures, pictures);
    // The former row is compared by its address and not read, since it may no longer exist.
    const bool isSameRow = std::exchange(m_top, top) == top;
    m_loading.request_stop();
    if (isSame)
        return LoadPictures(); // the series are the same, but more thumbnails may have been drawn since
    std::vector<const SeriesPicture*> selected; // they stay so when another series of the study arrives
    // The selection has to be gathered before the model is cleared, which drops it. Under another
    // row it isn't carried over.
    if (isSameRow)
        for (const QModelIndex& index : selectionModel()->selectedIndexes())
            selected.push_back(&(*before)[index.row()]);
    m_items.clear();
    if (!pictures)
        return;
    for (const SeriesPicture& series : *pictures) {
        auto* item = new QStandardItem(PlaceHolder(palette()),
            DicomDateToDisplayText(series.seriesDate) + u'\n' + series.seriesDescription);
        // A series without a UID or record can't be told from the rest of its study, so it can't be selected
        // alone.
        item->setSelectable(!series.seriesUID.isEmpty() || !series.record.isEmpty());
        item->setToolTip(ToolTipText(series.seriesDescription));
        m_items.appendRow(item);
        // The item has an index only once it is in the model, so it is selected after appendRow.
        if (std::ranges::any_of(selected, [&](const auto* other) { return IsSameSeries(*other, series); }))
            selectionModel()->select(item->index(), QItemSelectionModel::Select);
    }
    LoadPictures();
}

void TPicList::LoadPictures()
{
    // The thread gets its own share of the list, which therefore stays alive when ShowSeries turns
    // to another one.
    m_loading =
        m_threads.Start(QStringLiteral("thumbnails"), [this, pictures = m_pictures](std::stop_token stop) {
            for (std::size_t i = 0; i < pictures->size() && !stop.stop_requested(); ++i) {
                const QImage picture = (*pictures)[i].load ? (*pictures)[i].load() : QImage();
                // A series without a loader or picture keeps its placeholder.
                if (picture.isNull())
                    continue;
                // A picture of 512 by 256 becomes 96 by 48. The thread works on a QImage, and the
                // QPixmap is made in the main thread, where pixmaps belong.
                const QImage scaled =
                    picture.scaled(kPictureSize, kPictureSize, Qt::KeepAspectRatio, Qt::SmoothTransformation);
                RunInMainThread([this, stop, i, scaled] {
                    // Asked again because the list may have changed, or the widget gone, while
                    // this call was waiting. ShowSeries and the destructor request the stop before
                    // item i loses its meaning, so the test must come before m_items is touched.
                    if (!stop.stop_requested())
                        m_items.item(static_cast<int>(i))->setIcon(QPixmap::fromImage(scaled));
                });
            }
        });
}

std::vector<TStudyRows::Choice> TPicList::GetSelected() const
{
    std::vector<TStudyRows::Choice> series;
    TQuerySet* top = m_browser.GetFocusedTopRow();
    // Going through the rows gives the series in the order shown, not in that of the clicks.
    // Without a focused row the result is empty.
    for (int i = 0; top && i < m_items.rowCount(); ++i)
        if (selectionModel()->isSelected(m_items.index(i, 0)))
            series.push_back({top, &(*m_pictures)[i]});
    return series;
}

int TPicList::GetSelectedCount() const
{
    return static_cast<int>(selectionModel()->selectedIndexes().size());
}

void TPicList::MoveSelectedSeries(MoveTarget target, const TImageCallback& onImage)
{
    m_browser.MoveRows(GetSelected(), target, onImage);
}

void TPicList::DeleteSelectedSeries()
{
    const QPointer<TPicList> self(this); // the source may ask the user, who may close the window
    m_browser.Delete(GetSelected());
    // Shows what is left under the focused row; if its list of pictures is still the same one,
    // ShowSeries returns at once.
    if (self)
        ShowSeries();
}

void TPicList::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        Guarded([this] { MoveSelectedSeries(); });
    else if (event->key() == Qt::Key_Delete)
        Guarded([this] { DeleteSelectedSeries(); });
    else
        QListView::keyPressEvent(event);
}
