/*
 * Feeds TMemoryWatch with invented memory figures and collects the warnings it gives through its
 * two callbacks.
 */
#include "foundation/services/MemoryWatch.h"

#include <QStringList>

#include <gtest/gtest.h>

TEST(MemoryWatch, TellsEachShortageOnce)
{
    constexpr std::int64_t kMegabyte = 1024 * 1024;
    const SystemMemory enough{
        .total = 8000 * kMegabyte, .available = 4000 * kMegabyte, .ownUse = 500 * kMegabyte};
    const SystemMemory low{
        .total = 8000 * kMegabyte, .available = 300 * kMegabyte, .ownUse = 500 * kMegabyte};
    const SystemMemory both{
        .total = 8000 * kMegabyte, .available = 300 * kMegabyte, .ownUse = 1700 * kMegabyte};

    QStringList told;
    TMemoryWatch watch;
    watch.OnProcessMemoryHigh = [&](const QString& text) { told << "high " + text; };
    watch.OnAvailableMemoryLow = [&](const QString& text) { told << "low " + text; };
    // When both limits are passed, only the high use is told. The low memory follows when it
    // occurs alone, and it isn't repeated after the recovery in between.
    for (const SystemMemory& memory : {enough, both, both, low, enough, low})
        watch.Check(memory);
    EXPECT_EQ(told, QStringList({"high 1700MB", "low 300MB"}));
}
