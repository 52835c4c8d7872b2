/*
 * Builds items from loaded DICOM objects, decodes the frames of images and lets an item take over
 * the header of a newer copy of its file. The constructors read the facts that must stay fixed;
 * TakeHeader later adds the new object beside the former ones and, for images, a decoder for it.
 * Nothing replaced is freed while the item lives, so a thread that is still decoding keeps what it
 * uses. FileInUse counts the readers of each temporary file and deletes it with the last.
 */
#include "data/items/DicomItems.h"

#include "data/items/DicomKinds.h"
#include "data/items/Documents.h"
#include "data/items/UnsavedScans.h"
#include "foundation/frames/FrameHeader.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/Application.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <unordered_map>

namespace {

ItemIdentity ReadIdentity(const TDataset& data, const QString& seriesKey)
{
    return {data.GetString(tag::PatientName), data.GetString(tag::PatientID),
        data.GetString(tag::StudyInstanceUID), seriesKey, data.GetString(tag::SOPInstanceUID)};
}

std::vector<FrameFacts> ReadAllFrameFacts(const TDataset& header, int frameCount)
{
    // When the frames don't differ, one entry stands for all of them.
    std::vector<FrameFacts> facts(DoFramesDiffer(header) ? frameCount : 1);
    for (int frame = 0; frame < std::ssize(facts); ++frame)
        facts[frame] = ReadFrameFacts(header, frame);
    return facts;
}

// A file that was cut off has fewer frames than its header says.
int CountFrames(const TDicomObject& object)
{
    // A header that says 60 with 42 frames located gives 42; with none located the count is still
    // 1.
    const int located = static_cast<int>(object.GetFrames().size());
    return std::max(1, std::min(object.GetNumberOfFrames(), located));
}

// Guards the counts below, and is held during deletion as well.
std::mutex temporaryFilesMutex;
// Readers by canonical file name, so that two spellings of one path share a count. An entry goes
// when its count reaches zero.
std::unordered_map<QString, int> temporaryFileReaders;

// The true name of a file in the program's temporary folder, nothing for other files.
QString FindTemporaryFile(const QString& fileName)
{
    const auto application = FindService<IApplication>();
    const QString folder = application ? QDir(application->GetTempDir()).canonicalPath() : QString();
    const QString file = folder.isEmpty() ? QString() : QFileInfo(fileName).canonicalFilePath();
    // The slash keeps a neighbour out: "/tmp/app2/a.dcm" doesn't lie in "/tmp/app". A file that
    // doesn't exist has an empty canonical name and fails here too.
    return file.startsWith(folder + '/') ? file : QString();
}

}

FileInUse::FileInUse(const QString& fileName)
    : m_temporaryFile(FindTemporaryFile(fileName))
{
    if (m_temporaryFile.isEmpty())
        return;
    const std::lock_guard lock(temporaryFilesMutex);
    ++temporaryFileReaders[m_temporaryFile];
}

FileInUse::~FileInUse()
{
    if (m_temporaryFile.isEmpty())
        return;
    // Held until the file is gone, so that no new reader can be counted between the last count and
    // the removal.
    const std::lock_guard lock(temporaryFilesMutex);
    const auto readers = temporaryFileReaders.find(m_temporaryFile);
    if (--readers->second > 0)
        return;
    temporaryFileReaders.erase(readers);
    // Unsaved scans have a removal of their own; other temporary files are simply deleted.
    if (IsUnsavedScan(m_temporaryFile))
        RemoveUnsavedScan(m_temporaryFile);
    else
        QFile::remove(m_temporaryFile);
}

