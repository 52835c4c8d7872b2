// The panel's side of a camera. A small program speaks for the capture program.
#include "acquisition/video/VideoCapture.h"
#include "data/items/UnsavedScans.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/connection/SqlQuery.h"
#include "database/store/ImageStore.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Messages.h"
#include "frame/config/exchange/VideoWindowSettings.h"
#include "support/ConfigFiles.h"
#include "support/ScopedService.h"
#include "support/TestApplication.h"
#include "support/WaitFor.h"

#include <QImage>

#include <gtest/gtest.h>

#include <csignal>

namespace {

// Reads messages of an 8-byte header, kind and length with the low byte first, and that many bytes
// of data. Kind 2 holds zero-terminated texts at fixed places: the command at 11, the
// configuration at 21, a file of tags at 276 and the image folder at 531. It answers with kind 4
// for a picture and 5 for a film, each with a path. The patient's name, taken from the second <PN>
// line, chooses the misbehaviour, such as Lost for no picture or Silent for a film that is never
// announced. The log records what arrived.
constexpr char kPeer[] = R"(
import os, shutil, struct, sys, time
from PIL import Image
log = open('log', 'a', buffering=1)
print(os.getpid(), file=open('pid', 'w'), flush=True)
def answer(kind, path):
  data = path.encode() + b'\0'
  sys.stdout.buffer.write(struct.pack('<II', kind, len(data)) + data)
  sys.stdout.flush()
patient = ''
while header := sys.stdin.buffer.read(8):
  kind, length = struct.unpack('<II', header)
  data = sys.stdin.buffer.read(length)
  text = lambda start: data[start:].split(b'\0')[0].decode()
  command = text(11) if kind == 2 else text(0)
  print(command, *((text(21), text(0) + text(2) + text(7)) if kind == 2 else ()), file=log)
  if command in ('GET', 'CAPTURE', 'OPEN'):
    folder = text(531)
    tags = [line.strip() for line in open(text(276), encoding='cp1252') if '<PN>' in line]
    patient = tags[1].split('>')[1]
    print(*tags, file=log)
  if command in ('GET', 'OPEN') and patient != 'Lost':
    picture = ('/picture.bmp' if patient != 'Elsewhere' else '/../../picture.bmp')
    if patient == 'Damaged':
      open(folder + picture, 'w').write('no picture')
    else:
      Image.new('RGB', (4, 3), 'red').save(folder + picture)
    answer(4, folder + picture)
  film = command == 'STOP' and patient != 'Slow' or command == 'CLOSE' and patient == 'Slow'
  clip = '/clip.avi' if patient == 'Quick' else '/clip.mpg'
  for part in range(10 if film else 0):
    open(folder + clip, 'ab').write(b'RIFF')
    time.sleep(0.1 if patient == 'Slow' else 0)
  if film and patient == 'Object':
    from pydicom.data import get_testdata_file
    shutil.copy(get_testdata_file('CT_small.dcm'), folder + '/clip.dcm')
  if film and patient == 'Dies':
    os.abort()
  if film and patient != 'Silent':
    answer(5, folder + clip)
  if command == 'CLOSE' and patient == 'Stuck':
    time.sleep(60)
  if command == 'CLOSE':
    break
)";

// These tests work in the folder of the executable, which they share, so the constructor has to
// clear what an earlier test left there. A test gives orders to capture, the script above answers,
// and the images that come are kept with the patient they were shown for.
class Video : public testing::Test
{
protected:
    Video()
    {
        // The script appends to its log, and the tests compare or search the whole of it.
        QFile::remove(files.Path("Video/log"));
        files.Write("Video/peer.py", kPeer);
        // With exec, Python takes over the process of the shell, so the pid it writes is that of
        // the program that was started.
        files.Write("Video/KorvuVideoModule.exe", "exec /usr/bin/python3 peer.py");
        files.Write(
            "Video/Korvuvideomodule.zvm", "[Microscope]\nDevice Found=1\n[Old]\nDevice Found=False\n");
        Config<TVideoWindowSettings>().ConfigurationName = "Microscope";
        // Claims on folders in Temp are given up before Temp is deleted.
        LeaveUnsavedScans();
        QDir(files.Path("Temp")).removeRecursively();
    }

