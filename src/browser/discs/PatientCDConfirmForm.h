#pragma once

#include <QDialog>

class QRadioButton;
struct CommandContext;

// Which images of a viewer window go onto a patient's disc.
class TPatientCDConfirmForm : public QDialog
{
    Q_OBJECT
public:
    enum class CopyMode
    {
        All, // images and documents of the patient that are loaded
        Focused,
        Selected
    };

    // With how many images of the patient are selected, and open.
    TPatientCDConfirmForm(std::size_t selected, std::size_t open, QWidget* parent);

    CopyMode GetCopyMode() const;

private:
    QRadioButton* m_focused;
    QRadioButton* m_selected;
    QRadioButton* m_all;
};

// Asks, and gives the images to the form that makes discs.
void AddToPatientDisc(const CommandContext& context);
