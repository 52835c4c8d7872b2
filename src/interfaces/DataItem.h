// Loaded files: their identity, and for pictures their pixels.
#pragma once

#include "interfaces/Buffers.h"
#include "interfaces/ByteRange.h"
#include "interfaces/FrameFacts.h"
#include "interfaces/PixelDescription.h"
#include "interfaces/RegisteredInterface.h"
#include "platform/PixelBlock.h"

#include <QDateTime>
#include <QFlags>

#include <any>
#include <vector>

class IFilterSetting;
class IFullPath;
class TDataset;

enum class TAcquisitionStatus : std::uint8_t
{
    acqUnloaded = 0,
    acqLoaded = 1,
    acqAccessFailure = 2,
    acqCodecFailure = 3,
    acqCodecNotAvailableFailure = 4,
    acqInstanceExists = 5
};

// Where an item came from.
enum class DataItemOption : std::uint8_t
{
    Scanned = 1 << 0, // the file of an item with one of the first four is deleted with the item
    VideoFrame = 1 << 1,
    TemporaryFile = 1 << 2,
    TemporaryCopy = 1 << 3,
    OpenedFile = 1 << 4,
    FromStudyLoader = 1 << 5,
    FromMedium = 1 << 6, // read through a DICOMDIR
    NoHangingProtocol = 1 << 7
};
Q_DECLARE_FLAGS(DataItemOptions, DataItemOption)
Q_DECLARE_OPERATORS_FOR_FLAGS(DataItemOptions)

// The texts by which items are grouped.
struct ItemIdentity
{
    QString patientName = {};
    QString patientID = {};
    QString studyInstanceUID = {};
    QString seriesInstanceUID = {};
    QString sopInstanceUID = {};
};

class IDataItem
{
public:
    virtual ~IDataItem() = default;

    virtual QString GetFileName() const = 0;
    virtual void SetFileName(const QString& name) = 0;

    virtual QString GetPatientName() const = 0;
    virtual QString GetPatientID() const = 0;
    virtual QString GetStudyInstanceUID() const = 0;
    // The key that decides where an image is shown: for images the UID with a suffix that parts a stored
    // series.
    virtual QString GetSeriesInstanceUID() const = 0;
    virtual void SetSeriesInstanceUID(const QString& key) = 0;
    virtual QString GetSOPInstanceUID() const = 0;

    virtual bool GetLoaded() const = 0;
    virtual void SetLoaded(bool loaded) = 0;
    virtual DataItemOptions GetOptions() const = 0;
    virtual void SetOptions(DataItemOptions options) = 0;

    // A value that a user of the item keeps with it.
    virtual std::any& UserValue() = 0;
    // What another user of the item knows of it; any thread.
    virtual std::any GetOwnerLink() const = 0;
    virtual void SetOwnerLink(std::any link) = 0;

    virtual std::shared_ptr<IFullPath> GetFullPath() const = 0;
    virtual void SetFullPath(std::shared_ptr<IFullPath> path) = 0;

    // The settings with which the user left the last view of the item. The next view begins with them. Main
    // thread only.
    using ViewSettings = std::vector<std::shared_ptr<IFilterSetting>>;
    virtual ViewSettings& LastViewSettings() = 0;
    // The picture folder of the database that was chosen when the item was loaded; ends in a slash.
    virtual QString GetPictureFolder() const = 0;

    virtual std::int64_t GetPixelMemorySize() const = 0;
    virtual QDateTime GetStudyDate() const = 0;
    virtual void SetStudyDate(const QDateTime& date) = 0;
    // "PRIMARY", "PRIOR1" to "PRIOR3" or empty: the role of the study in the request that loaded it.
    virtual QString GetStudyRelation() const = 0;
    virtual void SetStudyRelation(const QString& relation) = 0;
};

class IImageItem : public IDataItem
{
public:
    virtual const PixelDescription& GetPixelDescription() const = 0;
    int GetWidth() const { return GetPixelDescription().columns; }
    int GetHeight() const { return GetPixelDescription().rows; }

    virtual int GetFrameCount() const = 0;
    bool IsMultiFrame() const { return GetFrameCount() > 1; }

    // The range of a frame's stored values without padding, 0 and 0 until it was fetched.
    virtual PixelRange GetPixelRange(int frame) const = 0;

