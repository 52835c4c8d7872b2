/*
 * Shows the window, range, preset and colours of a view and passes what the user changes on to the
 * active view. Values flow in through ShowView and ShowValues, which fill the controls with their
 * signals blocked, and flow out through the connections of the constructor, which call Change.
 * Without the blocking, showing a view would count as a change by the user. ShowValues also keeps
 * the rescale and the window it has shown, because the bar's handler, ShowRange and ShowPresets
 * work with them later.
 */
#include "filters/windowlevel/WindowLevelModule.h"

#include "filters/FiltersTexts.h"
#include "filters/curves/LookUpGroup.h"
#include "filters/windowlevel/ActiveWindow.h"
#include "filters/windowlevel/PresetsDialog.h"
#include "filters/windowlevel/ValueBox.h"
#include "filters/windowlevel/WindowLevelBar.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "filters/windowlevel/WindowLevelPresets.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QSignalBlocker>
#include <QSlider>
#include <QToolButton>

namespace {

// Shifts of -127 to 127 let MakeRainbow start at places 0 to 254 of its circle. In the middle, at
// 0, the picture is grey.
constexpr int kColourSteps = 127; // of the slider to each side

// The slots go through Guarded because Qt doesn't support exceptions that leave a slot.
void Change(const std::function<void(WindowLevelValues&)>& change)
{
    Guarded([&] { ChangeActiveWindow(change); });
}

void ShowValue(QDoubleSpinBox& box, double value, double precision)
{
    // Both a new number of decimals and a new value can make the box emit valueChanged, which
    // would write the shown number back into the setting.
    const QSignalBlocker blocker(box);
    // A precision of 1 gives one decimal and steps of 1; a precision of 0.01 gives three decimals
    // and steps of 0.1. The decimals are set before the value, since the box rounds a value to the
    // decimals it has.
    box.setDecimals(RoundHalfUp(-std::log10(precision)) + 1); // headers have windows that end in halves
    box.setSingleStep(std::min(10 * precision, 1.0));
    // While the user types, setting an equal value would rewrite the text under the cursor.
    if (!box.hasFocus() || box.value() != value)
        box.setValue(value);
}

// What the pixels can hold. Of more than 12 bits most images use a small part only: there it is the range
// that the image has.
std::pair<double, double> RangeOf(
    const IImageItem& image, const WindowLevelValues& values, const Rescale& rescale)
{
    const PixelDescription& pixels = image.GetPixelDescription();
    if (pixels.bitsStored > 12)
        return {values.rangeLow, values.rangeHigh};
    // For 12 unsigned bits the stored values run from 0 to 4096, which are then converted to
    // units.
    const int count = 1 << pixels.bitsStored;
    const int lowest = pixels.isSigned ? -(count - 1) / 2 : 0;
    const int highest = pixels.isSigned ? count / 2 : count;
    // A negative slope swaps the two ends, so they are put in order after the conversion.
    return std::minmax({rescale.ToUnits(lowest), rescale.ToUnits(highest)});
}

QToolButton* MakeButton(QWidget* parent, const char* icon, text::Number text, text::Number hint)
{
    // In its default style a QToolButton with an icon shows only that; the text appears on buttons
    // without one.
    auto* button = new QToolButton(parent);
    button->setIcon(QIcon::fromTheme(QLatin1String(icon)));
    button->setText(Text(text));
    button->setToolTip(Text(hint));
    return button;
}

}

