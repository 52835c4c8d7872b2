// The panel "Window and level".
#pragma once

#include "filters/windowlevel/WindowLevelSetting.h"
#include "frame/panels/ExtForm.h"
#include "frame/panels/Panel.h"

class QCheckBox;
class QDoubleSpinBox;
class QLabel;

class TWindowLevelModule : public TExtForm
{
public:
    explicit TWindowLevelModule(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;

private:
    template <class Change> void ChangeValues(Change change);

    QLabel* m_range;
    QDoubleSpinBox* m_window;
    QDoubleSpinBox* m_level;
    QCheckBox* m_inverse;
};

Panel WindowLevelPanel();
