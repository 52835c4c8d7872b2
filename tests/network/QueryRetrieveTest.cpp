// What users read when another node doesn't do what they want.

#include "network/services/QueryRetrieve.h"

#include "foundation/dicom/DicomObject.h"
#include "foundation/texts/Translation.h"
#include "network/Provider.h"
#include "network/messages/DIMSEServices.h"
#include "network/services/Arrivals.h"
#include "network/services/StorageReceiver.h"
#include "platform/DataFolder.h"
#include "support/ScopedService.h"
#include "support/WaitFor.h"

#include <QTcpServer>

#include <future>
#include <thread>

namespace {

// Takes one association and answers one request with what a test wants.
class TAnsweringNode
{
public:
    using Answer = std::function<void(TDIMSEServices&, const TDimseMessage& request, std::uint8_t context)>;

    // The thread copies the answer and the rejection, so the arguments may be temporaries, but it
    // keeps a pointer to this object for the results.
    explicit TAnsweringNode(Answer answer, const AssociationRejection& rejection = {})
    {
        std::promise<std::uint16_t> port;
        std::future<std::uint16_t> opened = port.get_future();
        m_thread = std::jthread([=, this, port = std::move(port)](const std::stop_token& stop) mutable {
            class TServer : public QTcpServer
            {
            public:
                qintptr socket = -1;

            protected:
                // Keeps the bare descriptor instead of making a QTcpSocket of it, because
                // TDIMSEServices takes over the connection in ReceiveRequest.
                void incomingConnection(qintptr descriptor) override { socket = descriptor; }
            } server;
            server.listen(QHostAddress::LocalHost);
            port.set_value(server.serverPort());
            // Waits in steps of 50 ms, so that a node that nobody calls notices the stop of its
            // destructor and ends.
            while (server.socket < 0 && !stop.stop_requested())
                server.waitForNewConnection(50);
            if (server.socket >= 0)
                Serve(server.socket, answer, rejection, stop);
        });
        // Blocks until the thread listens and knows its port; a caller can connect as soon as the
        // object exists.
        node = {"KORVU", "ARCHIVE", "127.0.0.1", opened.get()};
    }

    DicomNode node;
    // Set by the node's thread and possibly a little after the call under test has returned, so
    // tests must wait for it.
    std::atomic<bool> isReleased = false;
    QByteArray identifiers; // of the request; there when it is answered

private:
    void Serve(qintptr socket, const Answer& answer, const AssociationRejection& rejection,
        const std::stop_token& stop)
    {
        // The token of the thread goes to the services too, so that destroying the node also ends
        // a wait for the caller.
        TDIMSEServices services(std::chrono::seconds(10), stop);
        services.ReceiveRequest(socket, std::chrono::seconds(10));
        // A result other than 0 asks for a rejection, and the answer is then never called; this is
        // why cases with a rejection can leave it empty.
        if (rejection.result != 0) {
            services.RejectRequest(rejection);
            return;
        }
        TAssociateServiceParameters& parameters = services.Parameters();
        // Accepts each context with the first syntax offered for it, so a search comes in the
        // syntax that the caller prefers.
        for (PresentationContext& context : parameters.requested) {
            context.acceptedSyntax = context.proposedSyntaxes.front();
            parameters.accepted.push_back(context);
        }
        services.AcceptRequest();
        const auto [condition, request, contextID] = services.ReceiveCommand(std::chrono::seconds(10));
        // There is no request if the caller hangs up or is silent for 10 seconds.
        if (!request)
            return;
        // The data set has to be read before the answer, since it follows the command on the same
        // connection. The stream is null if none came.
        if (const auto data = services.ReceiveDataSet(contextID, std::chrono::seconds(10)); data.stream)
            identifiers = data.stream->readAll();
        answer(services, *request, contextID);
        // Only an orderly request for release counts; a caller that aborts or just hangs up leaves
        // the flag false.
        isReleased =
            services.ReceiveCommand(std::chrono::seconds(10)).condition == Condition::PeerRequestedRelease;
        if (isReleased)
            services.ConfirmRelease();
    }

