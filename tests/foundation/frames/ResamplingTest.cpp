/*
 * Checks ResampleImage, which draws an image buffer into a view buffer through a TTransformInfo
 * and returns the rectangle of the view that shows the image. The rest of the view is filled with
 * the background. The tests compare the pixels with Qt's own turning, with a formula, with an even
 * image or with weights worked out by hand. An image outside the view gives an empty rectangle,
 * while buffers of different pixel size give no rectangle at all.
 */
#include "foundation/frames/Resampling.h"

#include "support/TestBuffers.h"

#include <gtest/gtest.h>

namespace {

constexpr std::uint32_t kBackground = 0xFF000000;

template <class Pixel> Pixel& At(IImgBuffer& buffer, int x, int y)
{
    // Pixel has to match the bytes per pixel the buffer was made with: 2 for grey, 4 for colour.
    return reinterpret_cast<Pixel*>(buffer.GetScanLine(y).data())[x];
}

TTransformInfo Place(TestBuffer& image, TestBuffer& view, int orientation, double scale, QPointF pan = {},
    QPointF aspect = {1, 1})
{
    return TTransformInfo({.imageSize = {image.GetWidth(), image.GetHeight()},
        .viewSize = {view.GetWidth(), view.GetHeight()},
        .orientation = Orientation(orientation),
        .pan = pan,
        .scale = scale,
        .pixelAspect = aspect});
}

// A picture whose values grow evenly in both directions, which every good interpolation keeps.
double Slope(QPointF point)
{
    // Over the 90 by 70 image this runs from 1000 to 33960, so it fits 16 bits and leaves 0 free
    // for the background.
    return 1000 + 130 * point.x() + 310 * point.y();
}

}

TEST(Resampling, TurnsAndMirrorsAsQtDoes)
{
    TestBuffer image(5, 3, 4);
    for (int i = 0; i < 15; ++i)
        At<std::uint32_t>(image, i % 5, i / 5) = kBackground + 1 + i;
    for (int state = 0; state < 8; ++state) {
        QTransform turn;
        turn.rotate(90 * (state & 3));
        // The lower two bits of the state are quarter turns clockwise; from 4 on, top and bottom
        // are swapped before the turn.
        const QImage expected = image.GetImage().mirrored(false, state >= 4).transformed(turn);
        TestBuffer view(expected.width(), expected.height(), 4);
        EXPECT_EQ(
            ResampleImage(image, view, Place(image, view, state, 1), Interpolation::Nearest, kBackground),
            expected.rect());
        EXPECT_EQ(view.GetImage(), expected) << "orientation " << state;
    }
}

TEST(Resampling, PutsEveryPointWhereTheTransformSays)
{
    struct Case
    {
        Interpolation interpolation;
        double scale;
        double tolerance; // grey values
    };
    // Nearest may be half a pixel off in both directions: (130 + 310) / 2 = 220, plus 1 for
    // rounding.
    const Case cases[] = {
        {Interpolation::Nearest, 3, 221},
        {Interpolation::Bilinear, 3.7, 5},
        {Interpolation::Bilinear, 0.7, 5},
        {Interpolation::Bicubic, 3.7, 2},
        {Interpolation::AreaReduction, 0.37, 30},
        {Interpolation::AreaReduction, 0.1, 10},
    };
    TestBuffer image(90, 70, 2);
    for (int y = 0; y < 70; ++y)
        for (int x = 0; x < 90; ++x)
            At<std::uint16_t>(image, x, y) = static_cast<std::uint16_t>(Slope(QPointF(x, y)));

    for (const Case& c : cases)
        for (int state = 0; state < 8; ++state) {
            TestBuffer view(61, 47, 2);
            const auto info = Place(image, view, state, c.scale, {11.3, -7.1}, {1, 1.25});
            const auto shown = ResampleImage(image, view, info, c.interpolation, 0);
            ASSERT_TRUE(shown);
            // Without this, a case that shows next to nothing would pass unnoticed.
            ASSERT_GT(shown->width() * shown->height(), 20);
            for (int y = 0; y < 47; ++y)
                for (int x = 0; x < 61; ++x) {
                    // Screen pixels are taken at their centres; the last half pixel leads back to
                    // the indexes the image was filled by.
                    const QPointF point = info.ScreenToImage({x + 0.5, y + 0.5}) - QPointF(0.5, 0.5);
                    const bool isEdge =
                        !shown->adjusted(1, 1, -1, -1).contains(x, y); // incomplete neighbours
                    const double expected = shown->contains(x, y) ? Slope(point) : 0;
                    // isEdge is also true outside the picture, but expected is 0 there and the
                    // plain tolerance holds. The large one is left to the outermost pixels shown.
                    ASSERT_NEAR(
                        At<std::uint16_t>(view, x, y), expected, isEdge && expected ? 2500 : c.tolerance)
                        << "case " << &c - cases << ", orientation " << state << ", " << x << ' ' << y;
                }
        }
}

