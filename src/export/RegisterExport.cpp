/*
 * Tells the program about the settings page, the commands for letters and the commands for
 * pictures, films and mail. Nothing is exported here: each entry joins an identity, a caption and
 * an icon with a function that opens a form or starts an export. That function runs later, with
 * the view and window of the context it is given.
 */
#include "export/RegisterExport.h"

#include "export/ExportTexts.h"
#include "export/letter/LetterCommands.h"
#include "export/mail/EMailForm.h"
#include "export/pictures/ExportActive.h"
#include "export/pictures/ExportImagesForm.h"
#include "export/pictures/ExportSettingsPage.h"
#include "frame/actions/PluginManager.h"
#include "interfaces/DataItem.h"
#include "interfaces/MadePicture.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

namespace {

// False for an item that supports IMadePicture, which keeps such pictures out of the form for
// several images.
bool IsStoredImage(const CommandContext& context)
{
    return !Supports<IMadePicture>(context.view->GetImageItem());
}

// Neither the view nor its image is tested for null, so this may be asked only when an image is
// there. The command that uses it states that need.
bool IsFilm(const CommandContext& context)
{
    return context.view->GetImageItem()->IsMultiFrame();
}

}

void RegisterExport()
{
    AddPages({ExportSettingsPage()});
    GetPluginManager()->AddCommands(LetterCommands());
    // Named fields must follow the order of their declaration in the struct. An entry without
    // isPossible keeps the default of that field. The functions capture nothing, so they hold on
    // to no view.
    GetPluginManager()->AddCommands({
        {.guid = "{682E66E8-2A9D-4E44-B0BE-EB9C22745338}",
            .name = "actExportFocusImage",
            .category = "GUI",
            .caption = text::ExportTheActiveImage,
            .icon = "document-save-as",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { ExportPicture(c.view, c.window.GetWidget()); }},
        {.guid = "{DD34C53F-9722-4FEA-A062-DD74ABD63F16}",
            .name = "actExportSelected",
            .category = "GUI",
            .caption = text::ExportPicturesOrFilm,
            .icon = "document-export",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { TExportImagesForm(c.view, c.window.GetWidget()).exec(); },
            .isPossible = IsStoredImage},
        {.guid = "{05181DFE-503F-4899-A1C7-989BA1823A7D}",
            .name = "btnExportFocusAsAvi",
            .category = "ImportExport",
            .caption = text::ExportThisFilm,
            .icon = "videoclip-amarok",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { ExportFilm(c.view, c.window.GetWidget()); },
            .isPossible = IsFilm},
        {.guid = "{BF63F83C-6207-4863-B636-098088738FEB}",
            .name = "actShowEmailForm",
            .category = "Windows",
            .caption = text::EMail,
            .icon = "mail-send",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { TEMailForm(c.view, c.window.GetWidget()).exec(); }},
    });
}
