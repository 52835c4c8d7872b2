/*
 * Declares one settings object for the whole user interface, in which each member names its
 * section, its key, a default and, where needed, rules for reading and writing. The members
 * register with the object through their this argument, and code elsewhere reaches them through
 * GUIConfig(). Values come from the display settings unless their rules name another file, as the
 * export settings do. The private functions at the end supply rules that several members share or
 * that need a reading function of their own.
 */
#pragma once

#include "frame/config/ConfigBase.h"
#include "frame/config/ConfigPaths.h"
#include "platform/DataFolder.h"

#include <QPointF>

#include <array>

// The general switches of user interface and viewer, and the folders and commands of export.
class TGUIGeneralConfig : public TConfigBase
{
public:
    // The base class is built before the members, which matters because each of them is given this
    // as its owner. The members follow in the order of their declaration.
    TGUIGeneralConfig();

    // What is shown, and what of the user's work on an image comes back
    ConfigValue<bool> MixPatientMode{this, "GUIPreferences", "MixPatientMode", false};
    ConfigValue<bool> LoadUserMoveZoom{this, "GUIPreferences", "LoadUserMoveZoom", true};
    ConfigValue<bool> LoadUserWindowLevel{this, "GUIPreferences", "LoadUserWindowLevel", true};
    ConfigValue<bool> LoadUserMeasurements{this, "GUIPreferences", "LoadUserMeasurements", true};
    // The three switches from here on share OnlyIfThere(), so a change to that function reaches
    // all of them.
    ConfigValue<bool> DoNotWritePFiles{this, "GUIPreferences", "DoNotWritePFiles", false, OnlyIfThere()};
    ConfigValue<bool> DoNotWriteMFiles{this, "GUIPreferences", "DoNotWriteMFiles", false, OnlyIfThere()};
    ConfigValue<bool> OnlyWritePFilesForCTorMRFirstImage{
        this, "GUIPreferences", "OnlyWritePFilesForCTorMRFirstImage", false, OnlyIfThere()};

    // Which images form a series
    ConfigValue<bool> XAAlwaysAsOwnSerie{this, "GUIPreferences", "XAAlwaysAsOwnSerie", true};
    // XA starts as true, while US, RF and XBONE start as false and carry a flag that XA doesn't
    // have.
    ConfigValue<bool> USAlwaysAsOwnSerie{
        this, "GUIPreferences", "USAlwaysAsOwnSerie", false, {KeptByDefaults}};
    ConfigValue<bool> RFAlwaysAsOwnSerie{
        this, "GUIPreferences", "RFAlwaysAsOwnSerie", false, {KeptByDefaults}};
    ConfigValue<bool> XBONEAlwaysAsOwnSerie{
        this, "GUIPreferences", "XBONEAlwaysAsOwnSerie", false, {KeptByDefaults}};
    ConfigValue<bool> SkipLocalizersInMR{this, "GUIPreferences", "SkipLocalizersInMR", false};
    ConfigValue<bool> SplitMRByTempPos{this, "GUIPreferences", "SplitMRByTempPos", false, {ReadOnly}};
    ConfigValue<bool> LoadMultiframeOnDemand{
        this, "GUIPreferences", "LoadMultiframeOnDemand", false, {KeptByDefaults}};
    // Words in the descriptions of series that hold localizers
    ConfigValue<QStringList> LocalizerKeywords{this, "LocalizerKeywords", "", {}, Keywords()};

    // Mammography
    ConfigValue<bool> EnableMammoSync{this, "GUIPreferences", "EnableMammoSync", false, {KeptByDefaults}};
    ConfigValue<int> MammoBaseLayout{
        this, "GUIPreferences", "MammoBaseLayout", 0, {KeptByDefaults}}; // 0: 2 x 2, 1: 1 x 4
    // This is a switch of its own: nothing in this class ties it, or the other mammography values,
    // to IsMammoModuleActive().
    ConfigValue<bool> AutoRotateMammoImages{
        this, "GUIPreferences", "AutoRotateMammoImages", false, {KeptByDefaults}};
    // From which probability in percent the CAD program's finds are shown
    ConfigValue<int> CyclopusCADThreshold{
        this, "GUIPreferences", "CyclopusCADThreshold", 0, {.flags = KeptByDefaults, .limit = Clamp(0, 100)}};
    // Tests one bit of m_activeModules, whose default of -1 counts the module as active.
    bool IsMammoModuleActive() const;

    // Windows
    ConfigValue<bool> UseLargeIcons{this, "GUIPreferences", "UseLargeIcons", false};
    // The size of the user interface in percent
    ConfigValue<int> ScalingFactor{
        this, "GUIPreferences", "ScalingFactor", 100, {.limit = Clamp(50, 200), .limitAt = LimitAt::Read}};
    ConfigValue<bool> QueryDialogStayOnTop{
        this, "GUIPreferences", "QueryDialogStayOnTop", true, {NotWritten}};
    ConfigValue<bool> SuppressDeleteConfimDialog{
        this, "GUIPreferences", "SuppressDeleteConfimDialog", false, {ReadOnly}};
    ConfigValue<bool> ApplyFiltermakrosToSeries{
        this, "GUIPreferences", "ApplyFiltermakrosToSeries", false, {ReadOnly}};
    ConfigValue<bool> TeskIntegration{this, "GUIPreferences", "TeskIntegration", false, {ReadOnly}};
    ConfigValue<int> ProcessAffinityMask{this, "GUIPreferences", "ProcessAffinityMask", 0, {ReadOnly}};

