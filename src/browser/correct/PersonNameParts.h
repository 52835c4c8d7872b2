// Family and given name as fields of a form, which leave the other parts of a name alone.
#pragma once

#include <QString>

struct PersonNameParts
{
    QString family;
    QString given;

    // Of a name as DICOM stores it: "DOE^JOHN^A^^DR", or "Doe, John" as older programs wrote it.
    static PersonNameParts Of(const QString& name);
};

// The name with these parts: what differs from it takes its place, middle name, titles and other spellings
// stay. The name itself when nothing differs.
QString ChangeNameParts(const QString& name, const PersonNameParts& parts);
