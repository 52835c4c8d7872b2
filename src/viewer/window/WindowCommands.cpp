/*
 * Builds the table of commands for the window and the program, pairing the identity and texts of a
 * command with the function that runs it. These functions get a CommandContext and take from it
 * the window to act on or to use as a dialog's parent, while services such as the image import are
 * looked up at the moment the command runs. Two entries depend on files in the program's folder,
 * which are looked for while the table is built.
 */
#include "viewer/window/WindowCommands.h"

#include "data/codecs/PictureFormats.h"
#include "filters/ToolWindow.h"
#include "foundation/log/LogAdapter.h"
#include "foundation/log/LogForm.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/gui/SingleWindow.h"
#include "frame/services/ServiceAccessors.h"
#include "frame/startup/AboutDialog.h"
#include "frame/users/UserDialogs.h"
#include "interfaces/PatientLists.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/ViewPort.h"
#include "viewer/inspector/HeaderInspector.h"
#include "viewer/studies/ImageImport.h"
#include "viewer/window/ContainerInfo.h"
#include "viewer/window/ViewerWindow.h"

#include <QDesktopServices>
#include <QFileDialog>
#include <QPointer>
#include <QProcess>
#include <QUrl>

namespace {

// The choices of the file dialog: "All (*);;Dicom (*.dcm);;JPEG (*.jpg *.jpeg)".
QString FileKinds()
{
    QString kinds = QStringLiteral("All (*);;Dicom (*.dcm)");
    // Formats without the read flag are left out. The star in the pattern serves the first
    // extension and the separator brings one for each further extension, so .jpg and .jpeg become
    // "*.jpg *.jpeg".
    for (const PictureFormat& format : PictureFormats())
        if (format.read)
            kinds += QStringLiteral(";;%1 (*%2)")
                         .arg(QLatin1String(format.name), format.extensions.join(QStringLiteral(" *")));
    return kinds;
}

TViewerWindow& WindowOf(const CommandContext& context)
{
    return dynamic_cast<TViewerWindow&>(context.window);
}

void ChooseFiles(const CommandContext& context)
{
    TViewerInternalConfig& config = ViewerInternalConfig();
    const QStringList files =
        QFileDialog::getOpenFileNames(context.window.GetWidget(), {}, config.LastOpenDirectory, FileKinds());
    // A cancelled dialog gives an empty list, and the remembered folder then stays as it was.
    if (files.isEmpty())
        return;
    // The folder alone is kept, /images/a.dcm giving /images, and it is saved before the import,
    // so it is remembered whatever becomes of the files.
    config.LastOpenDirectory = QFileInfo(files.first()).path();
    config.SaveToDefaultFile();
    if (const auto lists = FindService<IPatientLists>())
        lists->GiveWay(context.window);
    RequireService<IImageImport>("IImageImport")->Open(files, context.window);
}

void OpenWindow(const CommandContext&)
{
    const auto windows = GetViewerWindows();
    IViewerWindow& window = windows->CreateViewerWindow();
    // The tag is padded to two digits: 1 gives Window01 and 12 gives Window12. As tags are reused,
    // so is the name of a closed window.
    window.SetWindowName(QStringLiteral("Window%1").arg(window.GetWindowTag(), 2, 10, QLatin1Char('0')));
    window.Show();
}

// Works in the window that the active image belongs to.
void SwitchFullScreen(const CommandContext& context)
{
    // The view is used without a null check, so the command needs an image, as its table entry
    // says. A view without a viewport, or a grid whose owner is another kind of window, leads to
    // no action.
    IViewPort* const viewPort = context.view->GetViewPort();
    const ISeriesGrid* grid = viewPort ? viewPort->GetSeriesArea()->GetSeriesGrid() : nullptr;
    if (auto* window = grid ? dynamic_cast<TViewerWindow*>(grid->GetOwner()) : nullptr)
        window->SwitchFullScreen(dynamic_cast<TViewPort&>(*viewPort));
}

// The first window ends the program.
void Exit(const CommandContext&)
{
    // Position 0 is the oldest window still open, whichever one the command came from.
    if (IViewerWindow* window = GetViewerWindows()->GetWindow(0))
        window->Close();
}

void ShowLog(const CommandContext& context)
{
    // One form serves all windows. It deletes itself when closed, which sets the QPointer to null,
    // so that the next call makes a new form instead of using a dead one.
    static QPointer<TLogForm> form;
    // The channels come from TLogAdapter itself, so with no log service, or one of another class,
    // the command does nothing.
    const auto log = std::dynamic_pointer_cast<TLogAdapter>(FindService<ILogMessage>());
    if (!log)
        return;
    if (!form) {
        form = new TLogForm(log->Channels(), context.window.GetWidget());
        form->setAttribute(Qt::WA_DeleteOnClose);
    }
    ShowFor(context.window.GetWidget(), *form);
}

template <class Dialog> void Execute(const CommandContext& context)
{
    Dialog(context.window.GetWidget()).exec();
}

// Programs and manuals that come from elsewhere and may lie in the program's folder.
template <class Open> Command OutsideFile(const QString& name, Command command, Open open)
{
    const QString path = GetExeDir() + name;
    // Without the file, run stays as the caller left it, which is unset for both entries below.
    // The path is captured by copy because the command outlives this function.
    if (QFileInfo(path).isFile())
        command.run = [=](const CommandContext&) { open(path); };
    return command;
}

}

