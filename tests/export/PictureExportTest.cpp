/*
 * Exports small synthetic ultrasound images as films, pictures and DICOM files and judges the
 * results from outside, with ffprobe, ffmpeg and Python's imaging library. The fixture writes an
 * image to disk and opens it as a view; tests then delete or cut that file to make a later export
 * fail. Export work goes through a TExportRun, which collects the problems while an event loop
 * waits for its end. The export settings are shared state that the tests change before they call
 * the code that reads them.
 */
#include "ExportFixture.h"

#include "export/ExportNames.h"
#include "export/ExportRun.h"
#include "export/pictures/ExportTarget.h"
#include "export/pictures/ExportViews.h"
#include "export/pictures/Film.h"
#include "export/pictures/SavePicture.h"
#include "frame/config/viewer/ImageExportConfig.h"
#include "interfaces/DataItem.h"
#include "support/FullDisk.h"
#include "support/TestHeader.h"

#include <QEventLoop>
#include <QProcess>

namespace {

class PictureExport : public ExportFixture
{
protected:
    // Each frame has a grey of its own.
    std::shared_ptr<IViewItem> Make(
        const char* name, QSize size, std::initializer_list<HeaderValue> header = {}, int frames = 1)
    {
        // Standard header values go in first and those of the caller after them, so that a test
        // can replace one of them, as with the patient name "Doe^Jane".
        TDicomObject object;
        TDataset& data = object.Data();
        for (const HeaderValue& value : {HeaderValue{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.7"},
                 {tag::SOPInstanceUID, name}, {tag::SeriesInstanceUID, "1.2"}, {tag::StudyInstanceUID, "1"},
                 {tag::PatientName, "Muster^Eva"}, {tag::Modality, "US"},
                 {tag::PhotometricInterpretation, "RGB"}})
            data.SetString(value.tag, value.text);
        for (const HeaderValue& value : header)
            data.SetString(value.tag, value.text);
        data.SetString(tag::NumberOfFrames, QString::number(frames));
        data.SetInt(tag::SamplesPerPixel, 3);
        data.SetInt(tag::PlanarConfiguration, 0);
        data.SetInt(tag::Rows, size.height());
        data.SetInt(tag::Columns, size.width());
        data.SetInt(tag::BitsAllocated, 8);
        data.SetInt(tag::BitsStored, 8);
        data.SetInt(tag::HighBit, 7);
        data.SetInt(tag::PixelRepresentation, 0);
        // Frame 0 is filled with 100, frame 1 with 120 and frame 2 with 140. DICOM wants values of
        // even length: a picture of 101 x 51 has 15453 bytes and gets one more.
        QByteArray pixels;
        for (int frame = 0; frame < frames; ++frame)
            pixels.append(qsizetype{3} * size.width() * size.height(), static_cast<char>(100 + 20 * frame));
        if (pixels.size() % 2)
            pixels.append('\0');
        data.Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OB));
        object.SaveToFile(files.Path(name));
        return Open(files.Path(name));
    }

    static QString Run(TExportRun& run, int count, const std::function<void()>& work)
    {
        // The loop is connected before the work starts and keeps the caller waiting until the run
        // has ended. That is why the work may capture local variables by reference.
        QEventLoop loop;
        QObject::connect(&run, &TExportRun::Ended, &loop, &QEventLoop::quit);
        run.Start(count, work);
        loop.exec();
        EXPECT_FALSE(run.IsRunning());
        return run.DescribeProblems();
    }
    QString Film(const ExportedViews& views, const char* name)
    {
        // The first view decides the size of the film, so the list must not be empty. The rate is
        // fixed at 25 here; GetFilmRate has a test of its own.
        TExportRun run;
        const auto frames = GetFilmFrames(views);
        return Run(run, int(frames.size()), [&] {
            WriteFilm(run, frames, WithSize(GetFilmOptions(), *views.front(), 1), 25, files.Path(name));
        });
    }
    // "mjpeg,1022,767,25/1,3"
    static QByteArray Probe(const QString& film)
    {
        // Without -count_frames ffprobe would not fill nb_read_frames. It decodes the film for
        // this, so a frame that is announced but unreadable isn't counted. There is no time limit
        // on the wait.
        QProcess program;
        program.start("ffprobe",
            {"-v", "error", "-count_frames", "-show_entries",
                "stream=codec_name,width,height,r_frame_rate,nb_read_frames", "-of", "csv=p=0", film});
        program.waitForFinished(-1);
        return program.readAllStandardOutput().trimmed();
    }
};

}

