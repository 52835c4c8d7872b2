// Lists of files on their way into the storage receiver.

#include "foundation/dicom/DicomObject.h"
#include "foundation/log/LogAdapter.h"
#include "network/messages/ServiceClasses.h"
#include "network/services/Echo.h"
#include "network/services/OpenAssociation.h"
#include "network/services/StorageReceiver.h"
#include "network/services/StoreImages.h"
#include "support/ScopedService.h"
#include "support/WaitFor.h"

#include <QBuffer>
#include <QDir>
#include <QTcpSocket>
#include <QTemporaryDir>

using namespace std::chrono_literals;

namespace {

const QString kCT = QStringLiteral("1.2.840.10008.5.1.4.1.1.2");
const QString kImplicit = QLatin1String(syntax::ImplicitLittleEndian);
const QString kExplicit = QLatin1String(syntax::ExplicitLittleEndian);

// Gives an object just what the tests look at: the class and instance that are announced to the
// receiver, a name that the receiver's callback compares, and eight bytes of pixels. The pixels
// have the highest tag and so end the data set, which is why cutting a few bytes off the end
// damages them and nothing else.
void FillImage(TDicomObject& object, const QString& uid)
{
    object.SetTransferSyntax(kExplicit);
    object.Data().SetString(tag::SOPClassUID, kCT);
    object.Data().SetString(tag::SOPInstanceUID, uid);
    object.Data().SetString(tag::PatientName, "Doe^Jane");
    object.Data().Put(TElement::CreateFromData(tag::PixelData, QByteArray(8, 'x'), VR::OW));
}

// Gives the bare data set as it travels in a C-STORE, without preamble and meta group. The
// encoding follows the syntax passed here alone; the one that FillImage sets in the object plays
// no part.
QByteArray DatasetBytes(const QString& uid, const QString& transferSyntax)
{
    TDicomObject object;
    FillImage(object, uid);
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    WriteDataset(object.Data(), transferSyntax, buffer);
    return buffer.data();
}

// Runs a real receiver and a real sender against each other over the loopback address. The
// receiver writes an image to its temporary folder, hands it to the callback below and answers
// with the status that this returns. A test fills m_images, calls Send or SendAll and then
// compares m_received. The receiver is declared after m_answers and m_received, which its callback
// uses, and so is destroyed before them.
class Storage : public testing::Test
{
protected:
    void SetUp() override
    {
        // The real port is known only after the start, so Restart asks the receiver for it.
        m_settings.port = ReceiverSettings::kAnyFreePort;
        m_settings.maxDiskUsage = 100;
        m_settings.temporaryFolder = m_folder.filePath("incoming");
        Restart();
    }
    // Applies changed settings, also while the receiver is running. A start may bring another
    // port, so the node is filled in anew; otherwise the images would still go to the former one.
    void Restart()
    {
        m_receiver.Start(m_settings);
        m_images.node = {"TESTS", "KORVU", "127.0.0.1", std::uint16_t(m_receiver.GetPort())};
    }
    // The name comes from the UID alone, so writing the same UID again replaces the file under the
    // same path.
    QString WriteImage(const QString& uid)
    {
        TDicomObject object;
        FillImage(object, uid);
        const QString path = m_folder.filePath(uid + ".dcm");
        object.SaveToFile(path);
        return path;
    }
    QString WriteBytes(const QString& name, const QByteArray& bytes)
    {
        QFile file(m_folder.filePath(name));
        // EXPECT and not ASSERT, as the latter can't be used in a function that returns a value.
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size());
        return file.fileName();
    }
    // The text that ends the sending; empty when all went well.
    QString Send()
    {
        // Only an EAbort becomes a text to compare. Any other exception leaves Send and fails the
        // test.
        try {
            m_images.SendAll();
            return {};
        } catch (const EAbort& error) {
            return error.Message();
        }
    }

    QTemporaryDir m_folder;
    ReceiverSettings m_settings;
    std::map<QString, StoreStatus> m_answers; // by instance; others are stored
    QStringList m_received;
    // Runs before the answer goes out, as its result is the status in that answer. So the list is
    // complete for every image whose answer the sender has got.
    TStorageReceiver m_receiver{[this](const ReceivedImage& image) {
        TDicomObject object;
        object.LoadFromFile(image.fileName);
        EXPECT_EQ(object.Data().GetString(tag::PatientName), "Doe^Jane");
        EXPECT_EQ(object.GetTransferSyntax(), image.transferSyntaxUID);
        // Noted before the outcome is decided, so images that are then refused, or for which the
        // callback throws, are in the list as well.
        m_received += image.sopInstanceUID;
        if (image.sopInstanceUID == "1.666")
            throw Exception("no database");
        const auto answer = m_answers.find(image.sopInstanceUID);
        return answer == m_answers.end() ? StoreStatus::Success : answer->second;
    }};
    TStoreImages m_images;
};

}

