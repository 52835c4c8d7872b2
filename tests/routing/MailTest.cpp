// Images go to a mail server of others, and are read there by Python's own programs.
#include "data/codecs/FrameCodec.h"
#include "data/codecs/TransferSyntaxConverter.h"
#include "database/records/Stations.h"
#include "frame/config/exchange/ViewerMailSetup.h"
#include "routing/QueueFixture.h"
#include "routing/queue/JobSender.h"
#include "routing/queue/StationProtocol.h"
#include "support/FullDisk.h"
#include "support/PeerProgram.h"
#include "support/TestFiles.h"

#include <QTcpServer>
#include <QTcpSocket>

namespace {

// Prints the SOP Instance UID of each image in the mails, and whether it is the stored file. With a folder of
// keys, the mails are decrypted first.
constexpr char kReadMails[] = R"(
import email, email.policy, io, pathlib, pydicom, subprocess, sys
folder, keys, stored = sys.argv[1], sys.argv[2], {pathlib.Path(f).read_bytes() for f in sys.argv[3:]}
images = []
for path in pathlib.Path(folder).iterdir():
    mail = email.message_from_bytes(path.read_bytes(), policy=email.policy.default)
    assert not mail.defects and mail['Subject'] and mail['From'] and mail['Date'], mail.defects
    if keys:
        assert mail.get_content_type() == 'multipart/encrypted' and 'dicom;' not in path.read_text()
        parts = list(mail.iter_parts())
        gpg = subprocess.run(['gpg', '--homedir', keys, '--batch', '--pinentry-mode', 'loopback', '--passphrase', 'word',
            '--decrypt'], capture_output=True, check=True, input=parts[1].get_payload(decode=True))
        assert b'Good signature' in gpg.stderr, gpg.stderr
        mail = email.message_from_bytes(gpg.stdout, policy=email.policy.default)
    for part in mail.iter_parts():
        assert part.get_content_type() == 'application/dicom' and part.get_param('id'), part.get_content_type()
        data = part.get_payload(decode=True)
        image = pydicom.dcmread(io.BytesIO(data))
        assert image.pixel_array.size
        images.append(str(image.SOPInstanceUID) + ('' if data in stored else ' changed'))
print(' '.join(sorted(images)), end='')
)";

// Each test stores images of one study, points the mail account at a server program on this
// machine, runs the send job in one or more tries, and reads back what that server took. The
// station, the job and the progress of sending are in the database, so a later try goes on where
// the one before ended.
class Mail : public QueueFixture
{
protected:
    Mail()
    {
        m_station = {.description = "Practice",
            .aeTitle = "PRACTICE",
            .groupID = "Servers",
            .protocol = StationProtocol::DicomEmail,
            .email = "images@practice.example"};
        SaveStation(m_station);
        // Nothing is expected to listen on port 1, so a test that doesn't call SetServer again
        // finds its mail server away.
        SetServer(1);
    }
    ~Mail() override
    {
        // The mail settings outlive the fixture, so the account and the keys are taken back here.
        // A test that changes other settings, such as GnuPGPath, has to see to them itself.
        MailSetup().Senders[0].Active = false;
        MailSetup().GnuPGKeyRingPath = QString();
        MailSetup().GnuPGPassphrase = QString();
    }