    static ScanOrder OrderOf(const QString& name)
    {
        ScanOrder order;
        order.patient.patientName = name;
        order.study.studyInstanceUID = "1.2.3";
        return order;
    }
    // As "patient: SOP class"
    static QString Describe(const QString& file)
    {
        TDicomObject image;
        image.LoadFromFile(file);
        // Only the last two parts of the UID are kept: 1.2.840.10008.5.1.4.1.1.7 becomes "1.7",
        // which is what a single picture gives; a film gives "104.1".
        return image.Data().GetString(tag::PatientName) + ": "
            + image.Data().GetString(tag::SOPClassUID).section('.', -2);
    }
    QStringList Images()
    {
        QStringList images;
        // The callback below takes the same lock, as it may add an image from another thread while
        // a test is polling.
        const std::lock_guard lock(m_mutex);
        for (const auto& [file, patient] : m_shown) {
            images += Describe(file);
            // The name written into the file must agree with the order that came with it,
            // otherwise an image could be shown for one patient and belong to another.
            EXPECT_TRUE(images.last().startsWith(patient + ": "));
        }
        return images;
    }
    // What the next start asks about
    static QStringList TakeUnsaved()
    {
        QStringList images;
        for (const QString& file : TakeOverUnsavedScans()) {
            images += Describe(file);
            QFile::remove(file);
        }
        return images;
    }

    const ConfigFiles files{GetExeDir()};
    TMessageAnswers answers;
    ScopedService<IApplication> application{std::make_shared<TestApplication>(GetExeDir().chopped(1))};
    TVideoCapture capture{[this](const QStringList& images, const ScanOrder& order) {
        const std::lock_guard lock(m_mutex);
        m_shown.emplace_back(images.first(), order.patient.patientName);
        return true;
    }};

private:
    std::mutex m_mutex;
    std::vector<std::pair<QString, QString>> m_shown;
};

TEST_F(Video, BringsWhatWasAskedForToItsPatient)
{
    capture.Start(OrderOf("First"));
    capture.TakeImage(OrderOf("First"));
    ASSERT_TRUE(WaitFor([this] { return Images().size() == 1; }));
    // The script gets the tags line by line, so the line break has to reach it as a space, while
    // the finished image keeps the name as it was.
    capture.TakeImage(OrderOf("Second\nline"));
    ASSERT_TRUE(WaitFor([this] { return Images().size() == 2; }));
    EXPECT_TRUE(WaitFor([this] { return QDir(files.Path("Temp")).entryList({"Video-*"}).isEmpty(); }))
        << "a hundred pictures would keep a hundred files open";
    capture.StartRecording(OrderOf("Third"));
    EXPECT_EQ(capture.GetState(), VideoState::Recording);
    // Close follows at once, without waiting for the film; it still has to arrive before the state
    // becomes Idle.
    capture.StopRecording();
    capture.Close();
    ASSERT_TRUE(WaitFor([this] { return Images().size() == 3; })) << answers.Texts().join('\n').toStdString();
    EXPECT_EQ(capture.GetState(), VideoState::Idle);
    EXPECT_EQ(Images(), QStringList({"First: 1.7", "Second\nline: 1.7", "Third: 104.1"}));
    // A single program serves all three patients, and each command brings its own patient's tags.
    // After STOP the preview starts again before the program is closed.
    EXPECT_EQ(QString::fromUtf8(files.Read("Video/log")),
        "PREVIEW Microscope \n"
        "GET Microscope NBMPN\n(0008,0090)<PN> (0010,0010)<PN>First\n"
        "GET Microscope NBMPN\n(0008,0090)<PN> (0010,0010)<PN>Second line\n"
        "CAPTURE Microscope NMPEGY\n(0008,0090)<PN> (0010,0010)<PN>Third\n"
        "STOP\nPREVIEW Microscope \nCLOSE\n");
}

// A picture that never comes mustn't give the next one to the wrong patient.
TEST_F(Video, TellsPatientsApart)
{
    capture.Start(OrderOf("First"));
    // The script doesn't answer this request. If answers were matched to requests by their order
    // alone, the picture for Second would go to Lost.
    capture.TakeImage(OrderOf("Lost"));
    capture.TakeImage(OrderOf("Second"));
    ASSERT_TRUE(WaitFor([this] { return Images().size() == 1; }));
    EXPECT_EQ(Images(), QStringList("Second: 1.7"));
    EXPECT_EQ(answers.Texts(), QStringList());

    const TMessageAnswers user{Answer::No, Answer::Yes}; // whether it belongs to the patient
    // The path it answers with leads two levels up from the image folder, to Temp/picture.bmp.
    // Since it isn't in the folder of the request, the user is asked: No drops the picture, and
    // Yes brings it with the second request.
    capture.TakeImage(OrderOf("Elsewhere"));
    ASSERT_TRUE(WaitFor([&] { return user.Texts().size() == 1; }));
    capture.TakeImage(OrderOf("Elsewhere"));
    ASSERT_TRUE(WaitFor([this] { return Images().size() == 2; }));
    EXPECT_EQ(Images().last(), "Elsewhere: 1.7");
    EXPECT_TRUE(QFile::exists(files.Path("Temp/picture.bmp"))) << "it isn't ours";
}

