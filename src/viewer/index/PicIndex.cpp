/*
 * Shows the series of one patient as a scrolling column of panels and reports clicks on images and
 * places as signals. Arrange rebuilds the rows from the patient tree, with each row's top in
 * content coordinates; painting, hit tests and thumbnail requests all work on these rows and add
 * or subtract the scroll position. The patient is set from outside or follows the active image of
 * the same window. Painting ends with a request for the thumbnails near the visible page, so
 * scrolling and rearranging update them too.
 */
#include "viewer/index/PicIndex.h"

#include "data/container/CurrentPatient.h"
#include "data/container/PatientTree.h"
#include "data/container/SeriesConnection.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/ColorFontConfig.h"
#include "frame/config/viewer/PicIndexConfig.h"
#include "interfaces/DataItem.h"
#include "interfaces/SmallPic.h"
#include "interfaces/ViewItem.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesDrop.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/index/InfoLine.h"
#include "viewer/index/WindowOf.h"

#include <QApplication>
#include <QDrag>
#include <QHelpEvent>
#include <QMimeData>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <QToolTip>

namespace {

constexpr int kInterval = 100; // milliseconds between arrangements

constexpr QColor kGround(22, 24, 28); // dark in any palette, since the texts have a light colour

QString Paragraph(const QString& text)
{
    // Escaping keeps characters such as "<" in header values from being read as markup, and the
    // style keeps spaces and line breaks.
    return QStringLiteral("<p style='white-space:pre'>") + text.toHtmlEscaped() + QStringLiteral("</p>");
}

}

TPicIndex::TPicIndex(QWidget* parent)
    : QAbstractScrollArea(parent)
    , m_arrange([this] { Arrange(); }, kInterval)
{
    setFrameShape(QFrame::NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn); // pictures would change their size if it came and went
    setFocusPolicy(Qt::TabFocus);                      // a click leaves the keys to the images
    viewport()->setMouseTracking(true);
    viewport()->setBackgroundRole(QPalette::Base);
    QPalette ground;
    ground.setColor(QPalette::Base, kGround);
    viewport()->setPalette(ground);
    // Each of these services may be absent; the panel then simply does not listen to it.
    if (const auto container = FindService<IDataContainer2>())
        m_subscriptions.push_back(container->AddEventSink(this));
    if (const auto gui = FindService<IGUIManager>())
        m_subscriptions.push_back(gui->AddObserver(this));
    if (const auto thumbnails = FindService<TThumbnails>())
        m_subscriptions.push_back(thumbnails->AddListener(this));
    m_subscriptions.push_back(PicIndexConfig().Attach(this));
    m_subscriptions.push_back(ColorFontConfig().Attach(this));
}

TPicIndex::~TPicIndex()
{
    // The last list given under this pointer is empty, since the pointer is about to become
    // invalid.
    if (const auto thumbnails = FindService<TThumbnails>())
        thumbnails->Draw(this, {});
}

void TPicIndex::SetPatient(int key)
{
    // Setting the same patient again keeps the scroll position and sends no signal.
    if (key == m_patientKey)
        return;
    m_patientKey = key;
    verticalScrollBar()->setValue(0);
    // The rows are rebuilt before the signal, so whoever handles PatientChanged finds the new
    // patient's content.
    Arrange();
    Q_EMIT PatientChanged();
}

// The user has turned to this image. When the window of this panel shows it, the panel turns to its patient,
// and new images are his.
void TPicIndex::Follow(const IViewItem& active)
{
    // Every link from the view to its series may be missing. An image in another window's grid
    // does not turn this panel either.
    const ISeriesArea* area = active.GetOwner();
    const auto connection = area ? area->GetConnection() : nullptr;
    const auto series = connection ? connection->GetSeries() : nullptr;
    const auto container = FindService<IDataContainer2>();
    IViewerWindow* const window = WindowOf(this);
    if (!series || !container || !window || area->GetSeriesGrid() != &window->GetSeriesGrid())
        return;
    const int key = series->GetKeys().patient;
    // Nobody is current after a study was closed, though its images are still there.
    if (!AwaitsFirstImage(*container) && (key != m_patientKey || container->GetCurrentPatientKey() >= 0))
        TurnToPatient(*container, key);
    // This comes last because the test above compares with the patient shown until now. It also
    // runs when the first image is still awaited.
    SetPatient(key);
}