// Masks and maps of labels have few values.
TEST(Resampling, LeavesEvenAreasEven)
{
    // Values from 32768 on would turn negative in signed 16-bit arithmetic, and 65535 leaves no
    // room for overshoot. Weights that don't add up to one would show at once.
    for (const int value : {1, 7, 1000, 32768, 33000, 65535}) {
        TestBuffer image(20, 20, 2);
        for (int i = 0; i < 400; ++i)
            At<std::uint16_t>(image, i % 20, i / 20) = static_cast<std::uint16_t>(value);
        for (const double scale : {2.0, 3.7, 21.3}) {
            TestBuffer view(200, 200, 2);
            const auto shown =
                ResampleImage(image, view, Place(image, view, 0, scale), Interpolation::Bicubic, 0);
            ASSERT_TRUE(shown);
            for (int y = shown->top(); y <= shown->bottom(); ++y)
                for (int x = shown->left(); x <= shown->right(); ++x)
                    ASSERT_EQ(At<std::uint16_t>(view, x, y), value) << scale << ' ' << x << ' ' << y;
        }
    }
}

TEST(Resampling, WeightsEachColourAlone)
{
    TestBuffer image(4, 4, 4);
    for (int i = 0; i < 16; ++i)
        At<std::uint32_t>(image, i % 4, i / 4) = i % 4 < 2 ? qRgb(255, 0, 100) : qRgb(0, 255, 200);
    TestBuffer view(8, 8, 4);
    // At scale 2 the image would cover the whole view, yet its outer pixels, two screen pixels
    // wide on each side, are left out.
    EXPECT_EQ(ResampleImage(image, view, Place(image, view, 0, 2), Interpolation::Bilinear, kBackground),
        QRect(2, 2, 4, 4));
    // Pixel 3 has its centre at 3.5 / 2 - 0.5 = 1.25 in the image, so it takes 3/4 of column 1 and
    // 1/4 of column 2: 255 * 0.75 = 191 red and 100 * 0.75 + 200 * 0.25 = 125 blue.
    EXPECT_EQ(view.GetImage().pixel(3, 3), qRgb(191, 63, 125));
    EXPECT_EQ(view.GetImage().pixel(4, 3), qRgb(63, 191, 175));
    EXPECT_EQ(view.GetImage().pixel(0, 3), kBackground);
}

TEST(Resampling, FillsTheViewWhenTheImageIsOutOfIt)
{
    TestBuffer image(10, 10, 2);
    for (const auto interpolation : {Interpolation::Nearest, Interpolation::Bilinear, Interpolation::Bicubic,
             Interpolation::AreaReduction}) {
        TestBuffer view(8, 8, 2);
        // The picture is only 4 by 4 at this scale, and the pan moves it far out of the view; the
        // background 7 still has to reach each pixel.
        const auto shown = ResampleImage(image, view, Place(image, view, 1, 0.4, {500, 0}), interpolation, 7);
        ASSERT_TRUE(shown);
        EXPECT_TRUE(shown->isEmpty());
        for (int y = 0; y < 8; ++y)
            for (const std::uint16_t value : view.GetWords(y))
                ASSERT_EQ(value, 7);
    }
    TestBuffer colour(8, 8, 4);
    EXPECT_FALSE(ResampleImage(image, colour, Place(image, colour, 0, 1), Interpolation::Nearest, 0));
}
