/*
 * Shows the controls for video and turns clicks into calls of the capture service. Choices go to
 * TVideoWindowSettings as soon as they change, and the order for a study is asked for at each
 * start, image or film. The service answers through StateChanged, upon which UpdateButtons derives
 * texts, icons and enabled controls anew from its state, the choices and the study. No handler
 * sets a button by itself, so a new state needs its rules in UpdateButtons.
 */
#include "acquisition/video/VideoForm.h"

#include "acquisition/AcquisitionTexts.h"
#include "acquisition/panel/StudyChooser.h"
#include "acquisition/video/VideoCapture.h"
#include "browser/correct/PatientCommands.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/VideoWindowSettings.h"
#include "frame/gui/PushButton.h"

#include <QButtonGroup>
#include <QComboBox>
#include <QPushButton>
#include <QRadioButton>
#include <QVBoxLayout>

namespace {

std::shared_ptr<TVideoCapture> GetCapture()
{
    // A click can't do without the service, so it is required here. The constructor and
    // UpdateButtons use FindService instead and get along without it.
    return RequireService<TVideoCapture>("TVideoCapture");
}

// A list of cameras that is read anew whenever it opens, as cameras are set up while the panel is shown.
class CameraList : public QComboBox
{
public:
    CameraList(QWidget* parent, std::function<void()> fill)
        : QComboBox(parent)
        , m_fill(std::move(fill))
    {
    }
    void showPopup() override
    {
        // Filled before the base class opens the list, so the popup already shows the new entries.
        Guarded(m_fill);
        QComboBox::showPopup();
    }

private:
    const std::function<void()> m_fill;
};

}

TVideoForm::TVideoForm(QWidget* parent)
    : TExtForm(parent)
    , m_studies(new TStudyChooser(this))
    , m_cameras(new CameraList(this, [this] { FillCameras(); }))
    , m_start(MakeStartButton(text::StartCamera, [this] { StartOrClose(); }))
    , m_capture(MakePushButton(text::TakeImage, [this, film = OncePerDoubleClick([this] { Capture(); })] {
        // Capture starts and stops a film in turn, so the second click of a double click would end
        // the film that the first one began. Single images have no such problem.
        m_isSingle->isChecked() ? Capture() : film(); // each click takes an image
    }))
{
    setObjectName(QStringLiteral("VideoModule"));
    const auto& settings = Config<TVideoWindowSettings>();
    m_cameras->setToolTip(Text(text::CameraChoice));
    m_cameras->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    for (QPushButton* const button : {m_start, m_capture})
        button->setMinimumHeight(36);
    m_start->setIcon(QIcon::fromTheme(QStringLiteral("camera-video")));

    auto* layout = new QVBoxLayout(AddScrolledContent());
    layout->addWidget(m_studies);
    layout->addSpacing(8);
    QWidget* const sources = AddChoice(
        m_isLocal, text::VideoOfCamera, text::VideoOfProgram, settings.CaptureLocallyInsteadOfUsingSwitch);
    layout->addWidget(sources);
    layout->addWidget(m_cameras);
    layout->addWidget(m_start);
    layout->addSpacing(8);
    layout->addWidget(
        AddChoice(m_isColour, text::VideoColour, text::VideoGrey, settings.ColorImagesInsteadOfGray));
    layout->addSpacing(8);
    layout->addWidget(AddChoice(
        m_isSingle, text::VideoSingleImages, text::VideoFilm, settings.SingleFrameInsteadOfMultiFrame));
    layout->addWidget(m_capture);
    layout->addStretch();
    m_sourceChoices = {sources, m_cameras};

    connect(m_studies, &TStudyChooser::Changed, this, &TVideoForm::UpdateButtons);
    // activated comes from the user's choice alone, so FillCameras can clear and refill the list
    // without overwriting the stored camera.
    connect(m_cameras, &QComboBox::activated, this, &TVideoForm::KeepChoices);
    if (const auto capture = FindService<TVideoCapture>())
        connect(capture.get(), &TVideoCapture::StateChanged, this, &TVideoForm::UpdateButtons);
    constexpr std::chrono::milliseconds kBlink(500);
    m_blink.setInterval(kBlink);
    // The colour changes every 500 ms, so a full blink takes a second. UpdateButtons runs each
    // time to exchange the icon.
    connect(&m_blink, &QTimer::timeout, this, [this] {
        m_isRed = !m_isRed;
        UpdateButtons();
    });
    Guarded([this] { FillCameras(); });
    UpdateButtons();
}

QWidget* TVideoForm::AddChoice(QRadioButton*& yes, text::Number yesText, text::Number noText, bool isYes)
{
    // UpdateButtons greys both buttons through the parent of the first, so they must stay direct
    // children of this box.
    auto* box = new QWidget(this); // its buttons exclude each other
    auto* layout = new QVBoxLayout(box);
    layout->setContentsMargins(0, 0, 0, 0);
    yes = new QRadioButton(Text(yesText), box);
    auto* no = new QRadioButton(Text(noText), box);
    layout->addWidget(yes);
    layout->addWidget(no);
    (isYes ? yes : no)->setChecked(true);
    // Connected after setChecked, since KeepChoices reads all three choices and the later ones are
    // still null while the first is built. One connection is enough: choosing the second button
    // switches the first off, which toggles it too.
    connect(yes, &QRadioButton::toggled, this, [this] {
        KeepChoices();
        UpdateButtons();
    });
    return box;
}

