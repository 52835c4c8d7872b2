// The panel for what a CAD program has found on mammograms.
#pragma once

#include "foundation/services/Throttle.h"
#include "frame/config/ConfigBase.h"
#include "frame/panels/ExtForm.h"
#include "frame/panels/Panel.h"
#include "interfaces/Filter.h"

class QLabel;
class QCheckBox;
class QSlider;

// Shows and hides the marks of findings, and leaves out those that are less likely. Both hold for all
// windows.
class TCyclopusForm : public TExtForm, private IFilterEvents, private IConfigChangeNotification
{
public:
    explicit TCyclopusForm(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>&) override { UpdateControls(); }

private:
    void FilterChanged(const std::shared_ptr<IFilterSetting>&) override { UpdateControls(); }
    void ConfigurationChanged(TConfigBase&, const QString&) override { UpdateControls(); }
    QWidget* MakeTools();
    void UpdateControls();

    const std::shared_ptr<IFilter> m_filter; // null when there is none
    QCheckBox* m_show;
    QWidget* m_limits;
    QLabel* m_value;
    QSlider* m_threshold;
    TThrottle m_save;
    std::vector<Subscription> m_subscriptions;
};

Panel CyclopusPanel();
