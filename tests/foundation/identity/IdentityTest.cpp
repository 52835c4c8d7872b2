/*
 * Turns UIDs and patient identities into integer keys, matches patients who come with incomplete
 * data, and prepares person names for display. Tests with a TIDService of their own can expect
 * exact numbers, because it starts empty. The others share the service behind GetIDService(), so
 * they only compare keys with one another. The patient tests go from comparing two images, to
 * joining a list of them, to remembering which patient a study belongs to.
 */
#include "foundation/identity/DicomIdfrs.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"
#include "foundation/identity/Namesakes.h"
#include "foundation/identity/PersonName.h"

#include <gtest/gtest.h>

#include <thread>

TEST(IDService, EqualTextsHaveOneKey)
{
    TIDService service;
    // Keys count up from 0 in the order in which texts are first seen, and blanks around a text
    // don't count: "1.2.3" gets 0, "1.2.4" gets 1, and " 1.2.3 " finds 0 again.
    EXPECT_EQ(service.GetStudyKey("1.2.3"), 0);
    EXPECT_EQ(service.GetStudyKey("1.2.4"), 1);
    EXPECT_EQ(service.GetStudyKey(" 1.2.3 "), 0);
    EXPECT_EQ(service.GetStudyUID(1), "1.2.4");
    EXPECT_EQ(service.GetInstanceKey("1.2.4"), 0) << "each kind counts for itself";

    // A null text means that there is no UID and gives -1, while an empty but non-null one is a
    // value with a key of its own.
    EXPECT_EQ(service.GetStudyKey({}), -1);
    EXPECT_EQ(service.GetPatientKey({}), -1);
    EXPECT_NE(service.GetStudyKey(""), -1);
    // A key that was never given out yields an empty text, whether it is negative or too large.
    EXPECT_EQ(service.GetStudyUID(-1), "");
    EXPECT_EQ(service.GetStudyUID(99), "");
}

TEST(IDService, PatientsNeverShareAKey)
{
    TIDService service;
    // ID and name are stored without outer blanks. The spelling that came first stays, so "DOE"
    // later finds the patient stored as "Doe".
    const int doe = service.GetPatientKey({{"12 ", " Doe"}});
    EXPECT_EQ(service.GetPatient(doe), (PatientIdentity{"12", "Doe"}));
    EXPECT_EQ(service.GetPatientKey({{"12", "DOE"}}), doe);
    EXPECT_NE(service.GetPatientKey({{"", "Doe"}}), doe);
    // Case matters in the ID but not in the name.
    EXPECT_NE(service.GetPatientKey({{"a1", "Doe"}}), service.GetPatientKey({{"A1", "Doe"}}));
    // Both pairs would read "A/B/C" if they were merely joined by a slash, so the key has to keep
    // the border between ID and name.
    EXPECT_NE(service.GetPatientKey({{"A/B", "C"}}), service.GetPatientKey({{"A", "B/C"}}));
    EXPECT_EQ(service.GetPatient(service.GetPatientKey({{"12/34", "Roe"}})).id, "12/34");
}

