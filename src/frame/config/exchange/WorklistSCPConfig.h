#pragma once

#include "frame/config/exchange/GDTConfig.h"
#include "frame/config/exchange/IntegrationConfig.h"

// The worklist provider that serves the practice's software through exchange folders. It runs in the DICOM
// service program.
class TWorklistSCPConfig : public TIntegrationConfig
{
public:
    TWorklistSCPConfig();

    ConfigValue<bool> WriteResponseActive{this, "WORKLIST_SCP_GENERAL", "WriteResponseActive", false};
    ConfigValue<int> CheckResponseInterval{
        this, "WORKLIST_SCP_GENERAL", "CheckResponseInterval", 10, {.limit = Clamp(1, 3600)}};
    ConfigValue<int> StudyClosetimeout{
        this, "WORKLIST_SCP_GENERAL", "StudyClosetimeout", 10, {.limit = Clamp(1, 1440)}};
    ConfigValue<int> StudyRemovetimeout{
        this, "WORKLIST_SCP_GENERAL", "StudyRemovetimeout", 1, {.limit = Clamp(1, 30)}};
    ConfigValue<int> IngnoreImagesOlderThanHours{
        this, "WORKLIST_SCP_GENERAL", "IngnoreImagesOlderThanHours", 72, {.limit = AtLeast(0)}};
    ConfigValue<QString> GDT_Outputfilename{this, "WORKLIST_SCP_GENERAL", "GDT_Outputfilename",
        QStringLiteral("Response.gdt"), {.limit = Trimmed}};
    ConfigValue<bool> Use6305ForResponse{
        this, "WORKLIST_SCP_GENERAL", "Use6305ForResponse", false, {NotWritten}};
    ConfigValue<bool> WriteMultipleResponseFiles{
        this, "WORKLIST_SCP_GENERAL", "WriteMultipleResponseFiles", false, {NotWritten}};

    // Nothing here reads these: they are kept for the files of older installations.
    ConfigValue<int> MaxWorklistItemAge{
        this, "WORKLIST_SCP_GENERAL", "MaxWorklistItemAge", 0, {.limit = Clamp(0, 30)}};
    ConfigValue<bool> WriteResponseImmediatly{this, "WORKLIST_SCP_GENERAL", "WriteResponseImmediatly", false};
    ConfigValue<int> RequestedProcedureDescriptionField{this, "WORKLIST_SCP_GENERAL",
        "RequestedProcedureDescriptionField", 0, {.flags = ReadOnly, .missing = 7000}};
};

TWorklistSCPConfig& WorklistSCPConfig();

// The GDT exchange of that provider, with what a worklist entry holds when the GDT file doesn't say.
class TWorklistSCPGDTConfig : public TGDTConfig
{
public:
    TWorklistSCPGDTConfig();

    ConfigValue<QString> ScheduledStationAE{this, "WORKLIST_SCP_DEFAULT", "ScheduledStationAE"};
    ConfigValue<QString> Modality{this, "WORKLIST_SCP_DEFAULT", "Modality"};
    ConfigValue<QString> ScheduledPerformingPhysician{
        this, "WORKLIST_SCP_DEFAULT", "ScheduledPerformingPhysician"};
    ConfigValue<QString> ScheduledProcedureStepDescription{
        this, "WORKLIST_SCP_DEFAULT", "ScheduledProcedureStepDescription"};
    ConfigValue<QString> RequestingPhysician{this, "WORKLIST_SCP_DEFAULT", "RequestingPhysician"};
    ConfigValue<QString> ReferringPhysician{this, "WORKLIST_SCP_DEFAULT", "ReferringPhysian"};
};

TWorklistSCPGDTConfig& WorklistSCPGDTConfig();
