/*
 * Holds Orientation and TTransformInfo against the same mappings built from QTransform. The eight
 * orientations are combined in pairs, then used with a pan, a scale and oblong pixels, there and
 * back.
 */
#include "interfaces/TransformInfo.h"

#include <QTransform>

#include <gtest/gtest.h>

namespace {

// The same picture made by Qt: top and bottom exchanged, then turned clockwise (on a screen whose y axis
// points down).
QTransform QtTransformOf(Orientation orientation)
{
    QTransform turn;
    turn.rotate(90 * orientation.QuarterTurns());
    // In a QTransform product the left factor is applied first, so the mirror comes before the
    // turn.
    return (orientation.IsMirrored() ? QTransform::fromScale(1, -1) : QTransform()) * turn;
}

void ExpectNear(QPointF a, QPointF b, int state)
{
    EXPECT_NEAR(a.x(), b.x(), 1e-9) << "orientation " << state;
    EXPECT_NEAR(a.y(), b.y(), 1e-9) << "orientation " << state;
}

}

TEST(Orientation, IsTheGroupOfQtsTurnsAndMirrors)
{
    for (int a = 0; a < 8; ++a) {
        const Orientation first(a);
        EXPECT_EQ(first.Then(first.Inverse()), Orientation()) << a;
        for (int b = 0; b < 8; ++b) {
            const Orientation second(b);
            const QPointF point(3, 5);
            // The number in the message holds both orientations: 26 is 3 followed by 2.
            ExpectNear(first.Then(second).MapDirection(point),
                (QtTransformOf(first) * QtTransformOf(second)).map(point), a * 8 + b);
        }
        EXPECT_EQ(first.Then(Orientation(1)), first.RotatedRight()) << a;
        EXPECT_EQ(first.Then(Orientation(3)), first.RotatedLeft()) << a;
        EXPECT_EQ(first.Then(Orientation(4)), first.FlippedTopBottom()) << a;
        EXPECT_EQ(first.Then(Orientation(6)), first.FlippedLeftRight()) << a;
    }
}

TEST(TransformInfo, MapsAsQtDoesInAllOrientationsAndBack)
{
    for (int state = 0; state < 8; ++state) {
        const TTransformInfo info({.imageSize = {400, 300},
            .viewSize = {640, 500},
            .orientation = Orientation(state),
            .pan = {20, -10},
            .scale = 1.5,
            .pixelAspect = {1, 2}});
        // Moves the panned image centre (220, 140) to the origin, scales, turns and then moves to
        // the view's centre. In orientation 0 the point (33, 71) becomes (-187, -69), then
        // (-280.5, -207) and at last (39.5, 43).
        const QTransform qt = QTransform::fromTranslate(-(200 + 20), -(150 - 10))
            * QTransform::fromScale(1.5, 3) * QtTransformOf(Orientation(state))
            * QTransform::fromTranslate(320, 250);
        const QPointF point(33, 71);
        ExpectNear(info.ImageToScreen(point), qt.map(point), state);
        ExpectNear(info.ScreenToImage(info.ImageToScreen(point)), point, state);

        // mapRect gives an upright rectangle also after a turn, so that the corners can be
        // compared.
        const QRectF shown = qt.inverted().mapRect(QRectF(0, 0, 640, 500));
        ExpectNear(info.GetImageRect().topLeft(), shown.topLeft(), state);
        ExpectNear(info.GetImageRect().bottomRight(), shown.bottomRight(), state);
    }
}