// The panel follows the active image also while it is hidden: others ask it for the patient.
void TPicIndex::ActiveViewPortChanged(IViewPort*, IViewPort* viewPort)
{
    if (const auto view = viewPort ? viewPort->GetViewItem() : nullptr)
        Guarded([&] { Follow(*view); });
    // Repainted even without a view, because the mark on the formerly active image has to go.
    viewport()->update();
}

SeriesLook TPicIndex::GetLook(const TSeries& series) const
{
    const auto own = m_looks.find(series.GetKey());
    return own == m_looks.end() ? SeriesLook() : own->second;
}

void TPicIndex::SetLook(const TSeries& series, SeriesLook look)
{
    m_looks[series.GetKey()] = look;
    // A panel receives its look when it is built, so the rows have to be built again.
    Arrange();
}

IndexStyle TPicIndex::MakeStyle() const
{
    const TPicIndexConfig& config = PicIndexConfig();
    const ConfigFont font = config.InfoFont;
    IndexStyle style{.width = viewport()->width(),
        .infos = config.Infos,
        .font = font.font,
        .colour = font.color,
        .lineHeight = QFontMetrics(font.font).height(),
        .progressHeight = config.ProgressHeight};
    IViewerWindow* const window = WindowOf(this);
    // Places are offered only if the window has a grid of this type; otherwise they keep their
    // default.
    if (const auto* grid = window ? dynamic_cast<TSeriesGrid*>(&window->GetSeriesGrid()) : nullptr)
        style.places = {grid->GetLayout().GetColumns(), grid->GetLayout().GetRows()};
    return style;
}

void TPicIndex::Arrange()
{
    // The style must be current before the panels are built with it.
    m_style = MakeStyle();
    // m_hovered points to a panel inside m_rows and would dangle once the rows are cleared.
    m_hovered = {};
    m_rows.clear();
    std::erase_if(m_drawn, [](const auto& image) { return !image->GetRoot(); }); // closed images have no root
    int top = 0;
    const auto container = FindService<IDataContainer2>();
    if (const auto patient = container ? container->GetPatientsList().Find(m_patientKey) : nullptr)
        for (const auto& study : patient->GetReadAccess()) {
            // Only the first series with images in each study gets the flag; empty series before
            // it do not use it up.
            bool isFirst = true;
            for (const auto& series : study->GetReadAccess())
                if (series->GetCount() > 0) {
                    // Each row starts where the one before ends: heights of 120 and 80 give tops 0
                    // and 120, and a total of 200.
                    m_rows.push_back(
                        {SeriesPanel(series, GetLook(*series), std::exchange(isFirst, false), m_style), top});
                    top += m_rows.back().panel.GetHeight();
                }
        }
    const int page = viewport()->height();
    // The range ends where the last page begins. For 1000 pixels of content and a page of 400 it
    // is 0 to 600; content shorter than the page cannot be scrolled.
    verticalScrollBar()->setRange(0, std::max(0, top - page));
    verticalScrollBar()->setPageStep(page);
    verticalScrollBar()->setSingleStep(std::max(1, page / 6));
    viewport()->update();
    Q_EMIT ContentChanged();
}

