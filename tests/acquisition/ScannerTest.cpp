#include "ScannerFixture.h"

#include <QtEndian>

#include <gtest/gtest.h>

namespace {

struct Tiff
{
    int columns = 3;
    int rows = 2;
    int bits = 16;
    int photometric = 1;
    int unit = 2; // of the resolution
    int resolution = 254;
};

// Its pixels are 100, 200, 300...
QByteArray MakeTiff(const Tiff& tiff)
{
    const quint32 pixelsAt = 200;
    QByteArray file(pixelsAt, '\0');
    file.replace(0, 8, QByteArray("II*\0\x08\0\0\0", 8));
    const struct
    {
        quint16 tag, type;
        int value;
    } entries[] = {{256, 4, tiff.columns}, {257, 4, tiff.rows}, {258, 3, tiff.bits}, {259, 3, 1},
        {262, 3, tiff.photometric}, {273, 4, pixelsAt}, {277, 3, 1}, {278, 4, tiff.rows},
        {279, 4, tiff.columns * tiff.rows * tiff.bits / 8}, {282, 5, 160}, {283, 5, 168},
        {296, 3, tiff.unit}};
    char* at = file.data() + 8;
    qToLittleEndian<quint16>(std::size(entries), at);
    at += 2;
    for (const auto& entry : entries) {
        qToLittleEndian(entry.tag, at);
        qToLittleEndian(entry.type, at + 2);
        qToLittleEndian<quint32>(1, at + 4);
        qToLittleEndian<quint32>(entry.value, at + 8);
        at += 12;
    }
    for (const int place : {160, 168}) {
        qToLittleEndian<quint32>(place == 160 ? tiff.resolution : tiff.resolution / 2, file.data() + place);
        qToLittleEndian<quint32>(1, file.data() + place + 4);
    }
    for (int i = 0; i < tiff.columns * tiff.rows; ++i) {
        char value[2];
        qToLittleEndian<quint16>(100 * (i + 1), value);
        file.append(value, tiff.bits / 8);
    }
    return file;
}

// A line for each image
QStringList Describe(const QStringList& files)
{
    const char program[] =
        "import pydicom, sys\n"
        "for f in sys.argv[1:]:\n"
        "  d = pydicom.dcmread(f)\n"
        "  print(d.pixel_array.tolist(), d.get('PixelSpacing'), d.PhotometricInterpretation)";
    return QString::fromUtf8(RunPython(program, files).trimmed()).split('\n');
}

TEST_F(Scanner, TurnsImagesAsTheyAreSetUp)
{
    const char* const kTurned[] = {
        "[[100, 200, 300], [400, 500, 600]] [0.2, 0.1]",
        "[[400, 100], [500, 200], [600, 300]] [0.1, 0.2]",
        "[[600, 500, 400], [300, 200, 100]] [0.2, 0.1]",
        "[[300, 600], [200, 500], [100, 400]] [0.1, 0.2]",
        "[[400, 500, 600], [100, 200, 300]] [0.2, 0.1]",
        "[[100, 400], [200, 500], [300, 600]] [0.1, 0.2]",
        "[[300, 200, 100], [600, 500, 400]] [0.2, 0.1]",
        "[[600, 300], [500, 200], [400, 100]] [0.1, 0.2]",
    };
    QStringList all;
    for (int mode = 0; mode < 8; ++mode) {
        ScanConfig().RotateImage = mode;
        Write("images/a.tif", MakeTiff({}));
        Scan();
        ASSERT_EQ(files.size(), 1) << LastMessage().toStdString();
        EXPECT_EQ(Errors(files.first()), "");
        all += files;
    }
    const QStringList found = Describe(all);
    for (int mode = 0; mode < 8; ++mode)
        EXPECT_EQ(found[mode], QString(kTurned[mode]) + " MONOCHROME2") << mode;
}

TEST_F(Scanner, KnowsWhatATiffSays)
{
    const struct
    {
        const char* name;
        Tiff tiff;
        QString expected; // or the reason why it doesn't come
    } kCases[] = {
        {"white is zero", {.columns = 1, .photometric = 0}, "[[100], [200]] [0.2, 0.1] MONOCHROME1"},
        {"only the shape of its pixels", {.columns = 1, .unit = 1}, "[[100], [200]] None MONOCHROME2"},
        {"no resolution", {.columns = 1, .resolution = 0}, "[[100], [200]] None MONOCHROME2"},
        {"8 bits", {.bits = 8}, "Invalid Pixel Size: 8 bit data not supported!"},
    };
    for (const auto& [name, tiff, expected] : kCases) {
        Write("images/a.tif", MakeTiff(tiff));
        Scan();
        const QString found = files.isEmpty() ? LastMessage() : Describe(files).first();
        EXPECT_TRUE(found.endsWith(expected)) << name << ": " << found.toStdString();
        EXPECT_EQ(QDir(Path("images")).count(), 2) << name; // the folder and its parent
    }
}

TEST_F(Scanner, ADamagedImageKeepsNoOtherBack)
{
    Write("images/a.tif", MakeTiff({}));
    Write("images/b.tif", MakeTiff({}).chopped(1));
    Write("images/b.ini", "[x]");
    Write("images/c.tif", MakeTiff({}));
    Scan();
    EXPECT_EQ(files.size(), 2);
    const QString place = Path("backup/ScanBackup01/");
    EXPECT_TRUE(LastMessage().contains(place + "b.tif")) << LastMessage().toStdString();
    EXPECT_EQ(
        QDir(place).entryList(QDir::Files), QStringList({"a.tif", "b.ini", "b.tif", "c.tif", "Patient.txt"}));

    files.clear();
    scanner.ImportBackup(order, place);
    ASSERT_TRUE(WaitFor([this] { return files.size() == 2; }));
    EXPECT_TRUE(QFile::exists(place + "a.tif"));
}

TEST_F(Scanner, AsksAboutImagesThatAnEarlierScanHasLeft)
{
    Write("scan.sh", "touch \"$1/started\"; cp \"$1/../new.tif\" \"$1\"");
    Write("new.tif", MakeTiff({}));
    ScanConfig().SettingsOf(kGeneric).ScanExePath = Path("scan.sh");
    const struct
    {
        Answer answer;
        int images;
        bool starts;
    } kCases[] = {{Answer::Yes, 2, true}, {Answer::No, 1, true}, {Answer::Cancel, 0, false}};
    for (const auto& [answer, images, starts] : kCases) {
        QFile::remove(Path("images/started"));
        Write("images/old.tif", MakeTiff({}));
        const TMessageAnswers user({answer});
        Scan();
        EXPECT_EQ(files.size(), images) << int(answer);
        EXPECT_EQ(QFile::exists(Path("images/started")), starts);
        EXPECT_EQ(user.Texts().size(), 1);
    }
}

TEST_F(Scanner, WaitsForAFileThatIsStillGrowing)
{
    const QByteArray tiff = MakeTiff({});
    WriteNow("images/a.tif", tiff.first(50));
    QTimer::singleShot(500, [&] { WriteNow("images/a.tif", tiff.first(100)); });
    QTimer::singleShot(1200, [&] { WriteNow("images/a.tif", tiff); });
    Scan();
    EXPECT_EQ(files.size(), 1) << LastMessage().toStdString();
}

}
