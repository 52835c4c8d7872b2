#include "acquisition/RegisterAcquisition.h"

#include "acquisition/drivers/Scanners.h"
#include "acquisition/panel/ScanForm.h"
#include "acquisition/panel/ScannerPage.h"
#include "acquisition/panel/StudyCloser.h"
#include "acquisition/run/Scanner.h"
#include "acquisition/run/ShowScans.h"
#include "acquisition/video/VideoCapture.h"
#include "acquisition/video/VideoForm.h"
#include "foundation/frames/PixelRange.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/exchange/FtpClientConfig.h"
#include "frame/config/exchange/ScanConfig.h"

namespace {

// Radiographs that name no window open with one that leaves out rare values, as the scanner's settings say.
class TWindowEstimate : public IRegisteredInterface, private IConfigChangeNotification
{
public:
    static constexpr char IID[] = "TWindowEstimate";

    QString GetServiceName() const override { return QStringLiteral("Window estimate"); }
    void Initialize() override
    {
        m_changes = ScanConfig().Attach(this);
        Follow();
    }
    void Finalize() override { m_changes = {}; }

private:
    void ConfigurationChanged(TConfigBase&, const QString&) override { Follow(); }
    static void Follow() { SetDisplayRangeOptions({.pixelCountDivisor = ScanConfig().WindowLevelValue}); }

    Subscription m_changes;
};

}

void RegisterAcquisition()
{
    TPluginServices& services = TPluginServices::Instance();
    const auto scanner = std::make_shared<TScanner>(ShowScans);
    services.Register<TScanner>(scanner);
    services.Register<IUnfinishedWork>(scanner);
    const auto closer = std::make_shared<TStudyCloser>();
    services.Register<TStudyCloser>(closer);
    services.Register<IUnfinishedWork>(closer);
    const auto capture = std::make_shared<TVideoCapture>(ShowScans);
    services.Register<TVideoCapture>(capture);
    services.Register<IUnfinishedWork>(capture);
    services.Register(std::make_shared<TWindowEstimate>());
    GetPluginManager()->AddPanels({ScanPanel(), VideoPanel()});
    AddPages({ScannerPage()});
    Config<TFtpClientConfig>(); // its first use protects the password in its file
}

void StartAcquisition()
{
    Guarded(ForgetRunningVistaScan);
    Guarded(TVideoCapture::TakeOverLeft);
    Guarded([] { RequireService<TScanner>("TScanner")->BringBackUnsaved(); });
}

void StopAcquisition()
{
    RequireService<TVideoCapture>("TVideoCapture")->Finalize(); // may leave unsaved images
    RequireService<TScanner>("TScanner")->Finalize();
    RequireService<TStudyCloser>("TStudyCloser")->Finalize();
}