// The next start finds what couldn't be shown any more.
TEST_F(Video, LosesNoFilmAtItsEnd)
{
    constexpr std::chrono::milliseconds kPatience(500); // less than the film takes
    enum class End
    {
        Failure,
        Camera,
        Workstation
    };
    // Quick names an .avi instead of an .mpg. Slow writes its film only on CLOSE, ten parts at 0.1
    // s, which makes 1 s against a patience of 500 ms. Stuck names its film but then sleeps for 60
    // s. Dies aborts and Silent says nothing, though both have written the film. Object leaves a
    // DICOM file beside it, which is brought in its place under the patient of the order.
    const struct
    {
        const char* patient;
        End end;
        const char* image = "104.1";
    } kCases[] = {
        {"Quick", End::Workstation},
        {"Slow", End::Workstation},
        {"Stuck", End::Workstation},
        {"Slow", End::Camera},
        {"Stuck", End::Camera},
        {"Dies", End::Failure}, // before it names the film
        {"Silent", End::Camera},
        {"Object", End::Camera, "1.2"},
    };
    for (const auto& [patient, end, image] : kCases) {
        // Stuck is the one case answered with No, as its program wouldn't end for a minute; Slow
        // needs a Yes to get its film finished.
        const TMessageAnswers waits{patient == QLatin1String("Stuck") ? Answer::No : Answer::Yes};
        QFile::remove(files.Path("Video/log"));
        QStringList images;
        {
            // The end of this block destroys the camera, which is how the workstation ends in
            // these cases. The folders are looked at only after that.
            TVideoCapture camera(
                [&](const QStringList& files, const ScanOrder&) {
                    // The list is changed in the main thread, where the test also reads it, so it
                    // needs no lock; the files are copied for the time in between.
                    RunInMainThread([&, files] { images += files; });
                    return true;
                },
                kPatience);
            camera.Start(OrderOf(patient));
            camera.StartRecording(OrderOf(patient));
            camera.StopRecording();
            // Waits until the program has read STOP, so that the end comes while it deals with the
            // film and not before.
            EXPECT_TRUE(WaitFor([&] { return files.Read("Video/log").contains("STOP"); }));
            if (end == End::Camera)
                camera.Close();
            // With End::Workstation nothing has to be shown any more; the film only has to turn up
            // among the unsaved images below.
            EXPECT_TRUE(end == End::Workstation || WaitFor([&] { return !images.isEmpty(); })) << patient;
        }
        // The working folders must be gone, and the film must be found exactly once, whether it
        // was shown before or not.
        EXPECT_EQ(QDir(files.Path("Temp")).entryList({"Video-*"}), QStringList()) << patient;
        LeaveUnsavedScans();
        EXPECT_EQ(TakeUnsaved(), QStringList(QStringLiteral("%1: %2").arg(patient, image)));
    }
}

