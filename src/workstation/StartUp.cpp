/*
 * Builds the list of named steps that bring the workstation up, many of them paired with a
 * function that undoes them. Services are registered first, then come texts, settings, factories
 * and the image store, then background work, login and the viewer window, and last the requests of
 * other programs, which need all of that. The steps find most objects through the service
 * registry; the others are held by shared pointers in the steps' lambdas and live as long as
 * these. The functions at the end ask about or use the running workstation, so they need the
 * services and the first window.
 */
#include "workstation/StartUp.h"

#include "acquisition/RegisterAcquisition.h"
#include "acquisition/run/Scanner.h"
#include "browser/RegisterBrowser.h"
#include "browser/archive/ArchiveRuns.h"
#include "browser/discs/PatientCDBurnThread.h"
#include "browser/examination/AKU.h"
#include "browser/query/MediaRequestorForm.h"
#include "browser/queue/SendStudies.h"
#include "browser/reports/Reports.h"
#include "browser/retrieves/LateImages.h"
#include "browser/retrieves/Retrieves.h"
#include "data/buffers/BufferAllocator.h"
#include "data/buffers/FilmFrames.h"
#include "data/codecs/PictureFormats.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/ScopeService.h"
#include "data/items/DicomDataFactory.h"
#include "database/connection/ViewerDM2.h"
#include "database/store/ImageStore.h"
#include "database/store/PictureFolder.h"
#include "database/store/SeriesThumbnails.h"
#include "database/store/StoreAccess.h"
#include "database/store/StoreChanges.h"
#include "export/RegisterExport.h"
#include "export/mail/MailProgram.h"
#include "filters/RegisterFilters.h"
#include "foundation/ini/IniFile.h"
#include "foundation/log/LogAdapter.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/services/ResourceCtrl.h"
#include "foundation/texts/ButtonTexts.h"
#include "foundation/texts/Translation.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/folders/OfflineCache.h"
#include "frame/config/folders/Paths.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/gui/GUIManager.h"
#include "frame/pages/RegisterPages.h"
#include "frame/services/ServiceAccessors.h"
#include "frame/startup/Skin.h"
#include "frame/users/LoginDialog.h"
#include "frame/users/UserAccounts.h"
#include "import/ImageImport.h"
#include "interfaces/PatientLists.h"
#include "platform/DataFolder.h"
#include "print/RegisterPrint.h"
#include "print/film/DicomPrinters.h"
#include "routing/RegisterRouting.h"
#include "routing/queue/SendQueueRunner.h"
#include "routing/rules/RuleRunner.h"
#include "viewer/RegisterViewer.h"
#include "viewer/cad/CADResults.h"
#include "viewer/grid/SeriesPlacement.h"
#include "viewer/studies/RequestLayout.h"
#include "viewer/studies/Thumbnails.h"
#include "viewer/views/CompanionFiles.h"
#include "viewer/views/DicomViewFactory.h"
#include "viewer/views/FilterThread.h"
#include "viewer/views/ViewRefresher.h"
#include "viewer/window/ViewerWindows.h"
#include "workstation/Folders.h"
#include "workstation/ImageReceiver.h"
#include "workstation/MainForm.h"

#include <QApplication>
#include <QDir>
#include <QDirIterator>
#include <QLockFile>
#include <QPointer>
#include <QSettings>

#include <sched.h>

