#include "acquisition/drivers/Scanners.h"
#include "acquisition/images/DicomScan.h"
#include "acquisition/images/PixelOperations.h"
#include "acquisition/images/SideFile.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/frames/FrameHeader.h"
#include "foundation/identity/PersonName.h"
#include "frame/config/ConfigPaths.h"
#include "frame/config/exchange/ScanConfig.h"

#include <QFileInfo>

namespace {

const QString kBodyPartFile = QStringLiteral("Bodypart.dat");
const QStringList kDicomFiles = {QStringLiteral("*.DCM")};

// Only the pixels are taken over from the program's file. They are dark where they should be bright.
ScannedImage ReadThales(const ScanFile& file)
{
    constexpr int kDetectorBits = 14;
    const ScannedImage source = ReadDicomScan(file.path);
    TDataset& data = source->Data();
    CheckPixels(data);
    PixelDescription layout;
    layout.columns = int(data.GetInt(tag::Columns));
    layout.rows = int(data.GetInt(tag::Rows));
    layout.bitsAllocated = layout.bitsStored = int(data.GetInt(tag::BitsAllocated));
    ScannedImage image = MakeScannedImage(layout, data.Find(tag::PixelData)->GetRawData());
    DescribeSpacing(
        image->Data(), {data.GetFloat(tag::PixelSpacing, 0, 1), data.GetFloat(tag::PixelSpacing)});
    SetMakersValue(image->Data(), tag::BodyPartExamined,
        ReadSideText(file, ResolvePath(QFileInfo(file.path).path() + u'/' + kBodyPartFile)));
    InvertPixels(image->Data(), kDetectorBits);
    ApplyLineFilter(image->Data());
    return image;
}

ScannedImage ReadOrex(const ScanFile& file)
{
    return ReadDicomScan(file.path);
}

// The program parts the line at commas, and some of its versions end it at a quote.
QString FieldOf(QString text)
{
    for (const QChar separator : {u',', u'"'})
        text.replace(separator, u' ');
    return text.simplified();
}

ScannerCall CallOrex(const ScanOrder& order)
{
    const TDBPatient& patient = order.patient;
    const TDICOMPersonName name(patient.patientName);
    const QString sex = patient.GetSexCode();
    const QString version = order.scanner.version.trimmed();
    const QString birthDate = DateToDicomDate(patient.birthDate);
    const QString knownSex = sex == u"M" || sex == u"F" ? sex : QStringLiteral("O");
    const QString accessionNumber = FieldOf(order.study.accessionNumber);

    QStringList fields{
        QStringLiteral("1"), FieldOf(name.familyName), FieldOf(name.givenName), FieldOf(patient.patientID)};
    if (version.isEmpty() || IsVersionAtLeast(version, QStringLiteral("2.5"))) {
        fields.prepend(QStringLiteral("1"));
        fields << birthDate << knownSex << accessionNumber;
    } else {
        fields << accessionNumber << birthDate << knownSex;
    }
    return {.program = order.scanner.program, .arguments = {fields.join(u',')}};
}

void FindOrex(ScannerSetup& scanner)
{
    const auto get = [&](const char* key) {
        return PathFromSetting(
            ScanConfig().ReadStringValue(QString::number(scanner.type), QLatin1String(key), {}).trimmed());
    };
    const QString program = get("Path");
    const QString images = get("ImagesPath");
    if (!scanner.program.isEmpty() || !scanner.imageFolder.isEmpty() || program.isEmpty() || images.isEmpty())
        return;
    scanner.program = ResolvePath(program + QStringLiteral("/bin/OrexQC.exe"));
    scanner.imageFolder = ResolvePath(images + QStringLiteral("/Ready"));
}

}

ScannerDriver ThalesScanner()
{
    return {.type = 3,
        .modality = "DX",
        .masks = kDicomFiles,
        .sideFiles = {kBodyPartFile},
        .read = ReadThales,
        .argument = "",
        .message = "WM_THALES",
        .understand = [](qint64 word, qint64 number) {
            return word == 0 && number == 0 ? ScannerMessage::ImagesAreThere : ScannerMessage::Nothing;
        }};
}

ScannerDriver OrexScanner()
{
    return {.type = 6,
        .modality = "", // the images bring their own
        .masks = kDicomFiles,
        .read = ReadOrex,
        .call = CallOrex,
        .setUp = FindOrex,
        .describe = DescribeDicomScan};
}
