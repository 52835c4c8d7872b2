/*
 * Runs a real receiver on a free local port, sends it variants of one CT slice over the network,
 * and checks the sender's answer, the database rows and the notices. The fixture sets up a
 * temporary folder and database and points the shared preferences at them before the receiver
 * starts. Send returns an empty string on success, so a refusal shows as any other text. Notices
 * are collected through a callback and waited for, as they need not be there when Send returns.
 */
#include "workstation/ImageReceiver.h"
#include "database/DatabaseTexts.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/connection/SqlQuery.h"
#include "database/store/ImageStore.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "network/services/Arrivals.h"
#include "network/services/OpenAssociation.h"
#include "network/services/StoreImages.h"
#include "support/ScopedService.h"
#include "support/TestApplication.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"

#include <QFile>
#include <QTcpServer>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// A receiver with a database and folders of its own. The user looks at another database.
class ImageReceiver : public testing::Test
{
protected:
    ImageReceiver()
    {
        CreateImageDatabase(m_database);
        DBPreferences().DBFile = m_database;
        DBPreferences().PicFolder = m_folder.path();
        // Nothing exists at this path, so an image counted in m_database shows that the receiver
        // did not store into the database the user looks at.
        MultiDatabaseConfig().ImageDatabase = TDatabaseItem{"Other", "/nowhere.gdb", "/nowhere"};
        // Has to be set before Start; the port really taken is then read from GetPort.
        DicomserviceConfig().ServerPort = ReceiverSettings::kAnyFreePort;
        m_receiver.Start();
    }
    ~ImageReceiver() override
    {
        // The receiver stops first, while its settings, database and folder are still in place.
        // The idle connections go last, before m_folder removes the database file.
        m_receiver.Stop();
        DicomserviceConfig().ServerPort = 0;
        MultiDatabaseConfig().ImageDatabase = std::nullopt;
        DBPreferences().DBFile = QString();
        DBPreferences().PicFolder = QString();
        GetConnectionPool().DropIdleConnections();
    }

    // A small CT slice with other values; answers the error of the sending.
    QString Send(std::initializer_list<std::pair<DicomTag, QString>> values, bool hasOtherPixels = false)
    {
        TDicomObject image;
        image.LoadFromFile(PydicomFile("CT_small.dcm"), {.loadPixelData = true});
        if (hasOtherPixels) {
            QByteArray pixels = image.Data().Find(tag::PixelData)->GetRawData();
            // Reversing keeps the length, so the picture differs in content but not in size.
            std::ranges::reverse(pixels);
            image.Data().Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OW));
        }
        // Tags not named here keep the values of the sample file, so two sends differ just in what
        // the test lists.
        for (const auto& [tag, value] : values)
            image.Data().SetString(tag, value);
        const QString file = m_folder.filePath("sent.dcm");
        image.SaveToFile(file);

        TStoreImages images;
        images.node = {"SCANNER", "READER", "127.0.0.1", std::uint16_t(m_receiver.GetPort())};
        images.AddFile(file);
        try {
            images.SendAll();
        } catch (const EAbort& error) {
            return error.Message();
        }
        return {};
    }
    int ImageCount() const
    {
        TSqlQuery query(GetConnection(m_database), "SELECT COUNT(*) FROM dicinstance");
        // -1 keeps a query without a row apart from an empty table.
        return query.ExecFirst() ? query.GetInt(0) : -1;
    }

    // Members are built in this order and destroyed in reverse: the paths below need the folder,
    // and m_receiver, whose callback fills m_notices, has to go before that list.
    QTemporaryDir m_folder;
    QString m_database = m_folder.filePath("Own.gdb");
    ScopedService<IApplication> m_application{std::make_shared<TestApplication>(m_folder.path())};
    ScopedService<IDataBase> m_store{std::make_shared<TImageStore>()};
    std::vector<QStringList> m_notices;
    TImageReceiver m_receiver{[this](const QStringList& notice) { m_notices.push_back(notice); }};
};

}

TEST_F(ImageReceiver, StoresEachImageOnceAndTellsOfItEachTime)
{
    ASSERT_EQ(Send({{tag::SOPInstanceUID, "1.2.3"}}), "");
    EXPECT_EQ(ImageCount(), 1);
    ASSERT_EQ(Send({{tag::SOPInstanceUID, "1.2.3"}}), "");
    EXPECT_EQ(ImageCount(), 1);

    ASSERT_TRUE(WaitFor([&] { return m_notices.size() == 2; }));
    QStringList notice = m_notices[0];
    ASSERT_EQ(notice.size(), 9);
    EXPECT_EQ(notice[0], "1CT1");
    EXPECT_EQ(notice[4], "1.2.3");
    EXPECT_TRUE(notice[5].startsWith(m_folder.path()) && QFile::exists(notice[5])) << notice[5].toStdString();
    EXPECT_EQ(notice.mid(6), (QStringList{"SCANNER", "READER", "1"}));
    // The last field is "1" for a newly stored image and "0" for a repeat. The rest must match, so
    // the second notice names the file already stored.
    notice[8] = "0";
    EXPECT_EQ(m_notices[1], notice);
    EXPECT_EQ(QDir(m_folder.filePath("Temp")).entryList(QDir::Files), QStringList());
}

