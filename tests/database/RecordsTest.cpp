/*
 * Checks patient and study records by saving them with one object and reading them back with
 * another, or straight from the tables with Count and Value. The tests at the end need no
 * database: they cover putting names together and apart, and moving files into the folder for
 * critical images.
 */
#include "database/TestDatabase.h"
#include "database/records/CriticalImages.h"
#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"
#include "database/records/PatientName.h"

class Records : public DatabaseTest
{
protected:
    static int SavePatient(const QString& name, const QString& patientID, QChar sex = u' ')
    {
        TDBPatient patient;
        patient.patientName = name;
        patient.patientID = patientID;
        patient.sex = sex;
        return patient.Save();
    }
};

TEST_F(Records, PatientsAreFoundByNameAndIDWithWildcards)
{
    const int muro = SavePatient(" MURO^PATIENT ", "123");
    SavePatient("Other", "AB1");
    // Same name as the patient before, and an ID that differs only in the underscore. In an SQL
    // pattern "_" stands for one character, so an unescaped "a_1" would match AB1 as well.
    const int exact = SavePatient("Other", "A_1");
    const int strasse = SavePatient(QString::fromUtf8("Straße^Jörg"), "");

    const struct
    {
        QString name;
        QString patientID;
        int found; // -1: none
    } cases[] = {
        {"Mu*", "123", muro},
        {"muro^patient", " 123 ", muro},
        {"M%T", "1*", muro},
        {"other", "a_1", exact},
        {"Oth_r", "A_1", -1},
        {"Muro", "123", -1},
        {QString::fromUtf8("STRAßE*"), "", strasse},
    };
    for (const auto& [name, patientID, found] : cases) {
        TDBPatient patient;
        // A failed search must leave the id of the fresh record at -1, because the comparison
        // below runs for both outcomes.
        if (found < 0)
            EXPECT_THROW(patient.LoadByNameAndID(name, patientID), EAbort) << name.toStdString();
        else
            EXPECT_NO_THROW(patient.LoadByNameAndID(name, patientID)) << name.toStdString();
        EXPECT_EQ(patient.id, found) << name.toStdString();
    }

    EXPECT_TRUE(TDBPatient::Exists("muro^patient", ""));
    EXPECT_FALSE(TDBPatient::Exists("muro", ""));
    EXPECT_FALSE(TDBPatient::Exists("Other", "A_2"));
}

TEST_F(Records, PatientIsSavedAndChanged)
{
    TDBPatient patient;
    patient.patientName = "Doe^Jane";
    patient.patientID = "7";
    patient.birthDate = QDate(1975, 2, 3);
    patient.sex = u'f';
    patient.address = " Main Street ";
    const int id = patient.Save();

    TDBPatient loaded;
    loaded.LoadByID(id);
    EXPECT_EQ(loaded.patientName, "Doe^Jane");
    EXPECT_EQ(loaded.birthDate, QDate(1975, 2, 3));
    EXPECT_EQ(loaded.sex, u'f');
    EXPECT_EQ(loaded.GetSexCode(), "F");
    EXPECT_EQ(loaded.address, " Main Street ");
    EXPECT_EQ(loaded.insertDate, patient.insertDate);

    loaded.sex = u'x';
    EXPECT_EQ(loaded.GetSexCode(), "");
    // A sex other than the known codes and an empty date must both reach the table as NULL, in the
    // same row as before: the id stays and the count remains 1.
    loaded.birthDate = {};
    EXPECT_EQ(loaded.Save(), id);
    EXPECT_EQ(Count("dicpat"), 1);
    EXPECT_EQ(
        Value("SELECT COUNT(*) FROM dicpat WHERE tag00100030 IS NULL AND tag00100040 IS NULL").toInt(), 1);

    EXPECT_THROW(loaded.LoadByID(id + 1), EAbort);
    EXPECT_THROW(loaded.LoadByID(-1), Exception);
}

