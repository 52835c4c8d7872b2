/*
 * Builds the panel that shows and changes the place in the stack, the playback and the options for
 * scrolling together. What the user does goes from a widget to the active area, its cine or the
 * configuration; ShowView goes the other way and writes the present state into the widgets. That
 * way back blocks the signals of the sliders, or showing a value would count as a move by the
 * user. The active area is asked for anew each time and not kept, so every use has to cope with
 * there being none.
 */
#include "viewer/stack/StackPanel.h"

#include "data/container/LoadActions.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/stack/Stack.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>
#include <QPushButton>
#include <QSignalBlocker>
#include <QSlider>

namespace {

constexpr int kMargin = 4; // narrow, since long captions in large letters need the room

// Null without a GUI manager, without an active area and for an area of another class.
TSeriesArea* ActiveArea()
{
    const auto gui = FindService<IGUIManager>();
    return gui ? dynamic_cast<TSeriesArea*>(gui->GetActiveSeriesArea()) : nullptr;
}

QString NumberText(int number)
{
    // The number is padded to four characters, so 7 becomes three blanks and a 7 and the label
    // hardly changes its width.
    return QStringLiteral("Image # %1").arg(number, 4);
}

// Moves the slider without telling of a change.
void ShowValue(QSlider& slider, int value)
{
    const QSignalBlocker blocker(slider);
    // While the user holds the handle the value is left alone, or the timer would pull it away
    // from under the mouse.
    if (!slider.isSliderDown())
        slider.setValue(value);
}

}

TStackForm::TStackForm(QWidget* parent)
    : TExtForm(parent)
{
    setObjectName(QStringLiteral("StackModule"));
    auto* layout = new QVBoxLayout(AddScrolledContent());
    layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    layout->addWidget(MakeStackGroup(), 1);
    layout->addWidget(MakeCineGroup());
    layout->addWidget(MakeSyncGroup());
    m_configuration = GUIConfig().Attach(this);
    // Walks through the boxes that MakeSyncGroup has put into m_syncOptions, so it has to come
    // after that.
    ReadSyncOptions();

    // For what nobody tells of: images that arrive in the stack, and how fast it really plays.
    constexpr int kInterval = 500; // milliseconds
    auto* timer = new QTimer(this);
    // A hidden panel skips the work. The timer is a child of the form and ends with it.
    connect(timer, &QTimer::timeout, this, [this] {
        if (isVisible())
            Guarded([this] { ShowView(nullptr); });
    });
    timer->start(kInterval);
}

QWidget* TStackForm::MakeStackGroup()
{
    auto* group = new QWidget(this);
    m_firstImage = new QLabel(group);
    m_lastImage = new QLabel(group);
    m_imgIndex = new QLabel(group);
    m_images = new QSlider(Qt::Vertical, group);
    m_images->setInvertedAppearance(true); // the first image is at the top
    // The inverted appearance alone would leave keys and wheel running against the picture.
    m_images->setInvertedControls(true);
    m_images->setMinimumHeight(120);
    // The value is an index from 0, while the labels count from 1. ShowPlace writes to the slider
    // with its signals blocked, so its updates don't come back here as moves.
    connect(m_images, &QSlider::valueChanged, this, [](int image) {
        Guarded([&] {
            UserTurnsToImage();
            if (TSeriesArea* area = ActiveArea())
                area->MoveToImage(image);
        });
    });

    // The stretches push the first and last number to the ends of the slider beside them and keep
    // the present one in the middle.
    auto* texts = new QVBoxLayout;
    texts->addWidget(m_firstImage);
    texts->addStretch();
    texts->addWidget(m_imgIndex);
    texts->addStretch();
    texts->addWidget(m_lastImage);
    auto* layout = new QHBoxLayout(group);
    layout->setContentsMargins({});
    layout->addWidget(m_images);
    layout->addLayout(texts, 1);
    return group;
}

QWidget* TStackForm::MakeCineGroup()
{
    // Made before the buttons, which take it as their parent. ShowCine disables the whole group
    // through it.
    m_cine = new QWidget(this);
    const auto makeButton = [this](const QString& text, const char* icon, auto action) {
        auto* button = new QPushButton(QIcon::fromTheme(QLatin1String(icon)), text, m_cine);
        // The action is copied into the connection because it runs long after makeButton has
        // returned. ShowCine follows at once, so Play and Stop change over without waiting for the
        // timer.
        connect(button, &QPushButton::clicked, this, [this, action] {
            Guarded([&] {
                if (TSeriesArea* area = ActiveArea()) {
                    action(area->GetCine());
                    ShowCine(area);
                }
            });
        });
        return button;
    };
    auto* buttons = new QHBoxLayout;
    m_play = makeButton(Text(text::Play), "media-playback-start", [](TCine& cine) { cine.StartCine(); });
    m_stop = makeButton(Text(text::Stop), "media-playback-stop", [](TCine& cine) { cine.StopCine(); });
    buttons->addWidget(m_play);
    buttons->addWidget(m_stop);

    m_fps = new QLabel(m_cine);
    m_speed = new QSlider(Qt::Horizontal, m_cine);
    // Set before the connection is made: a new slider stands at 0, and lifting it to 1 would
    // otherwise reach SetFrameRate and change the speed of the active area.
    m_speed->setRange(1, TCine::kFastest);
    connect(m_speed, &QSlider::valueChanged, this, [this](int speed) {
        if (TSeriesArea* area = ActiveArea()) {
            area->GetCine().SetFrameRate(speed);
            ShowCine(area);
        }
    });
    auto* layout = new QVBoxLayout(m_cine);
    layout->setContentsMargins({});
    layout->addLayout(buttons);
    layout->addWidget(m_fps);
    layout->addWidget(m_speed);
    // Sets just the rate; the ShowCine call in makeButton then brings the slider to it.
    layout->addWidget(makeButton(
        Text(text::DefaultSpeed), "edit-reset", [](TCine& cine) { cine.SetFrameRate(TCine::kUsual); }));
    return m_cine;
}

