// Chooses a part of a stack, and shows how the volume grows.
#pragma once

#include "frame/gui/SelfClosing.h"
#include "interfaces/GUIManager.h"
#include "platform/Worker.h"
#include "viewer/mpr/SubVolume.h"

#include <QDialog>

#include <map>

class QLabel;
class QProgressBar;
class QPushButton;
class QSlider;
class TSliceScale;

// The user chooses first; then the volume is built in the background, while the windows can be used. Closing
// the dialog ends that; it closes when its series goes. It deletes itself.
class TfrmMPRProgress : public QDialog, private IGUIListener
{
    Q_OBJECT
public:
    struct Request
    {
        SliceStack stack;
        std::shared_ptr<IImageItem> reference;
        std::function<bool()> isWanted; // the series is still there
        std::function<void(const std::shared_ptr<const Volume>&)> onBuilt;
    };

    TfrmMPRProgress(Request request, QWidget* parent);
    ~TfrmMPRProgress() override;

protected:
    void accept() override; // begins to build

private:
    void ViewsChanged(ISeriesArea&) override;
    void UpdateFacts();
    void ShowProgress(int percent);
    void Build(const StackRange& range, const std::stop_token& stop);
    void Finish(const std::shared_ptr<const Volume>& volume);
    void Fail(const QString& message);

    const Request m_request;
    TSelfClosing m_end{*this};
    SubVolume m_part;
    TSliceScale* m_scale;
    QSlider* m_density;
    std::map<int, QLabel*> m_facts; // by the number of their titles
    QWidget* m_choice;
    QProgressBar* m_progress;
    QPushButton* m_ok;
    std::unique_ptr<TWorker<StackRange>> m_worker;
    Subscription m_subscription;
};

// Raises an exception when there is no room for a volume.
void RequireMemory(std::int64_t bytes);
