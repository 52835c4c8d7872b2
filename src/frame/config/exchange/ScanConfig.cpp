/*
 * Reads the settings of the scanners and hands out running numbers that several programs share
 * through one ini file. Both counters go through CountOn(), which reads the last number, works out
 * the next and writes it within one pass. If another program has changed the file meanwhile, it
 * starts again with what the file says then. A number is returned after Commit(), so it is in the
 * file before anybody uses it.
 */
#include "frame/config/exchange/ScanConfig.h"

#include "foundation/ini/Serializer.h"
#include "foundation/services/Log.h"

namespace {

const QString kSettings = QStringLiteral("Settings");

// Raises a number in the file, where other programs count, too. Nothing without a next number, or when the
// file can't be written.
std::optional<int> CountOn(const char* key, const std::function<std::optional<int>(const IDataReader&)>& next)
{
    // Bounds the wait when other programs keep changing the file.
    constexpr int kTries = 20;
    for (int tries = 1; tries <= kTries; ++tries) {
        try {
            TDataSerializer file(DataPath(kXRayIni));
            // The retry below relies on this: a changed file has to raise EIniFileChanged.
            file.RefuseNews();
            WritePass pass(file.GetWriter());
            file.SetSection(kSettings);
            const std::optional<int> number = next(file.GetReader());
            if (!number)
                return {};
            file.GetWriter().WriteInteger(QLatin1String(key), *number);
            pass.Commit();
            return number;
        } catch (const EIniFileChanged&) {
            continue; // another program has taken a number meanwhile
        } catch (const Exception& error) {
            LogWarning(QLatin1String(key), error.Message());
            return {};
        }
    }
    return {};
}

}

TScanConfig::TScanConfig()
    : TConfigBase(kXRayIni)
{
    // In the order of the types, since SettingsOf() takes the element at type - 1. A deque leaves
    // its elements in place as it grows.
    for (const ScannerKind& kind : ScannerKinds())
        m_scanners.emplace_back(this, kind);
}

std::optional<int> TScanConfig::NextBackup()
{
    const int count = Config<TScanConfig>().MaxBackup;
    const auto next = [count](const IDataReader& file) -> std::optional<int> {
        // With 10 folders, 3 gives 4 and 10 gives 1. A last number of 25, from a time with more
        // folders, is cut to 10 and gives 1, too.
        return std::clamp(file.ReadInteger(QStringLiteral("Last"), 0), 0, count) % count + 1;
    };
    return CountOn("Last", next);
}

QString TScanConfig::NextAccessionNumber()
{
    const QString key = QStringLiteral("LastAccessionNumber");
    const auto next = [&](const IDataReader& file) -> std::optional<int> {
        const int last = file.ReadInteger(key, -1);
        return last < 0 ? std::nullopt : std::optional(last + 1);
    };
    const std::optional<int> number = CountOn("LastAccessionNumber", next);
    return number ? QString::number(*number) : QString();
}
