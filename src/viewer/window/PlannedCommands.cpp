#include "viewer/window/PlannedCommands.h"

std::vector<Command> PlannedCommands()
{
    using enum CommandNeeds;
    struct Row
    {
        std::string_view guid;
        const char* name;
        const char* category;
        int caption;
        const char* icon;
        CommandNeeds needs = Nothing;
    };
    static constexpr Row kRows[] = {
        // Patients and studies
        {"{515E976E-5226-4E29-82A8-512685364918}", "actShowQueryDialog", "Windows", 1304, "view-list-tree"},
        {"{5D7AE429-BBC9-4832-AF51-561EC23B34CA}", "actShowRJournal", "Windows", 12200, "view-pim-journal"},
        {"{E7643C9B-04E2-4FB2-8B58-7AE8DF29618B}", "actShowPasswordList", "Windows", 13626, "password-copy"},
        {"{76DC6090-67F6-411C-B370-AE11A8722AF7}", "cmdShowSRCreateForm", "Windows", 5028, "office-report",
            Image},

        // Images in and out
        {"{62AC4263-41B8-48F9-B2AC-4F736C28A2B1}", "actImportDirectory", "ImportExport", 10508,
            "document-import"},
        {"{DD34C53F-9722-4FEA-A062-DD74ABD63F16}", "actExportSelected", "GUI", 2533, "document-export",
            Image},
        {"{BF63F83C-6207-4863-B636-098088738FEB}", "actShowEmailForm", "Windows", 12238, "mail-send", Image},
        {"{811E2274-0799-4B89-93B4-B2896471C206}", "actSendFilteredImagesDirectly", "Windows", 12215,
            "document-send", Image},
        {"{05181DFE-503F-4899-A1C7-989BA1823A7D}", "btnExportFocusAsAvi", "ImportExport", 50567,
            "videoclip-amarok", Image},
        {"{9AD6E6D0-821B-4299-B982-BF40B59B7D76}", "actExportToAku", "ImportExport", 11608, "animal", Image},
        {"{CC990E6B-091A-4A58-AAA4-57A8ECC532C8}", "actCreateAkuWordReport", "ImportExport", 11610,
            "documentation", Image},

        // The active image
        {"{5EC4DE2B-A853-4031-9880-E8B8EF602D3E}", "actShowHeaderInspector", "Windows", 10630, "documentinfo",
            Image},

        // Hanging protocols
        {"{83C9DFF9-8469-4A1C-AA1F-E9B99151051F}", "actShowHPManagerForm", "GUI", 10595, "view-media-config"},
        {"{39EC6C82-B0AB-4516-A687-AB9BBF9F0C4C}", "actEasyCaptureHPLayout", "GUI", 50568, "view-group"},
        {"{47BB6AA9-2716-4407-8DA1-542055C5910F}", "cmdPreviousHPLayout", "GUI", 50569, "go-first-view"},
        {"{609E5CEA-D802-4345-B69C-1D24A8D5537D}", "cmdNextHPLayout", "GUI", 50570, "go-last-view"},

        // The program
        {"{723A2A1E-F733-4DBD-B00B-B11EFDC65BAA}", "actSetup", "GUI", 1427, "configure"},
        {"{77F430BA-0C52-4E00-814F-9E97DBFE2ABE}", "actDBDeleteLog", "GUI", 10900, "edit-clear-history"},
        {"{831D5B4A-C484-4A5D-9C67-CE5476B17B26}", "cmdDBIntegrityCheck", "GUI", 50571, "database-index"},
    };
    std::vector<Command> commands;
    for (const Row& row : kRows)
        commands.push_back({.guid = row.guid,
            .name = row.name,
            .category = row.category,
            .caption = row.caption,
            .icon = row.icon,
            .needs = row.needs});
    return commands;
}
