// Items made from DICOM objects.
#pragma once

#include "data/items/DataItemBase.h"
#include "data/items/ImageFacts.h"
#include "foundation/frames/FrameDecoder.h"
#include "foundation/frames/InterlockedObjects.h"
#include "interfaces/SourceFile.h"

// A file that items read. One in the program's temporary folder is deleted when the last of them goes; all
// others stay.
class FileInUse
{
public:
    explicit FileInUse(const QString& fileName);
    ~FileInUse();
    FileInUse(const FileInUse&) = delete;
    FileInUse& operator=(const FileInUse&) = delete;

private:
    QString m_temporaryFile; // empty for others
};

// What images and documents share. The item owns its object and reads its frames from the file as long as it
// lives.
template <class Base> class TDicomItem : public TDataItemBase<Base>, public IDatasetObject
{
public:
    // By reference, so that callers can read the object for the other arguments.
    template <class... Arguments>
    TDicomItem(std::unique_ptr<TDicomObject>&& object, const ItemIdentity& identity, Arguments&&... arguments)
        : TDataItemBase<Base>(object->GetFileName(), identity, std::forward<Arguments>(arguments)...)
        , m_file(object->GetFileName())
        , m_object(std::move(object))
    {
    }

    TDataset* GetDatasetObject() override { return &m_object->Data(); }

private:
    const FileInUse m_file;

protected:
    const std::unique_ptr<TDicomObject> m_object;
};

// An object with pixel data.
class TDicomImageObject : public TDicomItem<TInterlockedObjects>, public ISourceFile
{
public:
    TDicomImageObject(std::unique_ptr<TDicomObject> object, const SeriesSplitting& rules);

    bool IsIntact() const override { return m_object->IsSourceIntact(); }
    bool IsWhole() const override { return m_object->IsComplete(); }
    void Keep() override { m_object->KeepSource(); }
    QString FindKept() const override
    {
        return GetFileName() == m_object->GetFileName() ? m_object->FindKeptSource() : QString();
    }

    const PixelDescription& GetPixelDescription() const override { return m_object->GetPixelDescription(); }
    FrameFacts GetFrameFacts(int frame) const override;
    double GetSlicePosition(int frame) const override;

    QString GetModality() const override { return m_modality; }
    QString GetFrameOfReferenceUID() const override { return m_frameOfReferenceUID; }
    QString GetTransferSyntaxUID() const override { return m_object->GetTransferSyntax(); }
    int GetInstanceNumber() const override { return m_instanceNumber; }
    QString GetSeriesNumber() const override { return m_seriesNumber; }
    QString GetStoredSeriesInstanceUID() const override { return m_storedSeriesUID; }
    int GetMammoView() const override { return m_mammoView; }

protected:
    TAcquisitionStatus LoadFrame(int frame, PixelBlockPtr& pixels) override;

private:
    TFrameDecoder m_decoder;
    // Read once: the data set may be asked in another thread at any time.
    const std::vector<FrameFacts> m_frameFacts; // one for all frames when they don't differ
    const QString m_modality;
    const QString m_frameOfReferenceUID;
    const int m_instanceNumber;
    const QString m_seriesNumber;
    const QString m_storedSeriesUID;
    const int m_mammoView;
};

// A DICOMDIR, a report or a document.
class TDicomDataSetObject : public TDicomItem<IDataItem>, public ISourceFile
{
public:
    TDicomDataSetObject(std::unique_ptr<TDicomObject> object, const QString& thumbnailFileName);

    bool IsIntact() const override { return m_object->IsSourceIntact(); }
    bool IsWhole() const override { return m_object->IsComplete(); }

    std::int64_t GetPixelMemorySize() const override { return 0; }
};