    // Declared last and so destroyed first: the thread is stopped and joined while the members
    // that it writes to still exist.
    std::jthread m_thread;
};

// Sends one match of a search, with the status 0xFF00 that says more follows. The data set is put
// together by hand as tag, length and value, without a type, so that the bytes of the name go out
// exactly as the test gives them.
void SendName(TDIMSEServices& services, const TDimseMessage& request, std::uint8_t context,
    const char* characterSet, const QByteArray& name)
{
    const auto response = MakeResponse(request, 0xFF00);
    // The command has to say that a data set follows, so this comes before it is sent.
    response->AnnounceDataSet();
    services.SendCommand(context, *response);
    TDicomStream stream;
    const auto write = [&](std::uint16_t group, std::uint16_t element, QByteArray value) {
        // Values have an even length: the 11 bytes of "M\xFCller^J\xF6rg" get a space and become
        // 12, while the 10 of "ISO_IR 100" stay. The size below is taken after this and counts the
        // space.
        value.resize(value.size() + value.size() % 2, ' ');
        const std::uint16_t tag[] = {group, element};
        // Tag and size are copied from memory as they are, which gives little endian only on a
        // machine that works this way.
        const std::uint32_t size = value.size();
        stream.write(reinterpret_cast<const char*>(tag), 4);
        stream.write(reinterpret_cast<const char*>(&size), 4);
        stream.write(value);
    };
    write(0x0008, 0x0005, characterSet);
    write(0x0010, 0x0010, name);
    // Writing has left the position at the end, where SendDataSet would find nothing to read.
    stream.seek(0);
    services.SendDataSet(context, stream);
}

// Makes an answer that consists of one response without a data set. It captures copies, so it can
// be used after the arguments are gone.
TAnsweringNode::Answer Status(std::uint16_t status, const std::vector<std::pair<DicomTag, int>>& counts = {})
{
    return [=](TDIMSEServices& services, const TDimseMessage& request, std::uint8_t context) {
        const auto response = MakeResponse(request, status);
        for (const auto& [tag, count] : counts)
            response->Command().SetInt(tag, count);
        services.SendCommand(context, *response);
    };
}

class QueryRetrieve : public testing::Test
{
protected:
    // The tests compare the sentences that users read, so the texts must be loaded before the
    // first call.
    QueryRetrieve() { m_translation->LoadLanguage(kTemplateFolder + kLanguageFile); }

    // The names found, or what the user reads.
    static QString Find(const DicomNode& node, std::stop_token stop = {})
    {
        QStringList names;
        try {
            FindOnNode(
                node, QueryModel::StudyRoot,
                [](const DicomImplementation&) {
                    auto request = std::make_unique<TDataset>();
                    request->SetString(tag::QueryRetrieveLevel, "STUDY");
                    return request;
                },
                [&](const TDataset& answer) { names << answer.GetString(tag::PatientName); }, stop);
        } catch (const EAbort& error) {
            // Names that came before the error are dropped; the caller sees the message alone.
            return error.Message();
        }
        return names.join('|');
    }
    static QString Move(const DicomNode& node)
    {
        TDataset identifiers;
        identifiers.SetString(tag::QueryRetrieveLevel, "STUDY");
        identifiers.SetString(tag::StudyInstanceUID, "1.2");
        MoveCounts counts;
        try {
            // Each report replaces the one before, so the last one counts.
            MoveFromNode(node, QueryModel::StudyRoot, identifiers, [&](const MoveCounts& c) { counts = c; });
        } catch (const EAbort& error) {
            return error.Message();
        }
        return QString("%1 came").arg(counts.completed);
    }

private:
    // Has to stand before m_texts, which is made from it.
    std::shared_ptr<TTranslation> m_translation = std::make_shared<TTranslation>();
    ScopedService<ITranslation> m_texts{m_translation};
};

}

TEST_F(QueryRetrieve, NamesComeInTheNodesCharacterSet)
{
    // The same name comes once in Latin-1 and once in UTF-8, each with its character set declared,
    // and must read the same both times. The status 0 then ends the search.
    TAnsweringNode archive([](TDIMSEServices& services, const TDimseMessage& request, std::uint8_t context) {
        SendName(services, request, context, "ISO_IR 100", "M\xFCller^J\xF6rg");
        SendName(services, request, context, "ISO_IR 192", "M\xC3\xBCller^J\xC3\xB6rg");
        Status(0)(services, request, context);
    });
    EXPECT_EQ(Find(archive.node), QString::fromUtf8("Müller^Jörg|Müller^Jörg"));
    // The node stores the identifiers before it sets this flag, so they are complete when the wait
    // is over.
    EXPECT_TRUE(WaitFor([&] { return archive.isReleased.load(); }));
    // These four bytes are the tag (0008,0000) in little endian, the length of the group, which
    // mustn't begin the request.
    EXPECT_FALSE(archive.identifiers.startsWith(QByteArray("\x08\0\0\0", 4)))
        << "some archives look for the length of a group in a file of each study";
}

