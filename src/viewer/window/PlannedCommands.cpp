#include "viewer/window/PlannedCommands.h"

std::vector<Command> PlannedCommands()
{
    using enum CommandNeeds;
    struct Row
    {
        std::string_view guid;
        const char* name;
        const char* category;
        text::Number caption;
        const char* icon;
        CommandNeeds needs = Nothing;
    };
    static constexpr Row kRows[] = {
        // Patients and studies
        {"{E7643C9B-04E2-4FB2-8B58-7AE8DF29618B}", "actShowPasswordList", "Windows",
            text::PasswordsOfPatientDiscs, "password-copy"},

        // Images in and out
        {"{60155AEB-71B7-4F62-A080-024F578FC10E}", "actAddImageToPatientCD", "Windows",
            text::AddToPatientDisc, "media-optical", Image},

        // Panels
        {"{000DD02C-01F6-4B4A-84A8-4E077D4268FA}", "actShowVideo", "Panels", text::Video, "player-time"},

        // Into the document of a word processor that takes commands from outside
        {"{3CD63883-A159-4854-943A-EA76C89A6AB4}", "actWordInsertPatientname", "ImportExport",
            text::PatientName, "insert-text", Image},
        {"{411A7E31-4640-4BC5-917B-6253383B9DC6}", "actWordInsertPatientId", "ImportExport", text::PatientID,
            "insert-text", Image},
        {"{CE45DC64-37C1-41C7-9FAA-B35EED717C3A}", "actWordInsertDateOfBirth", "ImportExport",
            text::Birthdate, "insert-text", Image},
        {"{0FC15FCC-9323-4B02-A0BA-C0EE9177253D}", "actWordInsertStudyDescription", "ImportExport",
            text::StudyDescription, "insert-text", Image},
        {"{3F30A2C2-997A-40A0-827A-B46FB2458E43}", "actWordInsertSeriesDescription", "ImportExport",
            text::SeriesDescription, "insert-text", Image},
        {"{E9C970E9-A010-4D4F-8EB9-84B7BEA666FB}", "actWordInsertSeriesComment", "ImportExport",
            text::SeriesComment, "insert-text", Image},
        {"{3FCA9258-125E-4337-AD5B-11183A5DD6F9}", "actAcceptImageData", "ImportExport",
            text::UseImagesInReport, "insert-image", Image},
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
