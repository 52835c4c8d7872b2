/*
 * Stores a few patients, studies and series and checks which of them a search of the image
 * database answers, in which order and with which values. Most tests use the fixture's Find, which
 * gives one text per answer, the requested values joined by slashes in the order they were asked
 * for. Where the answer's data or its callback matters, a test takes a search from CreateFind,
 * sets the callback and runs Execute itself. File names follow from the order of storing, so the
 * Store calls can't be reordered without changing the expectations.
 */
#include "database/StoreFixture.h"
#include "database/store/FindStatement.h"
#include "foundation/dicom/DicomObject.h"
#include "frame/config/folders/DatabasePreferences.h"

class Finding : public StoreFixture
{
protected:
};

TEST_F(Finding, MatchesTextsDatesModalitiesAndStates)
{
    const QString jane = QString::fromUtf8("Müller^Jane");
    Store({.patientName = jane,
        .patientID = "A_1",
        .study = "1",
        .series = "1.1",
        .instance = "1.1.1",
        .others = {{tag::StudyDate, "20240110"}, {tag::Modality, "CT"}}});
    Store({.patientName = jane,
        .patientID = "A_1",
        .study = "1",
        .series = "1.2",
        .instance = "1.2.1",
        .others = {{tag::StudyDate, "20240110"}, {tag::Modality, "SR"}}});
    Store({.patientName = jane,
        .patientID = "A_1",
        .study = "2",
        .series = "2.1",
        .instance = "2.1.1",
        .others = {{tag::StudyDate, "20240220"}, {tag::Modality, "MR"}}});
    // AB1 differs from A_1 just where the underscore is. If the underscore acted as the
    // one-character wildcard of SQL's LIKE, the searches for "a_1" and "A_?" would also answer
    // study 3. Having no study date, this study is also the one that a search for a missing date
    // must find.
    Store({.patientName = "Roe",
        .patientID = "AB1",
        .study = "3",
        .series = "3.1",
        .instance = "3.1.1",
        .others = {{tag::Modality, "CR"}}});
    // Studies 1 and 3 keep the state 0 they start with, so the table can ask for either value.
    m_store.UpdateStudyState({.studyInstanceUID = "2"}, 3, false);

    const struct
    {
        const char* level;
        DicomTag tag;
        // Both * and % stand for any number of characters and ? for one; without them the whole
        // value must match, so "R" doesn't find Roe. A text that is no date, such as "soon", finds
        // nothing instead of being dropped as a condition.
        QString value;
        // Newest first gives "2 1 3": 20240220, then 20240110, then the study without a date.
        QString studies; // or patients, newest first
    } cases[] = {
        {"STUDY", tag::PatientName, "", "2 1 3"},
        {"STUDY", tag::PatientName, "*", "2 1 3"},
        {"STUDY", tag::PatientName, QString::fromUtf8("mÜLLER%"), "2 1"},
        {"STUDY", tag::PatientName, "M%JA%", "2 1"},
        {"STUDY", tag::PatientName, "R?e", "3"},
        {"STUDY", tag::PatientName, "R", ""},
        {"STUDY", tag::PatientID, "a_1", "2 1"},
        {"STUDY", tag::PatientID, "A_?", "2 1"},
        {"STUDY", tag::PatientID, "' OR 1=1 --", ""},
        {"STUDY", tag::StudyDate, "20240110", "1"},
        {"STUDY", tag::StudyDate, "20240110-20240220", "2 1"},
        {"STUDY", tag::StudyDate, "20240111-", "2"},
        {"STUDY", tag::StudyDate, "-20240219", "1"},
        {"STUDY", tag::StudyDate, "soon", ""},
        {"STUDY", tag::StudyDate, kWithoutValue, "3"},
        {"STUDY", tag::PatientID, kWithoutValue, ""},
        {"STUDY", tag::ModalitiesInStudy, "SR", "1"},
        {"STUDY", tag::Modality, "mr", "2"},
        {"STUDY", tag::StudyState, "3", "2"},
        {"STUDY", tag::StudyState, "0", "1 3"},
        {"PATIENT", tag::StudyDate, "20240220", "A_1"},
        {"PATIENT", tag::StudyDate, "20250101-", ""},
        {"PATIENT", tag::ModalitiesInStudy, "CR", "AB1"},
    };
    for (const auto& [level, tag, value, expected] : cases) {
        // The identifier of the level is asked for first, so section() cuts "1" out of an answer
        // for study 1. Were the tested tag that identifier itself, both entries would carry the
        // same value and the condition would survive.
        const DicomTag shown = QString(level) == "STUDY" ? tag::StudyInstanceUID : tag::PatientID;
        QStringList found;
        for (const QString& answer : Find(level, {{shown, tag == shown ? value : ""}, {tag, value}}))
            found << answer.section('/', 0, 0);
        EXPECT_EQ(found.join(' '), expected) << level << " " << std::hex << tag << " " << value.toStdString();
    }
    // Both of one study
    EXPECT_EQ(Find("PATIENT", {{tag::StudyDate, "20240110"}, {tag::ModalitiesInStudy, "MR"}}), QStringList());
    // Patient A_1 has a study of 20240110 and an MR series, but the MR belongs to study 2 of
    // 20240220. Conditions checked one by one against the patient would have matched above as
    // well.
    EXPECT_EQ(Find("PATIENT", {{tag::StudyDate, "20240220"}, {tag::ModalitiesInStudy, "MR"}}).size(), 1);
    // Who has no series at all has none without a modality.
    TSqlQuery(GetConnection(), "DELETE FROM dicseries WHERE tag00080060 = 'CR'").Exec();
    // AB1 has just lost its single series, and the series of A_1 all have a modality.
    EXPECT_EQ(Find("PATIENT", {{tag::ModalitiesInStudy, kWithoutValue}}), QStringList());
    // With conditions on the study itself and on its patient
    for (const auto& [name, date] : {std::pair("", "20240220"), {"M*", ""}, {"M*", "20240220"}})
        for (const auto& [modality, studies] : {std::pair("MR", 1), {"CR", 0}})
            EXPECT_EQ(
                Find("STUDY",
                    {{tag::PatientName, name}, {tag::StudyDate, date}, {tag::ModalitiesInStudy, modality}})
                    .size(),
                studies)
                << name << " " << date << " " << modality;
}