namespace {

TPluginServices& Services()
{
    return TPluginServices::Instance();
}

// Called when memory runs short, so that a film can still be paged through.
void ReleaseUnusedPixels()
{
    // Both services are looked up at each call and may be absent, since memory can run short
    // before they are registered or after they have gone.
    if (const auto films = FindService<TFilmFrames>())
        films->ReleaseOthers();
    if (const auto allocator = FindService<IBufferAllocator>())
        allocator->ReleaseCachedBuffers();
}

void RegisterCoreServices()
{
    Services().Register<IApplication>(std::make_shared<TApplicationFolders>());
    const auto log = std::make_shared<TLogAdapter>();
    Services().Register<ILogMessage>(log);
    Services().Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
    Services().Register<TFilmFrames>(std::make_shared<TFilmFrames>());
    TPixelBlock::SetOnShortage(ReleaseUnusedPixels);
    Services().Register<IResourceCtrl>(std::make_shared<TResourceCtrl>());
    Services().Register<IDataContainer2>(std::make_shared<TDataContainer2>());
    Services().Register<IScopeService>(std::make_shared<TScopeService>());
    Services().Register<ISeriesPlacement>(std::make_shared<TSeriesPlacement>());
    Services().Register<IGUIManager>(std::make_shared<TGUIManager>());
    const auto windows = std::make_shared<TViewerWindows>();
    Services().Register<IViewerWindows>(windows);
    // The log keeps this callback, so a strong pointer would keep the windows alive as long as the
    // log. A message that comes after they have gone is just not shown in them.
    log->SetOnMessage([weak = std::weak_ptr(windows)] {
        if (const auto open = weak.lock())
            open->ShowErrors();
    });
    Services().Register<TPluginManager>(std::make_shared<TPluginManager>());
    Services().Register<TUserAccounts>(std::make_shared<TUserAccounts>());
    Services().Register<TFilterThreadV2>(std::make_shared<TFilterThreadV2>());
    Services().Register<TCompanionFiles>(std::make_shared<TCompanionFiles>());
}

void LoadTexts()
{
    const auto translation = std::make_shared<TTranslation>();
    Services().Register<ITranslation>(translation);
    if (!translation->LoadLanguage(DataPath(kLanguageFile)))
        ShowMessage(QStringLiteral("Language.dat not found."), MessageKind::Warning);
    // Qt doesn't take ownership of an installed translator; as a child of the application it is
    // deleted with it.
    QCoreApplication::installTranslator(new TButtonTexts(qApp));
}

// A user whose settings can't be read works with the defaults. He has to know that.
void CheckSettings()
{
    // The templates only supply the names: mid cuts their folder off the path, and the file of the
    // same relative path is read from the data folder. What is read is thrown away, as only a
    // failure matters here. Each file has a guard of its own, so one that can't be read doesn't
    // hide the next.
    QDirIterator files(kTemplateFolder, {QStringLiteral("*.ini")}, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext())
        Guarded([&] { TIniFile::Load(DataPath(files.next().mid(kTemplateFolder.size()))); });
}

// The order is that in which loaders ask the factories.
void RegisterFactories()
{
    RegisterCodecFactories();
    RegisterDicomDataFactory();
    Services().Register<IViewFactory>(std::make_shared<TDicomViewFactory>());
    RegisterPlanes();
    RegisterFilters();
    RegisterImport();
    RegisterRouting();
    RegisterPages();
    RegisterExport();
    RegisterPrint();
    RegisterBrowser();
    RegisterAcquisition();
    RegisterViewerCommands();
    Services().Register(std::make_shared<TViewRefresher>());
    Services().Register(std::make_shared<TCADResults>());
}

void RegisterImageStore(const std::shared_ptr<TImageStore>& store)
{
    // Set before the store is registered, so that whoever finds the database can already have a
    // medium asked for.
    store->SetMediaRequestor(RequestMedium);
    Services().Register<IDataBase>(store);
}

void LoadAccounts()
{
    // The accounts are read before the administrator is added, so that AddInitialAdministrator
    // meets those that exist already. It is called at each start at which the variable is set.
    const auto accounts = GetUserAccounts();
    accounts->LoadFromFile(DataPath(kUserAccountsIni), QStringLiteral("UserAccounts"));
    // No password is built in: without this one, whoever first has to log in chooses it.
    const QString password = qEnvironmentVariable("KORVU_ADMIN_PASSWORD");
    if (!password.isEmpty())
        accounts->AddInitialAdministrator(password);
}

// Leaves some processors to acquisition programs on the same machine.
void LimitProcessors()
{
    // Bit i stands for processor i: 6, binary 110, allows processors 1 and 2 and keeps the program
    // off processor 0. Zero and negative values set no limit.
    const int mask = GUIConfig().ProcessAffinityMask;
    if (mask <= 0)
        return;
    cpu_set_t processors;
    CPU_ZERO(&processors);
    // Bit 31 is the sign, which the check above has ruled out, so 0 to 30 are all that can be set.
    // The shift binds tighter than the &, so the condition tests bit i.
    for (int i = 0; i < 31; ++i)
        if (mask & 1 << i)
            CPU_SET(i, &processors);
    // The limit is set for every thread that runs already; later threads take it over.
    for (const QString& thread :
        QDir(QStringLiteral("/proc/self/task")).entryList(QDir::Dirs | QDir::NoDotAndDotDot))
        if (sched_setaffinity(thread.toInt(), sizeof processors, &processors) != 0)
            return LogError(QStringLiteral("Start-up"),
                QStringLiteral("Failed to Set ProcessAffinityMask to value %1.").arg(mask));
}

void Login()
{
    // A step returns nothing, so a login that was given up leaves it as an exception.
    if (!LoginUser())
        throw EAbort(QStringLiteral("Nobody logged in."));
}

void OpenFirstWindow()
{
    // Set before there is a window, so that the first images a user opens are laid out as well.
    GetDataContainer2().GetDataLoader().SetOnItemLoaded(LayOutForRequest);
    // The program exits without asking the other windows: that of the archive refuses to close as long as it
    // works, and the program would stay unseen.
    IViewerWindow& window =
        GetViewerWindows()->CreateViewerWindow([](IViewerWindow&) { QApplication::exit(); });
    window.SetWindowName(QStringLiteral("Window00"));
    window.Show();
    WatchOpenStudies();
}

void StartThumbnails(std::jthread& walk)
{
    const QString section = QStringLiteral("Config");
    const auto thumbnails =
        std::make_shared<TThumbnails>(GUIConfig().ReadIntegerValue(section, QStringLiteral("SMPSIZE"), -1),
            GUIConfig().ReadIntegerValue(section, QStringLiteral("SMPQuality"), -1));
    // One object under two types: the end of the thumbnail step looks it up as TThumbnails to
    // finalize it, while others need only the interface.
    Services().Register(thumbnails);
    Services().Register<IThumbnailFiles>(thumbnails);
    thumbnails->Initialize();
    if (DicomserviceConfig().CreateSMPsOnStartup)
        walk = std::jthread([](std::stop_token stop) {
            // An exception that left the thread's function would end the whole program.
            try {
                MakeMissingThumbnails(std::move(stop));
            } catch (const std::exception& error) {
                LogError(QStringLiteral("Thumbnails"), QString::fromUtf8(error.what()));
            }
        });
}

// The pictures of a film that waits for its printer name the patient.
class TWaitingFilms : private IStoreListener
{
    void ImagesChanged() override { }
    void PatientCorrected(const PatientIdentity& former, const QStringList& studies) override
    {
        // A film may wait at any of the printers, so each one is asked.
        for (const PrinterPtr& printer : GetDicomPrinters()->GetPrinters())
            printer->GiveUpFilmsOf(former, studies);
    }