void TPicIndex::paintEvent(QPaintEvent* event)
{
    QPainter painter(viewport());
    const auto gui = FindService<IGUIManager>();
    const auto view = gui ? gui->GetActiveViewItem() : nullptr;
    const auto active = view ? view->GetDataItem() : nullptr;
    const int scrolled = verticalScrollBar()->value();
    // The region to paint is moved into content coordinates, in which the tops of the rows are
    // given.
    const QRect visible = event->rect().translated(0, scrolled);
    for (const auto& [panel, top] : m_rows) {
        if (top > visible.bottom() || top + panel.GetHeight() <= visible.top())
            continue;
        painter.save();
        painter.translate(0, top - scrolled);
        // Panels are compared by address, which holds as long as the rows are not rebuilt; Arrange
        // resets the spot for that reason.
        const int hovered = m_hovered.panel == &panel ? m_hovered.Place() : -1;
        // The panel gets the visible part relative to its own top. QRect::bottom() is the last
        // line inside, so one is added for an end that is exclusive.
        panel.Paint(painter, m_style, visible.top() - top, visible.bottom() + 1 - top,
            {.active = active.get(), .place = hovered});
        painter.restore();
    }
    UpdateThumbnails();
}

// Thumbnails of the visible page and of its neighbours are kept. Those of the visible page are drawn first.
void TPicIndex::UpdateThumbnails()
{
    const auto thumbnails = FindService<TThumbnails>();
    if (!thumbnails)
        return;
    const int page = viewport()->height();
    const int scrolled = verticalScrollBar()->value();
    std::vector<std::shared_ptr<TInstance>> seen;
    std::vector<std::shared_ptr<TInstance>> near;
    for (const auto& [panel, top] : m_rows) {
        // Rows more than one page away are skipped. With a page of 400 scrolled to 1000, images
        // between 600 and 1800 count as near and those between 1000 and 1400 as seen.
        if (top > scrolled + 2 * page || top + panel.GetHeight() < scrolled - page)
            continue;
        const auto images = panel.GetSeries()->GetReadAccess();
        const auto add = [&](auto& list, int from, int to) {
            const auto range = panel.GetImages(from - top, to - top);
            // The range comes from the panel's layout, so it is cut to the number of images the
            // series has now.
            for (int i = range.first; i < std::min(range.end, images.Count()); ++i)
                list.push_back(images[i]);
        };
        add(seen, scrolled, scrolled + page);
        add(near, scrolled - page, scrolled + 2 * page);
    }
    // Painting happens often, for instance when the pointer moves to another place. A new request
    // is made only when the images nearby have changed.
    if (near == m_drawn)
        return;
    // Images of the visible page come twice in this list, at the front for their priority and
    // again among the near ones. The copy must be made before near is moved away.
    seen.insert(seen.end(), near.begin(), near.end());
    m_drawn = std::move(near);
    thumbnails->Draw(this, seen);
}

void TPicIndex::resizeEvent(QResizeEvent* event)
{
    QAbstractScrollArea::resizeEvent(event);
    Guarded([this] { Arrange(); });
}

TPicIndex::Spot TPicIndex::SpotAt(QPoint point) const
{
    // The result holds the point relative to the panel's top, as the panel expects it. It stays
    // valid only until the rows are rebuilt.
    const int y = point.y() + verticalScrollBar()->value();
    for (const auto& [panel, top] : m_rows)
        if (y >= top && y < top + panel.GetHeight())
            return {&panel, {point.x(), y - top}};
    return {};
}

std::shared_ptr<TSeries> TPicIndex::SeriesAt(QPoint point) const
{
    const Spot spot = SpotAt(point);
    return spot.panel ? spot.panel->GetSeries() : nullptr;
}

std::shared_ptr<TInstance> TPicIndex::ImageAt(QPoint point) const
{
    const Spot spot = SpotAt(point);
    // -1 stands for no image, whether the point misses all panels or only the images of one. The
    // upper bound is tested against the current count of the series.
    const int image = spot.panel ? spot.panel->ImageAt(spot.point) : -1;
    const auto images = spot.panel ? spot.panel->GetSeries()->GetReadAccess() : TSeries::Items();
    return image >= 0 && image < images.Count() ? images[image] : nullptr;
}