TEST_F(ImageReceiver, RefusesWhatWouldLandWithTheWrongPatientOrNowhere)
{
    ASSERT_EQ(Send({{tag::SOPInstanceUID, "1.2.3"}}), "");
    // Sends the stored UID again with one tag changed, expects a refusal, and tells whether the
    // fault advises a correction here. The TArrivals must exist before the send to hold its fault.
    const auto isToldToCorrect = [&](DicomTag tag, const char* value) {
        const TArrivals arrivals;
        EXPECT_NE(Send({{tag::SOPInstanceUID, "1.2.3"}, {tag, value}}), "");
        return arrivals.GetFault({}).contains(Text(text::CorrectHereToo));
    };
    EXPECT_TRUE(isToldToCorrect(tag::PatientID, "another"));
    EXPECT_FALSE(isToldToCorrect(tag::SeriesInstanceUID, "1.9"));
    EXPECT_NE(Send({{tag::SOPInstanceUID, "1.2.4"}, {tag::StudyInstanceUID, ""}}), "");
    // The stored name is "CompressedSamples^CT1", so a name that lacks just the last character is
    // refused, while trailing empty parts in the next send make no difference.
    EXPECT_NE(Send({{tag::SOPInstanceUID, "1.2.3"}, {tag::PatientName, "CompressedSamples^CT"}}), "");
    EXPECT_EQ(Send({{tag::SOPInstanceUID, "1.2.3"}, {tag::PatientName, "CompressedSamples^CT1^^"}}), "")
        << "an archive may write the empty parts of a name";
    EXPECT_EQ(ImageCount(), 1);

    // The receiver keeps running: the changed path makes this store fail, and restoring it is
    // enough for the retry to succeed.
    DBPreferences().DBFile = m_folder.filePath("gone.gdb");
    EXPECT_NE(Send({{tag::SOPInstanceUID, "1.2.5"}}), "");
    DBPreferences().DBFile = m_database;
    EXPECT_EQ(Send({{tag::SOPInstanceUID, "1.2.5"}}), "") << "the sender tries again";
    // Three sends were accepted: the first, the one with empty name parts, and the retry of
    // "1.2.5".
    EXPECT_TRUE(WaitFor([&] { return m_notices.size() == 3; }));
}

TEST_F(ImageReceiver, RefusesAnotherPictureUnderTheUidOfAStoredOne)
{
    ASSERT_EQ(Send({{tag::SOPInstanceUID, "1.2.3"}}), "");
    const TArrivals arrivals;
    EXPECT_NE(Send({{tag::SOPInstanceUID, "1.2.3"}}, true), "") << "its sender may have the only one";
    EXPECT_TRUE(arrivals.GetFault({}).contains("differs")) << "who retrieves it is told why";
    // The pixels are the same again, so a changed description passes as a repeat: no new row, but
    // a second notice.
    EXPECT_EQ(Send({{tag::SOPInstanceUID, "1.2.3"}, {tag::StudyDescription, "Head"}}), "");
    EXPECT_EQ(ImageCount(), 1);
    EXPECT_TRUE(WaitFor([&] { return m_notices.size() == 2; }));
}

TEST_F(ImageReceiver, FollowsItsSettings)
{
    ASSERT_NE(m_receiver.GetPort(), 0);
    DicomserviceConfig().ServerPort = 0;
    // Port 0 turns the receiver off, and it picks this up without a call to Stop.
    EXPECT_TRUE(WaitFor([&] { return m_receiver.GetPort() == 0; }));
    EXPECT_NE(Send({{tag::SOPInstanceUID, "1.2.3"}}), "");

    // Another program has the port, and frees it later.
    QTcpServer other;
    // Without arguments the system chooses a free port, which stays occupied until close.
    ASSERT_TRUE(other.listen());
    const int port = other.serverPort();
    m_receiver.Stop();
    DicomserviceConfig().ServerPort = port;
    m_receiver.Start();
    // Start does not fail on a busy port; GetPort stays 0 until the port is free, and the receiver
    // then takes it without another Start.
    EXPECT_EQ(m_receiver.GetPort(), 0);
    other.close();
    EXPECT_TRUE(WaitFor([&] { return m_receiver.GetPort() == port; }));
}

TEST_F(ImageReceiver, TakesTheLosslessOneOfSeveralSyntaxes)
{
    const QString lossy = "1.2.840.10008.1.2.4.50";
    const QString lossless = "1.2.840.10008.1.2.4.70";
    TDIMSEServices services;
    services.Parameters().node = {"SCANNER", "READER", "127.0.0.1", std::uint16_t(m_receiver.GetPort())};
    // The lossy syntax is proposed first, so taking the first match would fail the test. The
    // second request offers nothing else, and there lossy is accepted rather than refused.
    services.RequestServiceClass("1.2.840.10008.5.1.4.1.1.2", {lossy, lossless});
    services.RequestServiceClass("1.2.840.10008.5.1.4.1.1.2", {lossy});
    OpenAssociation(services);
    const auto& accepted = services.Parameters().accepted;
    ASSERT_EQ(accepted.size(), 2U);
    EXPECT_EQ(accepted[0].acceptedSyntax, lossless);
    EXPECT_EQ(accepted[1].acceptedSyntax, lossy);
}