TEST_F(PictureExport, WritesFilmsWithEveryFrame)
{
    // Three frames and one still picture make the 4 frames that are expected below. The picture of
    // 101 x 51 has to fit into the 1022 x 101 of the first view.
    const auto film = Make("1.1", {1022, 101}, {}, 3);
    const auto picture = Make("1.2", {101, 51});
    const std::pair<int, const char*> codecs[] = {{0, "rawvideo"}, {1, "mjpeg"}, {2, "mpeg4"}};
    ImageExportConfig().FixedCompressionType = QStringLiteral("XVID");
    for (const auto& [type, codec] : codecs) {
        ImageExportConfig().CompressionType = type;
        EXPECT_EQ(Film({film, picture}, "a:film.avi"), QString());
        // The colon in the name would make ffprobe take "a" for a protocol; the prefix "file:"
        // prevents that.
        EXPECT_EQ(Probe("file:" + files.Path("a:film.avi")), codec + QByteArray(",1022,101,25/1,4"));
    }
    // The second frame stands upright and has its own grey.
    ImageExportConfig().CompressionType = 0;
    // Raw video keeps grey values exactly, so the pixel can be compared without a tolerance.
    // ffmpeg counts frames from 0: n = 1 is the second one, with a grey of 100 + 20 * 1 = 120. The
    // comma is escaped because it would otherwise separate two filters.
    Film({film}, "film.avi");
    QProcess program;
    program.start("ffmpeg",
        {"-v", "error", "-i", files.Path("film.avi"), "-vf", "select=eq(n\\,1)", "-frames:v", "1",
            files.Path("frame.png")});
    program.waitForFinished(-1);
    EXPECT_EQ(QImage(files.Path("frame.png")).pixel(500, 50), qRgb(120, 120, 120));
}

TEST_F(PictureExport, FilmsRemoveWhatAKilledProgramLeft)
{
    const QString part = '.' + QString(32, 'a') + ".part";
    // Age alone does not condemn a file: ".letter.part" is as old as the first one, but its name
    // lacks the 32 characters, and it stays.
    const std::tuple<QString, int, bool> cases[] = {
        {part, 2, false}, {QString(part).replace('a', 'b'), 0, true}, {".letter.part", 2, true}};
    for (const auto& [name, days, stays] : cases) {
        files.Write(name, "unfinished");
        QFile file(files.Path(name));
        ASSERT_TRUE(file.open(QFile::ReadWrite));
        // The time comes after the content, as writing would renew it. Qt can set it only while
        // the file is open.
        file.setFileTime(QDateTime::currentDateTime().addDays(-days), QFile::FileModificationTime);
    }
    // Nothing calls the clean-up by name; exporting a film into the same folder sets it off.
    Film({Make("1.1", {64, 64})}, "film.avi");
    for (const auto& [name, days, stays] : cases)
        EXPECT_EQ(QFile::exists(files.Path(name)), stays) << name.toStdString();
}

TEST_F(PictureExport, FailedFilmsLeaveTheOldOne)
{
    const auto film = Make("1.1", {100, 100}, {}, 3);
    files.Write("film.avi", "old");
    // The view is open already, but its pixels can no longer be read from disk, so all three
    // frames fail.
    QFile::remove(files.Path("1.1"));
    EXPECT_FALSE(Film({film}, "film.avi").isEmpty()) << "no frame is there";
    EXPECT_EQ(files.Read("film.avi"), "old");
    EXPECT_THROW(UseExportFolder(files.Path("film.avi/folder")), Exception) << "known before the first frame";
    const auto other = Make("1.2", {100, 100});
    EXPECT_FALSE(Film({other}, "film.avi/film.avi").isEmpty()) << "the folder is a file";
    // One good frame is enough for a film: the three lost ones are reported, and the old file
    // gives way to a film with the single frame of the other image.
    EXPECT_EQ(Film({film, other}, "film.avi").count(QLatin1String("\n")), 3) << "each missing frame is named";
    EXPECT_EQ(Probe(files.Path("film.avi")).last(1), "1");
    // Hidden files are listed too, so that a forgotten temporary file would show up. "1.1" was
    // deleted above.
    EXPECT_EQ(QDir(files.Path("")).entryList(QDir::Files | QDir::Hidden), (QStringList{"1.2", "film.avi"}));
}

