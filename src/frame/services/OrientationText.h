#pragma once

#include "interfaces/Geometry.h"

#include <QString>

// How a view is turned, for summaries: "90°, not mirrored".
inline QString RotationStateToText(Orientation orientation)
{
    const QString turned = orientation.QuarterTurns() == 0
        ? QStringLiteral("not rotated")
        : QStringLiteral("%1\u00B0").arg(orientation.QuarterTurns() * 90);
    return turned
        + (orientation.IsMirrored() ? QStringLiteral(", mirrored") : QStringLiteral(", not mirrored"));
}
