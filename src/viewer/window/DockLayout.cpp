#include "viewer/window/DockLayout.h"

#include "foundation/ini/IniFile.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "frame/users/UserAccounts.h"
#include "platform/DataFolder.h"
#include "viewer/window/ViewerWindow.h"

#include <QUrl>

namespace {

const QString kState = QStringLiteral("State");

QString FileOfUser()
{
    const auto accounts = FindService<TUserAccounts>();
    const auto user = accounts ? accounts->GetCurrentUser() : nullptr;
    const QString name = user ? user->name : GroupToText(UserGroup::Administrator);
    const QByteArray plain = QUrl::toPercentEncoding(name, " "); // no name leads to another folder
    return DataPath(kConfigFolder + '/' + QString::fromLatin1(plain) + QStringLiteral("DockLayout.ini"));
}

QString SectionOf(const TViewerWindow& window)
{
    return QStringLiteral("Window%1").arg(window.GetWindowTag(), 2, 10, QLatin1Char('0'));
}

}

void LoadDockLayout(TViewerWindow& window)
{
    const auto state = TIniFile::Load(FileOfUser()).Value(SectionOf(window), kState);
    if (state && !window.restoreState(QByteArray::fromBase64(state->toLatin1())))
        LogWarning(QStringLiteral("Layout"), QStringLiteral("Failed to load Toolbar Configuration."));
}

void SaveDockLayout(const TViewerWindow& window)
{
    const QString state = QString::fromLatin1(window.saveState().toBase64());
    UpdateIniFile(FileOfUser(), [&](TIniFile& file) { file.SetValue(SectionOf(window), kState, state); });
}
