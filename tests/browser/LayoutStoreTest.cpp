/*
 * Checks how the layout of a browser is stored as hexadecimal text in an INI file, with one entry
 * for each user and browser. The exact text is compared as well as the layout read back, since a
 * change of format on both sides would pass a round trip. LoadLayout() answers damaged text with
 * no layout, whereas ReadLayout() throws.
 */
#include "browser/rows/LayoutStore.h"
#include "foundation/ini/IniFile.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "platform/UserName.h"

#include <QDir>

#include <gtest/gtest.h>

namespace {

// A layout with values of every length.
BrowserLayout SampleLayout()
{
    BrowserLayout layout;
    layout.viewKind = vkPatientView;
    layout.options = {dsAllowSorting | dsLoadOnDblClick};
    layout.headers[PatientHeader] = {
        {tag::PatientName, "Name", 230, soDescending, alCenter, VR::PN, true, true, false},
        {tag::StudyState, QString::fromUtf8("Größe"), 70000, soNone, alRight, VR::SL, false, true, true}};
    return layout;
}

QString StoredKey(int id)
{
    // For user "ann" and browser 2 this is "(ann~2)".
    return QString("(%1~%2)").arg(SystemUserName()).arg(id);
}

void Store(int id, const QString& value)
{
    // Goes past SaveLayout(), so that a test can store values it wouldn't write.
    UpdateIniFile(DataPath(kDataSelectorIni),
        [&](TIniFile& file) { file.SetValue("DataSelector", StoredKey(id), value); });
}

}

TEST(LayoutStore, StoresTheBytesOfOlderInstallations)
{
    QDir().mkpath(DataPath(kConfigFolder));
    SaveLayout(2, SampleLayout());
    const QString stored = *TIniFile::Load(DataPath(kDataSelectorIni)).Value("DataSelector", StoredKey(2));
    EXPECT_EQ(stored,
        "0201"
        "080808090808080809"
        "0200"
        "0202"
        "0201021A020203E6000210021006044E616D65090908"
        "0202020E0200047011010003277903000114070000004772C3B6C39F65090809"
        "020002000200"
        "0F00BA7F");
    EXPECT_TRUE(LoadLayout(2) == SampleLayout());
    EXPECT_FALSE(LoadLayout(1)) << "each browser has its own";

    // A damaged value counts as none.
    for (const QString& damaged :
        {stored.chopped(1), QString(stored).replace(4, 2, "09"), QString("0201"), QString("x")}) {
        // The last digit is missing, the third byte is changed, the text ends after two bytes, or
        // it isn't hexadecimal at all.
        Store(3, damaged);
        EXPECT_FALSE(LoadLayout(3)) << qPrintable(damaged);
    }
}

TEST(LayoutStore, RefusesBytesThatAreNoLayout)
{
    const QByteArray bytes = WriteLayout(SampleLayout());
    EXPECT_TRUE(ReadLayout(bytes) == SampleLayout());
    // Each shorter beginning, the empty one included, must be refused.
    for (qsizetype size = 0; size < bytes.size(); ++size)
        EXPECT_THROW(ReadLayout(bytes.first(size)), EStreamError) << size;
}
