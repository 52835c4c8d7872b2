#pragma once

#include <QString>

// The parts of a patient's name as forms ask for them.
class TPatientName
{
public:
    // The parts that have a text, joined by "^". Empty ones leave no place: "Doe" with the prefix "Dr" is
    // "Doe^Dr".
    static QString Compose(const QString& family, const QString& given, const QString& middle = {},
        const QString& prefix = {}, const QString& suffix = {});

    // The first, second and fourth part that has a text. Parts end at "^", "," and line breaks outside
    // quotes.
    static QString GetFamilyName(const QString& name);
    static QString GetGivenName(const QString& name);
    static QString GetNamePrefix(const QString& name);
};
