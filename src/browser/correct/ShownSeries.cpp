/*
 * Notes which image stands first in each series area, and scrolls back to it when it is loaded
 * again. TShownSeries takes these notes as it is constructed, so it must be made while the old
 * images are still shown. Return hands those of one window to a TReturn, which listens to the data
 * container and must be in place before the new images come.
 */
#include "browser/correct/ShownSeries.h"

#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/SeriesConnection.h"
#include "foundation/services/Guarded.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"

#include <QTimer>

namespace {

// Brings the images back to their places as they come. The object lives until all have come, or nothing more
// comes with the request.
class TReturn : public QObject, public IDataContainerEvents
{
public:
    TReturn(QHash<QString, bool> images, const std::shared_ptr<TLoadAction>& wish, QObject* parent)
        : QObject(parent)
        , m_images(std::move(images))
        , m_wish(wish)
        , m_events(GetDataContainer2().AddEventSink(this))
    {
    }

    void InstanceAdded(const std::shared_ptr<TInstance>& instance, int) override
    {
        // The timer belongs to the window, as this object may be deleted before it fires. The
        // instance is held until then.
        const auto image = m_images.constFind(instance->GetDataItem()->GetSOPInstanceUID());
        if (image != m_images.cend() && !m_wish.expired()) {
            // The series area learns of a new image only after this event.
            QTimer::singleShot(
                0, parent(), [instance, isActive = *image] { Guarded([&] { Show(*instance, isActive); }); });
            m_images.erase(image);
        }
        // Deleted later, because the container is still calling this object.
        if (m_images.isEmpty() || m_wish.expired())
            deleteLater();
    }

private:
    static void Show(const TInstance& instance, bool isActive)
    {
        const auto series = instance.GetSeries();
        const auto connection = series ? series->GetConnection() : nullptr;
        ISeriesArea* const area = connection ? connection->GetSeriesArea() : nullptr;
        const int index = area ? connection->GetViews().IndexOfKey(instance.GetKey()) : -1;
        // An index of -1 also stands for an image without a series, connection or area.
        if (index < 0 || area->GetPosition() > 0)
            return; // the user has paged on
        // Other areas scroll by rows: with three tiles side by side, index 7 gives 7 / 3 = 2.
        if (isActive)
            area->ShowView(index);
        else
            area->ScrollBy(index / area->GetTiles().width());
    }

    QHash<QString, bool> m_images; // by UID, whether the image was the active one
    std::weak_ptr<TLoadAction> m_wish;
    // Declared last, so events end before the other members are destroyed.
    Subscription m_events;
};

}

TShownSeries::TShownSeries()
{
    const auto windows = FindService<IViewerWindows>();
    const auto gui = FindService<IGUIManager>();
    for (int i = 0; windows && i < windows->GetCount(); ++i) {
        IViewerWindow& window = *windows->GetWindow(i);
        for (int j = 0; j < window.GetSeriesGrid().GetSeriesAreaCount(); ++j) {
            const ISeriesArea* const area = window.GetSeriesGrid().GetSeriesArea(j);
            const auto connection = area->GetConnection();
            const auto views = connection ? connection->GetViews().GetReadAccess() : TViewsList::Items();
            // An area without images, or scrolled past the last one, is left out.
            const int position = area->GetPosition();
            const auto image = position < views.Count() ? views[position]->GetImageItem() : nullptr;
            if (image)
                m_areas.push_back({window.GetWidget(), image->GetStoredSeriesInstanceUID(),
                    image->GetSOPInstanceUID(), gui && gui->GetActiveSeriesArea() == area});
        }
    }
}

QStringList TShownSeries::GetSeries(const QWidget* window) const
{
    QStringList series;
    for (const Area& area : m_areas)
        if (area.window == window)
            series << area.series;
    return series;
}

void TShownSeries::Return(QWidget* window, const std::shared_ptr<TLoadAction>& wish) const
{
    // An image shown in two areas of the window has one entry, and the later area decides whether
    // it was active.
    QHash<QString, bool> images;
    for (const Area& area : m_areas)
        if (area.window == window)
            images.insert(area.image, area.isActive);
    if (!images.isEmpty())
        new TReturn(std::move(images), wish, window); // deletes itself
}