TWindowLevelModule::TWindowLevelModule(QWidget* parent)
    : TExtForm(parent)
    , m_highest(new QLabel(this))
    , m_bar(new TWindowLevelBar(this))
    , m_lowest(new QLabel(this))
    , m_presets(new QComboBox(this))
    , m_window(new ValueBox(1, this))
    , m_level(new ValueBox(-ValueBox::kLargest, this))
    , m_inverse(new QCheckBox(Text(text::InverseBox), this))
    , m_lookUp(new TLookUpGroup(this))
    , m_colours(new QSlider(Qt::Horizontal, this))
    , m_presetsChanged(WindowLevelPresets().Attach(this))
{
    setObjectName(QStringLiteral("WindowLevelModule"));
    auto* layout = new QGridLayout(AddScrolledContent());
    layout->addWidget(MakeBar(), 0, 0);
    layout->addWidget(MakeWindowFields(), 0, 1);
    layout->addWidget(m_lookUp, 1, 0, 1, 2);
    layout->addWidget(MakeColours(), 2, 0, 1, 2);
    layout->setColumnStretch(1, 1);
    layout->setRowStretch(3, 1);
    ShowPresets();

    // The bar reports positions that fall between the values of the image, so they are rounded.
    // The width is kept at one step of precision or more: with a precision of 1, a width of 0.3
    // becomes 1. A width of 0 would mean that no window is chosen, and the filter would look for
    // one.
    connect(m_bar, &TWindowLevelBar::WindowChanged, this, [this](const GreyWindow& window) {
        const GreyWindow rounded{std::max(m_rescale.Rounded(window.width), m_rescale.Precision()),
            m_rescale.Rounded(window.centre)};
        Change([&](WindowLevelValues& values) { ShowWindow(values, rounded); });
    });
    connect(m_bar, &TWindowLevelBar::RangeChanged, this, &TWindowLevelModule::ShowRange);
    // Each of the two fields changes its own half and takes the other half from the setting at
    // that moment, not from the other box, whose number may be rounded.
    connect(m_window, &QDoubleSpinBox::valueChanged, this, [](double value) {
        Change([&](WindowLevelValues& values) { ShowWindow(values, {value, values.level}); });
    });
    connect(m_level, &QDoubleSpinBox::valueChanged, this, [](double value) {
        Change([&](WindowLevelValues& values) { ShowWindow(values, {values.window, value}); });
    });
    connect(m_inverse, &QCheckBox::toggled, this,
        [](bool inverse) { Change([&](WindowLevelValues& values) { values.inverse = inverse; }); });
    connect(m_colours, &QSlider::valueChanged, this,
        [](int shift) { Change([&](WindowLevelValues& values) { values.colourShift = shift; }); });
    // activated is emitted for choices of the user but not for setCurrentIndex, so ShowPresets can
    // move the list without a blocker. Entry 0 stands for no preset, which puts preset 0 at index
    // 1. The presets are read afresh and the index is checked against them.
    connect(m_presets, &QComboBox::activated, this, [](int index) {
        const std::vector<TPresetItem> presets = WindowLevelPresets().Presets;
        if (index > 0 && index <= std::ssize(presets))
            Change([&](WindowLevelValues& values) { ShowWindow(values, presets[index - 1].window); });
    });
}

QWidget* TWindowLevelModule::MakeBar()
{
    auto* column = new QWidget(this);
    auto* layout = new QVBoxLayout(column);
    layout->setContentsMargins({});
    for (QLabel* label : {m_highest, m_lowest})
        label->setAlignment(Qt::AlignHCenter);
    layout->addWidget(m_highest);
    layout->addWidget(m_bar, 1, Qt::AlignHCenter);
    layout->addWidget(m_lowest);
    // A fixed width keeps the fields beside the bar in place, however long the numbers in the
    // labels are.
    column->setFixedWidth(64);
    return column;
}

