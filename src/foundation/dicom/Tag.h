// DICOM tags as 32-bit numbers: group in the high 16 bits, element in the low ones.
#pragma once

#include <cstdint>

using DicomTag = std::uint32_t;

constexpr DicomTag MakeTag(std::uint16_t group, std::uint16_t element)
{
    return static_cast<DicomTag>(group) << 16 | element;
}

constexpr std::uint16_t TagGroup(DicomTag tag)
{
    return static_cast<std::uint16_t>(tag >> 16);
}

constexpr std::uint16_t TagElement(DicomTag tag)
{
    return static_cast<std::uint16_t>(tag);
}

// Odd groups belong to the makers of devices.
constexpr bool IsPrivate(DicomTag tag)
{
    return (tag & 0x00010000) != 0;
}

// The tags that the program uses by name, in order of their numbers.
namespace tag {
inline constexpr DicomTag MediaStorageSOPClassUID = 0x00020002;
inline constexpr DicomTag MediaStorageSOPInstanceUID = 0x00020003;
inline constexpr DicomTag TransferSyntaxUID = 0x00020010;
inline constexpr DicomTag SpecificCharacterSet = 0x00080005;
inline constexpr DicomTag ImageType = 0x00080008;
inline constexpr DicomTag SOPClassUID = 0x00080016;
inline constexpr DicomTag SOPInstanceUID = 0x00080018;
inline constexpr DicomTag StudyDate = 0x00080020;
inline constexpr DicomTag SeriesDate = 0x00080021;
inline constexpr DicomTag ContentDate = 0x00080023;
inline constexpr DicomTag StudyTime = 0x00080030;
inline constexpr DicomTag SeriesTime = 0x00080031;
inline constexpr DicomTag ContentTime = 0x00080033;
inline constexpr DicomTag AccessionNumber = 0x00080050;
inline constexpr DicomTag QueryRetrieveLevel = 0x00080052;
inline constexpr DicomTag Modality = 0x00080060;
inline constexpr DicomTag StudyDescription = 0x00081030;
inline constexpr DicomTag SeriesDescription = 0x0008103E;
inline constexpr DicomTag PatientName = 0x00100010;
inline constexpr DicomTag PatientID = 0x00100020;
inline constexpr DicomTag PatientBirthDate = 0x00100030;
inline constexpr DicomTag PatientSex = 0x00100040;
inline constexpr DicomTag ImagerPixelSpacing = 0x00181164;
inline constexpr DicomTag StudyInstanceUID = 0x0020000D;
inline constexpr DicomTag SeriesInstanceUID = 0x0020000E;
inline constexpr DicomTag StudyID = 0x00200010;
inline constexpr DicomTag SeriesNumber = 0x00200011;
inline constexpr DicomTag InstanceNumber = 0x00200013;
inline constexpr DicomTag ImagePositionPatient = 0x00200032;
inline constexpr DicomTag ImageOrientationPatient = 0x00200037;
inline constexpr DicomTag FrameOfReferenceUID = 0x00200052;
inline constexpr DicomTag SamplesPerPixel = 0x00280002;
inline constexpr DicomTag PhotometricInterpretation = 0x00280004;
inline constexpr DicomTag PlanarConfiguration = 0x00280006;
inline constexpr DicomTag NumberOfFrames = 0x00280008;
inline constexpr DicomTag Rows = 0x00280010;
inline constexpr DicomTag Columns = 0x00280011;
inline constexpr DicomTag PixelSpacing = 0x00280030;
inline constexpr DicomTag PixelAspectRatio = 0x00280034;
inline constexpr DicomTag BitsAllocated = 0x00280100;
inline constexpr DicomTag BitsStored = 0x00280101;
inline constexpr DicomTag HighBit = 0x00280102;
inline constexpr DicomTag PixelRepresentation = 0x00280103;
inline constexpr DicomTag WindowCenter = 0x00281050;
inline constexpr DicomTag WindowWidth = 0x00281051;
inline constexpr DicomTag RescaleIntercept = 0x00281052;
inline constexpr DicomTag RescaleSlope = 0x00281053;
inline constexpr DicomTag LUTDescriptor = 0x00283002;
inline constexpr DicomTag LUTData = 0x00283006;
inline constexpr DicomTag VOILUTSequence = 0x00283010;
inline constexpr DicomTag PixelData = 0x7FE00010;
inline constexpr DicomTag Item = 0xFFFEE000;
inline constexpr DicomTag ItemDelimitation = 0xFFFEE00D;
inline constexpr DicomTag SequenceDelimitation = 0xFFFEE0DD;
}
