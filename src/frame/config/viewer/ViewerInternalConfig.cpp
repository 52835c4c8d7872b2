/*
 * Adjusts two settings of the viewer beyond plain reading: the tool to start with and the skin.
 */
#include "frame/config/viewer/ViewerInternalConfig.h"

#include <QDir>

TViewerInternalConfig::TViewerInternalConfig()
    : TConfigBase(kGlobalDataIni)
{
}

ConfigRules<QString> TViewerInternalConfig::ToolThatCanBeRestored()
{
    return {.notice = "",
        .limit =
            [](const QString& tool) {
                // "Scan" in the file becomes "WindowLevel" when it is read; any tool but these two
                // passes unchanged.
                const bool needsItsWindow = tool == QLatin1String("Scan") || tool == QLatin1String("Filter");
                return needsItsWindow ? QStringLiteral("WindowLevel") : tool;
            },
        .limitAt = LimitAt::Read};
}

void TViewerInternalConfig::Complete(IDataReader&, IDataWriter&)
{
    // Sorted by name, so the same folder gives the same skin; an empty one leaves SkinName as it
    // is.
    const QStringList skins = QDir(SkinFolder).entryList(QDir::AllEntries | QDir::NoDotAndDotDot, QDir::Name);
    if (!skins.isEmpty())
        SkinName = skins.first();
}

TViewerInternalConfig& ViewerInternalConfig()
{
    return Config<TViewerInternalConfig>();
}
