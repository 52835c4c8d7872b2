// Images go to and come from programs of others.

#include "foundation/dicom/DicomObject.h"
#include "network/services/Echo.h"
#include "network/services/StorageReceiver.h"
#include "network/services/StoreImages.h"
#include "support/TestFiles.h"

#include <QDir>
#include <QProcess>
#include <QRegularExpression>

#include <future>
#include <set>
#include <thread>

namespace {

constexpr char kRLE[] = "1.2.840.10008.1.2.5";

// The node of tests/peers. A thread of its own starts it, since the thread sanitizer no longer sees the locks
// of a thread that has started a process.
class TProvider
{
public:
    explicit TProvider(const QString& status)
    {
        std::promise<std::uint16_t> port;
        std::future<std::uint16_t> opened = port.get_future();
        m_thread = std::jthread([this, status, &port](const std::stop_token& stop) {
            QProcess node;
            node.start(QStringLiteral("node"),
                {SourceFile("tests/peers/provider.js"), QStringLiteral("0"), m_folder.path(), status});
            node.waitForReadyRead(20000);
            port.set_value(node.readLine().trimmed().toUShort());
            while (!stop.stop_requested())
                node.waitForReadyRead(20);
            node.kill();
            node.waitForFinished();
        });
        m_node = {QStringLiteral("TESTS"), QStringLiteral("PEER"), QStringLiteral("127.0.0.1"), opened.get()};
    }
    const DicomNode& Node() const { return m_node; }
    QStringList Received() const { return QDir(m_folder.path()).entryList(QDir::Files); }
    QByteArray Read(int number) const
    {
        QFile file(m_folder.filePath(QString::number(number)));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

private:
    QTemporaryDir m_folder;
    DicomNode m_node;
    std::jthread m_thread;
};

QStringList Images()
{
    return SampleFiles().filter(QRegularExpression(QStringLiteral("/(compression|various)/")));
}

// What stands behind the meta group.
QByteArray DatasetOf(const QString& path)
{
    TDicomObject object;
    object.LoadFromFile(path);
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly) || !file.seek(object.GetStoredDataset().value_or(0)))
        return {};
    return file.readAll();
}

#define REQUIRE_PROVIDER()                                                                                   \
    if (!QFile::exists(SourceFile("tests/peers/node_modules")))                                              \
    GTEST_SKIP() << "./test installs the node that this test talks to"

}

TEST(Transfer, FilesArriveAsTheyAre)
{
    REQUIRE_PROVIDER();
    const QStringList files = Images();
    REQUIRE_SAMPLE(files.value(0));
    const TProvider provider("0000");
    EchoNode(provider.Node());

    TStoreImages images;
    images.node = provider.Node();
    for (const QString& file : files)
        images.AddFile(file);
    images.SendAll();
    for (int i = 0; i < images.GetCount(); ++i)
        EXPECT_TRUE(provider.Read(i) == DatasetOf(images.GetFilePath(i)))
            << images.GetFilePath(i).toStdString();
    EXPECT_EQ(provider.Received().size(), files.size());
}

TEST(Transfer, ImagesOfAnotherProgramAreReceived)
{
    const QStringList files = Images();
    REQUIRE_SAMPLE(files.value(0));
    std::mutex mutex;
    QStringList received;
    TStorageReceiver receiver([&](const ReceivedImage& image) {
        TDicomObject object;
        object.LoadFromFile(image.fileName);
        EXPECT_TRUE(object.IsComplete());
        EXPECT_EQ(object.GetTransferSyntax(), image.transferSyntaxUID);
        EXPECT_EQ(image.calledAETitle, "KORVU");
        const std::lock_guard lock(mutex);
        received += image.sopInstanceUID;
        return StoreStatus::Success;
    });

    ReceiverSettings settings;
    settings.port = ReceiverSettings::kAnyFreePort;
    settings.maxDiskUsage = 100;
    QStringList expected;
    for (const QString& file : files) {
        TDicomObject object;
        object.LoadFromFile(file);
        if (object.GetTransferSyntax() == QLatin1String(kRLE))
            continue; // is refused, and the others come all the same
        settings.transferSyntaxes += object.GetTransferSyntax();
        expected += object.Data().GetString(tag::SOPInstanceUID);
    }
    receiver.Start(settings);
    std::thread([&] {
        for (const char* folder : {"compression", "various"}) {
            QProcess sender;
            sender.start("gdcmscu",
                {"--store", "--call", "KORVU", "-r", "-i", SampleFile(folder), "127.0.0.1",
                    QString::number(receiver.GetPort())});
            sender.waitForFinished(60000); // its exit code says nothing
        }
    }).join();
    receiver.Stop();
    received.sort();
    expected.sort();
    EXPECT_EQ(received.join("\n").toStdString(), expected.join("\n").toStdString());
}