    // Sets the whole account and not just the port, so another call also undoes a changed address
    // or an account that was switched off. TellsWhatKeepsImagesFromLeaving relies on this between
    // its cases.
    void SetServer(int port)
    {
        TMailAccount& account = MailSetup().Senders[0];
        account.Active = true;
        account.Host = "127.0.0.1";
        account.Port = QString::number(port);
        account.Address = "ct@clinic.example";
    }
    void StoreImage(int rows)
    {
        // The number comes from the images stored so far: the first is 1.1, the second 1.2. It
        // also fills the pixels, so no two images of a test have the same bytes.
        const int number = int(m_files.size()) + 1;
        const QString source = m_folder.filePath("source.dcm");
        Write({.instance = "1." + QString::number(number)}, source);
        TDicomObject image;
        image.LoadFromFile(source);
        image.Data().SetInt(tag::Rows, rows);
        image.Data().SetInt(tag::Columns, 400);
        image.Data().Put(
            TElement::CreateFromData(tag::PixelData, QByteArray(rows * 400 * 2, char(number)), VR::OW));
        image.SaveToFile(source);
        const auto store = m_store.OpenStore(m_file);
        store->Store(source);
        // The path in the store is kept, not that of the source, which the next image overwrites.
        // Read compares the mailed bytes with these files.
        m_files << store->GetResult().storagePath;
    }
    // Each needs more than a third of the smallest mail.
    void StoreLargeImages(int count)
    {
        MailSetup().MaxMailSizeInMB = 1;
        // 400 rows of 400 columns with 2 bytes each are 320,000 bytes, or about 427,000 in the
        // base64 of a mail. Two such images fit in 1 MB and three don't, so five images make three
        // mails.
        for (int i = 0; i < count; ++i)
            StoreImage(400);
    }
    // The job that sends the study: a new one, or the one that is there.
    TSendJob Take()
    {
        if (LoadJobs(m_file).empty())
            m_store.AddSendJob({.images = {.studyInstanceUID = "1.2.3"},
                .priority = "MED",
                .aeTitle = m_station.aeTitle,
                .host = HostOf(m_station),
                .protocol = ProtocolOf(m_station).Pack(),
                .retries = 3});
        // A job that has already been tried is put back in the queue first, so that it can be
        // taken again at once. If it still can't be taken, value() throws and the test fails.
        RestartJob(FirstJob());
        return TakeJob(FirstJob()).value();
    }
    TSendJob Try()
    {
        // Runs in the calling thread, with a stop token that can never ask for a stop. The job is
        // then loaded again, because the outcome is in the database and not in the copy that was
        // sent.
        TJobSender(Take()).Run({});
        return FirstJob();
    }
    // Covers all mails that the server has kept so far, not just those of the last try. An image
    // that arrived twice is listed twice, so comparing the result also shows that nothing was
    // repeated. Without keys the mails are read as they are.
    QString Read(const TPeerProgram& server, const QString& keys = {})
    {
        return RunPython(kReadMails, QStringList{server.GetFolder(), keys} + m_files);
    }

    TServerEntryDB m_station;
    QStringList m_files;
};

struct MailPeer : TPeerProgram
{
    explicit MailPeer(int refused = 0, int answered = 1000)
        : TPeerProgram("/usr/bin/python3",
            {SourceFile("tests/peers/mail.py"), "FOLDER", QString::number(refused),
                QString::number(answered)})
    {
    }
};

}

TEST_F(Mail, ImagesArriveAsStoredThoughTheServerWasAwayAndRefusesOneMail)
{
    StoreLargeImages(5);
    TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Pending);
    EXPECT_FALSE(job.message.isEmpty());

    const MailPeer server(1);
    // The mails hold 1.1 with 1.2, 1.3 with 1.4, and 1.5 alone. The server turns down the first,
    // which must not keep the other two from leaving in the same try.
    SetServer(server.GetPort());
    job = Try();
    EXPECT_EQ(job.status, JobStatus::Pending);
    EXPECT_TRUE(job.message.contains("not wanted")) << job.message.toStdString();
    EXPECT_EQ(Read(server), "1.3 1.4 1.5");
    job = Try();
    EXPECT_EQ(job.status, JobStatus::Finished) << job.message.toStdString();
    EXPECT_EQ(Read(server), "1.1 1.2 1.3 1.4 1.5");
    // Two mails from the second try and one from the third: only the refused mail was sent again.
    EXPECT_EQ(server.Received().size(), 3);
    EXPECT_EQ(QDir(m_application->GetTempDir()).entryList(QDir::Files), QStringList());
}

TEST_F(Mail, WhatAnArchiveHasCompressedCanBeReadByOthers)
{
    StoreImage(100);
    const QString plain = m_folder.filePath("plain.dcm");
    // The compressed file takes the place of the stored one under the same path, so the database
    // still finds it. Others can't read this compression, so the sender has to convert the image,
    // and the mailed bytes must differ from the stored ones.
    ASSERT_TRUE(QFile::rename(m_files[0], plain));
    ConvertPrivateCompression(plain, m_files[0], QLatin1String(syntax::PrivateBzip));
    const MailPeer server;
    SetServer(server.GetPort());
    EXPECT_EQ(Try().status, JobStatus::Finished);
    EXPECT_EQ(Read(server), "1.1 changed");
}

