/*
 * Stores an opened image in the database together with the elements that were changed since. The
 * constructor copies the file name and the overrides, so Store doesn't need the item any more.
 * Without overrides the file itself is stored, otherwise a temporary one with the changes written
 * into it.
 */
#include "viewer/studies/StoreUnsaved.h"

#include "foundation/dicom/DicomObject.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataBase.h"
#include "platform/TempFile.h"

#include <QFile>

namespace {

// Differences in other elements don't count. The number of frames is compared first, so that both
// files have each frame that is read.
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

}

TUnsavedImage::TUnsavedImage(IDataItem& item)
    : m_fileName(item.GetFileName())
    , m_isDicom(DatasetOf(&item) != nullptr)
    , m_overrides(OverridesOf(item).Clone())
{
}

TUnsavedImage::~TUnsavedImage() = default;
TUnsavedImage::TUnsavedImage(TUnsavedImage&&) noexcept = default;

QString TUnsavedImage::Store() const
{
    if (!m_isDicom)
        throw Exception(Translated(QStringLiteral("#50850")));
    QString fileName = m_fileName;
    // Holds fileName by reference and so sees the temporary name given later. The user's own file
    // is left alone.
    const auto end = qScopeGuard([&] {
        if (fileName != m_fileName)
            QFile::remove(fileName);
    });
    if (m_overrides->GetCount() > 0) {
        TDicomObject image;
        image.LoadFromFile(m_fileName);
        for (const auto& element : *m_overrides)
            image.Data().Put(element->Clone());
        fileName = GetTempFileName(QStringLiteral("Store*.dcm"));
        image.SaveToFileAs(fileName, image.GetTransferSyntax());
    }
    const auto store = GetDataBase()->OpenStore(GetApplication()->GetDatabaseFile());
    try {
        if (fileName == m_fileName)
            store->Store(fileName);
        else
            store->StoreTemporary(fileName);
    } catch (const EDBStoreSOPInstanceOfAnother&) {
        // Goes on to the caller without the comparison of pixels below.
        throw;
    } catch (const EDBStoreSOPInstanceAlreadyExists&) {
        // Opened from a file that was stored before. Other pixels under the same UID would be lost.
        if (!HaveSamePixels(fileName, store->GetResult().storagePath))
            throw;
    }
    // After a duplicate with the same pixels, this is the file stored earlier.
    return store->GetResult().storagePath;
}
