/*
 * Checks that a window comes back in the size it was last left in, and that two sections do not
 * mix their sizes.
 */
#include "frame/gui/FormPlacement.h"

#include "platform/DataFolder.h"

#include <QDir>
#include <QFileInfo>
#include <QWidget>

#include <gtest/gtest.h>

TEST(FormPlacement, BringsEachWindowBack)
{
    QDir().mkpath(QFileInfo(DataPath(kFormPlacementIni)).path());
    const auto sizeAtNextStart = [](const QString& section, QSize chosen) {
        QSize size;
        // The first pass leaves the chosen size behind; the second begins at 300 x 200 again, and
        // its size after show() is returned.
        for (int start = 0; start < 2; ++start) {
            QWidget window;
            window.resize(300, 200);
            new TFormPlacement(window, section);
            window.show();
            size = window.size();
            window.resize(chosen);
            window.hide();
        }
        return size;
    };
    EXPECT_EQ(sizeAtNextStart("Reports", {400, 350}), QSize(400, 350));
    EXPECT_EQ(sizeAtNextStart("Histogram", {350, 250}), QSize(350, 250));
}
