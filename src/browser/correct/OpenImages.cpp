#include "browser/correct/OpenImages.h"

#include "data/container/DataContainer.h"
#include "data/container/StudyLoader.h"
#include "database/store/FoundImages.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/Viewer.h"
#include "viewer/protocols/LayoutManager.h"
#include "viewer/studies/UnsavedImages.h"

#include <set>

// Their names don't tell: the rows may have been corrected before without the files.
TOpenImages::TOpenImages(const TSqlFilter& stored)
    : m_stored(stored)
{
    const auto container = FindService<IDataContainer2>();
    if (!container)
        return;
    QSet<QString> concerned;
    QSet<QString> studies;
    for (const FoundImage& image : FindImages(m_stored)) {
        concerned.insert(image.record.sopInstanceUID);
        studies.insert(image.record.studyInstanceUID);
    }
    // Images that were made here from stored ones would else keep the former name, and be stored with it.
    for (const auto& image : container->GetUnsavedInstances())
        if (studies.contains(image->GetIdentifiers().GetStudyInstanceUID()))
            concerned.insert(image->GetIdentifiers().GetSOPInstanceUID());
    m_images = container->SelectInstances([&](const TInstance& image) {
        return concerned.contains(image.GetIdentifiers().GetSOPInstanceUID())
            && !image.GetDataItem()->GetOptions().testFlag(DataItemOption::OpenedFile);
    });
}

bool TOpenImages::MayGo(QWidget* parent) const
{
    return m_images.empty() || ::MayGo(m_images, parent);
}

void TOpenImages::Close()
{
    std::set<std::shared_ptr<TSeries>> series;
    for (const auto& image : m_images) {
        m_closed << image->GetIdentifiers().GetSOPInstanceUID();
        series.insert(image->GetSeries());
    }
    series.erase(nullptr); // gone meanwhile
    m_images.clear();
    for (const auto& each : series)
        GetDataContainer2().RemoveSeries(each);
}

void TOpenImages::Reopen(IViewerWindow& window) const
{
    if (m_closed.isEmpty())
        return;
    QHash<QString, FoundImage> stored;
    for (const FoundImage& image : FindImages(m_stored))
        stored.insert(image.record.sopInstanceUID, image);
    TStudyTree tree;
    for (const QString& uid : m_closed)
        if (const auto image = stored.constFind(uid); image != stored.cend())
            tree.Add(image->record, GetPaths().FindFullPath(image->file, true));
    if (tree.IsEmpty())
        return;
    if (GetDataContainer2().SelectInstances([](const TInstance&) { return true; }).empty())
        NewDataLoaded(window, tree);
    else
        LoadAllSeries(window, tree);
}
