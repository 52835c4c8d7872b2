#include "foundation/frames/ImageNumbers.h"

#include "foundation/services/Log.h"

#include <cmath>
#include <mutex>

bool CanImageHave(const ImageNumber& kind, double value)
{
    const double size = std::abs(value);
    if (size >= kind.least && size <= kind.most) // never true of NaN
        return true;

    // All slices of a series tend to have the same wrong number: the log names it once.
    static std::mutex mutex;
    static QString last;
    const QString text =
        QStringLiteral("No image has this, it is left out: %1 %2").arg(QLatin1String(kind.name)).arg(value);
    {
        const std::lock_guard lock(mutex);
        if (std::exchange(last, text) == text)
            return false;
    }
    LogWarning(QStringLiteral("Image"), text);
    return false;
}
