/*
 * Sorts data sets into kinds by their SOP class and, where that isn't enough, by transfer syntax
 * or the elements present. IsDocument joins the three document kinds and IsWithoutPicture builds
 * on it, so a new kind of document belongs in IsDocument. MayBeDocument is the looser test for
 * callers that have only the class. IsNotLocalizerImage stands apart and goes by the configured
 * keywords.
 */
#include "data/items/DicomKinds.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/services/Log.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "interfaces/DataItem.h"

namespace {

constexpr QLatin1String kEncapsulatedPDF("1.2.840.10008.5.1.4.1.1.104.1");
constexpr QLatin1String kVideoEndoscopy("1.2.840.10008.5.1.4.1.1.77.1.1.1");
constexpr QLatin1String kMpeg2("1.2.840.10008.1.2.4.100");
// A prefix: the final dot admits the classes below 88 and keeps out a number that merely begins
// with 88.
constexpr QLatin1String kReports("1.2.840.10008.5.1.4.1.1.88."); // of any kind, and key objects

}

bool IsEncapsulatedDocument(const TDataset& data)
{
    return data.GetString(tag::SOPClassUID) == kEncapsulatedPDF;
}

bool IsReport(const TDataset& data)
{
    return data.GetString(tag::SOPClassUID).startsWith(kReports);
}

// Endoscopies in MPEG-2 as a whole; others are films of frames.
bool IsVideo(const TDataset& data)
{
    return data.GetString(tag::SOPClassUID) == kVideoEndoscopy
        && data.GetString(tag::TransferSyntaxUID) == kMpeg2;
}

bool IsDocument(const TDataset& data)
{
    return IsEncapsulatedDocument(data) || IsReport(data) || IsVideo(data);
}

bool IsWithoutPicture(const TDataset& data)
{
    // Without a class the answer is false, as nothing then tells what the object is for.
    return data.HasValue(tag::SOPClassUID) && !data.Find(tag::PixelData) && !data.Find(tag::Rows)
        && !IsDocument(data);
}

bool MayBeDocument(const QString& sopClassUID)
{
    return sopClassUID == kEncapsulatedPDF || sopClassUID.startsWith(kReports)
        || sopClassUID == kVideoEndoscopy;
}

bool IsNotLocalizerImage(IDataItem& item)
{
    const auto object = Supports<IDatasetObject>(&item);
    const TDataset* data = object ? object->GetDatasetObject() : nullptr;
    // Without a data set, or for another modality, nothing is taken for a localizer.
    if (!data || data->GetString(tag::Modality).toUpper() != QLatin1String("MR"))
        return true;
    const QString description = data->GetString(tag::SeriesDescription).toUpper();
    for (const QString& keyword : GUIConfig().LocalizerKeywords.Get()) {
        const QString text = keyword.trimmed().toUpper();
        // An empty keyword is passed over, as every description contains it. " loc " is trimmed
        // and found in "3-plane Loc", whatever the case and even within a word.
        if (text.isEmpty() || !description.contains(text))
            continue;
        LogMessage(QStringLiteral("Application"), QStringLiteral("Localizers"),
            QStringLiteral("Localizer detected by Keyword and skipped - Keyword: %1").arg(text),
            LogLevel::Information);
        return false;
    }
    return true;
}