TEST_F(Mail, NoMailHasHalfAnImageWhenTheDiskIsFull)
{
    // The second image has 10000 * 400 * 2 = 8,000,000 bytes, which would fit on the disk below as
    // they are, but not as about 10.7 million in base64. The others need about 427,000 each.
    for (const int rows : {400, 10000, 400, 400})
        StoreImage(rows);
    // All four images together stay far below this, so it is the full disk and not the size of the
    // mail that keeps one back.
    MailSetup().MaxMailSizeInMB = 100;
    const MailPeer server;
    SetServer(server.GetPort());
    {
        const FullDisk disk(9 << 20); // the second image needs more in a mail
        EXPECT_EQ(Try().status, JobStatus::Pending);
    }
    EXPECT_EQ(Read(server), "1.1 1.3 1.4");
    const TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Finished) << job.message.toStdString();
    EXPECT_EQ(Read(server), "1.1 1.2 1.3 1.4");
}

TEST_F(Mail, AnImageThatIsTooLargeDoesNotEndTheTriesForOthers)
{
    StoreLargeImages(1);
    // With 1,600,000 bytes of pixels this image can't fit in a mail of 1 MB, however often it is
    // tried.
    StoreImage(2000);
    const MailPeer server(1);
    SetServer(server.GetPort());
    // The server refused the mail with 1.1, which may still get through later, so the job has to
    // stay alive. After the second try only the image that is too large is left, and the job
    // fails.
    EXPECT_EQ(Try().status, JobStatus::Pending);
    EXPECT_EQ(Try().status, JobStatus::Failed);
    EXPECT_EQ(Read(server), "1.1");
}

// Who reads that an image is too large has the station compress them, and sends once more.
TEST_F(Mail, SendNowTakesTheCompressionThatTheStationHasNow)
{
    StoreImage(10);
    // Added by hand instead of by Take, as the job needs a choice of its own, anonymize, that the
    // station doesn't have. Its compression starts at 0.
    m_store.AddSendJob({.images = {.studyInstanceUID = "1.2.3"},
        .priority = "MED",
        .aeTitle = m_station.aeTitle,
        .host = HostOf(m_station),
        .protocol = JobProtocol{.isEmail = true, .anonymize = true}.Pack(),
        .retries = 3});
    const TServerEntryDB before = m_station;
    m_station.compression = 3;
    SaveStation(m_station, before);
    EXPECT_TRUE(RestartJob(FirstJob()));
    EXPECT_EQ(FirstJob().protocol.compression, 0) << "it hasn't been tried yet";
    // Restarting takes over the station's compression only after a failure, so the failure is
    // written straight into the database.
    TSqlQuery(GetConnection(), "UPDATE dicsendjob SET status = 'Failed'").Exec();
    EXPECT_TRUE(RestartJob(FirstJob()));
    EXPECT_EQ(FirstJob().protocol, (JobProtocol{.isEmail = true, .compression = 3, .anonymize = true}))
        << "what was chosen for the job stays";
    // With no station left to ask, the job can still be restarted and keeps the compression it
    // has.
    DeleteStation(m_station);
    EXPECT_TRUE(RestartJob(FirstJob()));
    EXPECT_EQ(FirstJob().protocol.compression, 3);
}

TEST_F(Mail, WhileTheServerKeepsSilentAStopIsQuickAndAKillRepeatsNoMail)
{
    StoreLargeImages(4);
    const MailPeer server(0, 1);
    SetServer(server.GetPort());
    // Take runs here, before the thread starts, so the job is already taken when sending begins.
    // The thread hands its own stop token to the sender.
    std::jthread sending([job = Take()](const std::stop_token& stop) { TJobSender(job).Run(stop); });
    EXPECT_TRUE(WaitFor([&] { return server.Received().size() == 2; }));
    // The first mail was answered and the second wasn't, so just the two images of the second are
    // still to be sent. This is read while the sender waits, as it is what a killed program would
    // leave behind.
    EXPECT_EQ(FindJobImages(FirstJob()).ids.size(), 2u);
    QElapsedTimer time;
    time.start();
    sending.request_stop();
    sending.join();
    EXPECT_LT(time.elapsed(), 10000);
    EXPECT_EQ(FirstJob().status, JobStatus::Pending);
}