// An I may have a dot or none, in both cases: who is typed with one of them has earlier studies under
// another.
TEST_F(Finding, TakesTurkishLettersAsTheyAreTyped)
{
    int number = 0;
    // The running number serves as patient ID and begins the UIDs: IRENE^Li gets patient 2, study
    // 2, series 2.1 and instance 2.1.1.
    for (const char* name : {"İBRAHİM^Işık", "IRENE^Li", "SMITH^Ann", "Şimşek^Ali"})
        Store({.patientName = QString::fromUtf8(name),
            .patientID = QString::number(++number),
            .study = QString::number(number),
            .series = QStringLiteral("%1.1").arg(number),
            .instance = QStringLiteral("%1.1.1").arg(number)});
    const std::pair<const char*, const char*> cases[] = {{"ibrahim*", "1"}, {"İbrahim^i*", "1"},
        {"*^ışik", "1"}, {"İrene*", "2"}, {"smith*", "3"}, {"SM?TH*", "3"}, {"smoth*", ""}, {"şimş*", "4"}};
    for (const auto& [typed, patient] : cases)
        EXPECT_EQ(Find("PATIENT", {{tag::PatientID, ""}, {tag::PatientName, QString::fromUtf8(typed)}})
                      .join(' ')
                      .section('/', 0, 0),
            patient)
            << typed;
}

TEST_F(Finding, AnswersWhatIsAskedOnEveryLevel)
{
    // Numbers 10 and 9 are stored in this order on purpose. Sorted as text or by time of storing,
    // 10 would come first; the answers below must have 9 before 10, for series as well as for
    // images.
    Store({.instance = "1.1", .others = {{tag::SeriesNumber, "10"}, {tag::InstanceNumber, "10"}}});
    Store({.instance = "1.2", .others = {{tag::SeriesNumber, "10"}, {tag::InstanceNumber, "9"}}});
    Store({.series = "1.2.3.9",
        .instance = "1.3",
        .others = {{tag::SeriesNumber, "9"}, {tag::Modality, "SR"}}});
    // The second series is only on a disc.
    const int job = Value("INSERT INTO archivejob (medialabel) VALUES ('0007') RETURNING id").toInt();
    // The label of the disc is expected after an @ behind the file name, as in I0000002@0007.
    TSqlQuery(GetConnection(),
        "UPDATE dicinstance SET archivestatus = 80, archivejobid = :job WHERE tag00080018 = '1.3'")
        .Bind("job", job)
        .Exec();

    EXPECT_EQ(Find("PATIENT",
                  {{tag::PatientName, ""}, {tag::NumberOfPatientRelatedStudies, ""},
                      {tag::NumberOfPatientRelatedSeries, ""}, {tag::NumberOfPatientRelatedInstances, ""}}),
        QStringList("Doe^Jane/1/2/3"));
    // The age has no value here but is still answered, as the empty text behind the last slash.
    EXPECT_EQ(Find("STUDY",
                  {{tag::PatientID, ""}, {tag::NumberOfStudyRelatedSeries, ""},
                      {tag::NumberOfStudyRelatedInstances, ""}, {tag::PatientAge, ""}}),
        QStringList("7/2/3/"));
    // The order of the two files isn't fixed, so both are accepted. With no answer, value(0) gives
    // an empty text and the check fails without reading past the list.
    const QString study = Find("STUDY", {{tag::StudyFiles, ""}, {tag::ModalitiesInStudy, ""}}).value(0);
    EXPECT_TRUE(study == "I0000001,I0000002@0007/CT\\SR" || study == "I0000002@0007,I0000001/CT\\SR")
        << study.toStdString();
    EXPECT_EQ(
        Find("SERIES",
            {{tag::SeriesNumber, ""}, {tag::NumberOfSeriesRelatedInstances, ""}, {tag::SeriesFile, ""}}),
        QStringList({"9/1/I0000002@0007", "10/2/I0000001"}));
    // What follows ~ or # in a series UID doesn't count for the search, and the answer holds the
    // plain UID.
    EXPECT_EQ(Find("IMAGE",
                  {{tag::SeriesInstanceUID, "1.2.3.4~3#2"}, {tag::InstanceNumber, ""}, {tag::ImageFile, ""}}),
        QStringList({"1.2.3.4/9/I0000001.002", "1.2.3.4/10/I0000001.001"}));
}