// Seven files are listed: 1.1 to 1.5 at the indices 0 to 4, then two cut ones. Index 0 is missing,
// index 1 holds a foreign image and the cut ones are incomplete, so three arrive. The refusal of
// 1.3 doesn't stop 1.4 and 1.5 either. Of all these errors, the one reported at the end is the
// first.
TEST_F(Storage, AFaultyFileDoesNotKeepTheOthersBack)
{
    for (const char* uid : {"1.1", "1.2", "1.3", "1.4", "1.5"})
        m_images.AddFile(WriteImage(uid));
    for (const int missing : {3, 4}) { // an odd length can't go out as it lies, an even one could
        const QString cut = WriteImage(QStringLiteral("1.6%1").arg(missing));
        // Leaves five or four of the eight pixel bytes, while the element's length still says
        // eight.
        QFile::resize(cut, QFileInfo(cut).size() - missing);
        m_images.AddFile(cut);
    }
    QFile::remove(m_images.GetFilePath(0));
    QFile::remove(m_images.GetFilePath(1));
    // QFile::rename doesn't overwrite, so the former file had to be removed first. The list still
    // has the entry of 1.2, and neither 1.2 nor 1.99 may arrive.
    QFile::rename(WriteImage("1.99"), m_images.GetFilePath(1)); // another image took its place
    m_answers = {
        {"1.3", StoreStatus::CannotUnderstand}, {"1.4", StoreStatus(0xB007)}}; // the second one is stored
    EXPECT_EQ(Send(), "Could not open File " + m_images.GetFilePath(0) + "!");
    EXPECT_EQ(m_received, QStringList({"1.3", "1.4", "1.5"}));

    // The list keeps its files after a sending, so the same three go out again. The refused class
    // is now what is reported, in place of the missing file.
    m_received.clear();
    m_images.AddFile(WriteImage("1.7"), "1.2.3", "1.7", kExplicit); // of a class that the receiver refuses
    EXPECT_EQ(Send(), "Some Presentation Contexts where not accepted");
    EXPECT_EQ(m_received, QStringList({"1.3", "1.4", "1.5"}));
    // Stopped first, so that no image is still on its way when the folder is looked at.
    m_receiver.Stop();
    EXPECT_TRUE(QDir(m_settings.temporaryFolder).isEmpty());
}

// The sender may not hold on to what it read when the file was added or before the sending began.
// If it did, the callback of the fixture would get Wrong^Name and its comparison would fail.
TEST_F(Storage, AFileThatIsCorrectedBeforeItsTurnGoesOutAsItIsThen)
{
    for (const char* uid : {"1.1", "1.2"})
        m_images.AddFile(WriteImage(uid));
    TDicomObject image;
    image.LoadFromFile(m_images.GetFilePath(1));
    image.Data().SetString(tag::PatientName, "Wrong^Name");
    image.SaveToFile(m_images.GetFilePath(1));
    // This function is called before each file is opened. At index 1 it puts the right image back,
    // and as the path isn't empty it returns true, which lets the sending go on.
    m_images.SendAll(
        [this](const QString&, int index, int) { return index == 0 || !WriteImage("1.2").isEmpty(); });
    EXPECT_EQ(m_received, QStringList({"1.1", "1.2"}));
}

// The callback throws for 1.666, which the sender sees as status A700. Unlike CannotUnderstand,
// which concerns one image, this ends the sending, so 1.3 is never tried.
TEST_F(Storage, AFullNodeEndsTheSending)
{
    for (const char* uid : {"1.1", "1.666", "1.3"})
        m_images.AddFile(WriteImage(uid));
    EXPECT_EQ(Send(), "Failure Status : $A700");
    EXPECT_EQ(m_received, QStringList({"1.1", "1.666"}));
}

