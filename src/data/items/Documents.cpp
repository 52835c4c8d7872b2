#include "data/items/Documents.h"

#include "data/items/DicomKinds.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/texts/Texts.h"
#include "platform/Exception.h"

#include <QFileInfo>

namespace {

constexpr DocumentKind kKinds[] = {
    {".pdf", "application/pdf", "PDF", ' '},
    {".txt", "text/plain", "TXT", ' ', true},
    {".doc", "application/msword", "DOC", ' ', true},
    {".avi", "video/x-msvideo", "AVI", '\0'},
};
constexpr DocumentKind kVideo{".mpeg", "video/mpeg", "ES", '\0'};

template <class Matches> const DocumentKind* Find(Matches matches)
{
    const auto kind = std::ranges::find_if(kKinds, matches);
    return kind == std::end(kKinds) ? nullptr : kind;
}

}

const DocumentKind* FindDocumentKind(const QString& fileName)
{
    const QString extension = u'.' + QFileInfo(fileName).suffix().toLower();
    return Find([&](const DocumentKind& kind) { return extension == QLatin1String(kind.extension); });
}

const DocumentKind* FindDocumentKind(const TDataset& object)
{
    if (IsVideo(object))
        return &kVideo;
    if (!IsEncapsulatedDocument(object))
        return nullptr;
    const QString mimeType = object.GetString(tag::MIMETypeOfEncapsulatedDocument).toLower();
    return Find([&](const DocumentKind& kind) { return mimeType == QLatin1String(kind.mimeType); });
}

QByteArray ReadDocument(const QString& dicomFile, const QString& uid)
{
    TDicomObject object;
    object.LoadFromFile(dicomFile);
    if (!uid.isEmpty() && object.Data().GetString(tag::SOPInstanceUID) != uid)
        throw EInOutError(Text(text::FileReplaced));
    if (IsVideo(object.Data()))
        return object.ReadFrameBytes(0);
    const TElement* document = object.Data().Find(tag::EncapsulatedDocument);
    if (!document)
        return {};
    const QByteArray& stored = document->GetRawData();
    const std::int64_t length = object.Data().GetInt(tag::EncapsulatedDocumentLength);
    return length > 0 && length < stored.size() ? stored.first(length) : stored;
}
