// The panel "Video": pictures and films of a camera for the open study.
#pragma once

#include "frame/panels/ExtForm.h"
#include "frame/panels/Panel.h"

#include <QTimer>

class QComboBox;
class QPushButton;
class QRadioButton;
class TStudyChooser;

class TVideoForm : public TExtForm
{
    Q_OBJECT
public:
    explicit TVideoForm(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;

private:
    // Adds two buttons that exclude each other; the first one stands for true.
    QWidget* AddChoice(QRadioButton*& yes, text::Number yesText, text::Number noText, bool isYes);
    void FillCameras();
    void KeepChoices() const;
    void UpdateButtons();
    void StartOrClose();
    void Capture();

    TStudyChooser* m_studies;
    QRadioButton* m_isLocal = nullptr;
    QComboBox* m_cameras;
    QRadioButton* m_isColour = nullptr;
    QRadioButton* m_isSingle = nullptr;
    QPushButton* m_start;
    QPushButton* m_capture;
    QTimer m_blink; // while a film is recorded
    bool m_isRed = true;
    std::vector<QWidget*> m_sourceChoices; // greyed while the camera runs
};

Panel VideoPanel();
