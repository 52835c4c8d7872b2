/*
 * Presents one square cut through a volume as a single-frame image with its own SOP instance UID
 * and a header built in memory. The constructor takes what it needs from the source image and does
 * not keep the source. SetPlane has to follow, since the constructor sets no place; it stores the
 * plane, writes its geometry into the header and deals with the old buffer. Pixels are cut in
 * LoadFrame, from whatever plane is set at that moment.
 */
#include "viewer/mpr/MPRImageObject.h"

#include "foundation/dicom/DicomUID.h"
#include "foundation/frames/FrameHeader.h"
#include "viewer/mpr/PlanePicture.h"

namespace {

constexpr int kPatientGroup = 0x0010;

// What a plane takes over from the slices, besides all attributes of the patient.
constexpr DicomTag kCopied[] = {tag::SpecificCharacterSet, tag::StudyDate, tag::StudyTime,
    tag::AccessionNumber, tag::Modality, tag::InstitutionName, tag::ReferringPhysicianName,
    tag::StudyDescription, tag::SeriesDescription, tag::BodyPartExamined, tag::StudyInstanceUID,
    tag::SeriesInstanceUID, tag::StudyID, tag::SeriesNumber, tag::FrameOfReferenceUID};

bool IsCopied(DicomTag tag)
{
    // The upper 16 bits of a tag are its group: 0x00100020 >> 16 is 0x0010, so that element is
    // copied without being listed.
    return tag >> 16 == kPatientGroup || std::ranges::find(kCopied, tag) != std::end(kCopied);
}

ItemIdentity IdentityOf(const IImageItem& source)
{
    return {source.GetPatientName(), source.GetPatientID(), source.GetStudyInstanceUID(),
        source.GetSeriesInstanceUID(), NewDicomUID()};
}

// The format has to match LoadFrame, which fills 16-bit words. The photometric interpretation
// comes from the source, so that dark and bright keep their meaning.
PixelDescription Describe(const IImageItem& source, int side)
{
    return {.rows = side,
        .columns = side,
        .bitsAllocated = 16,
        .bitsStored = 16,
        .highBit = 15,
        .photometricInterpretation = source.GetPixelDescription().photometricInterpretation};
}

QString Joined(std::initializer_list<double> values)
{
    QStringList texts;
    // The longest case is a sign, ten digits with a point, and an exponent: -1.234567891e-05 has
    // exactly 16 letters. An eleventh digit would be too much.
    for (const double value : values)
        texts << QString::number(value, 'g', 10); // fits into the 16 letters of a decimal string
    return texts.join('\\');
}

}

TMPRImageObject::TMPRImageObject(std::shared_ptr<const Volume> volume, IImageItem& source, int side)
    : TDataItemBase(QStringLiteral("."), IdentityOf(source), 1)
    , m_volume(std::move(volume))
    , m_description(Describe(source, side))
    , m_window(source.GetFrameFacts(0).window)
    , m_hasSoftEnds(source.GetFrameFacts(0).hasSoftEnds)
    , m_modality(source.GetModality())
    , m_frameOfReferenceUID(source.GetFrameOfReferenceUID())
    , m_seriesNumber(source.GetSeriesNumber())
    , m_storedSeriesUID(source.GetStoredSeriesInstanceUID())
{
    SetLoaded(false); // no command may look for it in the image store
    SetStudyRelation(source.GetStudyRelation());
    TakeNames(source);
    m_header.SetString(tag::ImageType, QStringLiteral("DERIVED\\SECONDARY\\MPR"));
    m_header.SetString(tag::SOPInstanceUID, GetSOPInstanceUID());
    DescribePixels(m_header, m_description);
    // The pixels are values of the volume, so its rescale applies and not that of the source
    // image.
    m_header.SetFloat(tag::RescaleSlope, m_volume->rescale.slope);
    m_header.SetFloat(tag::RescaleIntercept, m_volume->rescale.intercept);
}