QWidget* TStackForm::MakeSyncGroup()
{
    TGUIGeneralConfig& config = GUIConfig();
    auto* group = new QWidget(this);
    auto* layout = new QVBoxLayout(group);
    layout->setContentsMargins({});
    // Each caption goes with the address of its setting, so one loop serves all the boxes. The
    // handlers keep these addresses, so the configuration must outlive the form.
    const std::pair<text::Number, ConfigValue<bool>*> options[] = {
        {text::ScrollTogetherOption, &config.ScrollSynchronized},
        {text::BySlicePosition, &config.SyncBySlicePosition},
        {text::ParallelSeriesOption, &config.ParallelSeriesOnly},
    };
    for (const auto& [caption, value] : options) {
        auto* box = new QCheckBox(Text(caption), group);
        layout->addWidget(box);
        m_syncOptions.emplace_back(box, value);
        connect(box, &QCheckBox::toggled, this, [&config, value](bool checked) {
            Guarded([&] {
                *value = checked;
                config.SaveToDefaultFile();
            });
        });
    }
    return group;
}

void TStackForm::ReadSyncOptions()
{
    for (const auto& [box, value] : m_syncOptions) {
        // Without the blocker, setting a box would run its toggled handler, which writes the value
        // back and saves the file.
        const QSignalBlocker blocker(box);
        box->setChecked(*value);
    }
}

// The view passed in is not used, which is why the timer can pass null.
void TStackForm::ShowView(const std::shared_ptr<IViewItem>&)
{
    TSeriesArea* const area = ActiveArea();
    ShowPlace(area);
    ShowCine(area);
}

void TStackForm::ShowPlace(TSeriesArea* area)
{
    std::optional<TStack> stack;
    // Just the width is asked, so tiles one below the other still count as a stack.
    if (area && area->GetTiles().width() == 1)
        stack.emplace(*area);
    const int count = stack ? stack->GetCount() : 0;
    // A single image leaves nothing to scroll through: the slider is disabled and the numbers give
    // way to plain words.
    const bool isStack = count > 1;
    m_images->setEnabled(isStack);
    m_firstImage->setText(isStack ? NumberText(1) : QStringLiteral("Start"));
    m_lastImage->setText(isStack ? NumberText(count) : QStringLiteral("End"));
    m_imgIndex->setText(
        isStack ? QStringLiteral("(%1 / %2)").arg(stack->GetIndex() + 1, 4).arg(count, 4) : QString());
    {
        // A narrower range makes the slider correct its value and tell of it. Going from 20 images
        // at index 15 to 10 images would report 9 and move the area there.
        const QSignalBlocker blocker(m_images);
        m_images->setRange(0, isStack ? count - 1 : 0);
    }
    // Comes after the range, since the slider cuts a value down to the range it has at that
    // moment.
    ShowValue(*m_images, isStack ? stack->GetIndex() : 0);
}

void TStackForm::ShowCine(TSeriesArea* area)
{
    const bool canPlay = area && area->GetCine().CanPlay();
    const bool isPlaying = canPlay && area->GetCine().IsPlaying();
    m_cine->setEnabled(canPlay);
    // Without a playable cine this enables Play in itself, but the button stays grey because the
    // group around it is disabled.
    m_play->setEnabled(!isPlaying);
    m_stop->setEnabled(isPlaying);
    const int speed = area ? area->GetCine().GetFrameRate() : TCine::kUsual;
    ShowValue(*m_speed, speed);
    // The tooltip gives the speed that is set, the label below the one that is measured; the two
    // can differ.
    m_speed->setToolTip(QStringLiteral("FPS: %1").arg(speed));
    m_fps->setText(Text(text::ImagesPerSecond)
        + QStringLiteral(": %1").arg(canPlay ? area->GetCine().GetMeasuredFrameRate() : 0));
}

// Builds no widget yet: the form is created when make is called, under the parent that the caller
// passes.
Panel StackPanel()
{
    return {.guid = "{3E5CAF74-9A79-46C5-9A91-D993D83FA7C7}",
        .name = "Stack",
        .title = text::Stack,
        .icon = "view-pages-continuous",
        .command = {"{1D00A608-9F97-49B4-B15C-19D826DD41A2}", "actShowStack"},
        .make = [](QWidget* parent) { return new TStackForm(parent); },
        .tool = "Stack"};
}
