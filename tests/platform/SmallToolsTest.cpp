/*
 * Pins the edge cases of small platform helpers: MAC addresses, typed numbers, a checksum, mounted
 * drives and a lock file. The tests share no state, and those that need files make a temporary
 * folder of their own, so they can run in any order. The drive test also writes its own mount
 * table and passes its path, so the machine's table has no say.
 */
#include "platform/Crc32.h"
#include "platform/Drive.h"
#include "platform/Exception.h"
#include "platform/NetworkAdapter.h"
#include "platform/ProgramLock.h"
#include "platform/ValueText.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

TEST(NetworkAdapter, AddressesAreReadInAnyForm)
{
    const TMACAddress address = {0x00, 0x1A, 0x2B, 0x3C, 0x4D, 0x5E};
    EXPECT_EQ(MACAddressToText(address), "00-1A-2B-3C-4D-5E");
    for (const char* text : {"00-1A-2B-3C-4D-5E", " 00:1a:2b:3c:4d:5e ", "00 1A 2B 3C 4D 5E"})
        EXPECT_EQ(StrToMACAddress(text), address);
    // Separators are required, so twelve digits in a row fail, and so does a last group of one
    // digit.
    for (const char* text : {"", "001A2B3C4D5E", "00-1A-2B-3C-4D-5", "0G-1A-2B-3C-4D-5E"})
        EXPECT_THROW(StrToMACAddress(text), EConvertError) << text;
    EXPECT_FALSE(HasMACAddress({}));
    // A machine without a usable adapter gives nothing here, and the test still passes.
    if (const auto own = GetMACAddress()) {
        EXPECT_TRUE(HasMACAddress(*own));
        EXPECT_EQ(GetMACAddressText(), MACAddressToText(*own));
    }
}

TEST(ValueText, TakesNumbersAsPeopleTypeThem)
{
    for (const char* text : {"3.6", " 3,6 ", "\u0663\u066B\u0666", "\u06F3.\u06F6"})
        EXPECT_EQ(FloatFromText(QString::fromUtf8(text)), 3.6) << text;
    // 1.000,5 has two kinds of separator, and 1e400 is beyond a double; it must be refused, not
    // become infinity.
    for (const char* text : {"", "3.6 mm", "1.000,5", "nan", "1e400"})
        EXPECT_FALSE(FloatFromText(QString::fromUtf8(text))) << text;
}

TEST(Crc32, IsThatOfBzip2)
{
    EXPECT_EQ(Crc32Text("123456789"), 0xFC891918U);
    EXPECT_EQ(Crc32Text({}), 0U);
}

TEST(Drive, IsMissingWhereOneShouldBeMounted)
{
    const QTemporaryDir folder;
    const QString disk = QFileInfo(folder.path()).canonicalFilePath() + "/large disk";
    ASSERT_TRUE(QDir().mkpath(disk + "/Archive"));
    ASSERT_TRUE(QDir().mkpath(disk + " 2"));
    const QString table = folder.filePath("fstab");
    QFile file(table);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    // The table separates its fields by blanks, so a blank within a path is written as \040.
    file.write("# drives\n/dev/sda1 / ext4 defaults 0 1\n/dev/sda2 none swap sw 0 0\nproc /proc proc "
               "defaults 0 0\n/dev/sdb1 "
        + QFile::encodeName(disk).replace(" ", "\\040") + " ext4 defaults 0 2\n");
    file.close();
    EXPECT_TRUE(IsDriveMissing(disk + "/Archive/", table));
    EXPECT_TRUE(IsDriveMissing(disk, table));
    // This path begins with that of the missing drive but is another folder, so a comparison of
    // prefixes alone would fail here.
    EXPECT_FALSE(IsDriveMissing(disk + " 2", table));
    EXPECT_FALSE(IsDriveMissing("/proc", table));
    EXPECT_FALSE(IsDriveMissing(disk, "/no such table"));
}

TEST(ProgramLock, OnlyAnotherHolderStopsTheWork)
{
    const QTemporaryDir folder;
    QLockFile first(folder.filePath("lock"));
    QLockFile second(folder.filePath("lock"));
    QLockFile nowhere(folder.filePath("no folder/lock")); // can't be written, as on a full disk
    EXPECT_TRUE(IsOurTurn(first));
    EXPECT_TRUE(IsOurTurn(first)) << "it is held already";
    EXPECT_FALSE(IsOurTurn(second));
    EXPECT_TRUE(IsOurTurn(nowhere));
    first.unlock();
    EXPECT_TRUE(IsOurTurn(second));
}