TEST_F(Mail, EncryptedMailsTellNothingAndNeverLeaveOtherwise)
{
    StoreLargeImages(3);
    const QString keys = m_folder.filePath("keys");
    QDir().mkpath(keys);
    // gpg warns about a folder of keys that other users can enter.
    QFile::setPermissions(keys, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    RunPython(R"(
import pathlib, subprocess, sys
pathlib.Path(sys.argv[1], 'gpg-agent.conf').write_text('s2k-count 65536')  # quick keys, for this test only
def make(name, *options):
    subprocess.run(['gpg', '--homedir', sys.argv[1], '--batch', '--quiet', '--pinentry-mode', 'loopback', '--passphrase',
        'word', *options, '--quick-generate-key', name, 'future-default', 'default'] + ['1d' if options else 'never'],
        check=True)
make('images@practice.example')
make('more-images@practice.example')
make('bold@practice.example')
make('old@practice.example', '--faked-system-time', '20200101T000000')
)",
        {keys});
    MailSetup().GnuPGKeyRingPath = keys;
    MailSetup().GnuPGPassphrase = "word";
    const MailPeer server;
    SetServer(server.GetPort());
    const auto setKey = [&](const char* key) {
        const TServerEntryDB before = m_station;
        m_station.encryption = "PGP";
        m_station.pgpKey = key;
        SaveStation(m_station, before);
    };
    // None of these names one usable key: old@ has expired, and is also the end of bold@, which
    // must not be taken instead; practice.example is part of several addresses; --output=x must
    // not reach gpg as an option.
    for (const char* key :
        {"", "nobody@practice.example", "old@practice.example", "practice.example", "--output=x"}) {
        setKey(key);
        EXPECT_EQ(Try().status, JobStatus::Failed) << key;
    }
    EXPECT_EQ(server.Received(), QStringList());

    setKey("images@practice.example");
    const TSendJob job = Try();
    EXPECT_EQ(job.status, JobStatus::Finished) << job.message.toStdString();
    EXPECT_EQ(Read(server, keys), "1.1 1.2 1.3");
    for (int i = 0; i < server.Received().size(); ++i)
        EXPECT_FALSE(server.TPeerProgram::Read(i).contains("Doe^"));
    // gpg leaves an agent running for this folder, which would otherwise outlast the test.
    RunPython(
        "import subprocess, sys; subprocess.run(['gpgconf', '--homedir', sys.argv[1], '--kill', 'all'])",
        {keys});
}

// By another program, which can't tell this one.
TEST_F(Mail, AMailThatIsBeingEncryptedDoesNotLeaveOnceItsImagesAreCorrected)
{
    StoreImage(10);
    const QDir folder(m_folder.filePath("gpg"));
    QDir().mkpath(folder.path());
    QFile program(folder.filePath("gpg"));
    ASSERT_TRUE(program.open(QFile::WriteOnly));
    // The script skips its arguments up to --output, writes a result there, creates "begun" beside
    // itself and then waits for "end". This holds the encryption open for as long as the test
    // needs.
    program.write("#!/bin/sh\nwhile [ \"$1\" != --output ]; do shift; done\necho secret > \"$2\"\n"
                  "cd \"${0%/*}\" && touch begun && while [ ! -e end ]; do sleep 0.02; done\n");
    program.close();
    program.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    MailSetup().GnuPGPath = folder.path();
    const TServerEntryDB before = m_station;
    m_station.encryption = "PGP";
    m_station.pgpKey = "images@practice.example";
    SaveStation(m_station, before);
    const MailPeer server;
    SetServer(server.GetPort());

    std::jthread sending([job = Take()] { TJobSender(job).Run({}); });
    // Goes on even if this fails, because the script ends only once "end" is there, and the thread
    // would wait for it forever when joined.
    EXPECT_TRUE(WaitFor([&] { return folder.exists("begun"); }));
    // Changes the job behind the sender's back, so the sender learns of it only by looking at the
    // database again before the mail leaves.
    TSqlQuery(GetConnection(), "UPDATE dicsendjob SET corrected = 1, lastsent = 0, unsent = ''").Exec();
    EXPECT_TRUE(QFile(folder.filePath("end")).open(QFile::WriteOnly));
    sending.join();
    MailSetup().GnuPGPath = QString();
    EXPECT_EQ(server.Received(), QStringList());
    EXPECT_EQ(FirstJob().status, JobStatus::Pending);
}

