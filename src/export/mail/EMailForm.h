// Pictures of what the viewer shows, for a mail that the user sends himself.
#pragma once

#include "export/ExportRun.h"
#include "frame/gui/PatientViews.h"

#include <QDialog>

class QPlainTextEdit;
class QRadioButton;

// Takes the text of the mail, makes the pictures, and hands both to the user's mail program.
class TEMailForm : public QDialog
{
    Q_OBJECT
public:
    TEMailForm(const std::shared_ptr<IViewItem>& active, QWidget* parent);

private:
    QWidget* MakeScope();
    QWidget* MakeProfiles();
    void Start();
    QStringList MakePictures(const PatientViews& chosen, const QString& folder);

    const std::shared_ptr<IViewItem> m_active;
    PatientViews m_selected;
    TExportRun m_run;

    QPlainTextEdit* m_text;
    QRadioButton* m_onlyActive;
};
