/*
 * Holds the settings of the GDT exchange in two classes. TGDTConfig has the general values and the
 * defaults for new studies; TFieldMappings is a part of it that groups the section GDT_MAPPING.
 * The mappings aren't a configuration themselves: they bind their values to the owner that is
 * passed in, so they belong to the same file as the rest. The public constructor chooses the usual
 * file, the protected one leaves the choice to a derived class. The two static functions for dates
 * and times work without an object and use fixed patterns.
 */
#pragma once

#include "frame/config/ConfigBase.h"

// The number of the GDT field that carries a value, where the practice's software doesn't use the usual one.
class TFieldMappings
{
    // Has to stay the first member. Members are initialised in the order of their declaration, and
    // the initializers below read this pointer: further down it would still be undefined when they
    // use it.
    TConfigBase* const m_owner;

public:
    // Keeps the pointer without taking ownership, so the owner has to live at least as long as the
    // mappings.
    explicit TFieldMappings(TConfigBase* owner)
        : m_owner(owner)
    {
    }

    // The values up to Access have no default here. Whoever uses them has to know the usual field
    // number and take it when nothing is set.
    ConfigValue<QString> Prename{m_owner, "GDT_MAPPING", "Prename"};
    ConfigValue<QString> Name{m_owner, "GDT_MAPPING", "Name"};
    ConfigValue<QString> Id{m_owner, "GDT_MAPPING", "Id"};
    ConfigValue<QString> Birth{m_owner, "GDT_MAPPING", "Birth"};
    ConfigValue<QString> Street{m_owner, "GDT_MAPPING", "Street"};
    ConfigValue<QString> PLZ{m_owner, "GDT_MAPPING", "PLZ"};
    ConfigValue<QString> City{m_owner, "GDT_MAPPING", "City"};
    ConfigValue<QString> Sex{m_owner, "GDT_MAPPING", "Sex"};
    ConfigValue<QString> Date{m_owner, "GDT_MAPPING", "Date"};
    ConfigValue<QString> Time{m_owner, "GDT_MAPPING", "Time"};
    // The number of a field. The text that new studies get as a default is
    // TGDTConfig::RefPhysician.
    ConfigValue<QString> RefPhysician{m_owner, "GDT_MAPPING", "RefPhysician"};
    ConfigValue<QString> Access{m_owner, "GDT_MAPPING", "Access"};

    // Nothing here reads these: they are kept for the files of older installations.
    ConfigValue<QString> Remark{m_owner, "GDT_MAPPING", "Remark"};
    // From here on the values are marked ReadOnly, unlike Remark. The empty default has to be
    // spelled out, because the rules come after it in the list of arguments.
    ConfigValue<QString> Studydescription{m_owner, "GDT_MAPPING", "Studydescription", {}, {ReadOnly}};
    ConfigValue<QString> Studyid{m_owner, "GDT_MAPPING", "Studyid", {}, {ReadOnly}};
    ConfigValue<QString> AnimalName{m_owner, "GDT_MAPPING", "AnimalName", {}, {ReadOnly}};
    ConfigValue<QString> AnimalId{m_owner, "GDT_MAPPING", "AnimalId", {}, {ReadOnly}};
    ConfigValue<QString> AnimalDateOfBirth{m_owner, "GDT_MAPPING", "AnimalDateOfBirth", {}, {ReadOnly}};
    ConfigValue<QString> AnimalSex{m_owner, "GDT_MAPPING", "AnimalSex", {}, {ReadOnly}};
    ConfigValue<QString> AnimalSexNeutered{m_owner, "GDT_MAPPING", "AnimalSexNeutered", {}, {ReadOnly}};
    ConfigValue<QString> AnimalStreet{m_owner, "GDT_MAPPING", "AnimalStreet", {}, {ReadOnly}};
    ConfigValue<QString> AnimalPLZ{m_owner, "GDT_MAPPING", "AnimalPLZ", {}, {ReadOnly}};
    ConfigValue<QString> AnimalCity{m_owner, "GDT_MAPPING", "AnimalCity", {}, {ReadOnly}};
    ConfigValue<QString> AnimalSpecies{m_owner, "GDT_MAPPING", "AnimalSpecies", {}, {ReadOnly}};
    ConfigValue<QString> AnimalBreed{m_owner, "GDT_MAPPING", "AnimalBreed", {}, {ReadOnly}};
    ConfigValue<QString> AnimalBreedRegistrationNumber{
        m_owner, "GDT_MAPPING", "AnimalBreedRegistrationNumber", {}, {ReadOnly}};
    ConfigValue<QString> AnimalChipnumber{m_owner, "GDT_MAPPING", "AnimalChipnumber", {}, {ReadOnly}};
    ConfigValue<QString> AnimalPedigree{m_owner, "GDT_MAPPING", "AnimalPedigree", {}, {ReadOnly}};
    ConfigValue<QString> AnimalTattoonumber{m_owner, "GDT_MAPPING", "AnimalTattoonumber", {}, {ReadOnly}};
    ConfigValue<QString> OwnerFirstname{m_owner, "GDT_MAPPING", "OwnerFirstname", {}, {ReadOnly}};
    ConfigValue<QString> OwnerLastname{m_owner, "GDT_MAPPING", "OwnerLastname", {}, {ReadOnly}};
    ConfigValue<QString> OwnerStreet{m_owner, "GDT_MAPPING", "OwnerStreet", {}, {ReadOnly}};
    ConfigValue<QString> OwnerPLZ{m_owner, "GDT_MAPPING", "OwnerPLZ", {}, {ReadOnly}};
    ConfigValue<QString> OwnerCity{m_owner, "GDT_MAPPING", "OwnerCity", {}, {ReadOnly}};
    ConfigValue<QString> OwnerPhone{m_owner, "GDT_MAPPING", "OwnerPhone", {}, {ReadOnly}};
    ConfigValue<QString> OwnerCustomernumber{m_owner, "GDT_MAPPING", "OwnerCustomernumber", {}, {ReadOnly}};
    ConfigValue<QString> OwnerOrganization{m_owner, "GDT_MAPPING", "OwnerOrganization", {}, {ReadOnly}};
};

