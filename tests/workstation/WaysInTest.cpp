// A study that is corrected while it arrives, on every way into the image database.
#include "database/StoreFixture.h"
#include "database/correct/Corrections.h"
#include "database/store/SendJobs.h"
#include "foundation/dicom/DicomObject.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "network/services/StoreImages.h"
#include "routing/queue/JobQueue.h"
#include "routing/queue/JobSender.h"
#include "support/WaitFor.h"
#include "workstation/ImageReceiver.h"

#include <QDirIterator>

namespace {

constexpr int kImages = 8;

// The database of the fixture is that of another workstation, which sends images to the one with the
// receiver.
class WaysIn : public StoreFixture
{
protected:
    // The preferences must name the new database before the standard one is asked for, as m_here
    // gets its folders from there. Then the fixture's own database becomes the current one, so
    // GetCurrentDatabase() means the other workstation in these tests. The receiver starts last,
    // when port and title are set.
    WaysIn()
    {
        CreateImageDatabase(m_here.file);
        DBPreferences().DBFile = m_here.file;
        DBPreferences().PicFolder = m_folder.filePath("Here/");
        m_here = FoldersOf(MultiDatabaseConfig().GetStandardDatabase());
        MultiDatabaseConfig().ImageDatabase = TDatabaseItem{"Other", m_file, m_folder.path()};
        QDir().mkpath(m_application->GetTempDir());
        DicomserviceConfig().ServerPort = ReceiverSettings::kAnyFreePort;
        DicomserviceConfig().ServerAeTitle = QStringLiteral("OTHER");
        m_receiver.Start();
    }
    // The receiver stops first, since its callback uses members of this fixture. The settings
    // outlive the fixture, so they are emptied for the tests that follow.
    ~WaysIn() override
    {
        m_receiver.Stop();
        DicomserviceConfig().ServerPort = 0;
        DicomserviceConfig().ServerAeTitle = QString();
        MultiDatabaseConfig().ImageDatabase = std::nullopt;
        DBPreferences().DBFile = QString();
        DBPreferences().PicFolder = QString();
    }

    // In two series, each of which is there in part when half of the study has come.
    QString Write(int number, const PatientIdentity& patient) const
    {
        const QString file = m_folder.filePath(QStringLiteral("%1.dcm").arg(number));
        TestImage{.patientName = patient.name,
            .patientID = patient.id,
            .series = QStringLiteral("1.2.3.%1").arg(number % 2),
            .instance = QStringLiteral("1.2.3.4.%1").arg(number),
            .others = {{tag::PatientBirthDate, "19500102"}}}
            .Write(file);
        TDicomObject object;
        object.LoadFromFile(file);
        const std::pair<DicomTag, int> shape[] = {{tag::SamplesPerPixel, 1}, {tag::BitsAllocated, 16},
            {tag::BitsStored, 16}, {tag::HighBit, 15}, {tag::PixelRepresentation, 0}};
        for (const auto& [tag, value] : shape)
            object.Data().SetInt(tag, value);
        object.Data().SetString(tag::PhotometricInterpretation, "MONOCHROME2");
        if (patient.id.isEmpty())
            object.Data().Remove(tag::PatientID);
        object.Data().Put(
            TElement::CreateFromData(tag::PixelData, QByteArray(16 * 8 * 2, char(number)), VR::OW));
        object.SaveToFile(file);
        return file;
    }
    // From a console or an archive. Answers what went wrong.
    std::string Send(int first, int last, const PatientIdentity& patient) const
    {
        TStoreImages images;
        images.node = {"CONSOLE", "READER", "127.0.0.1", std::uint16_t(m_receiver.GetPort())};
        for (int i = first; i <= last; ++i)
            images.AddFile(Write(i, patient));
        try {
            images.SendAll();
            return {};
        } catch (const EAbort& error) {
            return error.what();
        }
    }

    // As they are sent on, beginning anew where the images were corrected meanwhile.
    void Forward()
    {
        AddSendJobRow({.images = {.studyInstanceUID = "1.2.3"},
                          .priority = "MED",
                          .aeTitle = "READER",
                          .host = "127.0.0.1",
                          .port = m_receiver.GetPort(),
                          .retries = 3},
            GetConnection(m_file));
        // The job is loaded anew for each turn, because the first run may leave a changed row
        // behind. Where TakeJob() gives nothing, the turn passes without sending. The front job is
        // the right one, as Clear() removes those of earlier ways.
        for (int tries = 0; tries < 2; ++tries)
            if (const auto job = TakeJob(LoadJobs(m_file).front()))
                TJobSender(*job).Run({});
        const TSendJob job = LoadJobs(m_file).front();
        EXPECT_EQ(job.status, JobStatus::Finished) << job.message.toStdString();
    }

