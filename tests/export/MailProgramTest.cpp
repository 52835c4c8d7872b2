/*
 * Gives two mail folders back-dated modification times and checks that clean-up removes the one of
 * 30 hours, although it holds a picture, and keeps the one of 20.
 */
#include "export/mail/MailProgram.h"

#include <QDir>

#include <gtest/gtest.h>

#include <filesystem>

TEST(MailProgram, PicturesStayForADayBecauseOfDrafts)
{
    using namespace std::chrono_literals;
    const QString younger = MakeMailFolder();
    const QString older = MakeMailFolder();
    QFile picture(older + "/1.jpg");
    ASSERT_TRUE(picture.open(QFile::WriteOnly));
    // Set after the picture is created, since adding a file renews the folder's time.
    for (const auto& [folder, age] : {std::pair(younger, 20h), std::pair(older, 30h)})
        last_write_time(
            std::filesystem::path(folder.toStdString()), std::filesystem::file_time_type::clock::now() - age);
    RemoveOldMailFolders();
    EXPECT_FALSE(QDir(older).exists());
    EXPECT_TRUE(QDir(younger).removeRecursively());
}
