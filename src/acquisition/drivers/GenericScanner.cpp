#include "acquisition/drivers/GenericScanner.h"

#include "acquisition/images/TiffScan.h"
#include "foundation/ini/IniFile.h"
#include "platform/DataFolder.h"

#include <QFileInfo>

namespace {

ScannedImage Read(const ScanFile& file)
{
    ScannedImage image = ReadTiffScan(file.path);
    const auto bits = image->Data().GetInt(tag::BitsStored);
    if (bits <= 8)
        throw EAbort(QStringLiteral("Invalid Pixel Size: %1 bit data not supported!").arg(bits));
    return image;
}

ScannerCall Call(const ScanOrder& order)
{
    const bool isThere = QFileInfo(order.scanner.program).isFile();
    return {.program = isThere ? order.scanner.program : QString(), .arguments = {order.scanner.imageFolder}};
}

QString FolderOfProgram(const ScannerSetup& scanner)
{
    const QFileInfo program(scanner.program);
    if (!program.isFile())
        return {};
    const TIniFile ini = TIniFile::Load(ResolvePath(program.path() + QStringLiteral("/UI.ini")));
    return ini.Value(QStringLiteral("ScanToFile"), QStringLiteral("Folder")).value_or(QString());
}

}

ScannerDriver GenericScanner()
{
    return {.type = 14,
        .modality = "OT",
        .masks = {QStringLiteral("*.TIF"), QStringLiteral("*.TIFF")},
        .sideFiles = {QStringLiteral(".ini")},
        .read = Read,
        .call = Call,
        .otherFolder = FolderOfProgram};
}
