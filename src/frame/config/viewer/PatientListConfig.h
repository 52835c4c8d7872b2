#pragma once

#include "frame/config/ConfigBase.h"

// A choice of study dates that ends today.
struct TDateRange
{
    static constexpr int kUnlimited = 36500;

    QString name;
    int durationDays = 1;

    QDate GetStartDate() const { return GetEndDate().addDays(1 - durationDays); }
    QDate GetEndDate() const { return QDate::currentDate(); }
    bool IsUnlimited() const { return durationDays == kUnlimited; }

    bool operator==(const TDateRange&) const = default;
};

// The patient list of the study browser: by what it can be filtered, and how studies are loaded from it.
class TPatientListConfig : public TConfigBase
{
public:
    TPatientListConfig();

    ConfigValue<bool> LoadByDblClick{this, "Patientlist", "LoadByDblClick", true};
    ConfigValue<bool> ClearBeforeLoad{this, "Patientlist", "ClearBeforeLoad", false};
    ConfigValue<bool> CloseAfterLoad{this, "Patientlist", "CloseAfterLoad", true};

    ConfigValue<std::vector<TDateRange>> StudyDateRanges{
        this, "Patientlist", "", BuiltInRanges(), RangeKeys()};

    // The entry for all modalities stands there in the user's language.
    ConfigValue<QStringList> Modalities{
        this, "Patientlist", "Modalities", BuiltInModalities(), ModalityText()};

    // Folders that hold a DICOMDIR
    ConfigValue<QStringList> DicomDirPaths{this, "DicomDirPaths", "", {}, Folders()};

    // Nothing here reads these: they are kept for the files of older installations.
    ConfigValue<bool> UseBuildInStudyDateRanges{
        this, "Patientlist", "UseBuildInStudyDateRanges", true, {NotAnnounced}};
    ConfigValue<int> StudyRangeIndexUsedAtStartup{
        this, "Patientlist", "StudyRangeIndexUsedAtStartup", 0, {NotAnnounced}};
    ConfigValue<bool> UseBuildInModalities{this, "Patientlist", "UseBuildInModalities", true, {NotAnnounced}};
    ConfigValue<int> ModalityIndexUsedAtStartup{
        this, "Patientlist", "ModalityIndexUsedAtStartup", 0, {.notice = ""}};

    static bool IsAllModalities(const QString& text);
    static std::vector<TDateRange> BuiltInRanges();
    static QStringList BuiltInModalities();

protected:
    void Complete(IDataReader& reader, IDataWriter& writer) override;

private:
    static ConfigRules<std::vector<TDateRange>> RangeKeys();
    static ConfigRules<QStringList> ModalityText();
    static ConfigRules<QStringList> Folders();
};

TPatientListConfig& PatientListConfig();
