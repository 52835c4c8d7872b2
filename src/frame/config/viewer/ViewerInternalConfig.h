#pragma once

#include "frame/config/ConfigBase.h"
#include "frame/config/ConfigPaths.h"
#include "platform/DataFolder.h"

// Last choices of the viewer, and switches that are set in the file only.
class TViewerInternalConfig : public TConfigBase
{
public:
    TViewerInternalConfig();

    ConfigValue<QString> LastActiveTool{
        this, "ViewerInternal", "LastActiveTool", QStringLiteral("WindowLevel"), ToolThatCanBeRestored()};
    ConfigValue<QString> LastDicomDirDirectory{
        this, "ViewerInternal", "LastDicomDirDirectory", {}, PathSetting({KeptByDefaults})};
    ConfigValue<QString> LastOpenDirectory{
        this, "ViewerInternal", "LastOpenDirectory", {}, PathSetting({KeptByDefaults})};
    // The patient list: "Full" or "Simple" search fields, and its strips of thumbnails in pixels
    ConfigValue<QString> QueryDialogStyle{
        this, "ViewerInternal", "QueryDialogStyle", QStringLiteral("Full"), {KeptByDefaults}};
    ConfigValue<bool> UseSmallPicsInPatList{
        this, "ViewerInternal", "UseSmallPicsInPatList", true, {ReadOnly}};
    ConfigValue<int> PatListLocalSMPPanelHeight{
        this, "ViewerInternal", "PatListLocalSMPPanelHeight", 152, {KeptByDefaults}};
    ConfigValue<int> PatListRemoteSMPPanelHeight{
        this, "ViewerInternal", "PatListRemoteSMPPanelHeight", 152, {KeptByDefaults}};
    ConfigValue<bool> CopyLatestFilterMakroDataToPatientCDTemplateFolder{
        this, "ViewerInternal", "CopyLatestFilterMakroDataToPatientCDTemplateFolder", true, {KeptByDefaults}};
    ConfigValue<bool> CloseBurnForm{this, "ViewerInternal", "CloseBurnForm", false, {ReadOnly}};

    // The skin is the first entry of its folder, found anew at each load
    ConfigValue<QString> SkinName{this, "ViewerInternal", "SkinName", QStringLiteral("WMP11"), {NotRead}};
    ConfigValue<QString> SkinFolder{this, "", "SkinFolder", DataPath(kSkinFolder), {InMemory}};

    ConfigValue<bool> UseHangingProtocolManager{
        this, "ViewerInternal", "UseHangingProtocolManager", false, {ReadOnly}};
    ConfigValue<bool> UseLeftRigthArrowKeysForHPNavigation{
        this, "ViewerInternal", "UseLeftRigthArrowKeysForHPNavigation", false, {ReadOnly}};
    ConfigValue<bool> OrderHangingProtocolsByQuality{
        this, "ViewerInternal", "OrderHangingProtocolsByQuality", true, {ReadOnly}};
    ConfigValue<bool> EnableAcceleratedScrolling{
        this, "ViewerInternal", "EnableAcceleratedScrolling", false, {ReadOnly}};
    ConfigValue<bool> UseFirstLut{this, "ViewerInternal", "UseFirstLut", false, {ReadOnly}};
    ConfigValue<bool> TextLabelInputViaInputBox{
        this, "ViewerInternal", "TextLabelInputViaInputBox", false, {ReadOnly}};
    ConfigValue<bool> WLAutoExecuteToNewScans{
        this, "ViewerInternal", "WLAutoExecuteToNewScans", false, {ReadOnly}};
    ConfigValue<bool> ForceDelimiterInDICOMFind{
        this, "ViewerInternal", "ForceDelimiterInDICOMFind", false, {ReadOnly}};
    ConfigValue<bool> SortSeriesByNumberInMove{
        this, "ViewerInternal", "SortSeriesByNumberInMove", false, {ReadOnly}};
    ConfigValue<bool> GDT6627CompatibilityMode{
        this, "ViewerInternal", "GDT6627CompatibilityMode", false, {ReadOnly}};

    // Percent of the free memory that the program may hold before images that nobody shows give up their
    // pixels
    ConfigValue<int> MemoryReleaseThreshold{
        this, "ViewerInternal", "MemoryReleaseThreshold", 0, {.flags = ReadOnly, .limit = Clamp(0, 90)}};

    // Percent of the machine's memory up to which the images of whole studies are decoded before somebody
    // looks at them
    ConfigValue<int> MaxMemoryUsageInPercent{
        this, "ViewerInternal", "MaxMemoryUsageInPercent", 65, {.flags = ReadOnly, .limit = Clamp(50, 90)}};

    // Other programs that the patient list starts; "%f" in the command line stands for the image
    ConfigValue<QString> OrthoExe{this, "ViewerInternal", "OrthoExe", {}, {ReadOnly}};
    ConfigValue<QString> OrthoCommandline{this, "ViewerInternal", "OrthoCommandline", {}, {ReadOnly}};
    ConfigValue<QString> ExternalExePath{this, "ViewerInternal", "ExternalExePath", {}, {ReadOnly}};

    // The older product's own database, whose patients the patient list then shows too
    ConfigValue<QString> OlderDatabaseFile{this, "ViewerInternal", "OlderDatabaseFile", {}, {ReadOnly}};

    // Nothing here reads these: they are kept for the files of older installations.
    ConfigValue<bool> AddIPSuffixToAE{this, "ViewerInternal", "AddIPSuffixToAE", false};
    ConfigValue<QString> QueryServername{
        this, "ViewerInternal", "QueryServername", QStringLiteral("localhost")};
    ConfigValue<bool> UseLastRJournalEntryValuesAsSuggestion{
        this, "ViewerInternal", "UseLastRJournalEntryValuesAsSuggestion", false, {ReadOnly}};
    ConfigValue<QString> QEL4DBFilePath{
        this, "ViewerInternal", "QEL4DBFilePath", QStringLiteral("C:\\Korvu\\Pic"), {ReadOnly}};
    ConfigValue<QString> QEL4SearchPath1{this, "ViewerInternal", "QEL4SearchPath1", {}, {ReadOnly}};
    ConfigValue<QString> QEL4SearchPath2{this, "ViewerInternal", "QEL4SearchPath2", {}, {ReadOnly}};
    ConfigValue<QString> QEL4SearchPath3{this, "ViewerInternal", "QEL4SearchPath3", {}, {ReadOnly}};

protected:
    void Complete(IDataReader& reader, IDataWriter& writer) override;

private:
    static ConfigRules<QString> ToolThatCanBeRestored();
};

TViewerInternalConfig& ViewerInternalConfig();
