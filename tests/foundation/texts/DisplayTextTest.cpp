/*
 * Checks how DICOM dates and times and window values become text for the user. Dates follow the
 * default QLocale, a setting of the whole process, so the first test keeps the former one and puts
 * it back at its end.
 */
#include "foundation/texts/DisplayText.h"

#include <QLocale>

#include <gtest/gtest.h>

TEST(DisplayText, FollowsTheUsersLanguage)
{
    const QLocale before;
    QLocale::setDefault(QLocale(QLocale::German, QLocale::Germany));
    // Text that isn't a full, valid date comes back unchanged but for outer spaces: 20231301 has a
    // month 13.
    const std::pair<const char*, const char*> dates[] = {{"20230228", "28.02.2023"},
        {" 1923.02.28", "28.02.1923"}, {"20231301", "20231301"}, {"2023 ", "2023"}, {"", ""}};
    for (const auto& [dicom, text] : dates)
        EXPECT_EQ(DicomDateToDisplayText(dicom), text);
    const std::pair<const char*, const char*> times[] = {
        {"093015.123", "09:30:15"}, {"09:30:15", "09:30:15"}, {"0930 ", "0930"}, {"996015", "996015"}};
    for (const auto& [dicom, text] : times)
        EXPECT_EQ(DicomTimeToDisplayText(dicom), text);
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));
    EXPECT_EQ(DicomDateToDisplayText("19230228"), "2/28/1923") << "a child and its great-grandmother differ";
    QLocale::setDefault(before);
}

TEST(DisplayText, ShowsValuesAsFineAsTheirWindow)
{
    struct Case
    {
        double value;
        double window;
        const char* text;
    };
    // The window sets the decimals: 40.4 in a window of 400 becomes 40, while 0.00125 in one of
    // 0.0025 keeps its five. A rounded -0.2 must not show as -0.
    const Case cases[] = {{400, 400, "400"}, {40.4, 400, "40"}, {-0.2, 400, "0"}, {1, 1, "1"},
        {0.5, 1, "0.5"}, {0.4999, 1, "0.5"}, {0.00125, 0.0025, "0.00125"}, {12345.6, 60000, "12346"},
        {3, 0, "3"}};
    for (const Case& c : cases)
        EXPECT_EQ(ValueInWindowText(c.value, c.window), c.text) << c.value;
}
