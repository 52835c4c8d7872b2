#include "viewer/studies/OpenDocument.h"

#include "data/items/DicomKinds.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/files/AppWatchAndDeleteFileAfter.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataItem.h"
#include "platform/TempFile.h"

#include <QFile>

namespace {

constexpr DicomTag kEncapsulatedDocument = 0x00420011;
constexpr DicomTag kMimeType = 0x00420012;

struct DocumentKind
{
    const char* mimeType;
    const char* extension;
    bool isReadOnly = false; // what the user wrote into the copy would go with it
};

constexpr DocumentKind kKinds[] = {
    {"application/pdf", "pdf"},
    {"video/x-msvideo", "avi"},
    {"text/plain", "txt", true},
    {"application/msword", "doc", true},
};
constexpr DocumentKind kVideo{"video/mpeg", "mpeg"};

const DocumentKind* KindOf(const TDataset& data)
{
    if (IsVideo(data))
        return &kVideo;
    const QString mimeType = data.GetString(kMimeType).toLower();
    const auto kind = std::ranges::find_if(
        kKinds, [&](const DocumentKind& known) { return mimeType == QLatin1String(known.mimeType); });
    return kind == std::end(kKinds) ? nullptr : kind;
}

QByteArray ReadContent(const IDataItem& item, const TDataset& data)
{
    if (const TElement* document = data.Find(kEncapsulatedDocument))
        return document->GetRawData();
    TDicomObject video; // its stream stays in the file, which may be another one now
    video.LoadFromFile(item.GetFileName());
    if (video.Data().GetString(tag::SOPInstanceUID) != data.GetString(tag::SOPInstanceUID))
        throw EInOutError(Translated(QStringLiteral("#50863")));
    return video.ReadFrameBytes(0);
}

void Write(const QByteArray& content, const QString& fileName)
{
    QFile file(fileName);
    if (!file.open(QFile::WriteOnly) || file.write(content) != content.size() || !file.flush())
        throw EInOutError(QStringLiteral("Can't write the file %1: %2").arg(fileName, file.errorString()));
}

void OpenCopy(const QByteArray& content, const DocumentKind& kind)
{
    const QString fileName = GetTempFileName(QStringLiteral("Document*.") + QLatin1String(kind.extension));
    auto removeCopy = qScopeGuard([&] { QFile::remove(fileName); });
    Write(content, fileName);
    if (kind.isReadOnly)
        QFile::setPermissions(fileName, QFile::ReadOwner);
    if (TAppWatchAndDeleteFileAfter::Open(fileName))
        removeCopy.dismiss();
    else
        ShowMessage(
            Translated(QStringLiteral("#50854")).arg(QLatin1String(kind.mimeType)), MessageKind::Warning);
}

}

bool OpenDocument(IDataItem& item)
{
    const TDataset* data = DatasetOf(&item);
    if (!data || !IsDocument(*data))
        return false;
    const DocumentKind* kind = IsReport(*data) ? nullptr : KindOf(*data);
    if (!kind)
        return true;
    if (const QByteArray content = ReadContent(item, *data); !content.isEmpty())
        OpenCopy(content, *kind);
    return true;
}
