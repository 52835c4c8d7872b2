/*
 * Lets the user tune one property with a slider or a check box. SetProperty takes over a value
 * from outside and sets the controls without reporting it. What the user does runs through
 * TakePosition or TakeSwitch, which change the editor's own copy and emit Changed, then Finished
 * once the change is complete. The owner reads the result with GetProperty.
 */
#include "filters/enhancement/PropertyEditor.h"

#include <QCheckBox>
#include <QCoreApplication>
#include <QGridLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QSignalBlocker>
#include <QSlider>

#include <cmath>

namespace {

double PercentAt(const FilterProperty::Relative& range, int position, int last)
{
    // With -50 to 50 over 201 steps, position 120 is about 9.7 percent.
    return double(range.highest - range.lowest) * position / last + range.lowest;
}

int PositionOf(const FilterProperty::Relative& range, int last)
{
    const double span = std::max(range.highest - range.lowest, 1);
    // The cast drops the fraction: 10 percent lies at 120.6 of 201 and is shown at 120. A
    // percentage outside the range rests at the nearer end.
    return static_cast<int>(std::clamp((range.percent - range.lowest) / span * last, 0.0, double(last)));
}

}

TPropertyEditor::TPropertyEditor(QWidget* parent)
    : QWidget(parent)
    , m_caption(new QLabel(this))
    , m_value(new QLabel(this))
    , m_slider(new QSlider(Qt::Horizontal, this))
    , m_switch(new QCheckBox(this))
{
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins({});
    grid->setVerticalSpacing(0);
    grid->addWidget(m_caption, 0, 0);
    grid->addWidget(m_value, 0, 1, Qt::AlignRight);
    grid->addWidget(m_slider, 1, 0, 1, 2);
    grid->addWidget(m_switch, 2, 0, 1, 2);
    for (QWidget* control : std::initializer_list<QWidget*>{m_slider, m_switch})
        control->setFocusPolicy(Qt::TabFocus); // after a click the keys go on paging through the images
    connect(m_slider, &QSlider::valueChanged, this, &TPropertyEditor::TakePosition);
    connect(m_slider, &QSlider::sliderReleased, this, &TPropertyEditor::Finished);
    // The signal is clicked and not toggled, because setChecked in SetProperty would set off
    // toggled too.
    connect(m_switch, &QCheckBox::clicked, this, &TPropertyEditor::TakeSwitch);
}

void TPropertyEditor::SetProperty(const FilterProperty& property)
{
    if (m_slider->isSliderDown() || property == m_property)
        return;
    // Compared before the old property is overwritten in the next line.
    const bool isOther = property.name != m_property.name;
    m_property = property;
    for (QWidget* part : std::initializer_list<QWidget*>{m_caption, m_value, m_slider})
        part->setVisible(!property.isSwitch);
    m_switch->setVisible(property.isSwitch);
    m_switch->setText(property.caption);
    m_switch->setChecked(property.GetValue() != 0);
    m_caption->setText(property.caption);
    if (!property.isSwitch)
        ShowPosition(isOther);
    ShowValue();
}

void TPropertyEditor::ShowPosition(bool isOther)
{
    const FilterProperty& property = m_property;
    // Otherwise setValue would call TakePosition, which would replace 10 percent by the 9.7 of the
    // rounded position and report a change that the user didn't make.
    const QSignalBlocker blocker(m_slider);
    if (const auto& range = property.relative) {
        const int last = std::max(range->steps, 1);
        m_slider->setRange(0, last);
        m_slider->setValue(PositionOf(*range, last));
    } else {
        // The slider spans a fifth of the full range to each side: value 20 between 1 and 200
        // gives 1 to 60. That window stays while the same property remains within it.
        const double reach = 0.2 * (property.maximum - property.minimum);
        if (isOther || property.value < m_slider->minimum() || property.value > m_slider->maximum())
            m_slider->setRange(
                static_cast<int>(std::lround(std::max(property.value - reach, property.minimum))),
                static_cast<int>(std::lround(std::min(property.value + reach, property.maximum))));
        m_slider->setValue(static_cast<int>(std::lround(property.value)));
    }
    m_slider->setPageStep(std::max((m_slider->maximum() - m_slider->minimum()) / 10, 1));
}

void TPropertyEditor::EndDrag()
{
    if (!m_slider->isSliderDown())
        return;
    const QPointF place = m_slider->rect().center();
    QMouseEvent release(QEvent::MouseButtonRelease, place, m_slider->mapToGlobal(place), Qt::LeftButton,
        Qt::NoButton, Qt::NoModifier);
    // The slider handles the release as if the user had let go, so Finished is emitted before this
    // call returns. SetProperty takes nothing until then.
    QCoreApplication::sendEvent(m_slider, &release);
}

void TPropertyEditor::TakePosition(int position)
{
    if (auto& range = m_property.relative)
        range->percent = PercentAt(*range, position, m_slider->maximum());
    else
        m_property.value = position;
    ShowValue();
    Q_EMIT Changed();
    // Keys move the slider without a drag, so no sliderReleased would follow.
    if (!m_slider->isSliderDown())
        Q_EMIT Finished();
}

void TPropertyEditor::TakeSwitch(bool isOn)
{
    m_property.value = isOn;
    Q_EMIT Changed();
    Q_EMIT Finished();
}

void TPropertyEditor::ShowValue()
{
    m_value->setText(QString::number(m_property.GetValue(), 'g', 4));
}
