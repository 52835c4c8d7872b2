/*
 * Matches documents and videos to a table of kinds, by file extension or by what the DICOM object
 * says, and paints their thumbnails from it. Both FindDocumentKind functions search that table,
 * and GetDocumentPicture falls back on fixed choices when they answer null. ReadDocument goes the
 * other way and takes the stored bytes out of a DICOM file.
 */
#include "data/items/Documents.h"

#include "data/items/DicomKinds.h"
#include "data/items/SmallPic.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/texts/Texts.h"
#include "platform/Exception.h"

#include <QFileInfo>

namespace {

// The order counts: the first entry is the fallback for unknown encapsulated documents, and the
// last is the video.
constexpr DocumentKind kKinds[] = {
    {".pdf", "application/pdf", "PDF", 0xFFB03A3A, ' '}, {".txt", "text/plain", "TXT", 0xFF5F6B76, ' ', true},
    {".doc", "application/msword", "DOC", 0xFF2F62A8, ' ', true},
    {".avi", "video/x-msvideo", "AVI", 0xFF7A4FA3, '\0'},
    {".mpeg", "video/mpeg", "ES", 0xFF7A4FA3, '\0'}, // endoscopes store their videos like this
};
// Taken from the end of the table, so new kinds go before it.
constexpr const DocumentKind& kVideo = kKinds[std::size(kKinds) - 1];

template <class Matches> const DocumentKind* Find(Matches matches)
{
    const auto kind = std::ranges::find_if(kKinds, matches);
    return kind == std::end(kKinds) ? nullptr : kind;
}

}

std::span<const DocumentKind> DocumentKinds()
{
    return kKinds;
}

const DocumentKind* FindDocumentKind(const QString& fileName)
{
    // Only the last suffix counts: "scan.v2.PDF" gives ".pdf". A name without one gives "." and
    // matches nothing.
    QString extension = u'.' + QFileInfo(fileName).suffix().toLower();
    if (extension == QLatin1String(".mpg"))
        extension = QLatin1String(kVideo.extension);
    return Find([&](const DocumentKind& kind) { return extension == QLatin1String(kind.extension); });
}

const DocumentKind* FindDocumentKind(const TDataset& object)
{
    // Videos are recognised by class and transfer syntax, before any MIME type is asked for.
    if (IsVideo(object))
        return &kVideo;
    if (!IsEncapsulatedDocument(object))
        return nullptr;
    const QString mimeType = object.GetString(tag::MIMETypeOfEncapsulatedDocument).toLower();
    return Find([&](const DocumentKind& kind) { return mimeType == QLatin1String(kind.mimeType); });
}

QImage GetDocumentPicture(const TDataset& object)
{
    constexpr QRgb kReport = 0xFF2E7D6B;
    const DocumentKind* kind = FindDocumentKind(object);
    // Null has two meanings here: not an encapsulated document, which is painted as SR, or one of
    // an unknown type, which is shown as a PDF.
    if (!kind && !IsEncapsulatedDocument(object))
        return PaintDocument(QStringLiteral("SR"), kReport);
    const DocumentKind& shown = kind ? *kind : kKinds[0];
    return PaintDocument(QString::fromLatin1(shown.extension).sliced(1).toUpper(), shown.colour);
}

QByteArray ReadDocument(const QString& dicomFile, const QString& uid)
{
    TDicomObject object;
    object.LoadFromFile(dicomFile);
    // An empty UID accepts whatever object the file holds.
    if (!uid.isEmpty() && object.Data().GetString(tag::SOPInstanceUID) != uid)
        throw EInOutError(Text(text::FileReplaced));
    // A video is stored as pixel data, so its bytes come from the first frame.
    if (IsVideo(object.Data()))
        return object.ReadFrameBytes(0);
    const TElement* document = object.Data().Find(tag::EncapsulatedDocument);
    if (!document)
        return {};
    const QByteArray& stored = document->GetRawData();
    const std::int64_t length = object.Data().GetInt(tag::EncapsulatedDocumentLength);
    // Cuts off the padding: 1000 stored bytes with a length of 999 give 999. A length of zero or
    // less, or one not below the stored size, leaves all the bytes.
    return length > 0 && length < stored.size() ? stored.first(length) : stored;
}
