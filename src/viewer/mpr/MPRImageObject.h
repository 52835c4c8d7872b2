// A plane of a volume as an image.
#pragma once

#include "data/items/DataItemBase.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/frames/InterlockedObjects.h"
#include "interfaces/MadePicture.h"
#include "viewer/mpr/Volume.h"

// Belongs to the patient, study and series of the image that it was made from, but is one of its own, which
// is stored nowhere. The plane is cut when somebody wants to see it. It is moved in the main thread, while no
// view of it is being rendered.
class TMPRImageObject : public TDataItemBase<TInterlockedObjects>, public IDatasetObject, public IMadePicture
{
public:
    // A square picture.
    TMPRImageObject(std::shared_ptr<const Volume> volume, IImageItem& source, int side);

    // The views of the plane must be rendered anew then.
    void SetPlane(const ImagePlane& plane);
    ImagePlane GetPlane() const;

    TDataset* GetDatasetObject() override { return &m_header; }
    QSizeF GetContentSize() const override;
    std::shared_ptr<IDataItem> MakeCopy() override;
    void TakeNames(IDataItem& source) override;

    const PixelDescription& GetPixelDescription() const override { return m_description; }
    FrameFacts GetFrameFacts(int frame) const override;
    double GetSlicePosition(int) const override { return GetPlane().SlicePosition(); }
    QString GetModality() const override { return m_modality; }
    QString GetFrameOfReferenceUID() const override { return m_frameOfReferenceUID; }
    QString GetTransferSyntaxUID() const override { return {}; }
    int GetInstanceNumber() const override { return 0; }
    QString GetSeriesNumber() const override { return m_seriesNumber; }
    QString GetStoredSeriesInstanceUID() const override { return m_storedSeriesUID; }
    int GetMammoView() const override { return 0; }

    std::shared_ptr<IImgBuffer> GetImageBuffer(int frame) override;

protected:
    TAcquisitionStatus LoadFrame(int frame, PixelBlockPtr& pixels) override;

private:
    const std::shared_ptr<const Volume> m_volume;
    const PixelDescription m_description;
    const std::optional<GreyWindow> m_window; // stored with the source image
    const bool m_hasSoftEnds;
    const QString m_modality;
    const QString m_frameOfReferenceUID;
    const QString m_seriesNumber;
    const QString m_storedSeriesUID;
    TDataset m_header;

    mutable std::mutex m_planeMutex;
    ImagePlane m_plane;
};
