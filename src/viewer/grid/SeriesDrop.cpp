/*
 * Packs a dragged instance into a MIME format of its own, finds it again and carries out the drop.
 * The drag holds only text: the process id, the key of the instance and that of its patient, so
 * the instance is looked up in the patient list when it is dropped. Data without that format is
 * taken as local files and goes to the import.
 */
#include "viewer/grid/SeriesDrop.h"

#include "data/container/PatientTree.h"
#include "data/container/ViewsList.h"
#include "foundation/services/PluginServices.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataContainer.h"
#include "interfaces/Viewer.h"
#include "viewer/studies/ImageImport.h"
#include "viewer/studies/OpenDocument.h"

#include <QCoreApplication>
#include <QMimeData>
#include <QUrl>

namespace {

const QString kInstanceFormat = QStringLiteral("application/x-korvu-instance");

QStringList LocalFiles(const QMimeData& data)
{
    QStringList files;
    for (const QUrl& url : data.urls())
        if (url.isLocalFile())
            files << url.toLocalFile();
    return files;
}

// Marks a drag with this run of the program: in another run its keys mean other images.
QByteArray ThisRun()
{
    // The space belongs to the mark: without it, process 12 would take a drag from process 123 for
    // its own.
    return QByteArray::number(QCoreApplication::applicationPid()) + ' ';
}

std::shared_ptr<TInstance> FindDragged(const QMimeData& data)
{
    const QByteArray dragged = data.data(kInstanceFormat);
    const auto container = FindService<IDataContainer2>();
    if (!container || !dragged.startsWith(ThisRun()))
        return nullptr;
    // From "12 7 4" in process 12 remains "7 4": instance 7 of patient 4. The order is that of
    // MakeSeriesDrag.
    const QList<QByteArray> keys = dragged.mid(ThisRun().size()).split(' ');
    return container->GetPatientsList().FindInstance(keys.front().toInt(), keys.back().toInt());
}

}

std::unique_ptr<QMimeData> MakeSeriesDrag(const TInstance& instance)
{
    auto data = std::make_unique<QMimeData>();
    data->setData(kInstanceFormat,
        ThisRun() + QByteArray::number(instance.GetKey()) + ' '
            + QByteArray::number(instance.GetKeys().patient));
    return data;
}

bool CanBeDropped(const QMimeData& data)
{
    return data.hasFormat(kInstanceFormat) || !LocalFiles(data).isEmpty();
}

void DropOn(ISeriesArea& area, const QMimeData& data)
{
    if (!data.hasFormat(kInstanceFormat)) {
        if (!area.IsEmpty()) // pictures belong to the patient on whom they are dropped
            GetGUIManager()->SetActiveViewPort(area.GetViewPort(0));
        if (IViewerWindow* const window = area.GetSeriesGrid()->GetOwner())
            RequireService<IImageImport>("IImageImport")->Open(LocalFiles(data), *window);
        return;
    }
    // Null when the drag is from another run or the instance is no longer in the list; nothing
    // happens then.
    const auto instance = FindDragged(data);
    if (instance && OpenDocument(*instance->GetDataItem()))
        return;
    const auto series = instance ? instance->GetSeries() : nullptr;
    // A series that this area shows already isn't connected again.
    if (!series || (area.GetConnection() && area.GetConnection() == series->GetConnection()))
        return;
    const auto connection = series->Connect(&area);
    if (!connection)
        return;
    // The index is sought in the views of the new connection, so this has to follow Connect.
    area.ShowView(connection->GetViews().IndexOfKey(instance->GetKey()));
    IViewerWindow* const window = area.GetSeriesGrid()->GetOwner();
    if (window && !window->GetWidget()->isActiveWindow())
        window->BringToFront(); // keys and panels go to the image, also when it comes from another window
}
