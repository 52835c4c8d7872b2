/*
 * Runs the parsers for DICOM dates and times over tables of texts, and the writers and the UID
 * generator over fixed values. Check calls the parser it is given and turns a value or an
 * exception into one text, so that good and bad input can stand in the same table.
 */
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomUID.h"

#include <gtest/gtest.h>

namespace {

struct Case
{
    const char* text;
    const char* outcome; // the value, or the message that is raised
};

// Parser may return a QDate, QTime or QDateTime, as all three have toString with a date format.
template <class Parser> void Check(Parser parse, std::initializer_list<Case> cases)
{
    for (const Case& c : cases) {
        QString outcome;
        try {
            outcome = parse(QString(c.text)).toString(Qt::ISODateWithMs);
        } catch (const EConvertError&) {
            // An EConvertError counts as "impossible" whatever its message says; other exceptions
            // must match theirs word for word.
            outcome = "impossible";
        } catch (const Exception& error) {
            outcome = error.Message();
        }
        EXPECT_EQ(outcome, c.outcome) << c.text;
    }
}

}

// A text of the wrong length gets a message of its own, while one of the right length with a day
// that doesn't exist, such as 20230229, is "impossible".
TEST(DicomDateTime, ReadsWhatFilesHold)
{
    Check(DicomDateToDate,
        {
            {"20240229", "2024-02-29"},
            {"1999.12.31", "1999-12-31"},
            {"20230229", "impossible"},
            {"2024O101", "impossible"},
            {"2024", "Invalid Date Format!"},
            {"", "DicomDate Value To Parse is empty!"},
        });

    Check(DicomTimeToTime,
        {
            {"1230", "12:30:00.000"},
            {"123015.5", "12:30:15.500"},
            {"12:30:15.25", "12:30:15.250"},
            {"123015.123456", "12:30:15.123"},
            {"2430", "impossible"},
            {"12", "Invalid Time Format!"},
        });

    // Month and day that are absent count as 1. The offset is dropped, not applied: 12:30:45 with
    // +0100 stays 12:30:45.
    Check(DicomDateTimeToDateTime,
        {
            {"2024", "2024-01-01T00:00:00.000"},
            {"20240131123045.123456+0100", "2024-01-31T12:30:45.123"},
            {"2024+0100", "2024-01-01T00:00:00.000"},
            {"202", "Invalid DateTime Format!"},
        });
}

TEST(DicomDateTime, ReadsTypedTexts)
{
    Check(LooseDicomDateTimeToDateTime,
        {
            {"2024.01.31", "2024-01-31T00:00:00.000"},
            {"20240131", "2024-01-31T00:00:00.000"},
            {"20240131123045", "2024-01-31T12:30:45.000"},
            {"2024/01/31", "Invalid Char '/' in Dicom DateTime: '2024/01/31'"},
            {"", "Empty String!"},
        });
    EXPECT_EQ(LooseDicomTimeToTime(u"12:30:45"), QTime(12, 30, 45));
    EXPECT_EQ(LooseDicomTimeToTime(u"1230"), QTime(12, 30));
}

TEST(DicomDateTime, WritesElementValues)
{
    const QDateTime moment(QDate(2024, 1, 31), QTime(12, 30, 45, 678));
    EXPECT_EQ(DateToDicomDate(moment.date()), "20240131");
    // The 678 milliseconds are cut off, not rounded up to second 46.
    EXPECT_EQ(TimeToDicomTime(moment.time()), "123045");
    EXPECT_EQ(DateTimeToDicomDateTime(moment), "20240131123045");
    EXPECT_EQ(DateTimeToDicomDateTime(QDateTime()), "");
}

TEST(DicomUID, IsNewAndWellFormed)
{
    EXPECT_EQ(NewDicomUID(QUuid()), "1.3.6.1.4.1.77417.0.0.0.0.0");
    // The last eight bytes make two numbers, lowest byte first: 01 00 00 00 is 1, and 00 00 ff 00
    // is 0x00FF0000, or 16711680.
    EXPECT_EQ(NewDicomUID(QUuid("{ffffffff-ffff-ffff-0100-00000000ff00}")),
        "1.3.6.1.4.1.77417.4294967295.65535.65535.1.16711680");
    EXPECT_NE(NewDicomUID(), NewDicomUID());
}