TEST_F(Storage, ASendingEndsByTheUserOrByAStop)
{
    for (const char* uid : {"1.1", "1.2", "1.3"})
        m_images.AddFile(WriteImage(uid));
    // With three files, index 0 gives 2 < 3 and goes on, index 1 gives 3 < 3 and ends it. Ending
    // it this way is no error: an exception here would fail the test.
    m_images.SendAll([](const QString&, int index, int count) { return index + 2 < count; });
    EXPECT_EQ(m_received, QStringList("1.1"));

    std::stop_source stop;
    // The first request_stop returns true, so at index 1 the function itself asks to go on. Only
    // the token can end this sending, and it does so with an EAbort.
    const auto stopAtSecond = [&](const QString&, int index, int) {
        return index == 0 || stop.request_stop();
    };
    EXPECT_THROW(m_images.SendAll(stopAtSecond, stop.get_token()), EAbort);
    m_receiver.Stop();
    EXPECT_EQ(m_received, QStringList({"1.1", "1.1"}));
}

// Files that must not go out as they lie. The receiver checks what comes.
TEST_F(Storage, UnusualFilesGoOutAsTheirSyntaxSays)
{
    // Builds an element of group 0002 by hand: group, element, VR and a length of two bytes, low
    // byte first. The hex digits are in file order, so "1000" is element 0010. The high byte of
    // the length is fixed at zero, so a value must stay below 256 bytes, and the caller pads it to
    // an even length.
    const auto meta = [](const char* element, const QByteArray& uid) {
        return QByteArray("\2\0", 2) + QByteArray::fromHex(element) + "UI" + char(uid.size()) + '\0' + uid;
    };
    const QByteArray start = QByteArray(128, '\0') + "DICM";
    const QByteArray syntaxElement = meta("1000", QByteArray("1.2.840.10008.1.2.1\0", 20));
    // One byte behind the last element makes the length odd.
    m_images.AddFile(WriteBytes("odd", start + syntaxElement + DatasetBytes("1.1", kExplicit) + '\0'));
    // The meta group says explicit, but the data set is implicit. The callback compares the syntax
    // too, so the image must arrive in the one it was announced with.
    m_images.AddFile(WriteBytes("other encoding", start + syntaxElement + DatasetBytes("1.2", kImplicit)));
    m_images.AddFile(WriteBytes("no meta group", DatasetBytes("1.3", kImplicit)));
    // Element 0003 stands behind 0010, against the ascending order of tags. Class, instance and
    // syntax are passed along here.
    m_images.AddFile(
        WriteBytes("misplaced element",
            start + syntaxElement + meta("0300", QByteArray("1.4\0", 4)) + DatasetBytes("1.4", kExplicit)),
        kCT, "1.4", kExplicit);
    EXPECT_EQ(Send(), "");
    EXPECT_EQ(m_received, QStringList({"1.1", "1.2", "1.3", "1.4"}));
}