void TMPRImageObject::SetPlane(const ImagePlane& plane)
{
    {
        // The lock covers m_plane alone; GetPlane takes the same lock and hands out a copy.
        const std::lock_guard lock(m_planeMutex);
        m_plane = plane;
    }
    // DICOM names the distance between rows first, hence height before width.
    m_header.SetString(tag::PixelSpacing, Joined({plane.spacing.height(), plane.spacing.width()}));
    m_header.SetString(
        tag::ImagePositionPatient, Joined({plane.position.x, plane.position.y, plane.position.z}));
    m_header.SetString(tag::ImageOrientationPatient,
        Joined({plane.row.x, plane.row.y, plane.row.z, plane.column.x, plane.column.y, plane.column.z}));
    // Comes after the new plane is stored, so that a cut made from here on already uses it.
    AdoptBuffer(0);
    ClearBufferIntf(0);
}

// May be called again later: it replaces the copied elements and leaves the image type, the SOP
// instance UID and the geometry of the plane alone. A source without a dataset changes just the
// patient and the study date.
void TMPRImageObject::TakeNames(IDataItem& source)
{
    SetPatient(source.GetPatientName(), source.GetPatientID());
    SetStudyDate(source.GetStudyDate());
    if (const TDataset* header = DatasetOf(&source))
        for (const auto& element : *header)
            if (IsCopied(element->GetTag()))
                m_header.Put(element->Clone());
}

// Measures how much of the square the volume can fill, evenly around its middle. With a volume
// from -100 to 100, the middle at 20 and a spacing of 1, the farther edge is 120 away, which gives
// 2 * 120 + 1 = 241 pixels, or the side if that is smaller.
QSizeF TMPRImageObject::GetContentSize() const
{
    const ImagePlane plane = GetPlane();
    const double side = m_description.columns;
    const Vector3 middle = plane.ToPatient({side / 2, side / 2});
    const auto pixels = [&](const Vector3& direction, double spacing) {
        const Extent extent = ExtentOf(*m_volume, direction);
        const double place = middle.Dot(direction);
        return std::min(side, std::ceil(2 * std::max(extent.to - place, place - extent.from) / spacing) + 1);
    };
    return {pixels(plane.row, plane.spacing.width()), pixels(plane.column, plane.spacing.height())};
}

std::shared_ptr<IDataItem> TMPRImageObject::MakeCopy()
{
    // The copy shares the volume but gets a new UID. Its place has to be set separately, because
    // the constructor does not take it from the source.
    const auto copy = std::make_shared<TMPRImageObject>(m_volume, *this, m_description.columns);
    copy->SetPlane(GetPlane());
    return copy;
}

ImagePlane TMPRImageObject::GetPlane() const
{
    const std::lock_guard lock(m_planeMutex);
    return m_plane;
}

FrameFacts TMPRImageObject::GetFrameFacts(int) const
{
    const ImagePlane plane = GetPlane();
    // The padding is a range of one value, the one that the volume uses for nothing.
    return {.pixelSpacing = plane.spacing,
        .plane = plane,
        .rescale = m_volume->rescale,
        .window = m_window,
        .hasSoftEnds = m_hasSoftEnds,
        .padding = PixelRange{m_volume->nothing, m_volume->nothing}};
}

std::shared_ptr<IImgBuffer> TMPRImageObject::GetImageBuffer(int frame)
{
    // A buffer that is already there is used as it is. Otherwise one is loaded and asked for
    // again, and that second answer is passed on even if it is null.
    if (const auto picture = TDataItemBase::GetImageBuffer(frame))
        return picture;
    LoadBuffer(frame);
    return TDataItemBase::GetImageBuffer(frame);
}

TAcquisitionStatus TMPRImageObject::LoadFrame(int, PixelBlockPtr& pixels)
{
    pixels = std::make_shared<TPixelBlock>(static_cast<std::size_t>(m_description.FrameSize()));
    // GetPlane gives a copy, so the whole cut is made from one consistent plane.
    CutPlane(*m_volume, GetPlane(), {m_description.columns, m_description.rows}, pixels->Words());
    return TAcquisitionStatus::acqLoaded;
}