// Many servers keep a sender waiting before they greet.
TEST_F(Mail, AServerThatAnswersLateGetsNoImagesThatWereCorrectedMeanwhile)
{
    StoreImage(10);
    QTcpServer late;
    ASSERT_TRUE(late.listen(QHostAddress::LocalHost));
    SetServer(late.serverPort());
    const MailPeer server;
    // Declared before the thread, which is joined first on the way out and so never writes to a
    // flag that is gone.
    std::atomic<bool> hasEnded = false;
    const std::jthread sending([&hasEnded, job = Take()] {
        TJobSender(job).Run({});
        hasEnded = true;
    });
    // The system accepts the connection, but no greeting is sent, so the sender is held before it
    // can hand over any mail.
    ASSERT_TRUE(WaitFor([&] { return late.hasPendingConnections(); }));
    TSqlQuery(GetConnection(), "UPDATE dicsendjob SET corrected = 1, lastsent = 0, unsent = ''").Exec();
    QTcpSocket* const client = late.nextPendingConnection();
    QTcpSocket peer;
    peer.connectToHost(QHostAddress::LocalHost, server.GetPort());
    // From here on bytes are passed both ways between the sender and the real server, whose
    // greeting now arrives late.
    QObject::connect(client, &QTcpSocket::readyRead, &peer, [&] { peer.write(client->readAll()); });
    QObject::connect(&peer, &QTcpSocket::readyRead, client, [&] { client->write(peer.readAll()); });
    // Joining the thread here would block the passing of bytes, which runs in this thread, and the
    // sender would wait for answers that can't come.
    EXPECT_TRUE(WaitFor([&] { return hasEnded.load(); }));
    EXPECT_EQ(server.Received(), QStringList());
    EXPECT_EQ(FirstJob().status, JobStatus::Pending);
}

TEST_F(Mail, TellsWhatKeepsImagesFromLeaving)
{
    StoreLargeImages(1);
    const MailPeer server;
    // The order matters: SetServer and the lines after each try undo changes to the mail settings,
    // but nothing restores the station, so the cases that change it come last. All cases use the
    // same job, which must never finish.
    const struct
    {
        const char* name;
        std::function<void()> change;
        const char* message; // number of its text
    } cases[] = {
        {"the image alone is too large", [] { MailSetup().MaxMailSizeInMB = 0; }, "53303"},
        {"the server can't encrypt", [] { MailSetup().Senders[0].UseStartTLS = true; }, ""},
        {"no account", [] { MailSetup().Senders[0].Active = false; }, "53302"},
        {"the sender's address ends a line", [] { MailSetup().Senders[0].Address = "a@b\r\nBcc: x@y"; },
            "53304"},
        {"the server doesn't know the sender",
            [] { MailSetup().Senders[0].Address = "stranger@clinic.example"; }, "Strangers may not write"},
        {"a former version saved the key without encryption",
            [this] {
                // Only the key is set, not the encryption. Such a station must get an error, not a
                // mail that anyone can read.
                const TServerEntryDB before = m_station;
                m_station.pgpKey = "images@practice.example";
                SaveStation(m_station, before);
            },
            "53316"},
        {"the station is gone", [this] { DeleteStation(m_station); }, "53301"},
    };
    for (const auto& c : cases) {
        SetServer(server.GetPort());
        c.change();
        const TSendJob job = Try();
        EXPECT_NE(job.status, JobStatus::Finished) << c.name;
        EXPECT_TRUE(job.message.contains(c.message)) << c.name << ": " << job.message.toStdString();
        MailSetup().MaxMailSizeInMB = 1;
        MailSetup().Senders[0].UseStartTLS = false;
    }
    EXPECT_EQ(server.Received(), QStringList());
}
