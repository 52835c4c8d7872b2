#include "frame/config/exchange/ScanConfig.h"

#include "foundation/ini/Serializer.h"
#include "foundation/services/Log.h"

QString TScanConfig::NextAccessionNumber()
{
    const QString key = QStringLiteral("LastAccessionNumber");
    constexpr int kTries = 20;
    for (int tries = 1; tries <= kTries; ++tries) {
        try {
            TDataSerializer file(DataPath(kXRayIni));
            file.RefuseNews();
            WritePass pass(file.GetWriter());
            file.SetSection(QStringLiteral("Settings"));
            const int last = file.GetReader().ReadInteger(key, -1);
            if (last < 0)
                return {};
            file.GetWriter().WriteInteger(key, last + 1);
            pass.Commit();
            return QString::number(last + 1);
        } catch (const EIniFileChanged&) {
            continue; // another program has counted
        } catch (const Exception& error) {
            LogWarning(QStringLiteral("NextAccessionNumber"), error.Message());
            return {};
        }
    }
    return {};
}
