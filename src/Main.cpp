#include "acquisition/drivers/ScannerDriver.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Translation.h"
#include "frame/gui/DoubleClickGuard.h"
#include "frame/gui/SlipGuard.h"
#include "frame/gui/TypingGuard.h"
#include "frame/startup/Edition.h"
#include "frame/startup/InstanceChannel.h"
#include "frame/startup/StartPicture.h"
#include "platform/Exception.h"
#include "platform/Version.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QApplication>
#include <QFileInfo>
#include <QSplashScreen>
#include <QTextStream>

#include <cstdio>
#include <cstdlib>

namespace {

// The last net: an exception that left a handler is shown, and the program goes on.
class TApplication : public QApplication
{
public:
    using QApplication::QApplication;

    bool notify(QObject* receiver, QEvent* event) override
    {
        try {
            return QApplication::notify(receiver, event);
        } catch (...) {
            ReportException();
            return false;
        }
    }
};

// The words of the command line that aren't names of files.
bool TakeSwitches(QStringList& arguments)
{
    if (arguments.removeAll(QStringLiteral("--version")) > 0) {
        QTextStream(stdout) << "Korvu Diagnostic Workstation " << kProgramVersion << " Build "
                            << kProgramBuild << "\n";
        return false;
    }
    const qsizetype found = arguments.removeIf([](const QString& a) {
        return QString(a).remove('/').compare(QLatin1String("translation"), Qt::CaseInsensitive) == 0;
    });
    if (found > 0)
        TTranslation::SetTranslationMode(true);
    return true;
}

std::optional<InstanceRequest> RequestOf(const QString& message)
{
    if (message == QLatin1String("WM_IMPORTFILE"))
        return InstanceRequest::Import;
    if (message == QLatin1String("Received"))
        return InstanceRequest::Received;
    return IsScannerMessage(message) ? std::optional(InstanceRequest::ScannerMessage) : std::nullopt;
}

// What is imported is taken from its place: nothing else may be.
bool IsDicomImage(const QString& file)
{
    try {
        TDicomObject object;
        object.LoadFromFile(file);
        return object.Data().HasValue(tag::SOPInstanceUID);
    } catch (const Exception&) {
        return false;
    }
}

// Another program tells the running workstation something: "--message WM_VARIAN 0 1" that a scanner has an
// image, "--message WM_IMPORTFILE scan.dcm" to store one. Succeeds when the workstation has taken it over.
std::optional<int> SendMessage(int argc, char* argv[])
{
    if (argc < 2 || std::string_view(argv[1]) != "--message")
        return {};
    const QCoreApplication application(argc, argv); // no window
    QStringList message = QCoreApplication::arguments().sliced(2);
    const auto refuse = [](const QString& reason) {
        QTextStream(stderr) << reason << "\n";
        return EXIT_FAILURE;
    };
    const auto request = RequestOf(message.value(0));
    if (!request)
        return refuse(QStringLiteral("There is no message \"%1\".").arg(message.value(0)));
    if (request != InstanceRequest::ScannerMessage)
        message.removeFirst();
    constexpr int kReceivedFile = 5; // behind the keys of the image
    if (request == InstanceRequest::Received && !message.value(kReceivedFile).isEmpty())
        message[kReceivedFile] = QFileInfo(message[kReceivedFile]).absoluteFilePath();
    if (request == InstanceRequest::Import) {
        if (message.isEmpty())
            return refuse(QStringLiteral("No file is named."));
        for (QString& file : message)
            if (file = QFileInfo(file).absoluteFilePath(); !IsDicomImage(file))
                return refuse(QStringLiteral("%1 can't be read, or is no DICOM image.").arg(file));
    }
    return TInstanceChannel::Send(*request, message)
        ? EXIT_SUCCESS
        : refuse(QStringLiteral("No workstation runs here, or it can't take this over."));
}

// One image pixel is one screen pixel, whatever scale the desktop has. The letters follow its resolution.
void ShowPixelsAsTheyAre()
{
    qputenv("QT_ENABLE_HIGHDPI_SCALING", "0");
    for (const char* scale : {"QT_SCALE_FACTOR", "QT_SCREEN_SCALE_FACTORS"})
        qunsetenv(scale);
    // Wayland scales what a program paints.
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM") && qEnvironmentVariableIsSet("DISPLAY"))
        qputenv("QT_QPA_PLATFORM", "xcb");
}

int Run(int argc, char* argv[])
{
    if (const auto sent = SendMessage(argc, argv))
        return *sent;
    ShowPixelsAsTheyAre();
    TApplication application(argc, argv);
    TApplication::setQuitOnLastWindowClosed(false);
    const TTypingGuard typing;
    const TDoubleClickGuard clicks;
    const TSlipGuard slips;
    SetMessageTitle(Edition().applicationTitle);

    QStringList files = TApplication::arguments().mid(1);
    if (!TakeSwitches(files))
        return 0;
    for (QString& file : files)
        file = QFileInfo(file).absoluteFilePath();

    try {
        TInstanceChannel channel;
        if (!channel.ListenOrSend(InstanceRequest::Open, files))
            return 0;

        TMainForm mainForm;
        channel.SetReceiver([&](InstanceRequest request, const QStringList& values) {
            return mainForm.TakeRequest(request, values);
        });
        StepList steps = WorkstationSteps(mainForm);
        std::unique_ptr<QSplashScreen> picture;
        steps.Start([&] { picture = ShowStartPicture(); });
        picture.reset();
        if (!files.isEmpty())
            mainForm.TakeRequest(InstanceRequest::Open, files);
        else if (!HasImages())
            ShowPatientList();
        const int result = TApplication::exec();
        steps.Stop();
        return result;
    } catch (const EAbort&) {
        return 0;
    } catch (...) {
        ReportException();
        return 1;
    }
}

}

int main(int argc, char* argv[])
{
    const int result = Run(argc, argv);
    // A thread that waited for a silent server may wake up only now: it finds all that it uses.
    std::fflush(nullptr);
    std::_Exit(result);
}
