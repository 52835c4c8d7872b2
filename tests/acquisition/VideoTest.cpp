// The panel's side of a camera. A small program speaks for the capture program.
#include "acquisition/video/VideoCapture.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Messages.h"
#include "frame/config/exchange/VideoWindowSettings.h"
#include "support/ConfigFiles.h"
#include "support/ScopedService.h"
#include "support/TestApplication.h"
#include "support/WaitFor.h"

#include <gtest/gtest.h>

#include <csignal>

namespace {

constexpr char kPeer[] = R"(
import os, struct, sys
from PIL import Image
log = open('log', 'a', buffering=1)
print(os.getpid(), file=open('pid', 'w'), flush=True)
def answer(kind, path):
  data = path.encode() + b'\0'
  sys.stdout.buffer.write(struct.pack('<II', kind, len(data)) + data)
  sys.stdout.flush()
while header := sys.stdin.buffer.read(8):
  kind, length = struct.unpack('<II', header)
  data = sys.stdin.buffer.read(length)
  text = lambda start: data[start:].split(b'\0')[0].decode()
  command = text(11) if kind == 2 else text(0)
  print(command, *((text(21), text(0) + text(2) + text(7)) if kind == 2 else ()), file=log)
  if command in ('GET', 'CAPTURE'):
    folder = text(531)
    print(*[line.strip() for line in open(text(276), encoding='cp1252') if '<PN>' in line], file=log)
  if command == 'GET':
    picture = f'{folder}/picture{len(os.listdir(folder))}.bmp'
    Image.new('RGB', (4, 3), 'red').save(picture)
    answer(4, picture)
  if command == 'STOP':
    open(folder + '/clip.avi', 'wb').write(b'RIFF')
    answer(5, folder + '/clip.avi')
  if command == 'CLOSE':
    break
)";

class Video : public testing::Test
{
protected:
    Video()
    {
        files.Write("Video/peer.py", kPeer);
        files.Write("Video/KorvuVideoModule.exe", "exec /usr/bin/python3 peer.py");
        files.Write(
            "Video/Korvuvideomodule.zvm", "[Microscope]\nDevice Found=1\n[Old]\nDevice Found=False\n");
        Config<TVideoWindowSettings>().ConfigurationName = "Microscope";
    }

    static ScanOrder OrderOf(const QString& name)
    {
        ScanOrder order;
        order.patient.patientName = name;
        order.study.studyInstanceUID = "1.2.3";
        return order;
    }
    // Each image as "patient: SOP class"
    QStringList Images()
    {
        QStringList images;
        const std::lock_guard lock(m_mutex);
        for (const auto& [file, patient] : m_shown) {
            TDicomObject image;
            image.LoadFromFile(file);
            EXPECT_EQ(image.Data().GetString(tag::PatientName), patient);
            images += patient + ": " + image.Data().GetString(tag::SOPClassUID).section('.', -2);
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
    capture.TakeImage(OrderOf("Second\nline"));
    ASSERT_TRUE(WaitFor([this] { return Images().size() == 2; }));
    capture.StartRecording(OrderOf("Third"));
    EXPECT_EQ(capture.GetState(), VideoState::Recording);
    capture.StopRecording();
    capture.Close();
    ASSERT_TRUE(WaitFor([this] { return Images().size() == 3; })) << answers.Texts().join('\n').toStdString();
    EXPECT_EQ(capture.GetState(), VideoState::Idle);
    EXPECT_EQ(Images(), QStringList({"First: 1.7", "Second\nline: 1.7", "Third: 104.1"}));
    EXPECT_EQ(QString::fromUtf8(files.Read("Video/log")),
        "PREVIEW Microscope \n"
        "GET Microscope NBMPN\n(0008,0090)<PN> (0010,0010)<PN>First\n"
        "GET Microscope NBMPN\n(0008,0090)<PN> (0010,0010)<PN>Second line\n"
        "CAPTURE Microscope NMPEGY\n(0008,0090)<PN> (0010,0010)<PN>Third\n"
        "STOP\nPREVIEW Microscope \nCLOSE\n");
}

TEST_F(Video, LeavesOtherSourcesToTheirProgram)
{
    files.Write("Video/KorvuSwitchHost.exe", "exec /usr/bin/python3 peer.py");
    Config<TVideoWindowSettings>().CaptureLocallyInsteadOfUsingSwitch = false;
    capture.Start(OrderOf("First"));
    EXPECT_EQ(capture.GetState(), VideoState::External);
    capture.Close();
    ASSERT_TRUE(WaitFor([this] { return capture.GetState() == VideoState::Idle; }));
    EXPECT_TRUE(files.Read("Video/log").endsWith("OPEN Microscope NXX\nCLOSE Microscope NXX\n"));
}

TEST_F(Video, IsIdleAgainWhenTheProgramDies)
{
    QFile::remove(files.Path("Video/pid"));
    capture.Start(OrderOf("First"));
    ASSERT_TRUE(WaitFor([this] { return files.Read("Video/pid").toInt() > 0; }));
    ::kill(files.Read("Video/pid").toInt(), SIGKILL);
    EXPECT_TRUE(WaitFor([this] { return capture.GetState() == VideoState::Idle; }));
    EXPECT_EQ(answers.Texts().size(), 1);
}

TEST_F(Video, TellsWhatIsMissing)
{
    Config<TVideoWindowSettings>().ConfigurationName = "Old";
    capture.Start(OrderOf("First"));
    EXPECT_TRUE(answers.Texts().last().contains("53116")) << "the camera isn't plugged in";
    QFile::remove(files.Path("Video/KorvuVideoModule.exe"));
    capture.Start(OrderOf("First"));
    EXPECT_TRUE(answers.Texts().last().contains("53115"));
    EXPECT_EQ(capture.GetState(), VideoState::Idle);
}

}
