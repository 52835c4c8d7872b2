/*
 * Hands the files of chosen radiographs to an external program and locks the viewer windows until
 * it ends. StitchImages collects the views, ChooseForStitching picks their files, CanBeStitched
 * tells the user why a choice is refused, and RunWhileWindowsWait starts the process without
 * blocking. The process is remembered in a variable that TStitching looks at when it is asked
 * whether the work may end.
 */
#include "viewer/exchange/Stitching.h"

#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/PatientViews.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"
#include "viewer/ViewerTexts.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QPointer>
#include <QProcess>
#include <QWidget>

namespace {

constexpr int kMostImages = 4;

QPointer<QProcess> running; // only one: the windows wait for it

class TStitching : public IUnfinishedWork
{
public:
    QString GetServiceName() const override { return QStringLiteral("Stitching"); }
    bool MayEnd() override
    {
        // The pointer becomes null by itself once the process object is deleted; between the end
        // of the program and that moment its state tells. The user is asked only while the program
        // is starting or running.
        return !running || running->state() == QProcess::NotRunning
            || AskYesNo(Text(text::StitchingStillRuns));
    }
};

void LogRefusal(const QString& text)
{
    LogWarning(QStringLiteral("Stitching"), text);
}

// False, and the user is told, when these can't be stitched.
bool CanBeStitched(const StitchingChoice& choice)
{
    if (choice.files.size() > kMostImages) {
        LogRefusal(QStringLiteral("Too many images for stitching selected (only 4 supported)!"));
        ShowMessage(Text(text::StitchingTooMany), MessageKind::Error);
    } else if (choice.files.size() < 2 && choice.hasOthers) {
        // Others matter only when fewer than two radiographs are left: two CR images and a
        // selected CT pass, and the CT is left out.
        LogRefusal(QStringLiteral("Invalid image types! Only CR, DX and DR images are valid for stitching!"));
        ShowMessage(Text(text::StitchingModalities), MessageKind::Error);
    } else if (choice.files.size() < 2) {
        LogRefusal(QStringLiteral("Too few images for stitching selected!"));
        ShowMessage(Text(text::StitchingTooFew), MessageKind::Error);
    } else {
        return true;
    }
    return false;
}

}

StitchingChoice ChooseForStitching(const std::vector<std::shared_ptr<IViewItem>>& views)
{
    static const QStringList kRadiographs{QStringLiteral("CR"), QStringLiteral("DX"), QStringLiteral("DR")};
    StitchingChoice choice;
    for (const auto& view : views) {
        const auto image = view->GetImageItem();
        if (!image)
            continue;
        if (!kRadiographs.contains(image->GetModality().trimmed()))
            choice.hasOthers |= view->GetSelected();
        else if (!choice.files.contains(image->GetFileName()))
            choice.files << image->GetFileName();
    }
    return choice;
}

void RunWhileWindowsWait(const QString& program, const QStringList& arguments)
{
    LogInformation(QStringLiteral("Stitching"),
        QStringLiteral("Executing external Application. App = %1  CmdLine = %2  WorkDir = \"%3\"")
            .arg(program, arguments.join(u' '), QFileInfo(program).path()));
    // The application owns the process, and QProcess kills a program that still runs when it is
    // destroyed.
    auto* process = new QProcess(QCoreApplication::instance());
    running = process;
    // Nobody reads the output; without this it would pile up in memory.
    process->setStandardOutputFile(QProcess::nullDevice());
    process->setStandardErrorFile(QProcess::nullDevice());
    const auto end = [process] {
        process->deleteLater();
        if (const auto windows = FindService<IViewerWindows>()) // else the program ends
            windows->EnableAll();
    };
    QObject::connect(process, &QProcess::finished, process, end);
    QObject::connect(process, &QProcess::errorOccurred, process, [=](QProcess::ProcessError error) {
        // After a failed start no finished signal comes, so the windows must be enabled here. A
        // crash is followed by finished, which does it then.
        if (error != QProcess::FailedToStart)
            return; // the program was started: it ends later, or goes on
        end();
        ShowMessage(QStringLiteral("Cannot start program : \"%1\" %2").arg(program, arguments.join(u' ')),
            MessageKind::Error);
    });
    // Before the start, because a failure can be reported from within start: the other way round
    // the windows would be disabled after the handler had enabled them, and stay so.
    GetViewerWindows()->DisableAll();
    process->start(program, arguments);
}

std::shared_ptr<IUnfinishedWork> UnfinishedStitching()
{
    return std::make_shared<TStitching>();
}

void StitchImages()
{
    PatientViews chosen = CollectPatientViews();
    if (!ConfirmWithoutOthers(chosen))
        return;
    // With one or no view there is nothing to join, so all that are on the screen are taken.
    if (chosen.views.size() < 2)
        chosen = CollectPatientViews(false);
    StitchingChoice choice = ChooseForStitching(chosen.views);
    if (!CanBeStitched(choice))
        return;
    choice.files.removeIf([](const QString& file) { return !QFileInfo::exists(file); });
    if (choice.files.isEmpty())
        return;

    const QString program = GetApplication()->GetMainDir() + QStringLiteral("Stitching.exe");
    if (!QFileInfo(program).isFile())
        return ShowMessage(Text(text::ExternalProgramNotFound).arg(program), MessageKind::Error);
    IViewerWindow* const main = GetViewerWindows()->GetWindow(0);
    // The handle of the first viewer window goes last, as a decimal number after the file names.
    RunWhileWindowsWait(program, choice.files << QString::number(main->GetWidget()->winId()));
}
