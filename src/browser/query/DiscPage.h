// The studies of a disc, or of a folder that is written like one. It is short enough to be shown whole.
#pragma once

#include "browser/query/StudyPage.h"
#include "browser/query/StudyReports.h"

class TDiscPage : public TStudyPage
{
    Q_OBJECT
public:
    explicit TDiscPage(IViewerWindow& window);

    void Open() override { OpenDisc(); }
    void Search() override { OpenDisc(); }

private:
    void SelectDisc();
    void OpenDisc();
    void FindReport();
    void ShowReport();

    QComboBox* m_discs;
    std::optional<TStudyReports> m_reports; // of the disc, once a study was chosen
    QString m_report;                       // the file for the chosen study
    QPushButton* m_showReport;
};