TEST(ImagedPatients, AreTheSameForEveryoneWhoAsks)
{
    // Where both have an ID, ID and name decide and the birth date is ignored. Without IDs the
    // dates must be equal, and a missing date matches a known one only if the images share a
    // study: Rex of 2015 in studies 1 and 2 is the undated Rex of study 2, but Rex in study 1
    // alone is not.
    const struct
    {
        const char* name;
        ImagedPatient a;
        ImagedPatient b;
        bool isSame;
    } cases[] = {
        {"a device writes capitals", {{"7", "Doe^Ann"}, "19800101"}, {{"7 ", "DOE^ANN"}, "19800101"}, true},
        {"a device sends no birth date", {{"7", "Doe"}, "19800101"}, {{"7", "Doe"}, ""}, true},
        {"a mistyped birth date", {{"7", "Doe"}, "19800101"}, {{"7", "Doe"}, "19800110"}, true},
        {"another ID", {{"7", "Doe"}, ""}, {{"8", "Doe"}, ""}, false},
        {"an ID only once", {{"7", "Doe"}, "19800101"}, {{"", "Doe"}, "19800101"}, false},
        {"another name", {{"7", "Doe"}, ""}, {{"7", "Roe"}, ""}, false},
        {"two dogs of one name", {{"", "Rex"}, "20150101"}, {{"", "Rex"}, "20190101"}, false},
        {"one dog", {{"", "Rex"}, "20150101", {"1"}}, {{" ", "REX"}, "20150101", {"2"}}, true},
        {"one dog without a date may be any", {{"", "Rex"}, "20150101", {"1"}}, {{"", "Rex"}, "", {"2"}},
            false},
        {"but not within a study", {{"", "Rex"}, "20150101", {"1", "2"}}, {{"", "Rex"}, "", {"2"}}, true},
        {"two dates within a study", {{"", "Rex"}, "20150101", {"1"}}, {{"", "Rex"}, "20190101", {"1"}},
            false},
        {"no date at all", {{"", "Rex"}, "", {"1"}}, {{"", "Rex"}, "", {"2"}}, true},
    };
    for (const auto& c : cases) {
        // The answer must not depend on which image is asked first, so each case runs both ways.
        EXPECT_EQ(IsSamePatient(c.a, c.b), c.isSame) << c.name;
        EXPECT_EQ(IsSamePatient(c.b, c.a), c.isSame) << c.name;
    }

    // The later image of a study tells the date that the first one lacks.
    std::vector<ImagedPatient> images;
    for (const auto& [study, born] :
        {std::pair("1", "2015"), {"2", ""}, {"3", ""}, {"2", "2015"}, {"4", "2019"}})
        images.push_back({{"", "Rex"}, born, {study}});
    QStringList dogs;
    for (const ImagedPatient& dog : JoinPatients(images))
        dogs << dog.birthDate + ": " + dog.studies.join(' ');
    // Study 2 starts undated and gets 2015 from its second image, so it joins study 1. Nothing
    // dates study 3, which stays by itself although the name fits both dogs.
    EXPECT_EQ(dogs.join(", ").toStdString(), "2015: 1 2, : 3, 2019: 4");
}

TEST(ImagedPatients, GetTheStudiesThatWereCorrected)
{
    // The shared service keeps what it was told for the whole run, so this test needs UIDs and a
    // patient name that no other test uses.
    const int study = GetIDService().GetStudyKey("1.2.6010");
    const auto born = [](const char* date) { return ImagedPatient{{"", "Hasso^Corrected"}, date}; };
    const int former = RememberPatient(born("20150101"), study);
    EXPECT_EQ(ExpectPatient(born("20160101"), study), former) << "a row may have another one's date";
    // Reconsidering only opens the question again. An image without a date still leads to the
    // former patient, and it takes another date to move the study to a new one.
    ReconsiderPatient(study);
    EXPECT_EQ(RememberPatient(born(""), study), former);
    ReconsiderPatient(study);
    const int now = RememberPatient(born("20160101"), study);
    EXPECT_NE(now, former);
    EXPECT_EQ(RememberPatient(born("20160101"), GetIDService().GetStudyKey("1.2.6011")), now);
}

TEST(IDService, PartedSeriesAreFoundByTheStoredOne)
{
    TIDService service;
    const int images = service.GetSeriesKey("1.2.3~4");
    EXPECT_NE(service.GetSeriesKey("1.2.3~L4"), images) << "localizers stand alone also when they come last";
    // The stored UID leads to a part of the series, here the one registered last. A UID without
    // parts comes back unchanged, even if it is the beginning of another one, as "1.2" is.
    EXPECT_EQ(service.FindSeriesUID("1.2.3"), "1.2.3~L4");
    EXPECT_EQ(service.FindSeriesUID("1.2"), "1.2");
    EXPECT_EQ(StripSeriesUIDSuffix("1.2.3#2~x"), "1.2.3");
    EXPECT_EQ(StripSeriesUIDSuffix("1.2.3split4"), "1.2.3");
}

