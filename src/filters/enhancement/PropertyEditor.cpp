#include "filters/enhancement/PropertyEditor.h"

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
    return double(range.highest - range.lowest) * position / last + range.lowest;
}

int PositionOf(const FilterProperty::Relative& range, int last)
{
    const double span = std::max(range.highest - range.lowest, 1);
    return static_cast<int>(std::clamp((range.percent - range.lowest) / span * last, 0.0, double(last)));
}

}

TPropertyEditor::TPropertyEditor(QWidget* parent)
    : QWidget(parent)
    , m_caption(new QLabel(this))
    , m_value(new QLabel(this))
    , m_slider(new QSlider(Qt::Horizontal, this))
{
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins({});
    grid->setVerticalSpacing(0);
    grid->addWidget(m_caption, 0, 0);
    grid->addWidget(m_value, 0, 1, Qt::AlignRight);
    grid->addWidget(m_slider, 1, 0, 1, 2);
    m_slider->setFocusPolicy(Qt::TabFocus); // after a click the keys go on paging through the images
    connect(m_slider, &QSlider::valueChanged, this, &TPropertyEditor::TakePosition);
    connect(m_slider, &QSlider::sliderReleased, this, &TPropertyEditor::Finished);
}

void TPropertyEditor::SetProperty(const FilterProperty& property)
{
    if (m_slider->isSliderDown() || property == m_property)
        return;
    const bool isOther = property.name != m_property.name;
    m_property = property;
    m_caption->setText(property.caption);
    const QSignalBlocker blocker(m_slider);
    if (const auto& range = property.relative) {
        const int last = std::max(range->steps, 1);
        m_slider->setRange(0, last);
        m_slider->setValue(PositionOf(*range, last));
    } else {
        const double reach = 0.2 * (property.maximum - property.minimum);
        if (isOther || property.value < m_slider->minimum() || property.value > m_slider->maximum())
            m_slider->setRange(
                static_cast<int>(std::lround(std::max(property.value - reach, property.minimum))),
                static_cast<int>(std::lround(std::min(property.value + reach, property.maximum))));
        m_slider->setValue(static_cast<int>(std::lround(property.value)));
    }
    m_slider->setPageStep(std::max((m_slider->maximum() - m_slider->minimum()) / 10, 1));
    ShowValue();
}

void TPropertyEditor::EndDrag()
{
    if (!m_slider->isSliderDown())
        return;
    const QPointF place = m_slider->rect().center();
    QMouseEvent release(QEvent::MouseButtonRelease, place, m_slider->mapToGlobal(place), Qt::LeftButton,
        Qt::NoButton, Qt::NoModifier);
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
    if (!m_slider->isSliderDown())
        Q_EMIT Finished();
}

void TPropertyEditor::ShowValue()
{
    m_value->setText(QString::number(m_property.GetValue(), 'g', 4));
}
