/*
 * Checks how scanner settings are read from XRay.ini and how two counters go on from the numbers
 * in it. The first test loads files by path; the second calls static functions that take no path,
 * so its file has to stand below GetExeDir().
 */
#include "frame/config/exchange/ScanConfig.h"
#include "support/ConfigFiles.h"

#include <gtest/gtest.h>

TEST(ScanConfig, KeepsToWhatScannersCanBe)
{
    const struct
    {
        const char* line;
        ConfigValue<int> TScanConfig::*value;
        int expected;
    } kCases[] = {
        {"Type=0", &TScanConfig::ScannerType, 1},
        {"Type=20", &TScanConfig::ScannerType, 15},
        {"MaxBackup=0", &TScanConfig::MaxBackup, 1},
        {"MaxBackup=250", &TScanConfig::MaxBackup, 99},
        {"RotateImage=9", &TScanConfig::RotateImage, 7},
    };
    const ConfigFiles files;
    for (const auto& [line, value, expected] : kCases) {
        files.Write("XRay.ini", QByteArray("[Settings]\r\n") + line);
        TScanConfig config;
        ASSERT_EQ(config.Load(files.Path("XRay.ini")), "");
        EXPECT_EQ((config.*value).Get(), expected) << line;
    }
    // A decimal comma and a decimal point must give the same size. The manufacturer isn't in
    // section [1], so its default is expected.
    files.Write("XRay.ini",
        "[Settings]\r\nQuarter00PixSize=0,05\r\nQuarter01PixSize=0.05\r\n[1]\r\nScanExePath=/a/b");
    TScanConfig config;
    ASSERT_EQ(config.Load(files.Path("XRay.ini")), "");
    EXPECT_EQ(config.Quarter00PixSize.Get(), config.Quarter01PixSize.Get());
    EXPECT_EQ(config.SettingsOf(1).ScanExePath.Get(), "/a/b");
    EXPECT_EQ(config.SettingsOf(1).ManufacturerName.Get(), QString::fromUtf8("Dürr GmbH"));
}

TEST(ScanConfig, CountsOnInTheFile)
{
    const ConfigFiles files(GetExeDir());
    files.Write("Config/XRay.ini", "[Settings]\r\nMaxBackup=10\r\nLast=9\r\n");
    // Last=9 gives 10, which is MaxBackup, and the call after it starts again at 1.
    EXPECT_EQ(TScanConfig::NextBackup(), 10);
    EXPECT_EQ(TScanConfig::NextBackup(), 1);
    EXPECT_EQ(TScanConfig::NextAccessionNumber(), "") << "numbering begins with a first number";
    files.Write("Config/XRay.ini", "[Settings]\r\nLastAccessionNumber=41\r\n");
    EXPECT_EQ(TScanConfig::NextAccessionNumber(), "42");
    EXPECT_EQ(TScanConfig::NextAccessionNumber(), "43");
}
