/*
 * Feeds records of images to a TStudyTree and checks how it groups them into series and relates
 * the studies of one patient to each other.
 */
#include "data/container/StudyLoader.h"

#include <gtest/gtest.h>

TEST(StudyTree, KeepsSeriesTogetherAndKnowsPrimaryAndPriors)
{
    TStudyTree tree;
    const auto add = [&](const char* patient, const char* study, QDate date, const char* series,
                         const char* image) -> TImageRecord {
        TImageRecord record;
        record.patientName = patient;
        record.studyInstanceUID = study;
        record.studyDate = date;
        record.seriesInstanceUID = series;
        record.sopInstanceUID = image;
        tree.Add(record);
        return record;
    };
    const QDate day(2024, 1, 1);
    const auto newest = add("A", "1", day, "1.1", "a");
    const auto oldest = add("A", "2", day.addDays(-9), "2.1", "b");
    const auto other = add("B", "3", day.addDays(-5), "3.1", "c");
    add("A", "1", day, "1.2", "d");
    add("A", "1", day, "1.1", "e");
    add("A", "1", day, "1.1", "a"); // twice
    const auto sameDay = add("A", "0", day, "0.1", "f");

    QStringList order;
    for (const TStudyTree::Series series : tree.GetSeries())
        for (const StoredImage& image : series)
            order << image.record.sopInstanceUID;
    // Image e joins a in series 1.1 though d came in between, and the second a is dropped. Study 0
    // was added last and stays last, although its patient came first.
    EXPECT_EQ(order.join(' ').toStdString(), "a e d b c f");
    // Patient A has studies 0 and 1 on the same day, where the lower UID goes first, and study 2
    // nine days before. Patient B is counted apart.
    EXPECT_EQ(tree.GetRelation(sameDay), "PRIMARY") << "studies of one moment go by their UIDs";
    EXPECT_EQ(tree.GetRelation(newest), "PRIOR1");
    EXPECT_EQ(tree.GetRelation(oldest), "PRIOR2");
    EXPECT_EQ(tree.GetRelation(other), "PRIMARY") << "another patient";
}

TEST(StudyTree, HasNoPriorsOfAnotherAnimalOfThatName)
{
    TStudyTree tree;
    // The name is the same but the birth dates differ, so these are two patients and each study is
    // primary.
    for (const int year : {2015, 2018})
        tree.Add({.patientName = "Bella",
            .patientBirthDate = QDate(year, 1, 1),
            .studyInstanceUID = QString::number(year),
            .seriesInstanceUID = QStringLiteral("%1.1").arg(year),
            .sopInstanceUID = QStringLiteral("%1.1.1").arg(year)});
    for (const StoredImage& image : tree.GetImages())
        EXPECT_EQ(tree.GetRelation(image.record), "PRIMARY");
}