    const Subscription m_corrections = AddStoreListener(this);
};

// A killed program may have left images of patients behind.
void RemoveLeftDiscs()
{
    // This runs in a thread of its own, where an exception that got out would end the program. The
    // first failure also ends the round, and the folders after it wait for the next start.
    try {
        for (const QString& folder : DiscSettings::GetFolders())
            TDiscFolder::RemoveLeftOvers(folder);
    } catch (const std::exception& error) {
        LogError(QStringLiteral("Start-up"), QString::fromUtf8(error.what()));
    }
}

// Views go first, then the threads that work for them, then what they worked on.
void CloseWindowsAndData()
{
    // What brings new images stops first, or they could arrive in grids that have just been
    // cleared.
    TRetrieves::Instance().StopAll();
    StopLateImages();
    const auto windows = GetViewerWindows();
    for (int i = 0; i < windows->GetCount(); ++i)
        windows->GetWindow(i)->GetSeriesGrid().ClearAll();
    RequireService<TCompanionFiles>("TCompanionFiles")->Finalize(); // while it can still log
    const auto container = RequireService<IDataContainer2>("IDataContainer2");
    // The loader is shut down before the list is cleared, so that no load still under way can add
    // to it afterwards.
    container->GetDataLoader().Shutdown();
    container->GetPatientsList().ClearAll();
    CloseSendWindows();
    while (windows->GetCount() > 0) {
        // The count falls in each round, whether the window closes by itself or is taken out of
        // the list below, so the loop ends. Going from the last window to the first keeps the
        // index valid.
        const int count = windows->GetCount();
        IViewerWindow& window = *windows->GetWindow(count - 1);
        window.Close();
        if (windows->GetCount() < count)
            continue;
        // The window refuses to close, but its images have gone already.
        windows->RemoveWindow(window);
        // The window is still used after its removal from the list, so the list must not delete
        // it. Its widget goes with the deferred deletions below.
        window.GetWidget()->deleteLater();
    }
    // Closed windows are deleted later, but they must not outlive the services that they tell of their input.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    GetBufferAllocator()->ReleaseCachedBuffers();
}

}