void TPicIndex::mousePressEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton)
        m_pressed = event->position().toPoint();
}

void TPicIndex::mouseMoveEvent(QMouseEvent* event)
{
    const QPoint point = event->position().toPoint();
    // The drag takes the image where the button went down, not the one under the pointer now.
    // Clearing m_pressed keeps the release from counting as a click and a further move from
    // starting a second drag.
    if (m_pressed && (point - *m_pressed).manhattanLength() > QApplication::startDragDistance()) {
        if (const auto image = ImageAt(*std::exchange(m_pressed, {})))
            Guarded([&] { StartDrag(*image); });
        return;
    }
    const Spot spot = SpotAt(point);
    // The comparison needs the former spot, so it comes before the assignment. Moves within the
    // same place cause no repaint.
    if (spot.panel != m_hovered.panel || spot.Place() != m_hovered.Place())
        viewport()->update();
    m_hovered = spot;
}

void TPicIndex::StartDrag(const TInstance& image)
{
    auto* drag = new QDrag(this);
    // QDrag takes ownership of the data, hence the release().
    drag->setMimeData(MakeSeriesDrag(image).release());
    if (const auto picture = Supports<ISmallPic>(image.GetDataItem()))
        drag->setPixmap(QPixmap::fromImage(
            picture->GetBitmap().scaled(64, 64, Qt::KeepAspectRatio, Qt::SmoothTransformation)));
    // This returns only when the drag has ended. Copying is the one action offered, so no target
    // can take it for a move.
    drag->exec(Qt::CopyAction);
}

void TPicIndex::mouseReleaseEvent(QMouseEvent* event)
{
    // Without m_pressed the button went down elsewhere or the press has become a drag.
    if (event->button() != Qt::LeftButton || !m_pressed)
        return;
    const QPoint point = *std::exchange(m_pressed, {}); // the hand may have slipped to the next image
    // A place goes before the image, so one click never sends both signals.
    if (const int place = SpotAt(point).Place(); place >= 0)
        Q_EMIT PlaceClicked(SeriesAt(point), place);
    else if (const auto image = ImageAt(point))
        Q_EMIT ImageClicked(image);
}

void TPicIndex::mouseDoubleClickEvent(QMouseEvent* event)
{
    // Qt has already delivered press and release of the first click, so ImageClicked comes before
    // this signal. m_pressed is not set here, and the second release therefore sends no further
    // click.
    if (const auto image = ImageAt(event->position().toPoint()); image && event->button() == Qt::LeftButton)
        Q_EMIT ImageDoubleClicked(image);
}

bool TPicIndex::viewportEvent(QEvent* event)
{
    if (event->type() == QEvent::ToolTip) {
        Guarded([&] { ShowHint(*static_cast<QHelpEvent*>(event)); });
        return true;
    }
    if (event->type() == QEvent::Leave) {
        // No move event follows once the pointer is outside, so the highlight is removed here.
        m_hovered = {};
        viewport()->update();
    }
    return QAbstractScrollArea::viewportEvent(event);
}

void TPicIndex::ShowHint(const QHelpEvent& event)
{
    QStringList lines;
    // Places count from 0 and are shown from 1, so place 0 reads as area 1.
    if (const int place = SpotAt(event.pos()).Place(); place >= 0)
        lines << Text(text::ShowInArea).arg(place + 1);
    else if (const auto image = ImageAt(event.pos()))
        for (const QString& line : PicIndexConfig().Hints.Get())
            lines << ExpandInfoLine(*image->GetDataItem(), line);
    // Over empty ground, or with no hints configured, a tip that is still open has to go.
    if (lines.isEmpty())
        QToolTip::hideText();
    else
        QToolTip::showText(event.globalPos(), Paragraph(lines.join('\n')), viewport());
}
