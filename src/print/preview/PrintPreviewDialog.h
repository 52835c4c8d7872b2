#pragma once

#include "print/film/DicomPrinters.h"
#include "print/paper/Printer.h"
#include "print/paper/WindowsPrinterQueue.h"
#include "print/preview/FilmPreview.h"
#include "print/preview/PrintRenderer.h"

#include <QDialog>
#include <QTimer>

class QCheckBox;
class QComboBox;
class QLabel;
class QPushButton;
class QTabWidget;
class TDBGWindow;
class TPresetList;
class TPrintChoices;
class TPrintJobList;
struct PrintJobRow;

// The window in which images are printed: how they lie on films or paper, on which printer, and what has
// become of other prints.
class TfrmPrintPreviewDlg : public QDialog
{
    Q_OBJECT
public:
    // The views are copies, which belong to the window.
    explicit TfrmPrintPreviewDlg(PrintFields views, QWidget* parent = nullptr);
    ~TfrmPrintPreviewDlg() override;

    void done(int result) override;

private:
    QWidget* MakePrinterTabs();
    QWidget* MakeFilmPage();
    QWidget* MakePaperPage();
    QWidget* MakePresets();
    QWidget* MakeDrawings();
    QWidget* MakeMainTabs();
    QWidget* MakePreviewPage();
    QWidget* MakeProtocolPage();
    QLayout* MakeFooter();

    bool IsPaper() const;
    PrinterPtr GetFilmPrinter() const; // null when there is none
    TPrintParam GetParams() const;
    void ChangeParams(const std::function<void(TPrintParam&)>& change);
    void ChangePresets(const std::function<void(TPrintParam&)>& change); // and stores them
    void StoreParams(const TPrintParam& params);                         // raises when that fails

    void ShowFilmPrinters(const QString& selected);
    void ShowPaperPrinters();
    void ShowParams();
    void ShowPages();
    void ApplyDrawings();
    void ShowTrueSize();

    void AddFilmPrinter();
    void EditPrinter();
    void DeleteFilmPrinter();
    void SetUpPaper();
    void ChoosePaperPrinter(const QString& name);
    void AddPreset();
    void DeletePreset();

    void Refresh();
    std::vector<PrintJobRow> GetJobRows() const;
    void OpenJobMenu(const QPoint& position);
    void ToggleProtocol();
    void Print();

    const std::shared_ptr<TDICOMPrinterList> m_printers;
    TPrinter m_paper;
    std::unique_ptr<TWindowsPrinterQueue> m_paperQueue;
    QTimer m_refresh;

    QTabWidget* m_kinds;
    QComboBox* m_filmPrinter;
    QLabel* m_filmStatus;
    QPushButton* m_editFilmPrinter;
    QPushButton* m_deleteFilmPrinter;
    QComboBox* m_paperPrinter;
    QLabel* m_paperProblem;
    TPrintChoices* m_choices;
    TPresetList* m_presets;
    QPushButton* m_deletePreset;
    std::vector<QCheckBox*> m_drawings; // texts, measurements, overlays, scout lines
    QCheckBox* m_wholeImages;
    QCheckBox* m_trueSize;

    QTabWidget* m_pages;
    TFilmPreview* m_preview;
    std::vector<QPushButton*> m_turns; // first, previous, next, last page
    QLabel* m_pageText;
    bool m_isPartial = false; // more images were still to come when the window opened
    TPrintJobList* m_jobs;
    QLabel* m_jobNote;
    QString m_printedOn; // the last paper printer that has got pages
    QWidget* m_protocolPage;
    TDBGWindow* m_protocol;
    QPushButton* m_print;
};

// Prints these images of viewer windows. Returns when the user closes the window.
void PrintViews(const PrintFields& views, QWidget* parent);