// The last step refers to the form itself, so the form must outlive the list and be there when the
// steps are undone.
StepList WorkstationSteps(TMainForm& mainForm)
{
    const auto store = std::make_shared<TImageStore>();
    const auto queue = std::make_shared<TSendQueueRunner>();
    const auto rules = std::make_shared<TRuleRunner>();
    // The receiver's step comes before those of the rules and the queue. An image can thus arrive
    // before either has started, and ImageArrived has to cope with that.
    const auto receiver = std::make_shared<TImageReceiver>(
        [form = QPointer(&mainForm)](const QStringList& image) {
            // The notice goes through TakeRequest, not straight to ImageReceived, so that images
            // which arrive before the login wait for it. The form may have gone by the time a
            // notice is served, hence the QPointer.
            if (form)
                form->TakeRequest(InstanceRequest::Received, image);
        },
        [queue, rules](const TUIDSet& image, const ReceivedImage& received) {
            queue->ImageArrived(image);
            rules->ImageArrived(image, {received.callingAETitle, received.calledAETitle});
        });
    // These objects are to be made only when their step runs, and neither a unique_ptr nor a
    // jthread can be copied. A shared slot lets the start of a step fill what its end empties, and
    // the lambdas stay copyable.
    const auto films = std::make_shared<std::unique_ptr<TWaitingFilms>>();
    const auto nightly = std::make_shared<TNightlyArchive>();
    const auto presence = std::make_shared<std::unique_ptr<QLockFile>>();
    const auto walk = std::make_shared<std::jthread>();
    const auto leftDiscs = std::make_shared<std::jthread>();
    return StepList({
        {"Data folder",
            [] {
                // Comes before the steps that read the language file, the settings and the
                // accounts from this folder. The path for QSettings has to be set early, too, as
                // it doesn't affect objects that exist already.
                FillDataFolder();
                TakeOverFormerNotes();
                // From a patient disc: what file dialogs remember mustn't stay on the computer.
                if (QFileInfo::exists(DataPath(QStringLiteral("DICOMDIR"))))
                    QSettings::setPath(QSettings::NativeFormat, QSettings::UserScope, GetExeDir());
            }},
        {"Core services", RegisterCoreServices, [] { Services().Shutdown(); }},
        {"Temporary files",
            [presence] {
                *presence = EnterTemporaryFolder(DataPath(kTempFolder));
                // The lock is held from here until the step is undone. If it were let go sooner,
                // another workstation could take this one's files for left ones.
                RemoveOldMailFolders();
            },
            [presence] { presence->reset(); }},
        {"Texts", LoadTexts},
        {"Settings", CheckSettings},
        {"Search paths", [] { GetPaths(); }, [] { GetOfflineCache().Stop(); }},
        {"Factories and filters", RegisterFactories},
        {"Image store", [store] { RegisterImageStore(store); }},
        {"User accounts", LoadAccounts},
        {"Services", [] { Services().InitializeAll(); }},
        {"Skin",
            [] {
                ApplySkin(
                    GUIConfig().ReadStringValue(QStringLiteral("Config"), QStringLiteral("SkinName"), {}));
                ApplyFont();
            }},
        {"Processors", LimitProcessors},
        {"Thumbnails", [walk] { StartThumbnails(*walk); },
            [walk] {
                *walk = {};
                // Assigning an empty jthread has asked the walk to stop and waited for its end, so
                // it makes no more thumbnails while they are finalized.
                RequireService<TThumbnails>("TThumbnails")->Finalize();
            }},
        {"Image receiver", [receiver] { receiver->Start(); }, [receiver] { receiver->Stop(); }},
        {"Routing rules",
            [rules] {
                // Stop is called whether or not the rules were started here, so it must do no harm
                // without a Start. The same goes for the send queue below.
                if (CanOpenDatabases())
                    rules->Start();
            },
            [rules] { rules->Stop(); }},
        {"Send queue",
            [queue] {
                if (CanOpenDatabases())
                    queue->Start();
            },
            [queue] { queue->Stop(); }},
        {"Waits for other workstations", [] { AllowStoreWaits(true); }, [] { AllowStoreWaits(false); }},
        {"Film printers",
            [films] {
                GetDicomPrinters()->StartPrinters();
                *films = std::make_unique<TWaitingFilms>();
            },
            [films] {
                // The listener goes before the printers stop, in reverse of the start, as each
                // correction it hears of is passed on to them.
                films->reset();
                GetDicomPrinters()->StopPrinters();
            }},
        {"Login", Login},
        {"Nightly archive", [nightly] { nightly->Start(); }, [nightly] { nightly->Stop(); }},
        {"Patient discs", [leftDiscs] { *leftDiscs = std::jthread(RemoveLeftDiscs); },
            [leftDiscs] {
                // The emptied slot below waits for RemoveLeftDiscs, which takes no stop token: the
                // step ends only when the last folder is done.
                TPatientCDBurnThread::Instance().Stop();
                *leftDiscs = {};
            }},
        {"Viewer window", OpenFirstWindow, CloseWindowsAndData},
        {"State of the image store",
            [store] {
                // Shown only now, when the user has logged in and the viewer window is open.
                if (!store->GetWarning().isEmpty())
                    ShowMessage(store->GetWarning(), MessageKind::Warning);
            }},
        {"Unfinished reports", ResumeReports},
        {"Unfinished examination", ResumeExamination},
        {"Unfinished retrieves", [] { Guarded(ResumeRetrieves); }},
        {"Scanner", StartAcquisition, StopAcquisition},
        {"Requests of other programs", [&] { mainForm.Start(); }, [&] { mainForm.Stop(); }},
    });
}

// A load action counts even if none of its images has come yet. The scanner is a required service,
// so this can be asked only once the factories are registered.
bool HasImages()
{
    return !GetLoadActions().GetAll().empty() || GetDataContainer2().HasUnsavedInstances()
        || RequireService<TScanner>("TScanner")->IsBusy();
}

void ShowPatientList()
{
    const auto lists = RequireService<IPatientLists>("IPatientLists");
    // The window is used without a check, so the step that opens the first one must have run, and
    // the window must still be open.
    IViewerWindow& window = *GetViewerWindows()->GetWindow(0);
    if (QFileInfo::exists(GetApplication()->GetMainDir() + QStringLiteral("/DICOMDIR")))
        lists->ShowDisc(window);
    else
        lists->ShowAndSearch(window);
}
