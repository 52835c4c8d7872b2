/*
 * Checks that the parameters of a routing action survive being read from text and written back,
 * and that schedules, DICOM addresses and tags are understood in their stored forms. The functions
 * under test are plain conversions, so the tests compare values directly and set nothing up.
 */
#include "routing/rules/Action.h"
#include "routing/rules/DicomAddress.h"
#include "routing/rules/RoutingTags.h"

#include <gtest/gtest.h>

TEST(RoutingAction, ParametersKeepTheirStoredForm)
{
    // A parameter with a comma or quotes in it is quoted as a whole, name included, and its inner
    // quotes are doubled.
    const QString text = "ScheduledTime=-1,\"DICOMAddress=//Lab \"\"2\"\", new\"";
    const RoutingAction action = ReadAction("TARDicomSendAction", text);
    EXPECT_EQ(action.Get("dicomaddress"), "//Lab \"2\", new");
    EXPECT_EQ(ParametersToText(action), text);
    EXPECT_EQ(ReadAction("", "Directory=,SubFolder=\\%0\\%1\\").Get("SubFolder"), "\\%0\\%1\\");
}

TEST(RoutingAction, ScheduleIsReadInAnyFormAndCanBeTakenBack)
{
    const struct
    {
        const char* text;
        // Empty where no time is set, as for -1.
        std::optional<QTime> time;
    } cases[] = {
        {"14:30:00", QTime(14, 30)}, {"\"ScheduledTime=2:30:00 PM\"", QTime(14, 30)},
        {"\"ScheduledTime=12:05 am\"", QTime(0, 5)}, {"8.15.30", QTime(8, 15, 30)}, {"-1", {}},
        {"14:30:00,ScheduledTime=-1", {}}, // as older programs took it back
    };
    for (const auto& c : cases) {
        // Cases in quotes are whole parameters, the others lack the name.
        const QString text = c.text[0] == '"' ? QString(c.text) : "ScheduledTime=" + QString(c.text);
        EXPECT_EQ(GetScheduledTime(ReadAction("", text)), c.time) << c.text;
    }

    RoutingAction action;
    SetScheduledTime(action, QTime(7, 5));
    EXPECT_EQ(ParametersToText(action), "ScheduledTime=07:05:00");
    SetScheduledTime(action, QTime(0, 0));
    EXPECT_EQ(GetScheduledTime(action), QTime(0, 0)) << "midnight isn't at once";
    SetScheduledTime(action, {});
    EXPECT_EQ(ParametersToText(action), "ScheduledTime=-1");

    // The first time is the goal: from 15:00 it takes 1440 - 30 = 1410 minutes to the next 14:30.
    EXPECT_EQ(MinutesUntil(QTime(14, 30), QTime(15, 0)), 1410);
    EXPECT_EQ(MinutesUntil(QTime(14, 30), QTime(14, 0)), 30);
}

TEST(RoutingAction, AddressesAndTagsAreReadAsTheyAreWritten)
{
    const std::pair<const char*, DicomAddress> addresses[] = {{"PACS@host:104", {"PACS", "host", 104}},
        {"host", {"", "host", 0}}, {"104", {"", "", 104}}, {"//Lab 2", {}}};
    for (const auto& [text, address] : addresses)
        EXPECT_EQ(ParseDicomAddress(text), address) << text;
    EXPECT_EQ(FormatDicomAddress({"PACS", "host", 104}), "PACS@host:104");
    EXPECT_EQ(FormatDicomAddress({"", "host", 0}), "host");
    EXPECT_EQ(MakeStationReference(" Lab 2 "), "//Lab 2");
    EXPECT_EQ(ExtractStationName("//Lab 2"), "Lab 2");

    EXPECT_EQ(TagToText(0x00091001), "$00091001");
    for (const DicomTag tag : {0x00091001u, 0x00100010u})
        EXPECT_EQ(TagFromText(TagToText(tag)), tag);
}
