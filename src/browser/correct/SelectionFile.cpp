#include "browser/correct/SelectionFile.h"

#include "foundation/ini/IniFile.h"
#include "foundation/services/Log.h"
#include "frame/config/ConfigPaths.h"
#include "frame/config/exchange/IntegrationConfig.h"

#include <QDir>

#include <atomic>
#include <mutex>
#include <thread>

namespace {

// Reads the name of the folder alone. To load the configuration object would look for the folder, and the
// window would wait for a share that is gone.
QString ExportFolder()
{
    const TIntegrationConfig& config = IntegrationConfig();
    const QString chosen =
        config.ReadStringValue(QStringLiteral("INTEGRATION_GENERAL"), QStringLiteral("ExportPath"), {});
    return chosen.isEmpty() ? config.ExportPath.Get() : PathFromSetting(chosen);
}

}

void WriteSelectionFile(const TImageKeys& selected)
{
    static std::atomic<int> last = 0;
    static std::mutex writing;
    // A share that is gone may hang for ever: nobody waits for the thread.
    std::thread([selected, number = ++last, folder = ExportFolder()] {
        const std::lock_guard lock(writing);
        if (number != last)
            return;
        try {
            QDir().mkpath(folder);
            UpdateIniFile(folder + QStringLiteral("/TeskIntegration.ini"), [&](TIniFile& file) {
                const QString section = QStringLiteral("CurrentSelection");
                file.SetValue(section, QStringLiteral("PatientId"), selected.GetPatientID());
                file.SetValue(section, QStringLiteral("PatientName"), selected.GetPatientName());
                file.SetValue(section, QStringLiteral("StudyInstanceUid"), selected.studyInstanceUID);
            });
        } catch (const std::exception& error) {
            LogError(QStringLiteral("TesvIntegration"), QString::fromUtf8(error.what()));
        }
    }).detach();
}
