/*
 * Copies one study of a patient into a second image database and checks the rows, the companion
 * file and the counts of copied, present and failed images. The copy is run twice, so that the
 * second run meets what the first one brought.
 */
#include "database/store/CopyImages.h"
#include "database/StoreFixture.h"
#include "database/store/FoundImages.h"

#include <QDir>

class CopyImages : public StoreFixture
{
};

TEST_F(CopyImages, BringsAStudyWithMeasurementsAndFindingsAndNamesWhatIsMissing)
{
    const ScopedService<IDataBase> service(std::make_shared<TImageStore>());
    const TDatabaseItem other{"Other", m_folder.filePath("Other/Other.gdb"), m_folder.filePath("Other")};
    CreateImageDatabase(other.databaseFilepath);
    Store({.study = "9", .series = "9.1", .instance = "9.1.1"}); // of the same patient, but not asked for
    const QString measured = Store({.instance = "1"});
    const QString lost = Store({.instance = "2"});
    // The companion bears the name of its image with M in place of I, and has to arrive under the
    // new name of the copy.
    QFile companion(QString(measured).replace("I00", "M00"));
    ASSERT_TRUE(companion.open(QFile::WriteOnly) && companion.write("12 mm") > 0);
    companion.close();
    ASSERT_TRUE(QFile::remove(lost));

    TSqlQuery(GetConnection(), "UPDATE dicinstance SET diagnosis = 'Klasse=II' WHERE tag00080018 = '1'")
        .Exec();
    const TImageKeys study{.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.3"};
    const auto copy = [&] { return CopyImagesTo(other, study, [](int, int) {}, {}); };
    const CopiedImages first = copy();
    EXPECT_EQ(first.copied, 1);
    ASSERT_EQ(first.failures.size(), 1);
    EXPECT_TRUE(first.failures[0].startsWith(QFileInfo(lost).fileName()));
    // The second run finds the image there and counts it as present instead of storing it twice.
    EXPECT_EQ(copy().present, 1);
    EXPECT_TRUE(QFile::exists(measured)) << "the original stays";

    TSqlQuery rows(GetConnection(other.databaseFilepath), "SELECT tag00080018, diagnosis FROM dicinstance");
    ASSERT_TRUE(rows.ExecFirst());
    EXPECT_EQ(rows.GetText(0), "1");
    EXPECT_EQ(rows.GetText(1), "Klasse=II");
    QFile copied(m_folder.filePath("Other/PIC/0/1/M0000001.001"));
    ASSERT_TRUE(copied.open(QFile::ReadOnly));
    EXPECT_EQ(copied.readAll(), "12 mm");

    // With neither a patient ID nor a study UID the keys must be refused, not answered with a
    // copy.
    EXPECT_THROW(CopyImagesTo(other, {.patient = {{"", "Doe^Jane"}}}, [](int, int) {}, {}), Exception);
}
