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
    QString m_temporaryFile; // empty when the file isn't in the temporary folder
};

// What images and documents share. The item owns its object and reads its frames from the file as long as it
// lives.
template <class Base> class TDicomItem : public TDataItemBase<Base>, public IDatasetObject
{
public:
    // The object is taken by reference, so that callers can read it for the other arguments.
    template <class... Arguments>
    TDicomItem(std::unique_ptr<TDicomObject>&& object, const ItemIdentity& identity, Arguments&&... arguments)
        : TDataItemBase<Base>(object->GetFileName(), identity, std::forward<Arguments>(arguments)...)
        , m_file(object->GetFileName())
        , m_objects{std::move(object)}
        , m_object(m_objects.front().get())
    {
    }

    TDataset* GetDatasetObject() override { return &GetObject().Data(); }

protected:
    TDicomObject& GetObject() const { return *m_object; }
    // Main thread.
    void TakeObject(const TDicomItem& item)
    {
        m_objects.push_back(item.m_objects.back());
        m_object = m_objects.back().get();
        this->SetFileName(item.GetFileName()); // an image on a share may have a newer local copy
        this->SetPatient(item.GetPatientName(), item.GetPatientID());
        this->SetStudyDate(item.GetStudyDate());
    }

private:
    const FileInUse m_file;
    // The last one counts. Another thread may still be reading the others.
    std::vector<std::shared_ptr<TDicomObject>> m_objects;
    std::atomic<TDicomObject*> m_object;
};

// An object with pixel data.
class TDicomImageObject : public TDicomItem<TInterlockedObjects>, public ISourceFile
{
public:
    TDicomImageObject(std::unique_ptr<TDicomObject> object, const SeriesSplitting& rules);

    bool IsIntact() const override { return GetObject().IsSourceIntact(); }
    bool IsWhole() const override { return GetObject().IsComplete(); }
    void Keep() override { GetObject().KeepSource(); }
    QString FindKept() const override
    {
        return GetFileName() == GetObject().GetFileName() ? GetObject().FindKeptSource() : QString();
    }
    bool HasPixelsOf(const IDataItem& now) const override;
    bool TakeHeader(const IDataItem& now) override;

    const PixelDescription& GetPixelDescription() const override { return GetObject().GetPixelDescription(); }
    FrameFacts GetFrameFacts(int frame) const override;
    double GetSlicePosition(int frame) const override;

    QString GetModality() const override { return m_modality; }
    QString GetFrameOfReferenceUID() const override { return m_frameOfReferenceUID; }
    QString GetTransferSyntaxUID() const override { return GetObject().GetTransferSyntax(); }
    int GetInstanceNumber() const override { return m_instanceNumber; }
    QString GetSeriesNumber() const override { return m_seriesNumber; }
    QString GetStoredSeriesInstanceUID() const override { return m_storedSeriesUID; }
    int GetMammoView() const override { return m_mammoView; }

protected:
    TAcquisitionStatus LoadFrame(int frame, PixelBlockPtr& pixels) override;

private:
    void MakeDecoder();

    std::vector<std::unique_ptr<TFrameDecoder>> m_decoders; // one for each object that it ever had
    std::atomic<TFrameDecoder*> m_decoder;
    // These are read once, as another thread may ask for them while the data set changes.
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

    bool IsIntact() const override { return GetObject().IsSourceIntact(); }
    bool IsWhole() const override { return GetObject().IsComplete(); }
    bool TakeHeader(const IDataItem& now) override;

    std::int64_t GetPixelMemorySize() const override { return 0; }
};