TEST_F(Finding, NamesThumbnailsAndBinaryValues)
{
    // Cyrillic and Ä together don't fit one of the single-byte ISO 8859 sets, so the answer has to
    // declare UTF-8, which DICOM calls ISO_IR 192.
    Store({.patientName = QString::fromUtf8("Жук"),
        .instance = "1.1",
        .others = {{tag::SeriesDescription, "Ä"}}});
    m_store.UpdateStudyState({.studyInstanceUID = "1.2.3"}, 2, false);
    TDataset request;
    request.SetString(tag::QueryRetrieveLevel, "STUDY");
    request.MakeSequence(tag::IconImageSequence);
    const auto find = m_store.CreateFind({});
    int answers = 0;
    // A failing ASSERT leaves just this callback, and a callback that isn't called checks nothing.
    // The count after Execute shows that it ran once.
    find->SetOnResponse([&](TDataset& answer, bool&) {
        ++answers;
        ASSERT_TRUE(answer.Find(tag::StudyState));
        EXPECT_EQ(answer.Find(tag::StudyState)->GetVR(), VR::SL);
        EXPECT_EQ(answer.GetInt(tag::StudyState), 2);
        EXPECT_EQ(answer.GetCharacterSet(), "ISO_IR 192");
        const TSequence* icons = answer.GetSequence(tag::IconImageSequence);
        ASSERT_TRUE(icons && icons->GetCount() == 1);
        EXPECT_EQ(icons->GetItem(0).GetString(tag::ReferencedFileID),
            m_application->GetSmallPicDir() + "0/1/S0000001.001");
        EXPECT_EQ(icons->GetItem(0).GetString(tag::SeriesDescription), QString::fromUtf8("Ä"));
    });
    find->Execute(vkPatientStudyView, 0, request);
    EXPECT_EQ(answers, 1);
}

TEST_F(Finding, StopsAtTheLimitAndWhenItIsCancelled)
{
    // The IDs 1 to 22 are two more than the limit set below. "2*" matches 2, 20, 21 and 22, which
    // stays under it.
    for (int i = 1; i <= 22; ++i)
        TSqlQuery(GetConnection(), "INSERT INTO dicpat (tag00100010, tag00100020) VALUES ('Doe', :id)")
            .Bind("id", i)
            .Exec();
    DBPreferences().MaxDBQueryResults = 20;
    EXPECT_EQ(Find("PATIENT", {{tag::PatientID, ""}}).size(), 20);
    EXPECT_EQ(m_limitReached, 1);
    EXPECT_EQ(Find("PATIENT", {{tag::PatientID, "2*"}}).size(), 4);
    // With 1 as the last argument the limit doesn't apply: all 22 come, and the count of reached
    // limits stays at 1.
    EXPECT_EQ(Find("PATIENT", {{tag::PatientID, ""}}, 1).size(), 22);
    EXPECT_EQ(m_limitReached, 1);

    TDataset request;
    request.SetString(tag::QueryRetrieveLevel, "PATIENT");
    const auto find = m_store.CreateFind({});
    int answers = 0;
    // The flag is set at the third answer. A search that went on would count a fourth.
    find->SetOnResponse([&](TDataset&, bool& cancel) { cancel = ++answers == 3; });
    find->Execute(vkPatientView, 0, request);
    EXPECT_EQ(answers, 3);
}