// The base empties the pointer, so the members after it read through GetObject(). An object
// without an instance number gets 1.
TDicomImageObject::TDicomImageObject(std::unique_ptr<TDicomObject> object, const SeriesSplitting& rules)
    : TDicomItem(std::move(object), ReadIdentity(object->Data(), GetSeriesKey(object->Data(), rules)),
        CountFrames(*object))
    , m_frameFacts(ReadAllFrameFacts(GetObject().Data(), GetFrameCount()))
    , m_modality(GetObject().Data().GetString(tag::Modality).toUpper())
    , m_frameOfReferenceUID(GetObject().Data().GetString(tag::FrameOfReferenceUID))
    , m_instanceNumber(static_cast<int>(GetObject().Data().GetInt(tag::InstanceNumber, 1)))
    , m_seriesNumber(GetObject().Data().GetString(tag::SeriesNumber))
    , m_storedSeriesUID(GetObject().Data().GetString(tag::SeriesInstanceUID))
    , m_mammoView(::GetMammoView(GetObject().Data(), IsMultiFrame()))
{
    MakeDecoder();
    // A date that can't be read becomes a null QDateTime; without the element the date isn't
    // touched.
    if (const TElement* date = GetObject().Data().Find(tag::StudyDate))
        SetStudyDate(date->AsDateTime().value_or(QDateTime()));
    // Reached by encapsulated documents that carry pixels, which the factory turns into images.
    if (IsEncapsulatedDocument(GetObject().Data()))
        Assign(GetDocumentPicture(GetObject().Data()));
}

TAcquisitionStatus TDicomImageObject::LoadFrame(int frame, PixelBlockPtr& pixels)
{
    // The pointer is loaded once, and its decoder outlives the call even if TakeHeader sets
    // another meanwhile.
    return m_decoder.load()->DecodeFrame(frame, this, pixels);
}

// The frames aren't read: a file that was corrected differs from the former one in its header alone.
bool TDicomImageObject::HasPixelsOf(const IDataItem& now) const
{
    const auto* image = dynamic_cast<const TDicomImageObject*>(&now);
    if (!image || image->GetSOPInstanceUID() != GetSOPInstanceUID())
        return false;
    const TDicomObject& a = GetObject();
    const TDicomObject& b = image->GetObject();
    // The lengths must agree in number and order: 5000, 5020 against 5000, 5018 is another image.
    return a.IsCompressed() == b.IsCompressed()
        && std::ranges::equal(
            a.GetFrames(), b.GetFrames(), {}, &FrameLocation::Length, &FrameLocation::Length);
}

bool TDicomImageObject::TakeHeader(const IDataItem& now)
{
    if (!HasPixelsOf(now))
        return false;
    // The cast can't throw, as HasPixelsOf has checked the class. The object comes before the
    // decoder, which is built on GetObject(). Frame facts, modality and numbers stay those of the
    // first header.
    TakeObject(dynamic_cast<const TDicomImageObject&>(now));
    MakeDecoder();
    return true;
}

void TDicomImageObject::MakeDecoder()
{
    // Added, not replaced, since LoadFrame may be using the former one. Growth of the vector moves
    // the pointers, not the decoders.
    m_decoders.push_back(std::make_unique<TFrameDecoder>(GetObject()));
    m_decoder = m_decoders.back().get();
}

FrameFacts TDicomImageObject::GetFrameFacts(int frame) const
{
    // With a single entry, frame 7 is clamped to 0 and gets the shared facts. Frames out of range
    // get the nearest entry.
    return m_frameFacts[std::clamp(frame, 0, static_cast<int>(m_frameFacts.size()) - 1)];
}

double TDicomImageObject::GetSlicePosition(int frame) const
{
    // Without an image plane the position is 0, the same as for a slice that lies there.
    const auto plane = GetImagePlane(frame);
    return plane ? plane->SlicePosition() : 0;
}

// The series key is the UID as stored; the splitting rules are for images alone.
TDicomDataSetObject::TDicomDataSetObject(
    std::unique_ptr<TDicomObject> object, const QString& thumbnailFileName)
    : TDicomItem(
        std::move(object), ReadIdentity(object->Data(), object->Data().GetString(tag::SeriesInstanceUID)))
{
    // The painted picture comes first, so that it can't cover one loaded from the thumbnail file.
    Assign(GetDocumentPicture(GetObject().Data()));
    LoadFromJPEGFile(thumbnailFileName);
}

bool TDicomDataSetObject::TakeHeader(const IDataItem& now)
{
    // Another class or SOP Instance UID leaves the item as it was. There are no frames to compare
    // here.
    const auto* object = dynamic_cast<const TDicomDataSetObject*>(&now);
    if (!object || now.GetSOPInstanceUID() != GetSOPInstanceUID())
        return false;
    TakeObject(*object);
    return true;
}
