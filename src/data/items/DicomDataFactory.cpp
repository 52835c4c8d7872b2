/*
 * Reads a DICOM file and turns it into the item that suits its contents. CreateItem loads the
 * object and hands it to MakeItem, which chooses between an image and a data-set item or answers
 * null. Failures to read end in null as well, so that the lookup can ask the next factory; those
 * worth telling go to RefuseItem first.
 */
#include "data/items/DicomDataFactory.h"

#include "data/items/DicomDirectory.h"
#include "data/items/DicomItems.h"
#include "data/items/DicomKinds.h"
#include "data/items/FactoryLookup.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/viewer/GUIGeneralConfig.h"

#include <QFileInfo>

namespace {

std::shared_ptr<IDataItem> MakeItem(std::unique_ptr<TDicomObject> object, const QString& thumbnailFileName)
{
    TDataset& data = object->Data();
    // Pixels are asked for first, so an encapsulated document that has them becomes an image too.
    // A video has them as well but goes on to the data-set item.
    if (data.Find(tag::PixelData) && !IsVideo(data))
        return std::make_shared<TDicomImageObject>(std::move(object), ConfiguredSplitting());
    // The links are rewritten before the item exists, so nobody reads them from it as file
    // positions.
    if (IsDicomDirectory(data))
        ResolveDirectoryLinks(data);
    else if (!IsDocument(data))
        return nullptr;
    return std::make_shared<TDicomDataSetObject>(std::move(object), thumbnailFileName);
}

}

SeriesSplitting ConfiguredSplitting()
{
    const TGUIGeneralConfig& config = GUIConfig();
    return {.singleUltrasound = config.USAlwaysAsOwnSerie,
        .singleAngiograms = config.XAAlwaysAsOwnSerie,
        .singleFluoroscopy = config.RFAlwaysAsOwnSerie,
        .keepMRLocalizers = config.SkipLocalizersInMR,
        .byXBoneEcho = config.XBONEAlwaysAsOwnSerie,
        .byTemporalPosition = config.SplitMRByTempPos};
}

QString TDicomDataFactory::GetServiceName() const
{
    return QStringLiteral("CODEC DICOM3");
}

std::shared_ptr<IDataItem> TDicomDataFactory::CreateItem(const ItemSource& source)
{
    // A missing file or a folder isn't a refusal and leaves no message.
    if (!QFileInfo(source.fileName).isFile())
        return nullptr;
    const auto refuse = [&](const QString& reason) {
        RefuseItem(source, QStringLiteral("TDicomDataFactory.CreateItem"), reason);
    };
    // Other exceptions leave this method; Ask in the lookup catches those derived from
    // std::exception.
    try {
        auto object = std::make_unique<TDicomObject>();
        object->LoadFromFile(source.fileName);
        if (auto item = MakeItem(std::move(object), source.thumbnailFileName))
            return item;
        refuse(QStringLiteral("is not a DICOM Object!"));
    } catch (const EDicomException& error) {
        // A file that fails at its very start is no DICOM file at all, and another factory may read it.
        if (error.Position() > 20)
            refuse(QStringLiteral("%1 (Position: $%2)")
                       .arg(error.Message())
                       .arg(error.Position(), 8, 16, QLatin1Char('0')));
    } catch (const EStreamError& error) {
        refuse(error.Message());
    }
    return nullptr;
}

bool TDicomDataFactory::SupportsExtension(const QString& extension) const
{
    // Compared with its dot and by case: ".DCM" doesn't match.
    return extension == QLatin1String(".dcm");
}

void RegisterDicomDataFactory()
{
    TPluginServices::Instance().Register<IDataItemFactory>(std::make_shared<TDicomDataFactory>());
}
