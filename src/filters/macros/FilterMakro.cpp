/*
 * Reads macros from a file, one from each section, and finds, exchanges and saves them.
 * LoadFromFile leads each section through ReadMakro and ReadSteps, which match the stored GUIDs
 * with the filters of this program. Replace changes only the list and Save only the file, so a
 * lasting change needs both. Macros are handed out as const: whoever holds a replaced one keeps it
 * as it was.
 */
#include "filters/macros/FilterMakro.h"

#include "filters/macros/FilterMakroFilter.h"
#include "foundation/ini/Serializer.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"

#include <QFile>
#include <QUuid>

namespace {

// "Filter#000"
QString KeyOf(int number)
{
    return QStringLiteral("Filter#%1").arg(number, 3, 10, QLatin1Char('0'));
}

std::shared_ptr<TPropertiesFilter> FindPropertiesFilter(const QUuid& guid)
{
    // A filter that has the GUID but isn't a TPropertiesFilter gives null, like an unknown one.
    for (const auto& filter : TPluginServices::Instance().All<IFilter>())
        if (QUuid(QLatin1String(filter->GetFilterID())) == guid)
            return std::dynamic_pointer_cast<TPropertiesFilter>(filter);
    return nullptr;
}

void ReadSteps(const IDataReader& reader, FilterMakro& makro)
{
    const QString guid = QStringLiteral(".GUID");
    // Stops at the first missing number: with Filter#000, Filter#001 and Filter#003 only two are
    // read.
    for (int number = 0; reader.ValueExists(KeyOf(number) + guid); ++number) {
        const auto filter = FindPropertiesFilter(QUuid(reader.ReadString(KeyOf(number) + guid, {})));
        if (!filter || filter->GetFilterID() == TFilterMakroFilter::kID)
            continue; // a filter that this program lacks, or a macro
        // The number is kept although skipped filters leave gaps, so that Save writes the
        // strengths back under the same key.
        FilterMakro::Step step{number, filter, filter->GetProperties()};
        ReadProperties(reader, KeyOf(number), step.properties);
        makro.steps.push_back(std::move(step));
    }
}

FilterMakro ReadMakro(IDataReader& reader, const QString& section)
{
    reader.SetSection(section);
    bool isNumber = false;
    section.toInt(&isNumber);
    // A section called "12" takes its name from the Name key, or becomes "No Name (12)". Any other
    // section is its own name, up to the first @: "Bone@2" gives "Bone". Names can therefore occur
    // twice, section names identify.
    const QString name = isNumber
        ? reader.ReadString(QStringLiteral("Name"), QStringLiteral("No Name (%1)").arg(section))
        : section;
    FilterMakro makro{.sectionName = section, .name = name.section(u'@', 0, 0)};
    makro.hint = reader.ReadString(QStringLiteral("Hint"), makro.name);
    makro.category = reader.ReadString(QStringLiteral("Category"), QStringLiteral("NoCategory"));
    makro.lutNumber = reader.ReadInteger(QStringLiteral("LUTNumber"), -1);
    ReadSteps(reader, makro);
    return makro;
}

}

void TFilterMakroList::LoadFromFile(const QString& fileName)
{
    // Emptied before the check, so after a missing file the list has no macros instead of the
    // former ones.
    m_makros.clear();
    m_fileName = fileName;
    if (!QFile::exists(fileName))
        throw Exception(QStringLiteral("DataFile not found (%1)").arg(fileName));
    TDataSerializer serializer(fileName);
    IDataReader& reader = serializer.GetReader();
    const ReadPass pass(reader);
    for (const QString& section : reader.ReadSections())
        m_makros.push_back(std::make_shared<FilterMakro>(ReadMakro(reader, section)));
}

FilterMakroPtr TFilterMakroList::FindByName(const QString& name) const
{
    // Of several macros with this name, the first in the file is taken.
    const auto found = std::ranges::find(m_makros, name, &FilterMakro::name);
    return found == m_makros.end() ? nullptr : *found;
}

FilterMakroPtr TFilterMakroList::FindBySectionName(const QString& name) const
{
    const auto found = std::ranges::find(m_makros, name, &FilterMakro::sectionName);
    return found == m_makros.end() ? nullptr : *found;
}

void TFilterMakroList::Replace(const FilterMakroPtr& makro)
{
    // A macro whose section isn't in the list is not added.
    std::ranges::replace_if(
        m_makros, [&](const auto& former) { return former->sectionName == makro->sectionName; }, makro);
}

void TFilterMakroList::Save(const FilterMakro& makro) const
{
    TDataSerializer serializer(m_fileName, makro.sectionName);
    IDataWriter& writer = serializer.GetWriter();
    WritePass pass(writer);
    for (const FilterMakro::Step& step : makro.steps)
        WriteProperties(writer, KeyOf(step.number), step.properties);
    pass.Commit();
}

std::shared_ptr<TFilterMakroList> GetFilterMakroList()
{
    return RequireService<TFilterMakroList>("Filter macros");
}