TEST(IDService, ThreadsAgreeOnKeys)
{
    constexpr int kInstances = 20000;
    TIDService service;
    std::vector<std::vector<int>> keys(4, std::vector<int>(kInstances));
    {
        // The threads live in a block of their own because the destructor of jthread joins them.
        // The keys are complete when they are compared below.
        std::vector<std::jthread> threads;
        for (auto& own : keys)
            threads.emplace_back([&] {
                // The threads ask for the same UIDs in the same order, so they often meet at a
                // text that has no key yet.
                for (int i = 0; i < kInstances; ++i)
                    own[i] = service.GetInstanceKey("1.2.840.1." + QString::number(i));
            });
    }
    for (const auto& own : keys)
        ASSERT_EQ(own, keys[0]);
    for (int i = 0; i < kInstances; ++i)
        ASSERT_EQ(service.GetInstanceUID(keys[0][i]), "1.2.840.1." + QString::number(i));
}

TEST(DicomIdfrs, KeysFollowTheTexts)
{
    const TDicomIdfrs unknown;
    EXPECT_EQ(unknown.GetPatientKey(), -1);

    const auto series = TDicomIdfrs::CreateForSeries("7", "Roe", "1.7", "1.7.1");
    EXPECT_EQ(series.GetPatientKey(), GetIDService().GetPatientKey({{"7", "Roe"}}));
    EXPECT_EQ(series.GetStudyKey(), GetIDService().GetStudyKey("1.7"));
    EXPECT_EQ(series.GetSeriesKey(), GetIDService().GetSeriesKey("1.7.1"));
    // A level that wasn't given stays at -1, as in a default object.
    EXPECT_EQ(series.GetInstanceKey(), -1);
}

TEST(PersonName, Components)
{
    TDICOMPersonName name(" Doe ^John^^Dr.");
    EXPECT_EQ(name.familyName, "Doe");
    EXPECT_EQ(name.middleName, "");
    // The full name has five components and therefore four carets, even where the last ones are
    // empty. A sixth component is dropped.
    EXPECT_EQ(name.GetFullName(), "Doe^John^^Dr.^");
    name.SetName("Roe^Jane^Ann^^^beyond");
    EXPECT_EQ(name.GetFullName(), "Roe^Jane^Ann^^");
    name.SetName("A^B");
    EXPECT_EQ(name.GetFullName(), "A^B^^^") << "nothing is left of the person before";
}

TEST(PersonName, AsShown)
{
    const std::pair<QString, QString> cases[] = {
        {"ROE^JANE", "Roe, Jane"},
        {"ROE^JANE^^DR.^", "Roe, Jane, Dr."},
        {"SMITH-JONES^ANNE MARIE", "Smith-Jones, Anne Marie"},
        {"jane roe", "Jane, Roe"},
        {"doe, john", "Doe, John"},
        {"ROE JANE^", "Roe, Jane"},
        {"DOE^JOHN=D^J", "doe^john=d^j"},
        {"O.BRIEN^PAT", "O. Brien, Pat"},
        {"BELLO (K.2)^ST. JOHN", "Bello (K.2), St. John"},
        {"^^^", ""},
        {"M\u00DCLLER^J\u00D6RG", "M\u00FCller, J\u00F6rg"},
        {"GRO\u00DF^\u00C9LISE", "Gro\u00DF, \u00C9lise"},
        {"O'BRIEN^D\u2019ARCY", "O'Brien, D\u2019Arcy"},
        {"O'Brien^pat", "O'Brien, Pat"},
        {"\u0130BRAH\u0130M^I\u015EIL", "\u0130brahim, I\u015F\u0131l"}, // Turkish
        {"\u015EERBAN^MIHAI", "\u015Eerban, Mihai"},                     // Romanian
        {"MILLER'S DOG^", "Miller's, Dog"},
        {"MCDONALD^ANN", "Mcdonald, Ann"},
        {"McDonald^ANN", "McDonald, Ann"},
        {"VAN DER BERG^JAN", "Van Der Berg, Jan"},
        {"van der Berg^JAN", "van der Berg, Jan"},
        {"DOE Jane", "Doe, Jane"},
    };
    for (const auto& [stored, shown] : cases)
        EXPECT_EQ(NormalizeDicomPersonName(stored), shown) << stored.toStdString();
    // Here the groups between equals signs are treated one by one and joined by a blank, and the
    // empty last group leaves no trace.
    EXPECT_EQ(PersonNameToDisplayText("YAMADA^TAROU=\u5C71\u7530^\u592A\u90CE="),
        "Yamada, Tarou \u5C71\u7530, \u592A\u90CE");
}