QWidget* TWindowLevelModule::MakeWindowFields()
{
    auto* fields = new QWidget(this);
    auto* grid = new QGridLayout(fields);
    grid->setContentsMargins({});
    auto* edit = MakeButton(fields, "document-edit", text::Presets, text::WindowAndLevelPresets);
    auto* automatic = MakeButton(fields, "", text::Auto, text::AutoWindowHint);
    auto* reset = MakeButton(fields, "", text::Reset, text::ResetWindowHint);
    for (QToolButton* button : {automatic, reset})
        button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    // With Ignored the width that the captions ask for doesn't count, so a preset with a long name
    // can't widen the panel.
    m_presets->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);

    // Captions stand above their fields: large or long ones would make the panel wide.
    grid->addWidget(new QLabel(Text(text::Presets), fields), 0, 0, 1, 2);
    grid->addWidget(m_presets, 1, 0);
    grid->addWidget(edit, 1, 1);
    grid->addWidget(new QLabel(Text(text::WindowLabel), fields), 2, 0, 1, 2);
    grid->addWidget(m_window, 3, 0, 1, 2);
    grid->addWidget(new QLabel(Text(text::LevelLabel), fields), 4, 0, 1, 2);
    grid->addWidget(m_level, 5, 0, 1, 2);
    auto* row = new QHBoxLayout;
    row->addWidget(automatic);
    row->addWidget(reset);
    grid->addLayout(row, 6, 0, 1, 2);
    grid->addWidget(m_inverse, 7, 0, 1, 2);
    grid->setColumnStretch(0, 1);
    grid->setRowStretch(8, 1);

    connect(edit, &QToolButton::clicked, this, [this] { Guarded([this] { OpenPresets(); }); });
    // The active view is looked up at each click, not when the button is made; without one the
    // click does nothing. run is captured by value because the connection outlives this method.
    const auto onActiveView = [this](QToolButton* button, auto run) {
        connect(button, &QToolButton::clicked, this, [run] {
            Guarded([&] {
                if (const auto view = GetGUIManager()->GetActiveViewItem())
                    run(*GetWindowLevelFilter(), *view);
            });
        });
    };
    onActiveView(automatic,
        [](TWindowLevelFilter& filter, IViewItem& view) { filter.AutoWindow(view, SettingScope::Chosen); });
    onActiveView(reset, [](TWindowLevelFilter& filter, IViewItem& view) { filter.ResetWindow(view); });
    // ShowValues disables these while a table of the image is used. Reset and the inversion aren't
    // among them and stay usable then.
    m_windowControls = {m_bar, m_presets, edit, m_window, m_level, automatic};
    return fields;
}

QWidget* TWindowLevelModule::MakeColours()
{
    auto* row = new QWidget(this);
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins({});
    auto* reset = MakeButton(row, "edit-reset", text::None, text::Reset);
    m_colours->setRange(-kColourSteps, kColourSteps);
    layout->addWidget(new QLabel(Text(text::CurveColour), row));
    layout->addWidget(m_colours);
    layout->addWidget(reset);
    // Goes through valueChanged of the slider, so the setting is changed on the same path as by
    // dragging. At 0 already, nothing is emitted and nothing changes.
    connect(reset, &QToolButton::clicked, m_colours, [this] { m_colours->setValue(0); });
    return row;
}

void TWindowLevelModule::ShowView(const std::shared_ptr<IViewItem>& view)
{
    const auto setting = FindWindowLevel(view);
    setEnabled(setting != nullptr);
    // Has to come before ShowValues, which asks m_lookUp whether a table is in use.
    m_lookUp->ShowView(view);
    if (!setting) {
        m_highest->clear();
        m_lowest->clear();
        return;
    }
    const WindowLevelValues values = setting->GetValues();
    if (values.window > 0) // else the first picture brings a window
        ShowValues(*view, values);
}