// The exchange of patients and results through GDT files.
class TGDTConfig : public TConfigBase
{
public:
    TGDTConfig();

    // The key in the file is GDT_ID, with an underscore that the member's name lacks. Renaming the
    // member is harmless, renaming the key would lose what practices have entered.
    ConfigValue<QString> GDTId{
        this, "GDT_GENERAL", "GDT_ID", QStringLiteral("Kestrivo5.0"), {.limit = Trimmed}};
    ConfigValue<QString> Filemask{this, "GDT_GENERAL", "Filemask", QStringLiteral("*.*"), {.limit = Trimmed}};
    // This isn't a pattern for Qt, where day and year are small letters: toString() can't take it
    // as it stands. FormatGDTDate() therefore has a pattern of its own and doesn't look here.
    ConfigValue<QString> DateFormat{
        this, "GDT_GENERAL", "DateFormat", QStringLiteral("DDMMYYYY"), {.limit = Trimmed}};
    // The same holds here: in a Qt pattern, MM would be the month and not the minutes.
    ConfigValue<QString> TimeFormat{
        this, "GDT_GENERAL", "TimeFormat", QStringLiteral("HHMMSS"), {.limit = Trimmed}};
    // Two separate switches, one for each direction. Both are off without an entry.
    ConfigValue<bool> ConvertAnsiToOem{this, "GDT_GENERAL", "ConvertAnsiToOem", false};
    ConfigValue<bool> ConvertOemToAnsi{this, "GDT_GENERAL", "ConvertOemToAnsi", false};
    ConfigValue<bool> AddAsteriskToPatientId{this, "GDT_GENERAL", "AddAsteriskToPatientId", false};
    ConfigValue<QString> SmallpicUNCPathPrefix{
        this, "GDT_GENERAL", "SmallpicUNCPathPrefix", {}, {KeptByDefaults}};

    // Passing this object makes it the owner of the mapped values. Its base class is complete at
    // this point, since bases are made before members.
    TFieldMappings Mappings{this};

    // For new studies
    ConfigValue<QString> RefPhysician{
        this, "GDT_DEFAULT", "RefPhysician", {}, {.limit = Trimmed, .limitAt = LimitAt::Set}};
    // LimitAt::Set trims what is assigned: " Thorax " becomes "Thorax". The default is a German
    // text that goes into the studies as it is, whatever the language of the program.
    ConfigValue<QString> StudyDescription{this, "GDT_DEFAULT", "StudyDescription",
        QStringLiteral("Neue Untersuchung"), {.limit = Trimmed, .limitAt = LimitAt::Set}};

    // Nothing here reads these: they are kept for the files of older installations.
    ConfigValue<bool> FindLastRecentGDT{this, "GDT_GENERAL", "FindLastRecentGDT", true, {ReadOnly}};
    ConfigValue<QString> FixStartparameterList{this, "GDT_GENERAL", "FixStartparameterList", {}, {ReadOnly}};
    ConfigValue<bool> UseFixStartparams{this, "GDT_GENERAL", "UseFixStartparams", false, {ReadOnly}};

    // "05032009", and empty without a date
    static QString FormatGDTDate(const QDateTime& value);
    // "070809", and empty at midnight, which stands for no time
    static QString FormatGDTTime(const QDateTime& value);

protected:
    // For a derived class that keeps the same settings in another file. The public constructor
    // calls this one with the usual file, so there is one place where the base is set up.
    explicit TGDTConfig(QLatin1String dataFile);
};

TGDTConfig& GDTConfig();