TEST_F(QueryRetrieve, TellsWhatKeepsTheNodeFromAnswering)
{
    struct Case
    {
        const char* text;
        TAnsweringNode::Answer answer;
        AssociationRejection rejection = {};
        bool isMove = false;
    };
    // The total in the message is the sum of both: 7 completed and 3 failed read as "3 of 10
    // images".
    const auto counts = [](int completed, int failed) {
        return std::vector<std::pair<DicomTag, int>>{
            {tag::NumberOfCompletedSuboperations, completed}, {tag::NumberOfFailedSuboperations, failed}};
    };
    const auto hangUp = [](TDIMSEServices& services, const TDimseMessage&, std::uint8_t) {
        services.AbortAssociation();
    };
    // The counts weigh more than the status: 7 and 3 give the same sentence with B000 as with 0.
    // Without counts a status of B000 can only be named, and a 0 is taken as success. Hanging up
    // must lead to the same advice in a search and in a move.
    const Case cases[] = {
        {"refuses the connection because it doesn't know this workstation", {}, {1, 1, 3}},
        {"because its title is another one", {}, {1, 1, 7}},
        {"refuses the connection.", {}, {2, 3, 1}},
        {"couldn't carry out the search (status A700)", Status(0xA700)},
        {"have the title \"KORVU\" entered there", hangUp},
        {"have the title \"KORVU\" entered there", hangUp, {}, true},
        {"Please have this workstation entered there, with the title \"KORVU\"", Status(0xA801), {}, true},
        {"couldn't send 3 of 10 images", Status(0xB000, counts(7, 3)), {}, true},
        {"couldn't send 3 of 10 images", Status(0, counts(7, 3)), {}, true},
        {"couldn't send all images (status B000)", Status(0xB000), {}, true},
        {"has sent no images", Status(0, counts(0, 0)), {}, true},
        {"0 came", Status(0), {}, true}, // it doesn't count
        {"10 came", Status(0, counts(10, 0)), {}, true},
    };
    for (const Case& c : cases) {
        const TAnsweringNode archive(c.answer, c.rejection);
        const QString text = c.isMove ? Move(archive.node) : Find(archive.node);
        EXPECT_TRUE(text.contains(c.text)) << c.text << " -> " << text.toStdString();
    }
    // Nothing is expected to listen on port 1 of this computer, so the connection itself fails.
    EXPECT_TRUE(
        Find({"KORVU", "ARCHIVE", "127.0.0.1", 1}).startsWith("ARCHIVE can't be reached at 127.0.0.1"));
}

TEST_F(QueryRetrieve, OneImageThatDoesNotComeKeepsNoOtherBackAndTheUserHearsWhy)
{
    REQUIRE_PROVIDER();
    const QTemporaryDir incoming;
    const QTemporaryDir folder;
    for (const QString image : {"1", "2", "3"}) {
        TDicomObject object;
        object.SetTransferSyntax(QLatin1String(syntax::ExplicitLittleEndian));
        object.Data().SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.2");
        object.Data().SetString(tag::SOPInstanceUID, "1.2.3." + image);
        object.Data().SetString(tag::StudyInstanceUID, "1.2");
        object.Data().SetString(tag::SeriesInstanceUID, "1.2.3");
        object.Data().Put(TElement::CreateFromData(tag::PixelData, QByteArray(8, 'x'), VR::OW));
        object.SaveToFile(folder.filePath(image));
    }
    struct Case
    {
        const char* text;
        const char* status; // of an archive that gives up
        int images;         // that come
        StoreImage store;
        int maxDiskUsage = 100;
    };
    const auto take = [](const ReceivedImage&) { return StoreStatus::Success; };
    // Turns away the first image with a status, which only the archive hears of; the user then
    // reads that it couldn't send one. failOnce throws instead, and the text of its exception has
    // to reach the user.
    const auto refuse = [](const ReceivedImage& image) {
        return image.sopInstanceUID == "1.2.3.1" ? StoreStatus::CannotUnderstand : StoreStatus::Success;
    };
    // The return type must be written out, since a body that only throws would give void, which
    // doesn't fit StoreImage.
    const auto fail = [](const ReceivedImage&) -> StoreStatus { throw Exception("the disk is full"); };
    const auto failOnce = [](const ReceivedImage& image) {
        return image.sopInstanceUID == "1.2.3.1" ? throw Exception("unreadable") : StoreStatus::Success;
    };
    // Several cases come with both C000 and 0000: the reason known on this side must be told
    // whether the archive ends with a failure or claims success.
    const Case cases[] = {
        {"can't store what PEER sends (unreadable). 2 of 3 images", "C000", 2, failOnce},
        {"can't store what PEER sends (unreadable). 2 of 3 images", "0000", 2, failOnce},
        {"is full", "C000", 0, refuse, 1},
        {"couldn't send 1 of 3 images", "C000", 2, refuse},
        {"couldn't send 1 of 3 images", "0000", 2, refuse},
        {"This workstation can't store what PEER sends (the disk is full)", "C000", 0, fail},
        {"This workstation can't store what PEER sends (the disk is full). 0 of 3 images", "0000", 0, fail},
        {"has sent none of the images (status C000)", "C000", 0, nullptr}, // it knows another port
        {"3 came", "short", 3, take},
        {"couldn't send 1 of 3 images", "gap", 2, take},
        {"2 came", "joined", 2, take}, // the same image again, and no third time
        {"couldn't send 1 of 3 images", "again", 3, take},
        {"3 came", "unlisted", 1, take},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.text);
        std::atomic<int> count = 0;
        TStorageReceiver receiver([&](const ReceivedImage& image) {
            const StoreStatus status = c.store(image);
            // An exception from the store passes by this line, so only images that were really
            // taken are counted.
            count += status == StoreStatus::Success;
            return status;
        });
        ReceiverSettings settings;
        settings.port = ReceiverSettings::kAnyFreePort;
        settings.maxDiskUsage = c.maxDiskUsage;
        settings.temporaryFolder = incoming.path();
        // The receiver must run before the archive is started, because the archive gets the port
        // as an argument and the system chooses it only now.
        receiver.Start(settings);
        // A case without a store sends the images to port 1, so none arrive at the receiver and
        // its store is never called.
        const TProvider archive(
            c.status, {folder.path(), "TESTS", QString::number(c.store ? receiver.GetPort() : 1)});
        const QString text = Move(archive.Node());
        EXPECT_TRUE(text.contains(c.text)) << text.toStdString();
        EXPECT_EQ(count, c.images);
        if (c.maxDiskUsage < 100) {
            EXPECT_FALSE(text.contains("of 3 images")) << "the others, which find no room, aren't asked for";
        }
    }
}

