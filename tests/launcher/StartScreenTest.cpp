/*
 * Builds start screens over temporary folders that stand for a disc and checks their buttons by
 * caption. Which buttons are enabled must follow from the files present, and two clicks on the
 * viewer must start it once, with a wait screen visible until it ends. The viewer is a shell
 * script that blocks on a named pipe, so the test decides when it ends.
 */
#include "launcher/StartScreen.h"

#include "launcher/WaitScreen.h"
#include "support/WaitFor.h"

#include <QFile>
#include <QPointer>
#include <QPushButton>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <sys/stat.h>

namespace {

void Write(const QString& path, const QByteArray& content)
{
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(content);
    // The script must be executable to be started as a program.
    file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
}

// The caption need only begin with the text; the result is null if none does.
QPushButton* FindButton(const TStartScreen& screen, const QString& caption)
{
    for (auto* button : screen.findChildren<QPushButton*>())
        if (button->text().startsWith(caption))
            return button;
    return nullptr;
}

}

TEST(StartScreen, OffersOnlyWhatTheDiscHas)
{
    const QTemporaryDir disc;
    Write(disc.filePath("readme.txt"), "text");
    const TStartScreen screen(disc.path());
    EXPECT_FALSE(FindButton(screen, "VISUALIZZATORE DICOM")->isEnabled());
    EXPECT_FALSE(FindButton(screen, "VISUALIZZATORE WEB")->isEnabled());
    EXPECT_TRUE(FindButton(screen, "MANUALE")->isEnabled());
}

TEST(StartScreen, WaitsOnceUntilTheViewerEnds)
{
    const QTemporaryDir disc;
    Write(disc.filePath("viewer"), "#!/bin/sh\necho x >> started\nread line < go\n");
    ASSERT_EQ(::mkfifo(QFile::encodeName(disc.filePath("go")).constData(), 0600), 0);
    const TStartScreen screen(disc.path());
    QPushButton* viewer = FindButton(screen, "VISUALIZZATORE DICOM");
    viewer->click();
    viewer->click();
    // The pointer turns null if the screen is deleted, so the wait below accepts a hidden screen
    // as well as a destroyed one.
    const QPointer<TWaitScreen> wait = screen.findChild<TWaitScreen*>();
    ASSERT_TRUE(wait && wait->isVisible());
    Write(disc.filePath("go"), "\n"); // the viewer opens the other end, and goes on
    EXPECT_TRUE(WaitFor([&] { return !wait || !wait->isVisible(); }));
    EXPECT_TRUE(viewer->isEnabled());
    QFile started(disc.filePath("started"));
    ASSERT_TRUE(started.open(QFile::ReadOnly));
    // Each start appends a line, so a second one would leave "x\nx\n".
    EXPECT_EQ(started.readAll(), "x\n") << "in the folder of the disc";
}