void TVideoForm::ShowView(const std::shared_ptr<IViewItem>&)
{
    m_studies->Refresh();
    UpdateButtons();
}

void TVideoForm::FillCameras()
{
    // A filled list keeps what is selected in it, while the first filling takes the camera from
    // the settings.
    const QString chosen = m_cameras->count() > 0 ? m_cameras->currentData().toString()
                                                  : Config<TVideoWindowSettings>().ConfigurationName.Get();
    m_cameras->clear();
    // The star for a camera that isn't found is only shown. The plain name is kept as data, so
    // searching and storing don't depend on it.
    for (const Camera& camera : ListCameras())
        m_cameras->addItem(camera.isFound ? camera.name : camera.name + u'*', camera.name);
    // findData gives -1 for a name that is gone, and max turns this into the first camera.
    m_cameras->setCurrentIndex(std::max(m_cameras->findData(chosen), 0));
}

void TVideoForm::KeepChoices() const
{
    auto& settings = Config<TVideoWindowSettings>();
    settings.CaptureLocallyInsteadOfUsingSwitch = m_isLocal->isChecked();
    settings.ColorImagesInsteadOfGray = m_isColour->isChecked();
    settings.SingleFrameInsteadOfMultiFrame = m_isSingle->isChecked();
    // An empty list has the index -1 and leaves the stored camera as it is.
    if (m_cameras->currentIndex() >= 0)
        settings.ConfigurationName = m_cameras->currentData().toString();
    settings.SaveToDefaultFile();
}

void TVideoForm::UpdateButtons()
{
    const auto capture = FindService<TVideoCapture>();
    // Without the service the panel looks as if no camera ran.
    const VideoState state = capture ? capture->GetState() : VideoState::Idle;
    const bool isIdle = state == VideoState::Idle;
    const bool isRecording = state == VideoState::Recording;
    for (QWidget* const choice : m_sourceChoices)
        choice->setEnabled(isIdle);
    m_start->setText(Text(isIdle ? text::StartCamera : text::CloseCamera));
    // Closing must work even if no study is open any more, so a study is needed just for the
    // start.
    m_start->setEnabled(state != VideoState::Closing && (!isIdle || m_studies->HasStudy()));

    m_isColour->parentWidget()->setEnabled(isIdle || state == VideoState::Preview);
    m_isSingle->parentWidget()->setEnabled(!isRecording && m_isLocal->isChecked());
    m_capture->setText(Text(isRecording ? text::StopRecording
            : m_isSingle->isChecked()   ? text::TakeImage
                                        : text::StartRecording));
    // Only a change touches the timer, as start() on a running one would begin its interval again.
    if (isRecording != m_blink.isActive())
        isRecording ? m_blink.start() : m_blink.stop();
    const char* const icon = isRecording ? (m_isRed ? "media-record" : "media-playback-stop")
        : m_isSingle->isChecked()        ? "camera-photo"
                                         : "media-record";
    m_capture->setIcon(QIcon::fromTheme(QLatin1String(icon)));
    // A running film can be stopped whatever study is shown. Beginning one or taking an image
    // needs the preview and a study.
    m_capture->setEnabled(isRecording || (state == VideoState::Preview && m_studies->HasStudy()));
}

void TVideoForm::StartOrClose()
{
    const auto capture = GetCapture();
    if (capture->GetState() != VideoState::Idle)
        return capture->Close();
    // Start receives the order alone, so list and choices are brought up to date and stored before
    // it is called.
    FillCameras();
    KeepChoices();
    if (const auto order = m_studies->AskOrder())
        capture->Start(*order);
}

void TVideoForm::Capture()
{
    const auto capture = GetCapture();
    // Stopping comes first, so neither the question for a study nor the check of the database can
    // hold up the end of a film.
    if (capture->GetState() == VideoState::Recording)
        return capture->StopRecording();
    // Asked for anew each time, so an image goes to the study chosen now, even if the camera was
    // started for another one.
    const auto order = m_studies->AskOrder();
    if (!order || !MayFillDatabase(order->database.file, order->study.studyInstanceUID))
        return;
    m_isSingle->isChecked() ? capture->TakeImage(*order) : capture->StartRecording(*order);
}

Panel VideoPanel()
{
    return {.guid = "{B6283CE6-611A-4363-B7D2-69875BAFE81D}",
        .name = "Video Module",
        .title = text::Video,
        .icon = "camera-video",
        .command = {"{000DD02C-01F6-4B4A-84A8-4E077D4268FA}", "actShowVideo"},
        .make = [](QWidget* parent) { return new TVideoForm(parent); },
        .tool = "Video"};
}