TEST_F(QueryRetrieve, WhatOthersSendMeanwhileIsNotWhatTheUserWaitsFor)
{
    const QTemporaryDir incoming;
    TStorageReceiver receiver([](const ReceivedImage&) { return StoreStatus::Success; });
    ReceiverSettings settings;
    settings.port = ReceiverSettings::kAnyFreePort;
    settings.temporaryFolder = incoming.path();
    receiver.Start(settings);
    // The node claims 3 images each time, but only arrivals of study 1.2, which Move asks for, may
    // count. The first turn reports just a caller, the second three images of another study, the
    // third the right ones.
    for (const QString study : {"", "1.3", "1.2"}) {
        const TAnsweringNode archive(
            [&](TDIMSEServices& services, const TDimseMessage& request, std::uint8_t context) {
                // The node's thread reports the arrivals itself, as if images had come to this
                // workstation; the receiver above runs but gets nothing. The reports come before
                // the final status, so they are there when the move ends.
                TArrivals::TellCaller(); // as an echo does
                for (const char* image : {".1", ".2", ".3"})
                    if (!study.isEmpty())
                        TArrivals::TellImage(study + image, study);
                Status(0, {{tag::NumberOfCompletedSuboperations, 3}})(services, request, context);
            });
        EXPECT_EQ(Move(archive.node) == "3 came", study == "1.2") << study.toStdString();
    }
    // A fault of study 1.3 isn't the user's concern. One with an empty study can't be assigned to
    // any and is shown, just like one of 1.2.
    for (const char* study : {"1.3", "1.2", ""}) {
        const TAnsweringNode archive(
            [&](TDIMSEServices& services, const TDimseMessage& request, std::uint8_t context) {
                TArrivals::TellFault("no right to write", study);
                Status(0, {{tag::NumberOfCompletedSuboperations, 2}, {tag::NumberOfFailedSuboperations, 1}})(
                    services, request, context);
            });
        EXPECT_EQ(Move(archive.node).contains("no right"), study != QString("1.3")) << study;
    }
}

TEST_F(QueryRetrieve, AStopEndsTheWaitForASilentNode)
{
    // Declared before the node, whose thread uses it by reference, so it outlives that thread.
    std::stop_source stop;
    // The stop is requested only when the search has arrived, so it meets a caller that is already
    // waiting for an answer. No response is ever sent.
    const TAnsweringNode archive(
        [&](TDIMSEServices&, const TDimseMessage&, std::uint8_t) { stop.request_stop(); });
    QElapsedTimer time;
    time.start();
    Find(archive.node, stop.get_token());
    // The limit is also shorter than the 10 seconds after which the node itself would give up and
    // close the connection.
    EXPECT_LT(time.elapsed(), 5000) << "not the 40 seconds of a silence";
}