std::vector<Command> WindowCommands()
{
    // Designated initializers must follow the order in which Command declares its fields; those
    // left out keep their defaults. The layout command asks IsEditing both to switch to the
    // opposite state and to show its check mark, so it stores no state of its own.
    return {
        {.guid = "{A28E6466-F69B-417D-BA8E-22BC7B78924C}",
            .name = "actOpenFiles",
            .category = "ImportExport",
            .caption = text::OpenFiles,
            .icon = "document-open",
            .keys = "Ctrl+O",
            .run = ChooseFiles},
        {.guid = "{ABC94524-96AD-49DC-8B2F-DB4B7E53C5E5}",
            .name = "actNewWindow",
            .category = "GUI",
            .caption = text::NewWindow,
            .icon = "window-new",
            .keys = "Ctrl+N",
            .run = OpenWindow},
        {.guid = "{594EE682-33BD-40DC-81F7-1C433D3D0FDB}",
            .name = "actExit",
            .category = "GUI",
            .caption = text::Exit,
            .icon = "application-exit",
            .keys = "Ctrl+Q",
            .run = Exit},
        {.guid = "{086EA02B-D5A5-4F7D-9409-56B530D00A58}",
            .name = "actFullScreen",
            .category = "Zoom",
            .caption = text::FullScreen,
            .hint = text::FullScreenHint,
            .icon = "view-fullscreen",
            .needs = CommandNeeds::Image,
            .run = SwitchFullScreen},
        {.guid = "{9EFB0163-264F-43A7-97DF-A0CC666E2A8F}",
            .name = "actCustomize",
            .category = "GUI",
            .caption = text::EditLayout,
            .icon = "configure-toolbars",
            .run = [](const CommandContext& c) { WindowOf(c).SetEditing(!WindowOf(c).IsEditing()); },
            .isChecked = [](const CommandContext& c) { return WindowOf(c).IsEditing(); }},
        {.guid = "{A4916DCA-4F70-410F-808A-C40E8A731210}",
            .name = "actUserAccountsDlg",
            .category = "GUI",
            .caption = text::UserAccounts,
            .icon = "system-users",
            .run =
                [](const CommandContext& c) {
                    // Execute can't serve here, because the title has to be set between
                    // construction and exec.
                    TUserAccountsDlg accounts(c.window.GetWidget());
                    accounts.setWindowTitle(Text(text::UserAccounts));
                    accounts.exec();
                }},
        {.guid = "{5EC4DE2B-A853-4031-9880-E8B8EF602D3E}",
            .name = "actShowHeaderInspector",
            .category = "Windows",
            .caption = text::DICOMHeader,
            .icon = "documentinfo",
            .needs = CommandNeeds::Image,
            .run =
                [](const CommandContext& c) {
                    SwitchToolWindow<THeaderInspectorForm>(*c.window.GetWidget());
                }},
        {.guid = "{79F7D2CF-B450-440E-9DC3-53AD6CC5A2E3}",
            .name = "actLog",
            .category = "GUI",
            .caption = text::LogCommand,
            .hint = text::LogHint,
            .icon = "viewlog",
            .run = ShowLog},
        {.guid = "{B1E0D927-9613-4467-A557-96E263F99A34}",
            .name = "DataContainerInfo",
            .category = "GUI",
            .caption = text::WhatIsLoaded,
            .icon = "view-list-tree",
            .run = Execute<TContainerInfo>},
        OutsideFile(QStringLiteral("HelpPat-CD.chm"),
            {.guid = "{40C8B801-6C97-4224-A1A4-444EB7429BD0}",
                .name = "btnShowHelp",
                .category = "GUI",
                .caption = text::Help,
                .icon = "help-contents",
                .keys = "F1"},
            [](const QString& path) { QDesktopServices::openUrl(QUrl::fromLocalFile(path)); }),
        OutsideFile(QStringLiteral("OnlineSupport.exe"),
            {.guid = "{9D1526A4-1105-4E21-8B63-B5B0F72FAEF7}",
                .name = "btnOnlineSupport",
                .category = "GUI",
                .caption = text::RemoteSupport,
                .icon = "system-users"},
            [](const QString& path) { QProcess::startDetached(path, {path}); }),
        {.guid = "{B4060A8F-E869-4E1D-9DC8-5735979E2D6E}",
            .name = "btnAbout",
            .category = "GUI",
            .caption = text::AboutThisProgram,
            .icon = "help-about",
            .run = Execute<TAboutDialog>},
    };
}