TEST_F(Video, StoresWhatTheUserDoesntWantToSee)
{
    const ScopedService<IDataBase> store(std::make_shared<TImageStore>());
    ScanOrder order = OrderOf("First");
    order.database = GetCurrentDatabase();
    CreateImageDatabase(order.database.file);
    // Returning false means that nobody shows the image. It then has to go straight into the
    // database of the order, which the query below waits for.
    TVideoCapture camera([](const QStringList&, const ScanOrder&) { return false; });
    camera.Start(order);
    camera.TakeImage(order);
    TSqlQuery stored(GetConnection(order.database.file), "SELECT id FROM dicstud");
    EXPECT_TRUE(WaitFor([&] { return stored.ExecFirst(); }));
    EXPECT_EQ(answers.Texts(), QStringList());

    // What a killed workstation has left comes to the same study, whose patient was corrected meanwhile.
    order.study.id = stored.GetInt(0);
    // The order and Study.txt still say First. The name Corrected in the result can therefore only
    // come from the database, found through the study's id.
    TSqlQuery(GetConnection(order.database.file), "UPDATE dicpat SET tag00100010 = 'Corrected'").Exec();
    // This folder is in use as long as the object lives. Both folders get the same kind of picture
    // and the same Study.txt, but only the one without an owner may be emptied and removed.
    const TVideoFolder running(order);
    const QString killed = files.Path("Temp/Video-killed/");
    QDir().mkpath(killed + "Images");
    QFile::copy(running.GetPath() + "/../Study.txt", killed + "Study.txt");
    for (const QString& folder : {running.GetPath(), killed + "Images"}) {
        QImage(4, 3, QImage::Format_RGB32).save(folder + "/a.bmp");
        SetFileDateTime(folder + "/a.bmp", QDateTime::currentDateTime().addSecs(-9));
    }
    TVideoCapture::TakeOverLeft();
    EXPECT_EQ(running.ListFiles().size(), 1);
    EXPECT_FALSE(QFile::exists(killed));
    EXPECT_EQ(TakeUnsaved(), QStringList("Corrected: 1.7"));

    // So does what couldn't be brought the first time.
    order.patient.patientName = "Damaged";
    {
        // The script writes text instead of a picture, so converting fails with one message and
        // the file stays in its folder. The camera is destroyed at the end of the block, before
        // its folder is taken over.
        TVideoCapture another([](const QStringList&, const ScanOrder&) { return true; });
        another.Start(order);
        another.TakeImage(order);
        EXPECT_TRUE(WaitFor([&] { return answers.Texts().size() == 1; }));
    }
    for (const QString& folder : QDir(files.Path("Temp")).entryList({"Video-*"})) {
        const QString picture = files.Path("Temp/" + folder + "/Images/picture.bmp");
        // The folder of running is found here too, but it holds only a.bmp and is passed over. The
        // damaged file is replaced by a readable one, so that the second attempt can succeed.
        if (QFile::exists(picture)) {
            QImage(4, 3, QImage::Format_RGB32).save(picture);
            SetFileDateTime(picture, QDateTime::currentDateTime().addSecs(-9));
        }
    }
    TVideoCapture::TakeOverLeft();
    EXPECT_EQ(TakeUnsaved(), QStringList("Corrected: 1.7"));
}

TEST_F(Video, LeavesOtherSourcesToTheirProgram)
{
    files.Write("Video/KorvuSwitchHost.exe", "exec /usr/bin/python3 peer.py");
    // With this off, the other program is started and the state is External instead of a preview.
    // The script answers OPEN with a picture without being asked for one, and it must still come
    // to the patient of the order.
    Config<TVideoWindowSettings>().CaptureLocallyInsteadOfUsingSwitch = false;
    capture.Start(OrderOf("First"));
    EXPECT_EQ(capture.GetState(), VideoState::External);
    capture.Close();
    ASSERT_TRUE(WaitFor([this] { return Images().size() == 1 && capture.GetState() == VideoState::Idle; }));
    EXPECT_EQ(Images(), QStringList("First: 1.7"));
    const QByteArray log = files.Read("Video/log");
    // Here CLOSE is sent with the configuration, as OPEN is, while the capture program in the
    // first test gets the bare word.
    EXPECT_TRUE(log.contains("OPEN Microscope NXX\n") && log.endsWith("CLOSE Microscope NXX\n"))
        << log.data();
}

TEST_F(Video, IsIdleAgainWhenTheProgramDies)
{
    // A pid left by an earlier test would make the wait below end at once and the signal go to the
    // wrong process.
    QFile::remove(files.Path("Video/pid"));
    capture.Start(OrderOf("First"));
    // The file exists for a moment before the number is in it; an empty one gives 0, so the test
    // waits for more than that.
    ASSERT_TRUE(WaitFor([this] { return files.Read("Video/pid").toInt() > 0; }));
    ::kill(files.Read("Video/pid").toInt(), SIGKILL);
    EXPECT_TRUE(WaitFor([this] { return capture.GetState() == VideoState::Idle; }));
    EXPECT_TRUE(WaitFor([this] { return answers.Texts().size() == 1; }));
}

TEST_F(Video, TellsWhatIsMissing)
{
    // The configuration file says "Device Found=False" for this one.
    Config<TVideoWindowSettings>().ConfigurationName = "Old";
    capture.Start(OrderOf("First"));
    EXPECT_TRUE(answers.Texts().last().contains("53116")) << "the camera isn't plugged in";
    // The configuration is still the one without a camera, so the second message shows that a
    // missing program is reported ahead of a missing camera.
    QFile::remove(files.Path("Video/KorvuVideoModule.exe"));
    capture.Start(OrderOf("First"));
    EXPECT_TRUE(answers.Texts().last().contains("53115"));
    EXPECT_EQ(capture.GetState(), VideoState::Idle);
}

}