void TWindowLevelModule::ShowValues(const IViewItem& view, const WindowLevelValues& values)
{
    const auto image = view.GetImageItem();
    if (!image)
        return;
    // Rescale and window are stored first, as ShowRange and ShowPresets below read them from the
    // members.
    m_rescale = image->GetFrameFacts(view.GetFrameIndex()).rescale;
    m_shown = {values.window, values.level};
    const auto [low, high] = RangeOf(*image, values, m_rescale);
    const double precision = m_rescale.Precision();
    const bool isMonochrome1 =
        image->GetPixelDescription().photometricInterpretation == QLatin1String("MONOCHROME1");
    // The bar is inverted by the same rule as the picture in MakeColours: MONOCHROME1 and the
    // user's inversion cancel each other out.
    m_bar->SetValues({low, high, m_shown, precision, isMonochrome1 != values.inverse});
    // Takes its numbers from the bar, so it has to follow SetValues.
    ShowRange();
    {
        const QSignalBlocker blocker(m_window); // that of the former image may be less
        // Keeps 0, the sign for no window, out of the field. A minimum above the old value changes
        // that value, hence the blocker.
        m_window->setMinimum(precision);
    }
    ShowValue(*m_window, values.window, precision);
    ShowValue(*m_level, values.level, precision);
    ShowPresets();

    // These stay in force to the end of the method. Otherwise setChecked and setValue would send
    // the values just shown through Change to the active view.
    const QSignalBlocker blockers[] = {QSignalBlocker(m_inverse), QSignalBlocker(m_colours)};
    m_inverse->setChecked(values.inverse);
    m_colours->setValue(values.colourShift);
    for (QWidget* control : m_windowControls)
        control->setEnabled(!m_lookUp->UsesTable());
}

void TWindowLevelModule::ShowRange()
{
    m_highest->setText(QString::number(m_rescale.Rounded(m_bar->GetValues().high)));
    m_lowest->setText(QString::number(m_rescale.Rounded(m_bar->GetValues().low)));
}

// The list stands on the preset that is shown, however it was chosen.
void TWindowLevelModule::ShowPresets()
{
    const std::vector<TPresetItem> presets = WindowLevelPresets().Presets;
    // The entry for no preset comes first, so the list is always one longer than the presets.
    QStringList names{Text(text::NoPreset)};
    for (const TPresetItem& preset : presets)
        names << preset.caption;
    // m_presetNames takes the new names and hands back the old ones for the comparison. The box is
    // refilled only if a caption, the order or the count differs; after a refill it stands on
    // entry 0.
    if (names != std::exchange(m_presetNames, names)) {
        m_presets->clear();
        m_presets->addItems(names);
    }
    // Two presets may have the same window. If the user chose the second one, it stays selected
    // here, where the search below would jump to the first.
    const int current = m_presets->currentIndex();
    if (current > 0 && presets[current - 1].window == m_shown)
        return;
    const auto shown = std::ranges::find(presets, m_shown, &TPresetItem::window);
    m_presets->setCurrentIndex(shown == presets.end() ? 0 : 1 + static_cast<int>(shown - presets.begin()));
}

// The preset that was shown is shown with its new values.
void TWindowLevelModule::OpenPresets()
{
    // Remembered by caption since the dialog may move the preset to another place. If it was
    // renamed or deleted there, nothing is found and the window stays.
    const QString name = m_presets->currentIndex() > 0 ? m_presets->currentText() : QString();
    TWLPresetsDlg(window()).exec();
    const std::vector<TPresetItem> presets = WindowLevelPresets().Presets;
    const auto chosen = std::ranges::find(presets, name, &TPresetItem::caption);
    // Calls ChangeActiveWindow directly, as the click handler already runs this method inside
    // Guarded.
    if (chosen != presets.end())
        ChangeActiveWindow([&](WindowLevelValues& values) { ShowWindow(values, chosen->window); });
}

Panel WindowLevelPanel()
{
    return {.guid = "{BBDEDCA3-62F8-42B6-A304-1AEF28CC6F98}",
        .name = "WindowLevel",
        .title = text::WindowLevel,
        .icon = "contrast",
        .command = {"{4FECBC26-F7F9-4863-A0E5-DC56E1882EE8}", "actShowWindowLevel"},
        .make = [](QWidget* parent) { return new TWindowLevelModule(parent); },
        .tool = "WindowLevel"};
}
