#include "data/container/OpenFiles.h"

#include "data/container/LoadActions.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/DataContainer.h"
#include "interfaces/Viewer.h"

#include <QFileInfo>

void OpenFiles(const QStringList& files, const IViewerWindow* window)
{
    QStringList present;
    for (const QString& file : files) {
        if (QFileInfo(file).isFile())
            present << file;
        else
            LogWarning(QStringLiteral("Fileimport"), QStringLiteral("There is no file \"%1\".").arg(file));
    }
    if (present.isEmpty())
        return;
    const auto action = TLoadAction::CreateForFiles(present.join('|'));
    action->SetShowWhenLoaded(true);
    if (window)
        action->SetWindowTag(window->GetWindowTag());
    GetLoadActions().Add(action);
    IDataLoader& loader = RequireService<IDataContainer2>("IDataContainer2")->GetDataLoader();
    for (const QString& file : present)
        loader.Load({.fileName = file, .action = action, .options = DataItemOption::OpenedFile});
}
