/*
 * Reads and writes the numbers that tune a filter, each as one entry under a key and the
 * property's name, and works out the value in force. Kernel and Enhancement are stored as a base
 * with a percentage and the slider's range, other properties only when they hold such a relative
 * value. GetValue turns either form into one number, which filters fetch by name through ValueOf.
 */
#include "filters/enhancement/FilterProperty.h"

#include "interfaces/Serializer.h"
#include "platform/ValueText.h"

#include <cmath>

namespace {

const QString kKernel = QStringLiteral("Kernel");
const QString kEnhancement = QStringLiteral("Enhancement");

// Whether the number is always tuned around the value that its macro was made with.
bool IsAlwaysRelative(const QString& name)
{
    return name == kKernel || name == kEnhancement;
}

QString ToText(const FilterProperty::Relative& value)
{
    return QStringList{FloatToText(value.base), FloatToText(value.percent), QString::number(value.lowest),
        QString::number(value.highest), QString::number(value.steps)}
        .join(u';');
}

std::optional<FilterProperty::Relative> RelativeFromText(const QString& text)
{
    // ToText joins the fields in this same order: "20;10;-50;50;201" is base 20 raised by 10
    // percent. Unless all five can be read, the text counts as no relative value.
    const QStringList fields = text.split(u';');
    if (fields.size() != 5)
        return {};
    const auto base = FloatFromText(fields[0]);
    const auto percent = FloatFromText(fields[1]);
    const auto lowest = IntegerFromText(fields[2]);
    const auto highest = IntegerFromText(fields[3]);
    const auto steps = IntegerFromText(fields[4]);
    if (!base || !percent || !lowest || !highest || !steps)
        return {};
    return FilterProperty::Relative{*base, *percent, *lowest, *highest, *steps};
}

void TakeText(FilterProperty& property, const QString& text)
{
    if (const auto relative = RelativeFromText(text)) {
        property.relative = relative;
    } else if (const auto number = FloatFromText(text)) {
        // Old files hold the enhancement in tenths of today's unit.
        if (IsAlwaysRelative(property.name))
            property.relative = {.base = property.name == kEnhancement ? *number * 10 : *number};
        else
            property.value = *number;
    }
}

}

double FilterProperty::GetValue() const
{
    // Base 20 at 12.5 percent gives 22.5, which becomes 22 for a whole number: by default
    // nearbyint takes halves to the even neighbour.
    const double exact = relative ? relative->base * (1 + relative->percent / 100) : value;
    return isWhole ? std::nearbyint(exact) : exact;
}

double ValueOf(const FilterProperties& properties, const QString& name)
{
    const auto found = std::ranges::find(properties, name, &FilterProperty::name);
    return found == properties.end() ? 0 : found->GetValue();
}

void ReadProperties(const IDataReader& reader, const QString& key, FilterProperties& properties)
{
    for (FilterProperty& property : properties)
        TakeText(property, reader.ReadString(key + u'.' + property.name, {}));
}

void WriteProperties(IDataWriter& writer, const QString& key, const FilterProperties& properties)
{
    for (const FilterProperty& property : properties) {
        const QString name = key + u'.' + property.name;
        // A bare enhancement of 3 would come back as base 30, because TakeText takes a lone number
        // for the old tenths. So these names go out in five fields even without a relative value.
        if (property.relative)
            writer.WriteString(name, ToText(*property.relative));
        else if (IsAlwaysRelative(property.name))
            writer.WriteString(name, ToText({.base = property.value}));
        else
            writer.WriteFloat(name, property.GetValue());
    }
}
