/*
 * Announces the browser's services, settings page and commands to the rest of the program. The
 * commands are data: each names its texts and icon, what must be open for it, and a function that
 * gets the window and view at the time of the call. The small helpers above the table are such
 * functions or conditions. Nothing is opened while registering, apart from the objects made for
 * the services, so a dialog comes about when its command runs.
 */
#include "browser/RegisterBrowser.h"

#include "browser/BrowserTexts.h"
#include "browser/archive/ArchiveForm.h"
#include "browser/correct/PatientCommands.h"
#include "browser/discs/PasswordListForm.h"
#include "browser/discs/PatientCDConfirmForm.h"
#include "browser/examination/AKU.h"
#include "browser/import/DirImportForm.h"
#include "browser/query/PatientLists.h"
#include "browser/queue/SendStudies.h"
#include "browser/queue/SendViews.h"
#include "browser/reports/SRCreateForm.h"
#include "browser/rules/RulesPage.h"
#include "browser/stations/ServerListFormDB.h"
#include "browser/tools/DBDeleteLogForm.h"
#include "browser/tools/InteractiveSQLForm.h"
#include "browser/tools/MoveToDatabaseForm.h"
#include "browser/tools/RJournalListForm.h"
#include "foundation/identity/DicomIdfrs.h"
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "interfaces/MadePicture.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

namespace {

// Serves dialogs that need no more than a parent. An instance such as Execute<TRJournalListForm>
// fits straight into the run field of a command, and a dialog with further arguments needs a
// lambda instead.
template <class Dialog> void Execute(const CommandContext& context)
{
    // The dialog is a temporary: exec returns once it is closed, and it is destroyed at the end of
    // this statement. So nothing may keep a pointer to it.
    Dialog(context.window.GetWidget()).exec();
}

// What was computed from a series has no file.
bool HasFile(const CommandContext& context)
{
    // Without a view the answer is true, and the order of the test keeps the null pointer from
    // being used. So this condition alone doesn't promise that there is a view; a command that
    // must have one says so through its needs.
    return !context.view || !Supports<IMadePicture>(context.view->GetImageItem());
}

void CopyActiveStudy(const CommandContext& context)
{
    // The view is used without a test, so this may only run for a command whose needs ask for a
    // stored study, as cmdMoveToDatabase does.
    const TDicomIdfrs study = TDicomIdfrs::CreateForItem(*context.view->GetDataItem());
    // The dialog takes a list of studies, here with the active one as its single entry. Patient
    // and study number both come from the identifiers of the shown item.
    TMoveToDatabaseForm::Execute(
        {{.patient = study.GetPatient(), .studyInstanceUID = study.GetStudyInstanceUID()}},
        context.window.GetWidget());
}

}

