/*
 * Both functions work on the spelling before the first '=': with a '^' it is split into
 * components, otherwise TPatientName takes it apart and composes it.
 */
#include "browser/correct/PersonNameParts.h"

#include "database/records/PatientName.h"

#include <QStringList>

PersonNameParts PersonNameParts::Of(const QString& name)
{
    const QString spelling = name.section(u'=', 0, 0);
    if (spelling.contains(u'^'))
        return {spelling.section(u'^', 0, 0).trimmed(), spelling.section(u'^', 1, 1).trimmed()};
    return {TPatientName::GetFamilyName(spelling), TPatientName::GetGivenName(spelling)};
}

QString ChangeNameParts(const QString& name, const PersonNameParts& parts)
{
    const PersonNameParts before = PersonNameParts::Of(name);
    if (before.family == parts.family && before.given == parts.given)
        return name;
    const QString spelling = name.section(u'=', 0, 0);
    if (!spelling.contains(u'^'))
        return TPatientName::Compose(parts.family, parts.given) + name.mid(spelling.size());

    QStringList components = spelling.split(u'^');
    components[0] = parts.family;
    components[1] = parts.given;
    // Only empty components at the end are cut: "DOE^JOHN" without its given name becomes "DOE",
    // while "DOE^JOHN^A^^DR" keeps the gap before its title.
    while (components.size() > 1 && components.last().trimmed().isEmpty())
        components.removeLast();
    return components.join(u'^') + name.mid(spelling.size());
}