TEST_F(PictureExport, TakesTheSpeedOfTheImage)
{
    struct Case
    {
        const char* name;
        std::initializer_list<HeaderValue> header;
        int rate;
    };
    // Frame times are milliseconds: 40 gives 1000 / 40 = 25, while 8 would give 125 and is held at
    // 60. A zero counts as missing, so case 5 goes on to its frame time of 100 and gets 10. In
    // case 8 the leading 0 of the vector is left out and 90 and 110 average 100, again 10. The
    // cine rate comes last: both the frame time and the vector win over it.
    const Case cases[] = {
        {"1", {}, 15},
        {"2", {{tag::FrameTime, "40"}}, 25},
        {"3", {{tag::FrameTime, "8"}}, 60},
        {"4", {{tag::FrameTime, "0"}}, 15},
        {"5", {{tag::RecommendedDisplayFrameRate, "0"}, {tag::FrameTime, "100"}}, 10},
        {"6", {{tag::RecommendedDisplayFrameRate, "12"}, {tag::FrameTime, "100"}}, 12},
        {"7", {{tag::CineRate, "30"}}, 30},
        {"8", {{tag::FrameTimeVector, "0\\90\\110"}, {tag::CineRate, "30"}}, 10},
        {"9", {{tag::FrameTime, "40"}, {tag::CineRate, "30"}}, 25},
    };
    ImageExportConfig().FixFramerate = 15;
    for (const Case& test : cases) {
        const auto view = Make(test.name, {10, 10}, test.header, 2);
        ImageExportConfig().UseHeaderFramerate = true;
        EXPECT_EQ(GetFilmRate(*view), test.rate) << test.name;
        // With the switch off the fixed rate of 15 applies, whatever the header says.
        ImageExportConfig().UseHeaderFramerate = false;
        EXPECT_EQ(GetFilmRate(*view), 15) << test.name;
    }
}

TEST_F(PictureExport, OtherProgramsReadThePictures)
{
    QImage picture(3, 3, QImage::Format_RGB32);
    picture.fill(qRgb(10, 200, 30));
    // A single odd pixel in the top row betrays mistakes: upside down, (1, 0) would be (10, 200,
    // 30), and with red and blue exchanged (100, 0, 250). JPEG changes colours, so just its size
    // is compared.
    picture.setPixel(1, 0, qRgb(250, 0, 100));
    const QStringList names = {"a.png", "a.BMP", "a.tif", "a.jpeg"};
    QStringList paths;
    for (const QString& name : names) {
        paths << files.Path("new folder/" + name);
        SavePicture(picture, paths.back());
    }
    const QByteArray read = RunPython(R"(
import sys
from PIL import Image
for name in sys.argv[1:]:
    picture = Image.open(name).convert('RGB')
    print(picture.size, picture.getpixel((1, 0)) if not name.endswith('jpeg') else '')
)",
        paths);
    const QByteArray exact = "(3, 3) (250, 0, 100)\n";
    EXPECT_EQ(read, exact + exact + exact + "(3, 3) \n");
    // Bytes 4 to 7 of a TIFF file hold the offset of its first directory, here 0x44 = 68. The
    // format demands an even one.
    EXPECT_EQ(files.Read("new folder/a.tif").mid(4, 4), QByteArray("\x44\0\0\0", 4)) << "an even place";
    EXPECT_THROW(SavePicture(picture, files.Path("a.gif")), Exception);
    EXPECT_FALSE(QFile::exists(files.Path("a.gif")));

    // Irregular colours compress badly, which keeps the file above the limit of 2000 bytes in each
    // format. The paths still hold the tiny pictures from above, and a failed save must not damage
    // them.
    QImage large(300, 300, QImage::Format_RGB32);
    for (int i = 0; i < 300 * 300; ++i)
        large.setPixel(i % 300, i / 300, qRgb(i * 7, i * i, i / 3));
    for (const QString& path : paths) {
        QString reason;
        try {
            const FullDisk disk(2000);
            SavePicture(large, path);
        } catch (const EInOutError& error) {
            reason = error.Message();
        }
        EXPECT_TRUE(reason.endsWith("File too large")) << qPrintable(path + reason);
        EXPECT_LT(QFileInfo(path).size(), 2000) << "the former one stays";
    }
}

