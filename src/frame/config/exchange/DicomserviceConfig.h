/*
 * Describes the settings of the DICOM service as data: a ConfigValue member names its section, its
 * key, its default and, where needed, the rules by which it is read and written. Most single
 * values lie in the section DICOM, while the two lists of UIDs have sections of their own and
 * start from the known standard ones. Folders and comma lists get their rules from the static
 * functions at the end of the class.
 */
#pragma once

#include "frame/config/ConfigBase.h"
#include "frame/config/exchange/AcceptedUIDs.h"
#include "platform/DataFolder.h"

// How images are received from the network. A DICOM service program reads the same file.
class TDicomserviceConfig : public TConfigBase
{
public:
    TDicomserviceConfig();

    ConfigValue<bool> CreateSMPsOnStartup{this, "Settings", "CreateSMPsOnStartup", false}; // thumbnails
    ConfigValue<QString> Username{this, "DICOM", "Username", {}, {KeptByDefaults}};
    ConfigValue<QString> Password{this, "DICOM", "Password", {}, {KeptByDefaults}};
    // Other stations refuse whoever has no title.
    ConfigValue<QString> ServerAeTitle{
        this, "DICOM", "ServerAeTitle", QStringLiteral("KORVU"), {KeptByDefaults}};
    // Without an entry the port is 0, as are the three numbers that follow, so whoever uses them
    // has to be ready for 0.
    ConfigValue<int> ServerPort{this, "DICOM", "ServerPort", 0, {KeptByDefaults}};
    ConfigValue<int> PDUSize{this, "DICOM", "PDUSize", 0, {KeptByDefaults}};
    ConfigValue<int> Maxconnections{this, "DICOM", "Maxconnections", 0, {KeptByDefaults}};
    ConfigValue<int> RefuseOnPercentageUsed{
        this, "DICOM", "RefuseOnPercentageUsed", 0, {KeptByDefaults}}; // of the disk
    ConfigValue<bool> AcceptAllSOPClasses{this, "DICOM", "AcceptAllSOPClasses", false, {KeptByDefaults}};
    // The default and the rules are given the same table of known classes. Both have to change
    // together, and so do those of the transfer syntaxes.
    ConfigValue<AcceptedUIDs> SOPClasses{this, "STORAGECLASSUIDS", "", StandardUIDs(KnownStorageClasses()),
        AcceptedUIDRules("SOPCLASSLIST", KnownStorageClasses())};
    ConfigValue<AcceptedUIDs> TransferSyntaxes{this, "TRANSFERSYNTAXES", "",
        StandardUIDs(KnownTransferSyntaxes()),
        AcceptedUIDRules("TransferSyntaxList", KnownTransferSyntaxes())};

    // Nothing here reads these: they are kept for the files of older installations.
    ConfigValue<QString> CyclopusExePath{
        this, "DICOM", "CyclopusExePath", QStringLiteral("C:\\CyclopusCAD\\mkdsr.exe"), {NotWritten}};
    ConfigValue<QString> CyclopusWorkingDir{
        this, "DICOM", "CyclopusWorkingDir", DataPath(QStringLiteral("Cyclopus/")), FolderWithSlash()};
    // "A,B" in the file gives the entries A and B.
    ConfigValue<QStringList> CyclopusAETitles{this, "DICOM", "CyclopusAETitles", {}, CommaText()};
    ConfigValue<QString> CSIUID_AETITLE{this, "DICOM", "CSIUID_AETITLE", {}, {KeptByDefaults}};
    ConfigValue<QString> CSIUID_ModalityCR{this, "DICOM", "CSIUID_ModalityCR", {}, {KeptByDefaults}};
    ConfigValue<QString> CSIUID_Manufacturer{this, "DICOM", "CSIUID_Manufacturer", {}, {KeptByDefaults}};
    ConfigValue<QString> RJOURNAL_AETITLE{this, "DICOM", "RJOURNAL_AETITLE", {}, {KeptByDefaults}};
    // Without an entry this is a null date: ask isValid() before calculating with it.
    ConfigValue<QDate> RJOURNAL_StartDate{this, "DICOM", "RJOURNAL_StartDate", {}, {KeptByDefaults}};

protected:
    // The user name and the password above are among the values of this file.
    bool HoldsSecrets() const override { return true; }

private:
    // Static, because the initializers of the members above call them while the object is still
    // being made.
    static ConfigRules<QString> FolderWithSlash();
    static ConfigRules<QStringList> CommaText();
};

TDicomserviceConfig& DicomserviceConfig();
