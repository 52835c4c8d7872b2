/*
 * Shows the grid of the active image in a group of controls and passes changes on to it. ShowView
 * notes the view and fills the controls; their handlers then look the grid up anew through the
 * weak pointer. All but the on/off switch go through Change, which edits the grid's values.
 */
#include "filters/measurements/GridGroup.h"
#include "filters/FiltersTexts.h"
#include "foundation/texts/Texts.h"

#include <QCheckBox>
#include <QLabel>
#include <QSignalBlocker>
#include <QSlider>
#include <QSpinBox>
#include <QVBoxLayout>

namespace {

constexpr int kMiddle = 50; // of the sliders, which move the grid by its spacing

// Null without a view, and also when the view has no such filter.
std::shared_ptr<TGridFS> FindGrid(const std::shared_ptr<IViewItem>& view)
{
    return view ? std::dynamic_pointer_cast<TGridFS>(view->FindFilterSetting(filterid::Grid)) : nullptr;
}

}

TGridGroup::TGridGroup(QWidget* parent)
    : QGroupBox(Text(text::Grid), parent)
    , m_isOn(new QCheckBox(Text(text::On), this))
    , m_colour(new ColourButton(
          [this](const QColor& colour) { Change([&](GridValues& grid) { grid.colour = colour; }); }, this))
    , m_spacing(new QSpinBox(this))
    , m_across(new QSlider(Qt::Horizontal, this))
    , m_down(new QSlider(Qt::Horizontal, this))
{
    m_spacing->setRange(1, 10);
    m_spacing->setSuffix(QStringLiteral(" cm"));
    for (QSlider* slider : {m_across, m_down}) {
        // Positions 0 to 100 stand for offsets of -50 to 50: position 70 is stored as 20, and
        // ShowView turns 20 back into 70.
        slider->setRange(0, 2 * kMiddle);
        slider->setPageStep(20);
    }
    // Captions stand above their fields, since letters may be large.
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_isOn);
    layout->addWidget(new QLabel(Text(text::ColourSetting), this));
    layout->addWidget(m_colour);
    layout->addWidget(new QLabel(Text(text::Spacing), this));
    layout->addWidget(m_spacing);
    layout->addWidget(new QLabel(Text(text::Position), this));
    layout->addWidget(m_across);
    layout->addWidget(m_down);

    connect(m_isOn, &QCheckBox::toggled, this, [this](bool isOn) {
        if (const auto grid = FindGrid(m_view.lock()))
            grid->SetActive(isOn);
    });
    connect(m_spacing, &QSpinBox::valueChanged, this,
        [this](int spacing) { Change([&](GridValues& grid) { grid.spacing = spacing; }); });
    connect(m_across, &QSlider::valueChanged, this,
        [this](int place) { Change([&](GridValues& grid) { grid.offset.setX(place - kMiddle); }); });
    connect(m_down, &QSlider::valueChanged, this,
        [this](int place) { Change([&](GridValues& grid) { grid.offset.setY(place - kMiddle); }); });
}

void TGridGroup::Change(const std::function<void(GridValues&)>& change)
{
    // The view may have gone since ShowView; the change is then dropped.
    if (const auto grid = FindGrid(m_view.lock()))
        EditValues(*grid, nullptr, change);
}

void TGridGroup::ShowView(const std::shared_ptr<IViewItem>& view)
{
    m_view = view;
    const auto grid = FindGrid(view);
    setEnabled(grid != nullptr);
    // Without a grid the disabled controls show the default values instead of those of the
    // previous image.
    const GridValues values = grid ? grid->GetValues() : GridValues();
    // The view is already the new one, so without the blockers its grid would take over the
    // rounded values. A spacing of 2.5 is shown as 2 but remains 2.5 until the user changes it.
    const QSignalBlocker blockers[] = {
        QSignalBlocker(m_isOn), QSignalBlocker(m_spacing), QSignalBlocker(m_across), QSignalBlocker(m_down)};
    m_isOn->setChecked(grid && grid->GetActive());
    m_colour->SetColour(values.colour);
    m_spacing->setValue(RoundHalfEven(values.spacing));
    m_across->setValue(RoundHalfUp(values.offset.x()) + kMiddle);
    m_down->setValue(RoundHalfUp(values.offset.y()) + kMiddle);
}