void RegisterBrowser()
{
    // Shared by the registered service and the command that toggles the lists, so both work on the
    // same object. The lambda holds its own share and keeps it alive as long as the command
    // exists.
    const auto lists = std::make_shared<TPatientLists>();
    // Registered under the interface, so others find it without knowing the class behind it. The
    // command below uses the class itself.
    TPluginServices::Instance().Register<IPatientLists>(lists);
    TPluginServices::Instance().Register(UnfinishedSending());
    AddPages({RulesPage()});
    GetPluginManager()->AddCommands(PatientCommands());
    // An entry whose function dereferences the view, such as CopyActiveStudy or SendViewerImages,
    // must state needs that guarantee one; ExportToAku gets the pointer itself. The fields have to
    // stand in the order in which the command type declares them, as C++ demands for designated
    // initializers, and those left out take their defaults. HasFile is an additional condition for
    // adding to a patient disc and for sending images, and bars both for a computed picture. Each
    // guid and name occurs once in this table, so a copied entry needs new ones.
    GetPluginManager()->AddCommands({
        {.guid = "{515E976E-5226-4E29-82A8-512685364918}",
            .name = "actShowQueryDialog",
            .category = "Windows",
            .caption = text::PatientList,
            .icon = "view-list-tree",
            .run = [lists](const CommandContext& c) { lists->Toggle(c.window); }},
        {.guid = "{31F35347-59D5-4AB3-857D-D3A1AC07BEB9}",
            .name = "actShowStationList",
            .category = "Windows",
            .caption = text::StationsCommand,
            .hint = text::StationsHint,
            .icon = "network-server",
            .run = [](const CommandContext& c) { ShowStationList(c.window.GetWidget()); }},
        {.guid = "{62AC4263-41B8-48F9-B2AC-4F736C28A2B1}",
            .name = "actImportDirectory",
            .category = "ImportExport",
            .caption = text::ImportAFolder,
            .icon = "document-import",
            .run = [](const CommandContext& c) { ShowDirImport(c.window.GetWidget()); }},
        {.guid = "{02469253-CC53-48C4-BE61-04CA34A31B12}",
            .name = "cmdShowArchiveForm",
            .category = "Windows",
            .caption = text::Archive,
            .icon = "tools-media-optical-burn",
            .run = [](const CommandContext& c) { ShowArchive(c.window.GetWidget()); }},
        {.guid = "{60155AEB-71B7-4F62-A080-024F578FC10E}",
            .name = "actAddImageToPatientCD",
            .category = "Windows",
            .caption = text::AddToPatientDisc,
            .icon = "media-optical",
            .run = AddToPatientDisc,
            .isPossible = HasFile},
        {.guid = "{E7643C9B-04E2-4FB2-8B58-7AE8DF29618B}",
            .name = "actShowPasswordList",
            .category = "Windows",
            .caption = text::PasswordsOfPatientDiscs,
            .icon = "password-copy",
            .run = [](const CommandContext& c) { ShowPasswordList(c.window.GetWidget()); }},
        {.guid = "{FC0856F0-E1FA-49F9-931A-C502A2B9DEDD}",
            .name = "cmdMoveToDatabase",
            .category = "Windows",
            .caption = text::CopyToDatabase,
            .icon = "edit-copy",
            .needs = CommandNeeds::StoredStudy,
            .run = CopyActiveStudy},
        {.guid = "{76DC6090-67F6-411C-B370-AE11A8722AF7}",
            .name = "cmdShowSRCreateForm",
            .category = "Windows",
            .caption = text::CreateReport,
            .icon = "office-report",
            .needs = CommandNeeds::StoredStudy,
            .run = [](const CommandContext& c) { WriteTextReport(c.window); }},
        {.guid = "{9AD6E6D0-821B-4299-B982-BF40B59B7D76}",
            .name = "actExportToAku",
            .category = "ImportExport",
            .caption = text::PrePurchaseExamination,
            .icon = "animal",
            .needs = CommandNeeds::StoredStudy,
            .run = [](const CommandContext& c) { ExportToAku(c.view); }},
        {.guid = "{CC990E6B-091A-4A58-AAA4-57A8ECC532C8}",
            .name = "actCreateAkuWordReport",
            .category = "ImportExport",
            .caption = text::PrePurchaseReport,
            .icon = "documentation",
            .needs = CommandNeeds::StoredStudy,
            .run = [](const CommandContext& c) { CreateAkuWordReport(*c.view, c.window); }},
        {.guid = "{5D7AE429-BBC9-4832-AF51-561EC23B34CA}",
            .name = "actShowRJournal",
            .category = "Windows",
            .caption = text::ExposureJournal,
            .icon = "view-pim-journal",
            .run = Execute<TRJournalListForm>},
        {.guid = "{77F430BA-0C52-4E00-814F-9E97DBFE2ABE}",
            .name = "actDBDeleteLog",
            .category = "GUI",
            .caption = text::DeletedData,
            .icon = "edit-clear-history",
            .run = Execute<TDBDeleteLogForm>},
        {.guid = "{831D5B4A-C484-4A5D-9C67-CE5476B17B26}",
            .name = "cmdDBIntegrityCheck",
            .category = "GUI",
            .caption = text::DatabaseConsole,
            .icon = "database-index",
            .run = Execute<TInteractiveSQLForm>},
        {.guid = "{B0C6E0B4-5D0F-4A55-8E0B-6C1E2B7D9A31}",
            .name = "actShowSendQueue",
            .category = "Windows",
            .caption = text::SendQueue,
            .hint = text::SendQueueHint,
            .icon = "mail-queue",
            .run = [](const CommandContext&) { ShowSendQueue(); }},
        {.guid = "{811E2274-0799-4B89-93B4-B2896471C206}",
            .name = "actSendFilteredImagesDirectly",
            .category = "Windows",
            .caption = text::SendImagesCommand,
            .icon = "document-send",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { SendViewerImages(*c.view, c.window.GetWidget()); },
            .isPossible = HasFile},
    });
}
