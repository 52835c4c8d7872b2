// The panel "Window and level".
#pragma once

#include "filters/windowlevel/WindowLevelSetting.h"
#include "frame/config/ConfigBase.h"
#include "frame/panels/ExtForm.h"
#include "frame/panels/Panel.h"

class QCheckBox;
class QComboBox;
class QDoubleSpinBox;
class QLabel;
class QSlider;
class TLookUpGroup;
class TWindowLevelBar;

// ShowView brings the values in; the private inheritance keeps the notification about presets an
// internal matter of the panel.
class TWindowLevelModule : public TExtForm, private IConfigChangeNotification
{
public:
    explicit TWindowLevelModule(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;

private:
    QWidget* MakeBar();
    QWidget* MakeWindowFields();
    QWidget* MakeColours();

    void ConfigurationChanged(TConfigBase&, const QString&) override { ShowPresets(); }
    void ShowPresets();
    void ShowRange();
    void OpenPresets();
    void ShowValues(const IViewItem& view, const WindowLevelValues& values);

    QLabel* m_highest;
    TWindowLevelBar* m_bar;
    QLabel* m_lowest;
    QComboBox* m_presets;
    // The captions as m_presets holds them, with the entry for no preset first. ShowPresets must
    // change both together.
    QStringList m_presetNames;
    QDoubleSpinBox* m_window;
    QDoubleSpinBox* m_level;
    QCheckBox* m_inverse;
    TLookUpGroup* m_lookUp;
    QSlider* m_colours;
    std::vector<QWidget*> m_windowControls; // without effect while a table of the image is used
    // Window and rescale of the last ShowValues; they aren't updated in between.
    GreyWindow m_shown;
    Rescale m_rescale;
    // The last member: it is set up when the fields that ShowPresets uses exist, and destroyed
    // before them.
    Subscription m_presetsChanged;
};

Panel WindowLevelPanel();
