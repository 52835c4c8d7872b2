// The panel "Scan": new images from the scanner, and the end of the study that they belong to.
#pragma once

#include "foundation/texts/TextNumbers.h"
#include "frame/panels/ExtForm.h"
#include "frame/panels/Panel.h"

#include <QElapsedTimer>

class QGridLayout;
class QMenu;
class QPushButton;
class QToolButton;
class TMakroPages;
class TStudyChooser;
enum class SideMarker;

// New images belong to the patient whom the window shows, and to the study that is chosen here.
class TScanForm : public TExtForm
{
    Q_OBJECT
public:
    explicit TScanForm(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;

private:
    QToolButton* AddButton(const char* icon, text::Number hint, void (TScanForm::*press)());
    void AddMarker(SideMarker marker, text::Number hint);

    void UpdateButtons();

    void ScanOrCancel();
    void TurnScan();
    void StayWithScan();
    void TakeAnnouncedImages();
    void FillBackups(QMenu& menu);
    void EditHeaderOfScan();
    void DeleteImage();
    void SendAndStore();
    void CloseStudy();

    TStudyChooser* m_studies;
    QPushButton* m_scan;
    QToolButton* m_backups;
    TMakroPages* m_makros;
    QGridLayout* m_tools;
    QToolButton* m_header;
    QToolButton* m_delete;
    QPushButton* m_send;
    QPushButton* m_close;
    std::vector<QToolButton*> m_markers;
    std::shared_ptr<IViewItem> m_view;
    QElapsedTimer m_sinceStart;
};

Panel ScanPanel();
