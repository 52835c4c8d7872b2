// The panel "Stack".
#pragma once

#include "frame/config/ConfigBase.h"
#include "frame/panels/ExtForm.h"
#include "frame/panels/Panel.h"

class QCheckBox;
class QLabel;
class QPushButton;
class QSlider;
class TSeriesArea;
template <class T> class ConfigValue;

// Where the user is in the stack of the active area, and how fast it plays. Series that stand side by side
// have no place in a row: there the panel waits.
class TStackForm : public TExtForm, private IConfigChangeNotification
{
public:
    explicit TStackForm(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;

private:
    bool FollowsUpdates() const override { return true; }
    void ConfigurationChanged(TConfigBase&, const QString&) override { ReadSyncOptions(); }

    QWidget* MakeStackGroup();
    QWidget* MakeCineGroup();
    QWidget* MakeSyncGroup();
    void ReadSyncOptions();
    void ShowPlace(TSeriesArea* area);
    void ShowCine(TSeriesArea* area);

    QLabel* m_firstImage;
    QLabel* m_lastImage;
    QLabel* m_imgIndex;
    QSlider* m_images;
    QWidget* m_cine;
    QPushButton* m_play;
    QPushButton* m_stop;
    QLabel* m_fps;
    QSlider* m_speed;
    std::vector<std::pair<QCheckBox*, ConfigValue<bool>*>> m_syncOptions;
    Subscription m_configuration;
};

Panel StackPanel();