    static void Rename(const ImageDatabase& database)
    {
        // The console gave no ID, hence the * in the search. The corrected patient is a copy of
        // the one found, so that it keeps what isn't changed here.
        const IConnection connection = GetConnection(database.file);
        TDBPatient before;
        before.LoadByNameAndID("Doe^Jane", "*", connection);
        TDBPatient now = before;
        now.patientName = "Roe^Jane";
        now.patientID = "8";
        TCorrection{.database = database}.ChangePatient(before, now);
    }
    // To Jane Roe, who has another study or not yet.
    static void Move(const ImageDatabase& database, const PatientIdentity& from)
    {
        // LoadByNameAndID() throws when there is no such patient. The row is then made first,
        // because the study needs a target to move to. Its birth date is that of the images,
        // 19500102, which ExpectOneStudy() looks for in the files.
        const IConnection connection = GetConnection(database.file);
        TDBStudy study;
        study.LoadByStudyInstanceUID("1.2.3", connection, from);
        TDBPatient target;
        try {
            target.LoadByNameAndID("Roe^Jane", "8", connection);
        } catch (const EAbort&) {
            target.patientName = "Roe^Jane";
            target.patientID = "8";
            target.birthDate = QDate(1950, 1, 2);
            target.Save(connection);
        }
        TCorrection{.database = database}.MoveStudy(study, target);
    }

    static QStringList PicturesIn(const ImageDatabase& database)
    {
        QStringList files;
        QDirIterator walk(database.pictures, {"I*"}, QDir::Files, QDirIterator::Subdirectories);
        while (walk.hasNext())
            files << walk.next();
        files.sort();
        return files;
    }
    // Rows go from the images up to the patients, so that none is deleted before what belongs to
    // it. The files go too, since ExpectOneStudy() compares all pictures that it finds.
    void Clear()
    {
        for (const ImageDatabase& database : {m_here, GetCurrentDatabase()}) {
            for (const char* table : {"dicinstance", "dicseries", "dicstud", "dicpat", "dicsendjob"})
                TSqlQuery(GetConnection(database.file), QString("DELETE FROM ") + table).Exec();
            for (const QString& file : PicturesIn(database))
                QFile::remove(file);
        }
    }

    // All that came is one study of Jane Roe, in rows and files.
    void ExpectOneStudy() const
    {
        // The key joins name and ID from the row with name, ID and birth date from the file. An
        // image that has its old name in either place makes a second key, so one comparison with a
        // single key and eight images covers both.
        std::map<std::string, int> patients; // in rows and files, with their images
        std::set<int> series;
        QStringList files;
        for (const FoundImage& image : FindImages(TSqlFilter(), m_here)) {
            files << GetPaths().FindFullPath(image.file, false)->GetFullImagePath();
            TDicomObject object;
            object.LoadFromFile(files.back());
            const TDataset& data = object.Data();
            const QStringList facts{image.record.patientName, image.record.patientID,
                data.GetString(tag::PatientName), data.GetString(tag::PatientID),
                data.GetString(tag::PatientBirthDate)};
            ++patients[facts.join(' ').toStdString()];
            series.insert(image.record.seriesDBID);
            EXPECT_EQ(data.GetString(tag::SOPInstanceUID), image.record.sopInstanceUID);
        }
        EXPECT_EQ(patients, (std::map<std::string, int>{{"Roe^Jane 8 Roe^Jane 8 19500102", kImages}}));
        EXPECT_EQ(series.size(), 2u);
        // Found images can't reveal a patient, study or series that was left without any, so the
        // tables are counted too. rdb$database is Firebird's table with exactly one row.
        TSqlQuery rows(GetConnection(m_here.file),
            "SELECT (SELECT COUNT(*) FROM dicpat), (SELECT COUNT(*) FROM dicstud), "
            "(SELECT COUNT(*) FROM dicseries) FROM rdb$database");
        ASSERT_TRUE(rows.ExecFirst());
        EXPECT_EQ((std::array{rows.GetInt(0), rows.GetInt(1), rows.GetInt(2)}), (std::array{1, 1, 2}));
        files.sort();
        EXPECT_EQ(PicturesIn(m_here), files) << "and nothing else is left";
    }