    // Scrolling several series together
    ConfigValue<bool> ScrollSynchronized{this, "SyncScrolling", "ScrollSynchronized", false};
    // With the defaults, scrolling together is off, but the limits to stacks and to parallel
    // series are already on. They therefore apply as soon as ScrollSynchronized is set, unless the
    // user changes them.
    ConfigValue<bool> SyncBySlicePosition{this, "SyncScrolling", "SyncBySlicePosition", false};
    ConfigValue<bool> StacksOnly{this, "SyncScrolling", "StacksOnly", true};
    ConfigValue<bool> ParallelSeriesOnly{this, "SyncScrolling", "ParallelSeriesOnly", true};
    // Its key says the opposite.
    ConfigValue<bool> SameFrameOfReferenceOnly{this, "SyncScrolling", "IngnoreFrameOfRefUID", false};

    // Reports, mail and patient media
    ConfigValue<QString> WordTemplatePath{this, "GUIPreferences", "WordTemplatePath",
        DataPath(QStringLiteral("Reporttemplate.doc")), PathSetting()};
    ConfigValue<int> MaxWordExportImageSize{
        this, "GUIPreferences", "MaxWordExportImageSize", 512, {KeptByDefaults}};
    ConfigValue<bool> CopyCDFolderToMedium{this, "GUIPreferences", "CopyCDFolderToMedium", true};
    ConfigValue<bool> ClearPatCDContent{this, "GUIPreferences", "ClearPatCDContent", false, {ReadOnly}};
    // Names no section, unlike the other members, and carries the InMemory flag.
    ConfigValue<bool> EncryptPatientMedium{this, "", "EncryptPatientMedium", false, {InMemory}};
    // PathSetting() wraps the rules of InGlobalData(), so this path gets the treatment of paths
    // and still belongs to the global data file.
    ConfigValue<QString> ExportPath{this, "Export", "Path", {}, PathSetting(InGlobalData())};
    ConfigValue<QString> CDRobotTempFolder{
        this, "Export", "CDRobotTempFolder", {}, PathSetting(InGlobalData())};
    // Takes the rules of InGlobalData() without PathSetting(), because a command line is not a
    // path.
    ConfigValue<QString> CDCommand{this, "Export", "CD-Command", {}, InGlobalData()};

    // Raw images that other programs leave in a folder
    ConfigValue<bool> RawImageAutoImportEnabled{
        this, "NonDicomImageFileImport", "RawImageAutoImportEnabled", false, {ReadOnly}};
    ConfigValue<QString> RawImageAutoImportPath{
        this, "NonDicomImageFileImport", "RawImageAutoImportPath", {}, {ReadOnly}};
    // The default is true while the import itself defaults to false. Whoever enables the import
    // and wants to keep the source files has to set this to false as well.
    ConfigValue<bool> RawImageAutoImportDeletesSourceFile{
        this, "NonDicomImageFileImport", "RawImageAutoImportDeletesSourceFile", true, {ReadOnly}};
    ConfigValue<int> RawImageAutoImportBackupImageCount{
        this, "NonDicomImageFileImport", "RawImageAutoImportBackupImageCount", 20, {ReadOnly}};

    // The curve of the unsharp-mask filter
    using Pivots = std::array<QPointF, 4>;
    ConfigValue<int> RangeOfInterestInPercent{
        this, "UnsharpMaskFilterLut", "RangeOfInterestInPercent", 10, {ReadOnly}};
    // The defaults lie on the straight line y = x. "Pivot#" is just the beginning of the keys:
    // PivotKeys() adds the number and the coordinate.
    ConfigValue<Pivots> UnsharpMaskPivots{
        this, "UnsharpMaskFilterLut", "Pivot#", {{{0, 0}, {0.5, 0.5}, {0.75, 0.75}, {1, 1}}}, PivotKeys()};

    // Nothing here reads these: they are kept for the files of older installations.
    ConfigValue<bool> KorvuJQNewPatientDialogIsDefault{
        this, "GUIPreferences", "KorvuJQNewPatientDialogIsDefault", false, {ReadOnly}};
    ConfigValue<int> MaxEmailExportImageSize{
        this, "GUIPreferences", "MaxEmailExportImageSize", 512, {KeptByDefaults}};

private:
    // The missing value matches the false that the members using it declare as their default.
    static ConfigRules<bool> OnlyIfThere() { return {.flags = ReadOnly, .missing = false}; }
    // Overrides the file that the constructor names, for single members. A new export setting
    // without this rule would land in the display settings.
    static ConfigRules<QString> InGlobalData() { return {.flags = KeptByDefaults, .file = kGlobalDataIni}; }
    static ConfigRules<QStringList> Keywords();
    static ConfigRules<Pivots> PivotKeys();
    // Narrows the number of the file to an int, so just its low 32 bits can be tested here.
    static ConfigRules<int> ModuleBits();

    // One bit a module. The file has 64 of them.
    ConfigValue<int> m_activeModules{this, "GUIPreferences", "ActiveModules", -1, ModuleBits()};
};

// Gives a reference, so a value set through it changes the settings object and not a copy.
TGUIGeneralConfig& GUIConfig();