TEST_F(PictureExport, NamesFilesAfterTheirPatients)
{
    // The patient's name comes first, then the ID, then the third argument. Slashes turn into
    // underscores, so that "../..^x" can't lead out of the folder.
    const std::tuple<const char*, const char*, QString> patients[] = {
        {"DOE^JOHN", "7", "Doe,John"}, {"", "P/7", "P_7"}, {"", "", "1.2"}, {"../..^x", "7", "_..,X"}};
    for (const auto& [name, id, expected] : patients)
        EXPECT_EQ(GetExportName(name, id, "1.2"), expected) << name;

    // Number 2 is taken on disk. None of the names handed out is created here, so the step from 3
    // to 4 shows that the object remembers its own answers.
    files.Write("A,B.dcm", "");
    files.Write("A,B(2).dcm", "");
    TFreeFileNames free;
    for (const char* name : {"A,B(1).dcm", "A,B(3).dcm", "A,B(4).dcm"})
        EXPECT_EQ(free.Next(files.Path(""), "A,B", ".dcm"), files.Path(name));

    const auto eva = Make("1.1", {10, 10});
    const auto jane = Make("1.2", {10, 10}, {{tag::PatientName, "Doe^Jane"}});
    // One view keeps the chosen name; several are numbered from 000. With different patients each
    // name is added to the chosen one, unless that was itself the name of the first patient: then
    // it is replaced, and Jane's file isn't called after Eva.
    const std::tuple<ExportedViews, const char*, QStringList> cases[] = {
        {{eva}, "/f/Talk.jpg", {"/f/Talk.jpg"}},
        {{eva, eva}, "/f/Talk.jpg", {"/f/Talk000.jpg", "/f/Talk001.jpg"}},
        {{eva, jane}, "/f/Muster,Eva.jpg", {"/f/Muster,Eva000.jpg", "/f/Doe,Jane001.jpg"}},
        {{eva, jane}, "/f/Talk.jpg", {"/f/Talk Muster,Eva000.jpg", "/f/Talk Doe,Jane001.jpg"}},
    };
    for (const auto& [views, name, expected] : cases)
        EXPECT_EQ(NameExportedFiles(views, name), expected);
}

// Whatever fails, the others are there.
TEST_F(PictureExport, GoesOnAfterAFailure)
{
    ExportedViews views = {Make("1.1", {400, 200}), Make("1.2", {20, 10}), Make("1.3", {20, 10})};
    QFile::remove(files.Path("1.2"));
    Make("1.4", {20, 10});
    // The pixels take 20 * 10 * 3 = 600 bytes, so the cut removes half of them but leaves the
    // header. The file can still be opened and fails only when it is exported.
    QFile::resize(files.Path("1.4"), QFileInfo(files.Path("1.4")).size() - 300);
    views.push_back(Open(files.Path("1.4")));
    for (const char* type : {"jpg", "dcm"}) {
        const QStringList names = NameExportedFiles(views, files.Path("out/x.") + type);
        TExportRun run;
        const QString problems = Run(run, 4, [&] { ExportViews(run, views, names, 0.5); });
        for (const char* name : {"x001.", "x003."}) // missing, and cut off
            EXPECT_TRUE(problems.contains(QLatin1String(name))) << qPrintable(problems);
        EXPECT_FALSE(run.IsComplete());
        EXPECT_TRUE(QFile::exists(names[0]) && !QFile::exists(names[1]) && QFile::exists(names[2]));
    }
    EXPECT_EQ(QImage(files.Path("out/x000.jpg")).size(), QSize(200, 100));
    EXPECT_EQ(QImage(files.Path("out/x002.jpg")).size(), QSize(20, 10)) << "small ones keep their size";

    // A full disk ends it at once.
    TExportRun run;
    // Writing to /dev/full fails on Linux for lack of space, and without a buffer it does so at
    // once, which leaves the system's own message in errorString. The loop would go round again if
    // Do returned true, so a count of 1 proves that this error stops the run.
    int tried = 0;
    Run(run, 3, [&] {
        while (run.Do("image", [&] {
            ++tried;
            QFile device("/dev/full");
            device.open(QFile::WriteOnly | QFile::Unbuffered);
            device.write("x");
            throw EInOutError(device.errorString());
        })) { }
    });
    EXPECT_EQ(tried, 1);
}
