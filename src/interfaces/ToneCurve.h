// How a window's values become bright.
#pragma once

#include "interfaces/RegisteredInterface.h"

#include <QPointF>

#include <algorithm>
#include <array>
#include <cmath>

// A Bezier curve from (0, 0) to (1, 1) with four inner control points. x is the place within the window, y
// the brightness.
class ToneCurve
{
public:
    static constexpr int kPivotCount = 4;

    const QPointF& GetPivot(int index) const { return m_pivots[index]; }
    void SetPivot(int index, QPointF pivot) { m_pivots[index] = pivot; }

    bool IsStraight() const
    {
        return std::ranges::equal(m_pivots, ToneCurve().m_pivots, [](QPointF a, QPointF b) {
            return std::abs(a.x() - b.x()) <= 0.001 && std::abs(a.y() - b.y()) <= 0.001;
        });
    }

    // The point for a parameter from 0 to 1.
    QPointF At(double t) const
    {
        const double s = 1 - t;
        return m_pivots[0] * (5 * t * s * s * s * s) + m_pivots[1] * (10 * t * t * s * s * s)
            + m_pivots[2] * (10 * t * t * t * s * s) + m_pivots[3] * (5 * t * t * t * t * s)
            + QPointF(1, 1) * (t * t * t * t * t);
    }

    friend bool operator==(const ToneCurve&, const ToneCurve&) = default;

private:
    std::array<QPointF, kPivotCount> m_pivots{{{0.2, 0.2}, {0.4, 0.4}, {0.6, 0.6}, {0.8, 0.8}}};
};

// The curves that the user can choose from, by number.
class ILUTContainer : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{118A486B-4FBD-42AD-B82A-B62C47D8D612}";
    static constexpr int kCurveCount = 9;

    virtual ToneCurve GetLutPivots(int index) const = 0;
};
