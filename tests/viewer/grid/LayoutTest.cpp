/*
 * Checks how a rectangle is shared out into tiles, first for plain grids of columns and rows, then
 * for the display formats of printed films. Describe writes the tiles as one string in the order
 * the layout hands them out, so an expectation covers position, size and order together. The print
 * tests also check that a format is brought to its normal form or refused, and where a cell lands
 * on a landscape film.
 */
#include "viewer/grid/Layout.h"
#include "platform/Exception.h"
#include "viewer/grid/PrintLayout.h"

#include <gtest/gtest.h>

namespace {

QString Describe(const TLayout& layout)
{
    QStringList tiles;
    for (const QRect& tile : layout.GetTiles())
        tiles
            << QStringLiteral("%1,%2 %3x%4").arg(tile.x()).arg(tile.y()).arg(tile.width()).arg(tile.height());
    return tiles.join("; ");
}

}

TEST(Layout, SharesOutTheRectangle)
{
    struct Case
    {
        int columns, rows;
        std::optional<int> monitorBoundary;
        const char* tiles;
    };
    // Neighbours are one pixel apart: two columns in 100 pixels get (100 - 1) / 2 = 49 each, and
    // the odd pixel stays unused. A boundary at 40 gives each half of an even number of columns
    // its own share, 30 and 70 pixels with no gap between them. Three columns can't be halved, so
    // there the boundary is ignored.
    const Case cases[] = {
        {1, 1, {}, "10,0 100x50"}, {2, 1, {}, "10,0 49x50; 60,0 49x50"},
        {2, 2, {}, "10,0 49x24; 60,0 49x24; 10,25 49x24; 60,25 49x24"}, {2, 1, 40, "10,0 30x50; 40,0 70x50"},
        {4, 1, 40, "10,0 14x50; 25,0 14x50; 40,0 34x50; 75,0 34x50"},
        {3, 1, 40, "10,0 32x50; 43,0 32x50; 76,0 32x50"},
        {2, 1, 10, "10,0 49x50; 60,0 49x50"}, // all on the second monitor
    };
    for (const Case& c : cases) {
        TMMSimpleLayout layout;
        layout.SetTileRect(QRect(10, 0, 100, 50));
        layout.SetMonitorBoundary(c.monitorBoundary);
        layout.SetGrid(c.columns, c.rows);
        EXPECT_EQ(Describe(layout), c.tiles) << c.columns << " x " << c.rows;
    }
}

TEST(Layout, TellsOfNewTilesOnly)
{
    TSimpleLayout layout;
    int changes = 0;
    layout.SetOnChange([&] { ++changes; });
    layout.SetGrid(1, 1);
    // Counts below one leave the single tile as it was, so no change is reported.
    layout.SetGrid(0, -3, 0);
    EXPECT_EQ(changes, 0);
    layout.SetGrid(3, 2);
    layout.SetTileRect(QRect(0, 0, 90, 90));
    layout.SetTileRect(QRect(0, 0, 90, 90));
    // One call came from the grid and one from the first rectangle; the same rectangle again moves
    // no tile.
    EXPECT_EQ(changes, 2);
    EXPECT_EQ(layout.GetTileCount(), 6);
}

TEST(PrintLayout, FollowsTheDisplayFormat)
{
    // Unlike in the grids above, the last tile takes the odd pixel: 100 becomes 49, a gap of 1,
    // and 50. ROW lists the cells of each row, COL those of each column.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {" STANDARD\\ 2 , 1", "STANDARD\\2,1", "0,0 49x100; 50,0 50x100"},
        {"ROW\\1,2", "ROW\\1,2", "0,0 100x49; 0,50 49x50; 50,50 50x50"},
        {"COL\\1,2", "COL\\1,2", "0,0 49x100; 50,0 50x49; 50,50 50x50"},
    };
    for (const auto& [text, normal, tiles] : cases) {
        TPrintLayout layout;
        layout.SetTileRect(QRect(0, 0, 100, 100));
        layout.SetDisplayFormat(text);
        EXPECT_EQ(layout.GetDisplayFormat(), normal);
        EXPECT_EQ(Describe(layout), tiles) << text;
    }
}

TEST(PrintLayout, RefusesOtherFormats)
{
    TPrintLayout layout;
    layout.SetDisplayFormat("STANDARD\\2,3");
    for (const char* text : {"standard\\2,3", "STANDARD\\2", "STANDARD\\1,2,3", "STANDARD\\16,1", "ROW\\26",
             "ROW\\", "ROW\\1,x", "COL\\1,0", "COL\\1,-1", "ROW\\25,25,25,25,25,25,25,25", "SLIDE", ""})
        EXPECT_THROW(layout.SetDisplayFormat(text), EAbort) << text;
    // A refused format leaves the former 2 x 3 cells in place.
    EXPECT_EQ(layout.GetTileCount(), 6);
}

TEST(PrintLayout, LandscapeFilmsAreTurned)
{
    // The cells turn to the left with the film: the top left one of 2,2 goes to the bottom left,
    // and the rightmost of three columns becomes the top row.
    const std::tuple<const char*, int, QRect> cases[] = {
        {"STANDARD\\2,2", 0, QRect(0, 50, 49, 50)},
        {"STANDARD\\3,1", 2, QRect(0, 0, 100, 32)},
        {"ROW\\2,1", 1, QRect(0, 0, 49, 49)},
        {"COL\\1,2", 2, QRect(50, 0, 50, 49)},
        {"", 0, QRect(0, 0, 100, 100)},
    };
    for (const auto& [format, index, place] : cases)
        EXPECT_EQ(GetDisplayFormatCellRect(ParseDisplayFormat(format), index, QRect(0, 0, 100, 100), 1, true),
            place)
            << format;
}
