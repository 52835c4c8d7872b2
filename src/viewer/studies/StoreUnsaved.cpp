#include "viewer/studies/StoreUnsaved.h"

#include "foundation/dicom/DicomObject.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataBase.h"
#include "platform/TempFile.h"
#include "viewer/views/CompanionFiles.h"

#include <QFile>

namespace {

bool HaveSamePixels(const QString& a, const QString& b)
{
    TDicomObject first;
    TDicomObject second;
    first.LoadFromFile(a);
    second.LoadFromFile(b);
    if (first.GetNumberOfFrames() != second.GetNumberOfFrames())
        return false;
    for (int frame = 0; frame < first.GetNumberOfFrames(); ++frame)
        if (first.ReadFrameBytes(frame) != second.ReadFrameBytes(frame))
            return false;
    return true;
}

// Whoever shows an image records its window. That of the header needs no second place, and may be one of
// several there.
void DropOwnWindow(TDataset& overrides, const IDataItem& item)
{
    const auto* image = dynamic_cast<const IImageItem*>(&item);
    if (!image || !overrides.Find(tag::WindowWidth))
        return;
    const GreyWindow recorded{overrides.GetFloat(tag::WindowWidth), overrides.GetFloat(tag::WindowCenter)};
    for (int frame = 0; frame < image->GetFrameCount(); ++frame)
        if (image->GetFrameFacts(frame).window == recorded) {
            overrides.Remove(tag::WindowWidth);
            overrides.Remove(tag::WindowCenter);
            return;
        }
}

}

TUnsavedImage::TUnsavedImage(const std::shared_ptr<IDataItem>& item)
    : m_item(item)
    , m_overrides(OverridesOf(*item).Clone())
{
    if (const TDataset* data = DatasetOf(item.get()))
        m_uid = data->GetString(tag::SOPInstanceUID);
    DropOwnWindow(*m_overrides, *item);
}

TUnsavedImage::~TUnsavedImage() = default;
TUnsavedImage::TUnsavedImage(TUnsavedImage&&) noexcept = default;

QString TUnsavedImage::Store() const
{
    if (!m_uid)
        throw Exception(Translated(QStringLiteral("#50850")));
    const QString source = m_item->GetFileName();
    TDicomObject image;
    image.LoadFromFile(source);
    if (image.Data().GetString(tag::SOPInstanceUID) != m_uid || !IsStillInItsFile(*m_item))
        throw Exception(Translated(QStringLiteral("#50863")));
    QString fileName = source;
    const auto end = qScopeGuard([&] {
        if (fileName != source)
            QFile::remove(fileName);
    });
    if (m_overrides->GetCount() > 0) {
        for (const auto& element : *m_overrides)
            image.Data().Put(element->Clone());
        fileName = GetTempFileName(QStringLiteral("Store*.dcm"));
        image.SaveToFileAs(fileName, image.GetTransferSyntax());
    }
    const auto store = GetDataBase()->OpenStore(GetApplication()->GetDatabaseFile());
    try {
        if (fileName == source)
            store->Store(fileName);
        else
            store->StoreTemporary(fileName);
    } catch (const EDBStoreSOPInstanceOfAnother&) {
        throw;
    } catch (const EDBStoreSOPInstanceAlreadyExists&) {
        // Opened from a file that was stored before. Other pixels under the same UID would be lost.
        if (!HaveSamePixels(fileName, store->GetResult().storagePath))
            throw;
    }
    return store->GetResult().storagePath;
}