// Speaks to the receiver message by message, as TStoreImages would not send such things. All cases
// share one association, so each also shows that the refusal before it left the connection in
// step.
TEST_F(Storage, WhatCannotBeStoredIsAnsweredOneByOne)
{
    TDIMSEServices services;
    services.Parameters().node = m_images.node;
    // Context IDs are odd numbers in the order of the requests, so these three are 1, 3 and 5.
    // Only the first is accepted, and the cases below use the other two in spite of that.
    services.RequestServiceClass(kCT, {kExplicit});
    services.RequestServiceClass(kCT, {"1.2.840.10008.1.2.5"});
    services.RequestServiceClass("1.2.840.10008.5.1.4.1.2.1.1", {kExplicit});
    OpenAssociation(services);
    EXPECT_EQ(services.Parameters().accepted.size(), 1U);

    struct Case
    {
        const char* name;
        int contextID;
        CommandField field;
        const char* uid;
        QByteArray dataset;
        int status;
    };
    // In the second case the command announces 1.2 while the data set holds 1.1, which gives A900.
    // The last case sends the same data set with the right announcement and gets 0.
    const Case cases[] = {
        {"refused context", 3, CommandField::StoreRequest, "1.1", "anything", 0x0122},
        {"another image than announced", 1, CommandField::StoreRequest, "1.2", DatasetBytes("1.1", kExplicit),
            0xA900},
        {"no data set", 1, CommandField::StoreRequest, "1.2", "this is no DICOM!", 0xC000},
        {"cut short", 1, CommandField::StoreRequest, "1.1", DatasetBytes("1.1", kExplicit).chopped(4),
            0xC000},
        {"unknown service", 5, CommandField::FindRequest, "", "query", 0x0211},
        {"a good one after all that", 1, CommandField::StoreRequest, "1.1", DatasetBytes("1.1", kExplicit),
            0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        TDimseMessage request(c.field);
        request.AnnounceDataSet();
        request.Command().SetString(tag::AffectedSOPClassUID, kCT);
        request.Command().SetString(tag::AffectedSOPInstanceUID, c.uid);
        ASSERT_EQ(services.SendCommand(c.contextID, request), Condition::Normal);
        QBuffer stream;
        stream.setData(c.dataset);
        stream.open(QIODevice::ReadOnly);
        // The data set follows even where the command alone is reason enough to refuse. The
        // receiver has to read it to the end before it can find the next command.
        ASSERT_EQ(services.SendDataSet(c.contextID, stream), Condition::Normal);
        const auto answer = services.ReceiveAnyCommand(10s);
        ASSERT_TRUE(answer.message);
        EXPECT_EQ(answer.message->GetStatus(), c.status);
    }
    EXPECT_EQ(services.ReleaseAssociation(), Condition::ReleaseConfirmed);
    EXPECT_EQ(m_received, QStringList("1.1"));
}

TEST_F(Storage, TheTranscriptTellsWhatWasSaid)
{
    QStringList lines;
    m_images.onMessage = [&](const QString& job, const QString& line) {
        EXPECT_EQ(job, QStringLiteral("KORVU@127.0.0.1@%1").arg(m_images.node.port));
        lines += line;
    };
    m_images.AddFile(WriteImage("1.1"));
    EXPECT_EQ(Send(), "");
    for (const char* text : {"Requesting Association", "Outgoing C-STORE REQUEST", "PAT Patient Name",
             "Incomming C-STORE RESPONSE", "CMD Status"})
        EXPECT_EQ(lines.filter(text).size(), 1) << text;
    EXPECT_EQ(lines.first().size(), 148);
}

TEST_F(Storage, TheTranscriptIsLoggedOnlyToFiles)
{
    const auto log = std::make_shared<TLogAdapter>();
    // The adapter serves as ILogMessage within this test only.
    const ScopedService<ILogMessage> service(log);
    m_images.AddFile(WriteImage("1.1"));
    EXPECT_EQ(Send(), "");
    EXPECT_FALSE(log->Channels()->Find("DICOM transfers")) << "it holds patients' names";
    // Nothing but this option changes between the two sendings, so the channel's presence depends
    // on it.
    log->Channels()->SetOptions({.writeFile = true});
    EXPECT_EQ(Send(), "");
    EXPECT_TRUE(log->Channels()->Find("DICOM transfers"));
}

TEST_F(Storage, AnyCalledTitleIsWelcome)
{
    DicomNode node = m_images.node;
    node.calledAETitle = " ";
    // Needs no EXPECT: a failed echo throws and so fails the test.
    EchoNode(node);
}

TEST_F(Storage, ADiskWithoutRoomIsAnsweredSo)
{
    // A file stands where the folder should be, so nothing can be written into it. The receiver
    // still starts, and the sender learns of the trouble from the answer to its image.
    m_settings.temporaryFolder = WriteBytes("not a folder", {});
    Restart();
    m_images.AddFile(WriteImage("1.1"));
    EXPECT_EQ(Send(), "Failure Status : $A700");
}

TEST_F(Storage, TheReceiverCountsItsGuestsAndSendsThemHome)
{
    m_settings.maxConnections = 1;
    Restart();
    TDIMSEServices guest;
    guest.Parameters().node = m_images.node;
    guest.RequestServiceClass(kVerificationClass, {kImplicit});
    OpenAssociation(guest);

    TDIMSEServices second;
    second.Parameters() = guest.Parameters();
    // The guest has the only place, and with the patience left as it was, a newcomer is turned
    // away.
    EXPECT_EQ(second.RequestAssociation(), Condition::Rejected);
    EXPECT_EQ(second.Parameters().rejection.result, 2); // for now

    // The guest stays while the receiver moves to another port.
    Restart();
    // The guest's parameters still hold the former port, where nobody may answer now. Its own
    // association survives the move, as the next echo shows.
    EXPECT_THROW(EchoNode(guest.Parameters().node), EAbort);
    TDimseMessage echo(CommandField::EchoRequest);
    EXPECT_EQ(guest.SendCommand(1, echo), Condition::Normal);
    EXPECT_TRUE(guest.ReceiveCommand(10s).message);

    // The guest is still connected and idle. Stop must not wait for it but abort the association.
    const QDeadlineTimer limit(2s);
    m_receiver.Stop();
    EXPECT_FALSE(limit.hasExpired());
    EXPECT_EQ(guest.ReceiveCommand(10s).condition, Condition::PeerAborted);
}

TEST_F(Storage, AGuestWhoSaysNothingGivesWayToANewOne)
{
    m_settings.maxConnections = 1;
    // With no patience, a silent guest may be dropped as soon as another one asks. Until that has
    // happened the echo fails with an EAbort, so it is tried again and again.
    m_settings.patience = 0s;
    Restart();
    TDIMSEServices guest;
    guest.Parameters().node = m_images.node;
    guest.RequestServiceClass(kVerificationClass, {kImplicit});
    OpenAssociation(guest);
    EXPECT_TRUE(WaitFor([&] {
        try {
            EchoNode(m_images.node);
            return true;
        } catch (const EAbort&) {
            return false;
        }
    }));
    EXPECT_EQ(guest.ReceiveCommand(10s).condition, Condition::PeerAborted);
}

// Each may fill the memory.
TEST_F(Storage, DeflatedImagesAreStoredOneAtATime)
{
    m_settings.transferSyntaxes = QStringList(QLatin1String(syntax::DeflatedLittleEndian));
    std::atomic<int> count = 0;
    std::atomic<bool> haveMet = false;
    // Each call waits up to 300 ms for another to come in. Two calls at once would bring count to
    // 2 and set haveMet; one after the other, it never gets beyond 1.
    TStorageReceiver receiver([&](const ReceivedImage&) {
        ++count;
        for (const QDeadlineTimer limit(300ms); !limit.hasExpired() && !haveMet;)
            haveMet = count > 1;
        --count;
        return StoreStatus::Success;
    });
    receiver.Start(m_settings);
    TDIMSEServices senders[2];
    for (TDIMSEServices& sender : senders) {
        sender.Parameters().node = {"TESTS", "KORVU", "127.0.0.1", std::uint16_t(receiver.GetPort())};
        sender.RequestServiceClass(kCT, m_settings.transferSyntaxes);
        OpenAssociation(sender);
    }
    // Both images are sent before the first answer is awaited. Waiting within this loop would keep
    // the two apart and the test would prove nothing.
    for (TDIMSEServices& sender : senders) {
        TDimseMessage request(CommandField::StoreRequest);
        request.AnnounceDataSet();
        request.Command().SetString(tag::AffectedSOPClassUID, kCT);
        request.Command().SetString(tag::AffectedSOPInstanceUID, "1.1");
        ASSERT_EQ(sender.SendCommand(1, request), Condition::Normal);
        QBuffer stream;
        // qCompress puts four bytes of length before a zlib stream, which has a header of two
        // bytes and a checksum of four. Taking 6 off the front and 4 off the end leaves the plain
        // deflate data that the syntax asks for.
        stream.setData(qCompress(DatasetBytes("1.1", kExplicit)).sliced(6).chopped(4)); // without its frame
        stream.open(QIODevice::ReadOnly);
        ASSERT_EQ(sender.SendDataSet(1, stream), Condition::Normal);
    }
    for (TDIMSEServices& sender : senders) {
        const auto answer = sender.ReceiveAnyCommand(10s);
        ASSERT_TRUE(answer.message);
        EXPECT_EQ(answer.message->GetStatus(), 0);
    }
    EXPECT_FALSE(haveMet);
}

// A connection alone, without a request for an association, must not hold its place for ever. Here
// the receiver has 15 seconds to hang up.
TEST_F(Storage, WhoSaysNothingSoonMakesRoom)
{
    QTcpSocket silent;
    silent.connectToHost("127.0.0.1", m_images.node.port);
    ASSERT_TRUE(silent.waitForConnected());
    EXPECT_TRUE(silent.waitForDisconnected(15000));
}

TEST_F(Storage, AListNamesEachFileOnce)
{
    const QString file = WriteImage("1.1");
    m_images.AddFile(file);
    m_images.AddFile(file);
    // Class, instance and syntax are given, so the content needn't be DICOM. The second file gets
    // index 1, which is the number in its name on the medium.
    m_images.AddFile(WriteBytes("1.1.DCM", "other"), "1.2", "1.3", "1.4"); // differs only in case
    EXPECT_EQ(m_images.GetCount(), 2);
    EXPECT_EQ(m_images.SOPClasses(), QStringList({kCT, "1.2"}));
    EXPECT_EQ(m_images.Folders().size(), 1);
    EXPECT_EQ(m_images.GetMediumFileName(1), "0\\0\\I0000001");
    // Files that can't be added raise an error at once and are also counted.
    EXPECT_THROW(m_images.AddFile(m_folder.filePath("missing")), EAbort);
    EXPECT_THROW(m_images.AddFile(WriteBytes("empty", "")), Exception);
    EXPECT_EQ(m_images.GetErrorCount(), 2);
}
