/*
 * Keeps a list of configuration objects to be loaded together at the start. The constructor enters
 * the viewer's own objects, LoadAtStart takes further ones, and EnsureLoaded loads them in the
 * order of entry. The list holds references, so the objects must live as long as it does.
 */
#include "frame/config/ApplicationConfiguration.h"

#include "foundation/services/Messages.h"
#include "frame/config/ServersConfig.h"
#include "frame/config/viewer/ColorFontConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/HangingProtocolConfig.h"
#include "frame/config/viewer/MagnifierConfig.h"
#include "frame/config/viewer/MeasureobjectsConfig.h"
#include "frame/config/viewer/MouseConfig.h"
#include "frame/config/viewer/PatientListConfig.h"
#include "frame/config/viewer/PicIndexConfig.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"

#include <QFile>

TApplicationConfiguration::TApplicationConfiguration()
{
    LoadAtStart(ColorFontConfig(), QStringLiteral("Color and Font configurations"));
    LoadAtStart(PatientListConfig(), QStringLiteral("Patientlist configurations"));
    LoadAtStart(HangingProtocolConfig(), QStringLiteral("HangingProtocol configurations"));
    LoadAtStart(ScoutConfig(), QStringLiteral("Scoutlines configurations"));
    LoadAtStart(GUIConfig(), QStringLiteral("GUIGeneral configurations"));
    LoadAtStart(MagnifierConfig(), QStringLiteral("MagnifierConfig configurations"));
    LoadAtStart(MeasureobjectsConfig(), QStringLiteral("Measureobjects configurations"));
    LoadAtStart(PicIndexConfig(), QStringLiteral("PicIndex configurations"));
    LoadAtStart(MouseConfig(), QStringLiteral("Mouse configurations"));
    LoadAtStart(ViewerInternalConfig(), QStringLiteral("Viewer configurations"));
    LoadAtStart(ServersConfig(), QStringLiteral("Servers and Groups"));
}

void TApplicationConfiguration::LoadAtStart(TConfigBase& config, const QString& name)
{
    // This only enters the object. One that comes after EnsureLoaded has run is not loaded from
    // here any more.
    m_entries.push_back({config, name});
}

std::vector<TConfigBase*> TApplicationConfiguration::GetConfigurations() const
{
    std::vector<TConfigBase*> configurations;
    for (const Entry& entry : m_entries)
        configurations.push_back(&entry.config);
    return configurations;
}

void TApplicationConfiguration::EnsureLoaded()
{
    // The flag is set before loading, so a call that comes in meanwhile returns at once, and a
    // failed load is not repeated.
    if (std::exchange(m_loaded, true))
        return;

    const QString display = DataPath(kDisplayIni);
    if (!QFile::exists(display))
        ShowMessage(QStringLiteral("Configurationsfile '%1' not found.").arg(display), MessageKind::Warning);

    // An object without a file is passed over silently. A failure is shown under the entry's name,
    // and the next object is loaded all the same.
    for (const auto& [config, name] : m_entries)
        if (QFile::exists(config.GetDefaultDataFile()))
            if (const QString error = config.Load(); !error.isEmpty())
                ShowMessage(
                    QStringLiteral("Failed to load %1. Error: %2").arg(name, error), MessageKind::Error);
}

TApplicationConfiguration& ApplicationConfiguration()
{
    // Built at the first call, which also calls the functions of all objects entered in the
    // constructor.
    static TApplicationConfiguration configuration;
    return configuration;
}
