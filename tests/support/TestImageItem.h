// An image made of plain numbers, for tests of code that works on image items.
#pragma once

#include "foundation/frames/FrameHeader.h"
#include "foundation/frames/InterlockedObjects.h"

// An image item whose answers the test sets directly: identity and series facts are public fields,
// pixels come from onLoadFrame, and frame facts are read from a dataset if there is one. The
// setters of the interface write to the same fields or to private ones that their getters return.
class TestImageItem : public TInterlockedObjects, public IDatasetObject
{
public:
    explicit TestImageItem(const PixelDescription& description, int frameCount = 1)
        : TInterlockedObjects(frameCount)
        , m_description(description)
    {
    }

    // What decoding a frame gives; zeros in the described size unless the test says otherwise.
    std::function<TAcquisitionStatus(int frame, PixelBlockPtr& pixels)> onLoadFrame = [this](int,
                                                                                          PixelBlockPtr& p) {
        // The size is taken from the description at each call, and each frame gets a block of its
        // own.
        p = std::make_shared<TPixelBlock>(m_description.FrameSize());
        return TAcquisitionStatus::acqLoaded;
    };
    // Counts the calls of LoadFrame, including those whose callback reports a failure. Being
    // atomic, it can be read while other threads load.
    std::atomic<int> decodedFrames = 0;
    ItemIdentity identity;
    int instanceNumber = 0;
    QString modality;
    QString seriesNumber;
    QString frameOfReferenceUID;
    QString pictureFolder;
    // Not owned: whoever sets it must keep the dataset alive while the item is in use.
    TDataset* dataset = nullptr;

    QString GetFileName() const override { return m_fileName; }
    void SetFileName(const QString& name) override { m_fileName = name; }
    QString GetPatientName() const override { return identity.patientName; }
    QString GetPatientID() const override { return identity.patientID; }
    QString GetStudyInstanceUID() const override { return identity.studyInstanceUID; }
    QString GetSeriesInstanceUID() const override { return identity.seriesInstanceUID; }
    // Changes the stored UID as well, since GetStoredSeriesInstanceUID reads the same field.
    void SetSeriesInstanceUID(const QString& key) override { identity.seriesInstanceUID = key; }
    QString GetSOPInstanceUID() const override { return identity.sopInstanceUID; }
    bool GetLoaded() const override { return m_loaded; }
    void SetLoaded(bool loaded) override { m_loaded = loaded; }
    DataItemOptions GetOptions() const override { return m_options; }
    void SetOptions(DataItemOptions options) override { m_options = options; }
    // Hands out the member itself, so callers change the item's value through the reference.
    std::any& UserValue() override { return m_userValue; }
    std::any GetOwnerLink() const override { return m_ownerLink; }
    void SetOwnerLink(std::any link) override { m_ownerLink = std::move(link); }
    ViewSettings& LastViewSettings() override { return m_lastViewSettings; }
    QString GetPictureFolder() const override { return pictureFolder; }
    std::shared_ptr<IFullPath> GetFullPath() const override { return {}; }
    // A path that is set is dropped, and GetFullPath stays null.
    void SetFullPath(std::shared_ptr<IFullPath>) override { }
    QDateTime GetStudyDate() const override { return m_studyDate; }
    void SetStudyDate(const QDateTime& date) override { m_studyDate = date; }
    QString GetStudyRelation() const override { return m_studyRelation; }
    void SetStudyRelation(const QString& relation) override { m_studyRelation = relation; }

    TDataset* GetDatasetObject() override { return dataset; }

    const PixelDescription& GetPixelDescription() const override { return m_description; }
    FrameFacts GetFrameFacts(int frame) const override
    {
        // Read anew at each call, so a test can change the header in between. Without a dataset
        // the facts have their default values.
        return dataset ? ReadFrameFacts(*dataset, frame) : FrameFacts();
    }
    QString GetModality() const override { return modality; }
    QString GetFrameOfReferenceUID() const override { return frameOfReferenceUID; }
    QString GetTransferSyntaxUID() const override { return {}; }
    int GetInstanceNumber() const override { return instanceNumber; }
    QString GetSeriesNumber() const override { return seriesNumber; }
    QString GetStoredSeriesInstanceUID() const override { return identity.seriesInstanceUID; }
    int GetMammoView() const override { return 0; }

protected:
    TAcquisitionStatus LoadFrame(int frame, PixelBlockPtr& pixels) override
    {
        // Counted before the callback runs, so the callback already sees its own call: 1 at the
        // first frame.
        ++decodedFrames;
        return onLoadFrame(frame, pixels);
    }

private:
    PixelDescription m_description;
    QString m_fileName;
    // A new item counts as loaded though no frame has been decoded; a test of loading must call
    // SetLoaded(false) first.
    bool m_loaded = true;
    DataItemOptions m_options;
    std::any m_userValue;
    std::any m_ownerLink;
    ViewSettings m_lastViewSettings;
    QDateTime m_studyDate;
    QString m_studyRelation;
};