TEST_F(Records, StudyIsSavedAndChanged)
{
    TDBStudy study(SavePatient("Doe", "7"));
    study.studyInstanceUID = " 1.2.3 ";
    study.studyDate = QDate(2018, 11, 4); // without a midnight in some countries
    study.studyTime = QTime(8, 5, 9);
    study.studyDescription = QString(300, u'x');
    const int id = study.Save();
    // The time is kept as text of six digits with leading zeros, so 8:05:09 becomes 080509.
    EXPECT_EQ(Value("SELECT tag00080030 FROM dicstud").toString(), "080509");

    TDBStudy loaded;
    loaded.LoadByStudyInstanceUID("1.2.3");
    EXPECT_EQ(loaded.id, id);
    EXPECT_EQ(loaded.patientDBID, study.patientDBID);
    EXPECT_EQ(loaded.studyDate, study.studyDate);
    EXPECT_EQ(loaded.studyTime, study.studyTime);
    // A text that is too long is cut, not refused: of 300 characters 255 come back.
    EXPECT_EQ(loaded.studyDescription.size(), 255);
    EXPECT_EQ(loaded.status, 0);

    // Saving a study again doesn't move it to another patient: 99 is ignored. A status of 7 comes
    // back as 4.
    loaded.patientDBID = 99;
    loaded.status = 7;
    loaded.studyTime = {};
    loaded.Save();
    // Written past the record class, to show that a text which is no time loads as an invalid time
    // instead of making the whole study unreadable.
    TSqlQuery(GetConnection(), "UPDATE dicstud SET tag00080030 = 'noon'").Exec();
    loaded.LoadByStudyInstanceUID("1.2.3");
    EXPECT_EQ(loaded.patientDBID, study.patientDBID);
    EXPECT_EQ(loaded.status, 4);
    EXPECT_FALSE(loaded.studyTime.isValid());
    // The beginning of a stored UID is not enough; the whole of it has to match.
    EXPECT_THROW(loaded.LoadByStudyInstanceUID("1.2"), EAbort);
}

TEST(PatientName, IsPutTogetherAndTakenApart)
{
    EXPECT_EQ(TPatientName::Compose(" Doe ", " John "), "Doe^John");
    // Empty parts are left out along with their separators, so the prefix moves up to second place
    // here.
    EXPECT_EQ(TPatientName::Compose("Doe", "", "", "Dr"), "Doe^Dr");
    EXPECT_EQ(TPatientName::Compose("", "John"), "John");

    // Empty parts don't count when a name is taken apart: in "Doe^John^^Dr" the last part is the
    // third, while a prefix has to be the fourth, as in "Doe, John ,A\r\nDr". Commas and line
    // breaks separate too, except between quotes around a part; an apostrophe within a word opens
    // no quote.
    const struct
    {
        const char* name;
        const char* family;
        const char* given;
        const char* prefix;
    } cases[] = {
        {"Doe^^John", "Doe", "John", ""},
        {"Doe^John^^Dr", "Doe", "John", ""},
        {"Doe, John ,A\r\nDr", "Doe", "John", "Dr"},
        {"'Doe, Ltd'^John", "'Doe, Ltd'", "John", ""},
        {"O'Neil^D'Arcy", "O'Neil", "D'Arcy", ""},
        {"", "", "", ""},
    };
    for (const auto& [name, family, given, prefix] : cases) {
        EXPECT_EQ(TPatientName::GetFamilyName(name), family) << name;
        EXPECT_EQ(TPatientName::GetGivenName(name), given) << name;
        EXPECT_EQ(TPatientName::GetNamePrefix(name), prefix) << name;
    }
}

TEST(CriticalImages, TakeFilesUnderFreeNames)
{
    const QTemporaryDir folder;
    const auto application = std::make_shared<TestApplication>(folder.path());
    const ScopedService<IApplication> service(application);
    const QString file = folder.filePath("x.dcm");
    // Each pass writes the source anew under the same name, with the expected target name as its
    // content. Reading that back shows that the file arrived under the next free name.
    for (const char* name : {"x.dcm", "x(2).dcm", "x(3).dcm"}) {
        QFile source(file);
        ASSERT_TRUE(source.open(QFile::WriteOnly));
        source.write(name);
        source.close();
        EXPECT_EQ(MoveToCriticalImages(file), name);
        QFile moved(application->GetCriticalImagesDir() + name);
        ASSERT_TRUE(moved.open(QFile::ReadOnly));
        EXPECT_EQ(moved.readAll(), name);
    }
    EXPECT_EQ(MoveToCriticalImages(file), "") << "it is gone";
    EXPECT_EQ(MoveToCriticalImages(folder.path()), "") << "a folder";
}
