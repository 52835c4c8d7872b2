// Images go to and come from programs of others.

#include "foundation/dicom/DicomObject.h"
#include "network/Provider.h"
#include "network/services/Echo.h"
#include "network/services/StorageReceiver.h"
#include "network/services/StoreImages.h"
#include "support/TestFiles.h"

#include <QRegularExpression>

#include <set>
#include <thread>

namespace {

constexpr char kRLE[] = "1.2.840.10008.1.2.5";

// Both tests use the samples of these two folders only.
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
    // The object was loaded only to learn where the data set begins. Without such a position the
    // whole file counts. The bytes are then read raw, so that no decoding can hide a difference.
    if (!file.open(QIODevice::ReadOnly) || !file.seek(object.GetStoredDataset().value_or(0)))
        return {};
    return file.readAll();
}

}

// Compares byte by byte what another program stored with what lay in the files. The i-th image
// received is held against the i-th of the list, so this relies on the images going out in the
// order of the list.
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
        // Images may come over several associations at once, so the list needs a lock.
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
        // The receiver is set up for the syntaxes found in the samples. RLE is left out of both
        // lists, so an RLE image that arrived all the same would show up as one too many.
        settings.transferSyntaxes += object.GetTransferSyntax();
        expected += object.Data().GetString(tag::SOPInstanceUID);
    }
    receiver.Start(settings);
    std::thread([port = QString::number(receiver.GetPort())] {
        for (const char* folder : {"compression", "various"}) {
            QProcess sender;
            sender.start(
                "gdcmscu", {"--store", "--call", "KORVU", "-r", "-i", SampleFile(folder), "127.0.0.1", port});
            sender.waitForFinished(60000); // its exit code says nothing
        }
    }).join();
    // After this no callback runs any more, so the list can be read without the lock.
    receiver.Stop();
    // The other program chooses its own order, so both lists are sorted. Joined to one text, they
    // show which UID is missing.
    received.sort();
    expected.sort();
    EXPECT_EQ(received.join("\n").toStdString(), expected.join("\n").toStdString());
}
