// 1 GB of images leaves by e-mail, and needs no more memory for it than a few small ones.
#include "../tests/support/PeerProgram.h"
#include "../tests/support/ScopedService.h"
#include "../tests/support/TestApplication.h"
#include "CtSlices.h"
#include "foundation/dicom/DicomObject.h"
#include "frame/config/exchange/ViewerMailSetup.h"
#include "routing/mail/MailSender.h"

#include <sys/resource.h>

namespace {

// 20 images of 50 MB make 1,048,576,000 bytes. That would still fit into an int, but the sum is
// formed in 64 bits below, so larger numbers can be tried.
constexpr int kImages = 20;
constexpr int kImageSize = 50 << 20;

double PeakMemory()
{
    // RUSAGE_SELF leaves out the mail server, which is a process of its own. Linux counts in KB,
    // hence the division.
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    return double(usage.ru_maxrss) / 1024;
}

std::vector<JobImage> WriteImages(const QString& folder)
{
    TDicomObject image;
    image.SetTransferSyntax(QLatin1String(syntax::ExplicitLittleEndian));
    image.Data().SetString(tag::SOPClassUID, QStringLiteral("1.2.840.10008.5.1.4.1.1.2"));
    image.Data().SetString(tag::SOPInstanceUID, QStringLiteral("1.2.3"));
    std::vector<JobImage> images;
    for (int i = 1; i <= kImages; ++i) {
        const QString path = QStringLiteral("%1/%2.dcm").arg(folder).arg(i);
        image.SaveToFile(path);
        QFile file(path);
        // A copy of the type that the file needs: the length field of an OW element is an unsigned
        // 32-bit number, and its bytes are written as they lie in memory.
        const quint32 size = kImageSize;
        // After the element's head the file only grows by the size of the pixels and nothing is
        // written there, so neither this process nor the disk needs the 50 MB. A failure of any
        // step ends the program, as a short file would falsify the result.
        if (!file.open(QFile::Append) || file.write(QByteArray("\xE0\x7F\x10\x00OW\0\0", 8)) < 0
            || file.write(reinterpret_cast<const char*>(&size), sizeof size) < 0
            || !file.resize(file.size() + kImageSize))
            qFatal("The image can't be written.");
        images.push_back({.id = i, .path = path});
    }
    return images;
}

void SendByMail(benchmark::State& state)
{
    const QTemporaryDir folder;
    const ScopedService<IApplication> application(std::make_shared<TestApplication>(folder.path()));
    QDir(folder.path()).mkpath(QStringLiteral("Temp"));
    const std::vector<JobImage> images = WriteImages(folder.path());
    const TPeerProgram server(QStringLiteral("/usr/bin/python3"),
        {QStringLiteral(KORVU_SOURCE "/tests/peers/mail.py"), QStringLiteral("FOLDER")});
    // All images together are ten times this limit, so they can't leave in one mail. onSent may
    // thus come more than once, and its counts are added up.
    MailSetup().MaxMailSizeInMB = 100;
    TMailAccount& account = MailSetup().Senders[0];
    account.Active = true;
    account.Host = QStringLiteral("127.0.0.1");
    account.Port = QString::number(server.GetPort());
    account.Address = QStringLiteral("bench@clinic.example");

    // Taken when the files are written and the server runs, so that the difference is due to
    // sending.
    const double before = PeakMemory();
    int sent = 0;
    for (auto _ : state) {
        TMailSender sender({.email = QStringLiteral("images@practice.example")}, {}, {});
        sender.onSent = [&sent](std::span<const JobImage> images) { sent += int(images.size()); };
        sender.Send(images, {});
        // The count isn't set back between iterations: a second one would end with 40 and be
        // reported as an error. The benchmark is therefore registered with a single iteration.
        if (sent != kImages)
            state.SkipWithError(qPrintable(sender.GetError()));
    }
    state.SetBytesProcessed(std::int64_t(kImages) * kImageSize);
    state.counters["extra MB"] = PeakMemory() - before;
}
BENCHMARK(SendByMail)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

}

int main(int argc, char* argv[])
{
    return MeasureStores(argc, argv);
}
