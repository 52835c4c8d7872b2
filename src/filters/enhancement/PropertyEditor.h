// A slider for a number of a filter, a check box for a switch.
#pragma once

#include "filters/enhancement/FilterProperty.h"

#include <QWidget>

class QCheckBox;
class QLabel;
class QSlider;

class TPropertyEditor : public QWidget
{
    Q_OBJECT
public:
    explicit TPropertyEditor(QWidget* parent);

    // Shows a value that was set elsewhere. While the user drags the slider, it stays under his hand.
    void SetProperty(const FilterProperty& property);
    const FilterProperty& GetProperty() const { return m_property; }
    // Ends the user's drag, which can't go on with the property that comes next.
    void EndDrag();

Q_SIGNALS:
    void Changed();  // by the user, also while he drags
    void Finished(); // he has let go

private:
    void TakePosition(int position);
    void TakeSwitch(bool isOn);
    void ShowPosition(bool isOther);
    void ShowValue();

    FilterProperty m_property;
    QLabel* m_caption;
    QLabel* m_value;
    QSlider* m_slider;
    QCheckBox* m_switch;
};
