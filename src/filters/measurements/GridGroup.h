// The measuring grid of an image, in the panel "Measurements".
#pragma once

#include "filters/ColourButton.h"
#include "filters/annotation/GridFilter.h"

#include <QGroupBox>

class QCheckBox;
class QSlider;
class QSpinBox;

class TGridGroup : public QGroupBox
{
public:
    explicit TGridGroup(QWidget* parent);

    // Null: no image is active.
    void ShowView(const std::shared_ptr<IViewItem>& view);

private:
    void Change(const std::function<void(GridValues&)>& change);

    std::weak_ptr<IViewItem> m_view;
    QCheckBox* m_isOn;
    ColourButton* m_colour;
    QSpinBox* m_spacing;
    QSlider* m_across;
    QSlider* m_down;
};