    const PatientIdentity m_jane{.id = {}, .name = "Doe^Jane"}; // the console leaves the ID out
    ImageDatabase m_here{.file = m_folder.filePath("Here/Own.gdb"), .pictures = {}, .smallPics = {}};
    std::function<void()> m_atHalf;
    std::atomic<int> m_arrived = 0;
    // Called for each image that arrives, perhaps on a thread of the receiver, hence the atomic
    // counter. At the fourth image the correction runs inside the callback. The exchange empties
    // m_atHalf before that, so it runs once.
    TImageReceiver m_receiver{[](const QStringList&) {},
        [this](const TUIDSet&, const ReceivedImage&) {
            if (++m_arrived == kImages / 2 && m_atHalf)
                std::exchange(m_atHalf, nullptr)();
        }};
    const ScopedService<IDataBase> m_storeService{std::shared_ptr<IDataBase>(&m_store, [](IDataBase*) {})};
};

}

// Two corrections on five ways make ten runs in one fixture. Each way is handed the correction as
// a function and decides when it happens and in which of the two databases.
TEST_F(WaysIn, AStudyThatIsCorrectedAtHalfEndsAsOne)
{
    const std::pair<const char*, std::function<void(const ImageDatabase&)>> corrections[] = {
        {"the patient is corrected", [](const ImageDatabase& database) { Rename(database); }},
        {"the study is moved", [this](const ImageDatabase& database) { Move(database, m_jane); }},
    };
    const std::pair<const char*, std::function<void(const std::function<void(const ImageDatabase&)>&)>>
        ways[] = {
            {"received",
                [this](const auto& correct) {
                    m_atHalf = [&] { correct(m_here); };
                    EXPECT_EQ(Send(1, kImages, m_jane), "");
                }},
            {"retrieved, or sent again by the console",
                [this](const auto& correct) {
                    m_atHalf = [&] { correct(m_here); };
                    EXPECT_EQ(Send(1, kImages, m_jane), "");
                    // Now all eight images come under the old name after the correction, and must
                    // not bring the old patient back. m_arrived counts on from 9 to 16, so the
                    // correction isn't repeated.
                    EXPECT_EQ(Send(1, kImages, m_jane), "");
                }},
            {"forwarded by another workstation",
                [this](const auto& correct) {
                    for (int i = 1; i <= kImages; ++i)
                        m_store.OpenStore(m_file)->Store(Write(i, m_jane));
                    // Here the sender's database is corrected while its job is running and half of
                    // the images have arrived under the old name. The second turn in Forward() is
                    // for this.
                    m_atHalf = [&] { correct(GetCurrentDatabase()); };
                    Forward();
                }},
            {"the rest from another workstation",
                [this](const auto& correct) {
                    // Images 1 to 4 are here under the old name when 5 to 8 come already
                    // corrected; the earlier ones must end up with them.
                    EXPECT_EQ(Send(1, kImages / 2, m_jane), "");
                    for (int i = kImages / 2 + 1; i <= kImages; ++i)
                        m_store.OpenStore(m_file)->Store(Write(i, m_jane));
                    correct(GetCurrentDatabase());
                    Forward();
                }},
            {"from the console and another workstation",
                [this](const auto& correct) {
                    // The console has sent 1 to 7 and the other workstation holds 2 to 8, so six
                    // images are in both places. The last Send() repeats all eight under the old
                    // name.
                    EXPECT_EQ(Send(1, kImages - 1, m_jane), "");
                    for (int i = 2; i <= kImages; ++i)
                        m_store.OpenStore(m_file)->Store(Write(i, m_jane));
                    correct(GetCurrentDatabase());
                    Forward();
                    EXPECT_EQ(Send(1, kImages, m_jane), "");
                }},
        };
    for (const auto& [correction, correct] : corrections)
        for (const auto& [way, come] : ways) {
            const testing::ScopedTrace trace(__FILE__, __LINE__, std::string(way) + ", " + correction);
            // Otherwise the count would go on from the run before, never be 4 again, and nothing
            // would be corrected at half.
            m_arrived = 0;
            come(correct);
            ExpectOneStudy();
            Clear();
        }
}
