/*
 * Turns the settings of a view into sections of an ini file and back. Writing drops what the file
 * held for another image, writes a section for each setting and then names the owner; on disk, a
 * file left without entries is deleted. Reading makes a new setting from the filter and fills it
 * from its section, and puts the former one back if that raises. The functions for files of the
 * caller's choice use the same steps and keep measurements apart from the other settings.
 */
#include "viewer/views/StateFiles.h"

#include "filters/transform/TransformationSetting.h"
#include "foundation/ini/IniFile.h"
#include "foundation/ini/Serializer.h"
#include "foundation/services/Log.h"
#include "platform/Exception.h"

#include <QDir>
#include <QFileInfo>

namespace {

const QString kGeneral = QStringLiteral("General");
const QString kImage = QStringLiteral("SOPInstanceUID");

bool IsEmpty(const TIniFile& file)
{
    // Sections without entries don't count, and a file without sections is empty too.
    return std::ranges::all_of(
        file.Sections(), [&](const QString& section) { return file.Entries(section).isEmpty(); });
}

// A setting may name its own section; otherwise the filter's ID serves. Writing and reading both
// ask here, so a change of the name loses what existing files hold.
QString SectionOf(const IFilterSetting& setting)
{
    const auto* data = dynamic_cast<const IDataReadWrite*>(&setting);
    const QString own = data ? data->GetSection() : QString();
    return own.isEmpty() ? QString::fromLatin1(setting.GetFilter().GetFilterID()) : own;
}

void WriteSetting(TIniFile& file, IFilterSetting& setting)
{
    TDataSerializer serializer(file);
    IDataWriter& writer = serializer.GetWriter();
    WritePass pass(writer);
    writer.SetSection(SectionOf(setting));
    if (!IsMeasurement(setting))
        writer.WriteString(QStringLiteral("Filtername"), setting.GetFilter().GetServiceName());
    // The cast throws for a setting that can't be written, so callers pass settings already
    // checked for IDataReadWrite, as GetLastingSettings does.
    dynamic_cast<IDataReadWrite&>(setting).WriteData(writer);
    pass.Commit();
}

void CheckView(const IViewItem* view)
{
    if (!view)
        throw Exception(QStringLiteral("View is not assigned"));
}

std::shared_ptr<IFilterSetting> RequireMeasurements(const IViewItem* view)
{
    CheckView(view);
    const auto setting = view->FindFilterSetting(filterid::Measurements);
    if (!Supports<IDataReadWrite>(setting))
        throw Exception(QStringLiteral("IMeasurementsFS not found on ViewItem."));
    return setting;
}

}

FilterSettings GetLastingSettings(const IViewItem& view)
{
    FilterSettings settings = view.GetFilterSettings().GetSettings();
    std::erase_if(settings, [](const auto& setting) { return !Supports<IDataReadWrite>(setting); });
    return settings;
}

FilterSettings GetChosenSettings(const IViewItem& view)
{
    FilterSettings settings = GetLastingSettings(view);
    std::erase_if(settings, [](const auto& setting) {
        const auto* placement = dynamic_cast<const TLTransformationFS*>(setting.get());
        // A transformation with a lean belongs to the place the view has, not to the image, and is
        // left out even when its user revision isn't 0.
        const bool isOfItsPlace = placement && placement->GetValues().lean != Lean::None;
        return setting->GetUserRevision() == 0 || isOfItsPlace;
    });
    return settings;
}

bool BelongsToAnother(const TIniFile& file, const QString& image)
{
    const QString owner = file.Value(kGeneral, kImage).value_or(QString());
    // Both names must be known and differ. A file without an owner, or a call without an image,
    // gives false.
    return !owner.isEmpty() && !image.isEmpty() && owner != image;
}

void ChangeSettings(TIniFile& file, const FilterSettings& settings, const QString& image)
{
    if (BelongsToAnother(file, image))
        file = TIniFile();
    // The owner is taken out first because its entry alone would keep the file from counting as
    // empty. It is put back below only if settings remain.
    file.RemoveKey(kGeneral, kImage);
    for (const auto& setting : settings)
        WriteSetting(file, *setting);
    if (!image.isEmpty() && !IsEmpty(file))
        file.SetValue(kGeneral, kImage, image);
}

void WriteSettings(const QString& fileName, const FilterSettings& settings, const QString& image)
{
    QDir().mkpath(QFileInfo(fileName).path());
    const TIniFile written =
        UpdateIniFile(fileName, [&](TIniFile& file) { ChangeSettings(file, settings, image); });
    if (IsEmpty(written))
        QFile::remove(fileName);
}

QByteArray SettingsText(const FilterSettings& settings)
{
    TIniFile file;
    for (const auto& setting : settings)
        WriteSetting(file, *setting);
    return IsEmpty(file) ? QByteArray() : file.Content();
}

bool ReadSetting(TIniFile& file, IViewItem& view, const IFilterSetting& current)
{
    const QString section = SectionOf(current);
    // Other filters keep their setting when the file has no section for them. Measurements go on
    // and end up as Reset leaves them.
    if (!IsMeasurement(current) && !file.HasSection(section))
        return false;
    // Kept for the catch block: when reading raises, the view may already have the new setting.
    const auto former = view.FindFilterSetting(current.GetFilter().GetFilterID());
    try {
        const auto setting = current.GetFilter().CreateFilterSetting();
        setting->Reset(view);
        TDataSerializer serializer(file);
        IDataReader& reader = serializer.GetReader();
        const ReadPass pass(reader);
        reader.SetSection(section);
        dynamic_cast<IDataReadWrite&>(*setting).ReadData(reader);
        return true;
    } catch (const std::exception& error) {
        view.GetFilterSettings().PutSetting(former);
        LogWarning(QStringLiteral("Companion files"),
            QStringLiteral("%1: %2").arg(
                current.GetFilter().GetServiceName(), QString::fromUtf8(error.what())));
        return false;
    }
}

void SaveFilterSettingsFile(IViewItem* view, const QString& fileName)
{
    CheckView(view);
    FilterSettings settings = GetLastingSettings(*view);
    std::erase_if(settings, [](const auto& setting) { return IsMeasurement(*setting); });
    WriteSettings(fileName, settings);
}

void LoadFilterSettingsFile(IViewItem* view, const QString& fileName)
{
    CheckView(view);
    TIniFile file = TIniFile::Load(fileName);
    // The list is a copy, so ReadSetting may replace settings of the view during the loop.
    for (const auto& setting : GetLastingSettings(*view))
        if (!IsMeasurement(*setting))
            ReadSetting(file, *view, *setting);
}

void SaveMeasurementsFile(IViewItem* view, const QString& fileName)
{
    const auto setting = RequireMeasurements(view);
    QFile::remove(fileName); // else measurements of an earlier state would stay in it
    WriteSettings(fileName, {setting});
}

void LoadMeasurementsFile(IViewItem* view, const QString& fileName)
{
    const auto setting = RequireMeasurements(view);
    TIniFile file = TIniFile::Load(fileName);
    ReadSetting(file, *view, *setting);
}