    // The frames of one image may differ in all these facts. Any thread.
    virtual FrameFacts GetFrameFacts(int frame) const = 0;
    double GetPixelSpacingX(int frame) const { return GetFrameFacts(frame).pixelSpacing.width(); }
    double GetPixelSpacingY(int frame) const { return GetFrameFacts(frame).pixelSpacing.height(); }
    std::optional<ImagePlane> GetImagePlane(int frame) const { return GetFrameFacts(frame).plane; }

    virtual QString GetModality() const = 0; // upper case
    virtual QString GetFrameOfReferenceUID() const = 0;
    virtual QString GetTransferSyntaxUID() const = 0;
    virtual int GetInstanceNumber() const = 0;
    virtual QString GetSeriesNumber() const = 0;
    virtual QString GetStoredSeriesInstanceUID() const = 0; // as in the file, without suffix
    // 0 none, 1 left and 2 right cranio-caudal, 3 left and 4 right medio-lateral oblique.
    virtual int GetMammoView() const = 0;

    // The decoded pixels of a frame, laid out as GetPixelDescription says; null while they are not in memory.
    // Holding the result keeps them there.
    virtual ConstPixelBlockPtr AcquireBuffer(int frame) const = 0;
    // Brings the pixels into memory and keeps them. One caller decodes, others return at once and may find
    // nothing.
    virtual void LoadBuffer(int frame) = 0;
    // Gives the pixels up: they go when the last holder lets go.
    virtual void AdoptBuffer(int frame) = 0;

    // The frame as 16-bit grey values, or as a bitmap for colour, made from the decoded pixels and kept. Null
    // while they are not in memory.
    virtual std::shared_ptr<IImgBuffer> GetImageBuffer(int frame) = 0;
    virtual void ClearBufferIntf(int frame) = 0;
    virtual TAcquisitionStatus GetAcquisitionStatus(int frame) const = 0;
    // Another thread is decoding the frame, or has done so just now: asking again is worth while.
    bool IsUnderway(int frame) const
    {
        const TAcquisitionStatus status = GetAcquisitionStatus(frame);
        return status == TAcquisitionStatus::acqUnloaded || status == TAcquisitionStatus::acqLoaded;
    }
};

// Reached by Supports on image items.
class IImageItemEx
{
public:
    virtual ~IImageItemEx() = default;
    virtual void SetPixelRange(int frame, PixelRange range) = 0;
    // The position along the image normal; -1 for pictures that aren't DICOM objects.
    virtual double GetSlicePosition(int frame) const = 0;
};

// Items made from a DICOM object.
class IDatasetObject
{
public:
    virtual ~IDatasetObject() = default;
    virtual TDataset* GetDatasetObject() = 0;
};

// The data set behind an item; null when there is no item or it was made from something else.
inline TDataset* DatasetOf(IDataItem* item)
{
    auto* object = Supports<IDatasetObject>(item);
    return object ? object->GetDatasetObject() : nullptr;
}

// Why a factory can't read a file although it is of its kind.
struct ItemRefusal
{
    QString factory;
    QString reason;
};

// What an item is made from: a file, or some ranges of it that together are one picture stream.
struct ItemSource
{
    QString fileName;
    std::vector<ByteRange> ranges = {};         // empty: the whole file
    QByteArray bytes = {};                      // the joined ranges, when the caller has them already
    const IDataItem* owner = nullptr;           // the item whose frame is being decoded
    const PixelDescription* expected = nullptr; // what the decoded frame must fit
    QString thumbnailFileName = {};
    ItemIdentity identity = {}; // as far as the caller knows it
    // A caller that asks further factories collects their refusals here. Without a list they are logged at
    // once.
    std::vector<ItemRefusal>* refusals = nullptr;
};

class IDataItemFactory : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{A8740830-7CCD-4479-832A-8319F0965329}";

    // Null when this factory can't read the source.
    virtual std::shared_ptr<IDataItem> CreateItem(const ItemSource& source) = 0;
    virtual bool SupportsExtension(const QString& extension) const = 0; // ".jp2"
    // Whether the factory decodes picture streams of DICOM objects.
    virtual bool IsImageFactory() const = 0;
    // Whether the factory is asked before others when a file is loaded.
    virtual bool IsDicomFactory() const { return false; }
};
