/*
 * Runs the print dialog, from the choice of a film or paper printer to the rendering of its pages.
 * The settings belong to m_printers and m_paper, and the widgets mirror them: a change is made on
 * a copy of the parameters, written back, and ShowParams then passes the result to the choices,
 * the presets and the preview. Refresh, called by a timer and after changes, shows printer states
 * and jobs and enables the print button. Print works in a thread of its own behind a modal
 * progress box. PrintViews is the way in and gives the dialog clones of the views.
 */
#include "print/preview/PrintPreviewDialog.h"

#include "export/pictures/ExportViews.h"
#include "foundation/identity/PersonName.h"
#include "foundation/log/DBGWindow.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/ActiveWindowKeeper.h"
#include "frame/gui/PushButton.h"
#include "frame/gui/WindowSize.h"
#include "frame/pages/Editor.h"
#include "frame/startup/Edition.h"
#include "print/PrintTexts.h"
#include "print/dialogs/PresetDialogs.h"
#include "print/dialogs/PrintAddNewDialog.h"
#include "print/dialogs/PrintConfigDialog.h"
#include "print/parameters/PrinterStatus.h"
#include "print/preview/PresetList.h"
#include "print/preview/PrintChoices.h"
#include "print/preview/PrintJobList.h"
#include "viewer/views/ViewItemCloner.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGroupBox>
#include <QLabel>
#include <QMenu>
#include <QPointer>
#include <QProgressDialog>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QShortcut>
#include <QSignalBlocker>
#include <QTabWidget>
#include <QVBoxLayout>

using namespace std::chrono_literals;

namespace {

constexpr QSize kLightSize(12, 12);

// What the user chose last. The program forgets it when it ends.
struct LastChoice
{
    // Empty until a dialog has been closed. Until then the paper tab comes first only if there are
    // no film printers.
    std::optional<bool> isPaper;
    QString filmPrinter;
    PrintDrawings drawings;
    bool wholeImages = false;
};
// Shared by the dialogs of one run. ApplyDrawings writes the drawings at once, done() the rest.
LastChoice lastChoice;

QPushButton* MakeButton(text::Number text, text::Number hint = text::None)
{
    auto* button = new QPushButton(Text(text));
    button->setToolTip(Text(hint));
    // In a dialog, push buttons are auto-default unless told otherwise, and Enter in a field could
    // then press one of these.
    button->setAutoDefault(false);
    return button;
}

QHBoxLayout* MakeRow(std::initializer_list<QWidget*> widgets)
{
    auto* row = new QHBoxLayout;
    row->setContentsMargins({});
    for (QWidget* widget : widgets)
        row->addWidget(widget);
    return row;
}

QString PageText(int pages)
{
    return pages > 0 ? QString::number(pages) : QString();
}

QString TimeText(const QDateTime& time)
{
    return DateToDisplayText(time.date()) + u' ' + TimeToDisplayText(time.time());
}

}

TfrmPrintPreviewDlg::TfrmPrintPreviewDlg(PrintFields views, QWidget* parent)
    : QDialog(parent)
    , m_printers(GetDicomPrinters())
    , m_paper([this] { ShowPaperPrinters(); })
{
    setWindowTitle(Text(text::Print));
    setWindowFlag(Qt::WindowMaximizeButtonHint);
    auto* settings = new QVBoxLayout;
    settings->addWidget(MakePrinterTabs());
    m_choices = new TPrintChoices;
    auto* choices = new QScrollArea; // all of them are more than a small screen has room for
    choices->setFrameShape(QFrame::NoFrame);
    choices->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    choices->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    choices->setWidgetResizable(true);
    choices->setWidget(m_choices);
    settings->addWidget(choices);
    connect(m_choices, &TPrintChoices::Resized, this, [this, choices] {
        // The choices get the height they need, but at most two fifths of the dialog: with 500
        // needed and a height of 740 they get 296 and scroll.
        choices->setMinimumHeight(std::min(m_choices->sizeHint().height(), height() * 2 / 5));
        // Horizontal scrolling is off, so the width must hold the fields and the vertical scroll
        // bar beside them.
        choices->setMinimumWidth(
            m_choices->minimumSizeHint().width() + choices->verticalScrollBar()->sizeHint().width());
    });
    settings->addWidget(MakePresets(), 1);
    settings->addWidget(MakeDrawings());
    auto* top = new QHBoxLayout;
    top->addLayout(settings);
    top->addWidget(MakeMainTabs(), 1);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(top, 1);
    layout->addLayout(MakeFooter());

    connect(m_choices, &TPrintChoices::Changed, this,
        [this](const TPrintChoices::Change& change) { Guarded([&] { ChangeParams(change); }); });
    // Connected only now that the parts exist. A tab widget also emits currentChanged when its
    // first tab is added, and ShowParams would then use a preview, presets and buttons that aren't
    // made yet.
    connect(m_kinds, &QTabWidget::currentChanged, this, [this] { Guarded([this] { ShowParams(); }); });
    // These are the preview page and the panel of check boxes, so the keys still work after a
    // click on a check box.
    for (QWidget* place : {m_preview->parentWidget(), m_wholeImages->parentWidget()})
        m_preview->AddKeysTo(*place);
    connect(new QShortcut(QKeySequence(QStringLiteral("Ctrl+L")), this), &QShortcut::activated, this,
        &TfrmPrintPreviewDlg::ToggleProtocol);

    m_printers->LoadChanges();
    // The printers have to be in the box before the tab is chosen and ShowParams runs, because the
    // text of the box tells which printer's parameters are shown.
    ShowFilmPrinters(lastChoice.filmPrinter);
    m_kinds->setCurrentIndex(lastChoice.isPaper.value_or(m_printers->GetPrinters().empty()) ? 1 : 0);
    // Called in any case: if the film tab is to be shown it is already current, and
    // setCurrentIndex then emits nothing.
    ShowParams();
    ApplyDrawings();
    // Has to be asked before the views are moved into the preview. ShowPages adds a note to the
    // page number when it is set.
    m_isPartial = views.size() > 1 && IsAnyBeingLoaded(views);
    m_preview->SetViews(std::move(views));
    if (!IsPaper() && m_wholeImages->isChecked())
        m_preview->ShowWholeImages();
    // The timer polls for what changes outside the dialog.
    m_refresh.callOnTimeout([this] { Guarded([this] { Refresh(); }); });
    m_refresh.start(500ms);
    ResizeToTexts(*this, {1180, 740});
    // Takes the larger value for each side: with 1920 x 1080 available, the dialog gets at least
    // 1536 x 864.
    resize(size().expandedTo(screen()->availableSize() * 0.8)); // films are large
}

// Ends a recording that ToggleProtocol may have started, also when the protocol tab is still
// visible.
TfrmPrintPreviewDlg::~TfrmPrintPreviewDlg()
{
    m_printers->RecordProtocol(false);
}

// The close button, Esc and the window's own close button all end here, so the choices are
// remembered whichever way the user leaves.
void TfrmPrintPreviewDlg::done(int result)
{
    lastChoice = {IsPaper(), m_filmPrinter->currentText(), lastChoice.drawings, m_wholeImages->isChecked()};
    Guarded([this] { m_printers->SavePrinters(); });
    QDialog::done(result);
}

QWidget* TfrmPrintPreviewDlg::MakePrinterTabs()
{
    m_kinds = new QTabWidget;
    m_kinds->addTab(MakeFilmPage(), Text(text::FilmTab));
    m_kinds->addTab(MakePaperPage(), Text(text::PaperTab));
    m_kinds->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    return m_kinds;
}

QWidget* TfrmPrintPreviewDlg::MakeFilmPage()
{
    m_filmPrinter = new QComboBox;
    m_filmPrinter->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_filmPrinter->setMinimumContentsLength(20);
    m_filmPrinter->setIconSize(kLightSize);
    m_filmStatus = new QLabel;
    m_filmStatus->setTextFormat(Qt::PlainText);
    m_filmStatus->setWordWrap(true);
    auto* add = MakeButton(text::PrintAdd, text::AddPrinterHint);
    m_editFilmPrinter = MakeButton(text::PrintEdit, text::EditPrinterHint);
    m_deleteFilmPrinter = MakeButton(text::PrintDelete, text::DeletePrinterHint);
    // activated isn't emitted when ShowFilmPrinters fills the box, so ShowParams doesn't run on a
    // half-filled list.
    connect(m_filmPrinter, &QComboBox::activated, this, [this] { Guarded([this] { ShowParams(); }); });
    connect(add, &QPushButton::clicked, this, [this] { Guarded([this] { AddFilmPrinter(); }); });
    connect(m_editFilmPrinter, &QPushButton::clicked, this, [this] { Guarded([this] { EditPrinter(); }); });
    connect(m_deleteFilmPrinter, &QPushButton::clicked, this,
        [this] { Guarded([this] { DeleteFilmPrinter(); }); });

    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->addWidget(m_filmPrinter);
    layout->addWidget(m_filmStatus);
    layout->addLayout(MakeRow({add, m_editFilmPrinter, m_deleteFilmPrinter}));
    return page;
}

QWidget* TfrmPrintPreviewDlg::MakePaperPage()
{
    m_paperPrinter = new QComboBox;
    m_paperProblem = new QLabel(m_paper.GetProblem());
    m_paperProblem->setTextFormat(Qt::PlainText);
    m_paperProblem->setWordWrap(true);
    auto* setUp = MakeButton(text::SettingsCommand, text::PaperSetupHint);
    auto* edit = MakeButton(text::PrintEdit, text::EditPrinterHint);
    connect(m_paperPrinter, &QComboBox::textActivated, this,
        [this](const QString& name) { Guarded([&] { ChoosePaperPrinter(name); }); });
    connect(setUp, &QPushButton::clicked, this, [this] { Guarded([this] { SetUpPaper(); }); });
    connect(edit, &QPushButton::clicked, this, [this] { Guarded([this] { EditPrinter(); }); });

    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->addWidget(m_paperPrinter);
    layout->addWidget(m_paperProblem);
    layout->addLayout(MakeRow({setUp, edit}));
    layout->addStretch();
    return page;
}

QWidget* TfrmPrintPreviewDlg::MakePresets()
{
    m_presets = new TPresetList;
    auto* add = MakeButton(text::PrintAdd, text::AddPresetHint);
    m_deletePreset = MakeButton(text::PrintDelete, text::DeletePresetHint);
    connect(m_presets, &QListWidget::itemClicked, this, [this] {
        Guarded([this] {
            // ChangeParams ends in ShowParams, which builds the list anew and loses the current
            // row. So the row is read before and set again after; DeletePreset and its button
            // depend on it.
            const int row = m_presets->currentRow();
            ChangeParams([row](TPrintParam& params) { params.UsePreset(params.presets.at(row)); });
            m_presets->setCurrentRow(row);
        });
    });
    // Here "to" may be one past the last row, when the preset was dropped beside the items.
    connect(m_presets, &TPresetList::Moved, this, [this](int from, int to) {
        Guarded([&] { ChangePresets([&](TPrintParam& params) { params.MovePreset(from, to); }); });
    });
    connect(add, &QPushButton::clicked, this, [this] { Guarded([this] { AddPreset(); }); });
    connect(m_deletePreset, &QPushButton::clicked, this, [this] { Guarded([this] { DeletePreset(); }); });

    auto* box = new QGroupBox(Text(text::Presets));
    auto* layout = new QVBoxLayout(box);
    layout->addWidget(m_presets, 1);
    layout->addLayout(MakeRow({add, m_deletePreset}));
    return box;
}

QWidget* TfrmPrintPreviewDlg::MakeDrawings()
{
    const PrintDrawings& last = lastChoice.drawings;
    const std::pair<text::Number, bool> drawings[] = {{text::Annotations, last.annotations},
        {text::MeasurementsOption, last.measurements}, {text::OverlaysOption, last.overlays},
        {text::ScoutLinesBox, last.scoutLines}};
    auto* panel = new QWidget;
    auto* grid = new QGridLayout(panel);
    grid->setContentsMargins({});
    const auto add = [&](text::Number text, bool isChecked) {
        auto* box = new QCheckBox(Text(text));
        box->setChecked(isChecked);
        // Fills two columns by the number of boxes so far: the third box, with a count of 2, goes
        // to row 1, column 0.
        grid->addWidget(box, grid->count() / 2, grid->count() % 2);
        connect(box, &QCheckBox::clicked, this, [this] { Guarded([this] { ApplyDrawings(); }); });
        return box;
    };
    // ApplyDrawings reads these boxes by their index, so the order of the array above must stay
    // annotations, measurements, overlays, scout lines.
    for (const auto& [text, isChecked] : drawings)
        m_drawings.push_back(add(text, isChecked));
    m_wholeImages = add(text::WholeImages, lastChoice.wholeImages);
    // Runs after the connection made in add, so ApplyDrawings has already shown or hidden the box
    // for the true size. Switching it off leaves the images as they are.
    connect(m_wholeImages, &QCheckBox::clicked, this, [this](bool areWhole) {
        if (areWhole)
            m_preview->ShowWholeImages();
    });
    m_trueSize = add(text::PrintTrueSize, false);
    return panel;
}

QWidget* TfrmPrintPreviewDlg::MakeMainTabs()
{
    m_jobs = new TPrintJobList;
    connect(m_jobs, &QWidget::customContextMenuRequested, this,
        [this](const QPoint& position) { Guarded([&] { OpenJobMenu(position); }); });
    m_jobNote = new QLabel;
    auto* jobPage = new QWidget;
    auto* jobLayout = new QVBoxLayout(jobPage);
    jobLayout->addWidget(m_jobNote);
    jobLayout->addWidget(m_jobs);

    m_pages = new QTabWidget;
    m_pages->addTab(MakePreviewPage(), Text(text::Preview));
    m_pages->addTab(jobPage, Text(text::PrintJobsTab));
    m_protocolPage = MakeProtocolPage();
    m_pages->addTab(m_protocolPage, Text(text::Protocol));
    // The protocol is the third tab, and ToggleProtocol finds it by the same index. It stays
    // hidden until Ctrl+L is pressed.
    m_pages->setTabVisible(2, false);
    return m_pages;
}

QWidget* TfrmPrintPreviewDlg::MakePreviewPage()
{
    m_preview = new TFilmPreview;
    m_pageText = new QLabel;
    auto* bar = new QHBoxLayout;
    bar->addStretch();
    // Functions rather than numbers, because the target depends on the page at the time of the
    // click. A page outside the film does no harm, as ShowPage takes the nearest one.
    const std::pair<const char*, std::function<int()>> turns[] = {{"<<", [] { return 0; }},
        {"<", [this] { return m_preview->GetPage() - 1; }},
        {">", [this] { return m_preview->GetPage() + 1; }},
        {">>", [this] { return m_preview->GetPageCount() - 1; }}};
    for (const auto& [text, page] : turns) {
        auto* button = new QPushButton(QString::fromLatin1(text));
        button->setAutoDefault(false);
        button->setFixedWidth(button->sizeHint().height() * 2);
        connect(button, &QPushButton::clicked, this,
            [this, page] { Guarded([&] { m_preview->ShowPage(page()); }); });
        // With two buttons in the bar, the page number comes next and so stands between those that
        // turn back and those that turn forward.
        if (m_turns.size() == 2)
            bar->addWidget(m_pageText);
        bar->addWidget(button);
        m_turns.push_back(button);
    }
    bar->addStretch();
    auto* reset = MakeButton(text::ResetZoom);
    connect(reset, &QPushButton::clicked, this, [this] { Guarded([this] { m_preview->ResetZoom(); }); });
    bar->addWidget(reset);
    connect(m_preview, &TFilmPreview::PageChanged, this, &TfrmPrintPreviewDlg::ShowPages);

    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->addWidget(m_preview, 1);
    layout->addLayout(bar);
    return page;
}

QWidget* TfrmPrintPreviewDlg::MakeProtocolPage()
{
    m_protocol = new TDBGWindow(nullptr, m_printers->GetProtocol());
    auto* clear = MakeButton(text::Delete);
    auto* copy = MakeButton(text::Copy);
    connect(clear, &QPushButton::clicked, this,
        [this] { m_printers->GetProtocol()->Clear(m_protocol->GetObservedItem()); });
    connect(copy, &QPushButton::clicked, m_protocol, &TDBGWindow::CopyToClipboard);
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->addWidget(m_protocol, 1);
    auto* bar = MakeRow({clear, copy});
    bar->addStretch();
    layout->addLayout(bar);
    return page;
}

QLayout* TfrmPrintPreviewDlg::MakeFooter()
{
    m_print = MakeStartButton(text::Print, [this] { Print(); });
    auto* close = MakeButton(text::Close);
    connect(close, &QPushButton::clicked, this, &QDialog::reject);
    auto* footer = new QHBoxLayout;
    footer->addStretch();
    footer->addWidget(m_print);
    footer->addWidget(close);
    return footer;
}

// Depends on the order in which MakePrinterTabs adds the tabs: 0 is film, 1 is paper.
bool TfrmPrintPreviewDlg::IsPaper() const
{
    return m_kinds->currentIndex() == 1;
}

// The name in the box is the key. Callers have to expect null, as when there are no film printers.
PrinterPtr TfrmPrintPreviewDlg::GetFilmPrinter() const
{
    return m_printers->FindPrinter(m_filmPrinter->currentText());
}

// Gives a copy, so a caller has to write its changes back. Without a film printer the defaults
// serve, and the preview still has a page and a format to show.
TPrintParam TfrmPrintPreviewDlg::GetParams() const
{
    if (IsPaper())
        return m_printers->GetPaper();
    const PrinterPtr printer = GetFilmPrinter();
    return printer ? printer->GetParams() : m_printers->GetDefaults();
}

// Changes a copy of the current parameters and writes it back to where GetParams found it. Without
// a film printer nothing is stored, and ShowParams puts the fields back to the defaults.
void TfrmPrintPreviewDlg::ChangeParams(const std::function<void(TPrintParam&)>& change)
{
    TPrintParam params = GetParams();
    change(params);
    if (IsPaper())
        m_printers->GetPaper() = params;
    else if (const PrinterPtr printer = GetFilmPrinter())
        printer->SetParams(params);
    ShowParams();
}

// Differs from ChangeParams in the way of storing: StoreParams goes through ChangePaper or
// ChangePrinter, as the settings from the configuration dialog do.
void TfrmPrintPreviewDlg::ChangePresets(const std::function<void(TPrintParam&)>& change)
{
    TPrintParam params = GetParams();
    change(params);
    StoreParams(params);
    ShowParams(); // another program may have added presets
}

void TfrmPrintPreviewDlg::StoreParams(const TPrintParam& params)
{
    if (IsPaper())
        m_printers->ChangePaper(params);
    else if (const PrinterPtr printer = GetFilmPrinter())
        m_printers->ChangePrinter(*printer, params);
}

void TfrmPrintPreviewDlg::ShowFilmPrinters(const QString& selected)
{
    const QStringList names = m_printers->GetPrinterNames();
    m_filmPrinter->clear();
    m_filmPrinter->addItems(names);
    // An unknown name gives -1, which becomes 0, the first printer. With an empty list it stays
    // -1, no choice.
    m_filmPrinter->setCurrentIndex(std::max<int>(names.indexOf(selected), names.isEmpty() ? -1 : 0));
    m_editFilmPrinter->setEnabled(!names.isEmpty());
    m_deleteFilmPrinter->setEnabled(!names.isEmpty());
    Refresh();
}

// m_paper calls this through the function given to it in the constructor; SetUpPaper calls it too.
// The chosen name comes from the setup and not from the box, which is emptied here.
void TfrmPrintPreviewDlg::ShowPaperPrinters()
{
    const QString chosen = m_paper.GetSetup().printer;
    m_paperPrinter->clear();
    m_paperPrinter->addItems(m_paper.GetPrinters());
    m_paperPrinter->setCurrentIndex(m_paperPrinter->findText(chosen));
    m_paperProblem->setText(m_paper.GetProblem());
    m_paperProblem->setVisible(!m_paper.GetProblem().isEmpty());
    ChoosePaperPrinter(chosen);
    ShowParams();
}

// Brings the choices, the presets and the preview in line with the stored parameters. It only
// reads these, so it may be called after any change; the list of presets loses its current row.
void TfrmPrintPreviewDlg::ShowParams()
{
    const TPrintParam params = GetParams();
    const bool isLandscape = params[PrintList::FilmOrientations].current == QLatin1String("LANDSCAPE");
    m_choices->Show(params, IsPaper());
    m_presets->Show(params.presets);
    if (IsPaper()) {
        // The orientation goes first, because the page size asked for on the next line depends on
        // it. A value other than LANDSCAPE counts as portrait.
        m_paper.SetOrientation(isLandscape ? QPageLayout::Landscape : QPageLayout::Portrait);
        m_preview->SetPage({m_paper.GetPageSize(), TPaperDocument::kResolution});
    } else
        m_preview->SetPage(GetFilmPage(params));
    m_preview->SetDisplayFormat(params[PrintList::DisplayFormats].current);
    m_preview->SetReversed(!IsPaper() && params[PrintList::Polarities].current == QLatin1String("REVERSE"));
    m_wholeImages->setVisible(!IsPaper());
    ShowTrueSize();
    Refresh();
}

void TfrmPrintPreviewDlg::ShowPages()
{
    const int page = m_preview->GetPage();
    const int count = m_preview->GetPageCount();
    // Pages count from 0 inside and from 1 for the user: page 0 of 3 shows as 1 of 3, and a film
    // without images as 0 of 0.
    const QString pages = Text(text::PageOfPages).arg(count > 0 ? page + 1 : 0).arg(count);
    m_pageText->setText(m_isPartial ? pages + u'\n' + Text(text::OthersBeingLoaded) : pages);
    // The first two buttons turn back, the others forward. On page 0 of 3 the first two are
    // disabled; on page 2 the last two are.
    for (std::size_t i = 0; i < m_turns.size(); ++i)
        m_turns[i]->setEnabled(i < 2 ? page > 0 : page + 1 < count);
    Refresh();
}

void TfrmPrintPreviewDlg::ApplyDrawings()
{
    lastChoice.drawings = {.annotations = m_drawings[0]->isChecked(),
        .measurements = m_drawings[1]->isChecked(),
        .overlays = m_drawings[2]->isChecked(),
        .scoutLines = m_drawings[3]->isChecked()};
    m_preview->SetDrawings(lastChoice.drawings);
    ShowTrueSize();
}

void TfrmPrintPreviewDlg::ShowTrueSize()
{
    // True size is offered for film alone, and only together with whole images. Both ShowParams
    // and ApplyDrawings call this, as either condition may have changed.
    const bool isOffered = !IsPaper() && m_wholeImages->isChecked();
    m_trueSize->setVisible(isOffered);
    if (!isOffered)
        m_trueSize->setChecked(false); // else it would still be on when it is offered again
}

void TfrmPrintPreviewDlg::AddFilmPrinter()
{
    TfrmPrintAddNew dialog(this);
    if (dialog.exec() != Accepted)
        return;
    ShowFilmPrinters(dialog.GetPrinterName());
    ShowParams();
}

void TfrmPrintPreviewDlg::EditPrinter()
{
    const PrinterPtr film = IsPaper() ? nullptr : GetFilmPrinter();
    if (film) {
        // Takes in what has been stored for this printer meanwhile, so that the dialog doesn't
        // start from old values and write them back.
        m_printers->LoadChanges(*film);
        ShowParams();
    }
    // The dialog stores through the function it is given, so the choice of film or paper stays
    // with StoreParams.
    TfrmPrintConfig dialog(
        film ? PrinterKind::Film : PrinterKind::Paper, GetParams(),
        [this](const TPrintParam& params) { StoreParams(params); }, this);
    if (dialog.exec() == Accepted)
        ShowParams();
}

void TfrmPrintPreviewDlg::DeleteFilmPrinter()
{
    const PrinterPtr printer = GetFilmPrinter();
    if (!printer)
        return;
    // If the printer still has jobs, the question says how many, since the user may not expect to
    // lose them.
    const auto jobs = printer->GetJobs().size();
    const QString question =
        Text(jobs > 0 ? text::DeleteWithJobs : text::DeleteFilmPrinter).arg(printer->GetName());
    if (!AskYesNo(jobs > 0 ? question.arg(jobs) : question, Answer::No, windowTitle()))
        return;
    const int place = m_filmPrinter->currentIndex();
    m_printers->DeletePrinter(printer->GetName());
    const QStringList names = m_printers->GetPrinterNames();
    // Selects the printer that moves into the gap, or the last one: after deleting row 2 of 3,
    // min(2, 1) gives row 1. With none left the index is -1, and value() returns an empty name.
    ShowFilmPrinters(names.value(std::min<int>(place, names.size() - 1)));
    ShowParams();
}

void TfrmPrintPreviewDlg::SetUpPaper()
{
    if (!m_paper.Execute(this))
        return;
    const bool isLandscape = m_paper.GetSetup().layout.orientation() == QPageLayout::Landscape;
    // The orientation must go from the paper setup into the parameters, because ShowParams sets it
    // in m_paper from there. Without this, landscape chosen in the setup dialog would be undone at
    // once.
    ChangeParams([&](TPrintParam& params) {
        params.Choose(PrintList::FilmOrientations,
            isLandscape ? QStringLiteral("LANDSCAPE") : QStringLiteral("PORTRAIT"));
        params.numberOfCopies = m_paper.GetSetup().copies;
    });
    // The user may have chosen another printer in that dialog, which the box and the queue have to
    // follow.
    ShowPaperPrinters();
}

void TfrmPrintPreviewDlg::ChoosePaperPrinter(const QString& name)
{
    if (name.isEmpty())
        return;
    m_paper.SetPrinter(name);
    // A queue belongs to one printer. It is kept while the name stays the same and replaced
    // otherwise, so GetJobRows doesn't list the jobs of the printer chosen before.
    if (!m_paperQueue || m_paperQueue->GetPrinter() != name)
        m_paperQueue = std::make_unique<TWindowsPrinterQueue>(name, [this] { Refresh(); });
    Refresh();
}

void TfrmPrintPreviewDlg::AddPreset()
{
    QStringList names;
    for (const TPrintPreset& preset : GetParams().presets)
        names << preset.name;
    TfrmPrintAddPreset dialog(names, this);
    if (dialog.exec() != Accepted)
        return;
    // The preset is made from the same copy that it is added to, and so holds the settings as they
    // are now.
    ChangePresets(
        [&](TPrintParam& params) { params.AddPreset(params.MakePreset(dialog.GetPresetNameText())); });
}

void TfrmPrintPreviewDlg::DeletePreset()
{
    // The row is also the index of the preset, since TPresetList::Show adds one item for each in
    // their order.
    const int row = m_presets->currentRow();
    if (row < 0)
        return;
    ChangePresets([row](TPrintParam& params) { params.presets.erase(params.presets.begin() + row); });
}

// Shows what changes without the user: the state of the printers, and the jobs in their queues.
void TfrmPrintPreviewDlg::Refresh()
{
    for (int i = 0; i < m_filmPrinter->count(); ++i)
        if (const PrinterPtr printer = m_printers->FindPrinter(m_filmPrinter->itemText(i))) {
            // Green stands for NORMAL alone; a warning is red like a failure.
            const bool isReady = printer->GetStatus().status == QLatin1String("NORMAL");
            m_filmPrinter->setItemIcon(i, ColorIcon(isReady ? Qt::green : Qt::red, kLightSize));
        }
    const PrinterPtr film = GetFilmPrinter();
    const PrinterStatus status = film ? film->GetStatus() : PrinterStatus();
    // The info is left out when it only repeats the status. FAILURE with the info FILM JAM shows
    // as "FAILURE - FILM JAM".
    const bool hasInfo = !status.info.isEmpty() && status.info != status.status;
    m_filmStatus->setText(!film
            ? Text(text::NoFilmPrinter)
            : status.status + (hasInfo ? QStringLiteral(" - ") + status.info : QString()));
    const QString explanation = ExplainPrinterStatus(status.info);
    m_filmStatus->setToolTip(explanation == QLatin1String("UNKNOWN") ? QString() : explanation);

    m_jobs->ShowJobs(GetJobRows());
    // The note about pages handed over shows only while the printer that got them is chosen. The
    // test for an empty name keeps it away before the first print, when no paper printer may be
    // set either.
    const bool isOnItsWay = !m_printedOn.isEmpty() && m_printedOn == m_paper.GetSetup().printer;
    const text::Number note = IsPaper()    ? (isOnItsWay ? text::PagesHandedOver : text::None)
        : film && film->IsQueueElsewhere() ? text::OtherProgramPrints
                                           : text::None;
    m_jobNote->setText(Text(note));
    m_jobNote->setVisible(note != text::None);
    const bool hasPages = m_preview->GetPageCount() > 0;
    // Printing needs at least one page and a printer: for paper one that is ready, for film one
    // that is found, whatever its status.
    m_print->setEnabled(hasPages && (IsPaper() ? m_paper.IsReady() : film != nullptr));
    m_deletePreset->setEnabled(m_presets->currentRow() >= 0);
}

// The texts have to follow the columns of TPrintJobList. The key is the job number for paper and
// the file name for film, and OpenJobMenu uses it to find the job again. Jobs of the operating
// system have no patient, so those cells stay empty.
std::vector<PrintJobRow> TfrmPrintPreviewDlg::GetJobRows() const
{
    std::vector<PrintJobRow> rows;
    if (IsPaper()) {
        if (m_paperQueue)
            for (const TJOBINFO& job : m_paperQueue->GetJobs())
                rows.push_back({QString::number(job.id),
                    {job.document, {}, {}, PageText(job.totalPages), TimeText(job.submitted), job.status,
                        job.priority, job.statusText}});
        return rows;
    }
    if (const PrinterPtr film = GetFilmPrinter())
        for (const PrintJobPtr& job : film->GetJobs()) {
            const PrintJobRecord record = job->GetRecord();
            rows.push_back({job->GetFileName(),
                {record.label, PersonNameToDisplayText(record.patientName), record.patientID,
                    PageText(job->GetPageCount()), TimeText(record.created), PrintJobStateName(record.state),
                    job->GetPriority(), record.executionStatusInfo}});
        }
    return rows;
}

void TfrmPrintPreviewDlg::OpenJobMenu(const QPoint& position)
{
    // The keys are copied before the menu opens. The timer goes on while it is open and may change
    // the list, but the commands still act on the jobs that were selected.
    const QStringList selected = m_jobs->GetSelected();
    if (selected.isEmpty())
        return;
    QMenu menu;
    const auto add = [&](text::Number text, const std::function<void(const QString&)>& run) {
        return menu.addAction(Text(text), this, [this, selected, run] {
            Guarded([&] {
                for (const QString& key : selected)
                    run(key);
                Refresh();
            });
        });
    };
    if (IsPaper()) {
        for (const char* priority : {"LOW", "MED", "HIGH"})
            menu.addAction(Text(text::PriorityMenu) + u' ' + QString::fromLatin1(priority), this, [=, this] {
                for (const QString& key : selected)
                    m_paperQueue->SetJobPriority(key.toInt(), QString::fromLatin1(priority));
            });
        add(text::DeletePrintJob, [this](const QString& key) { m_paperQueue->CancelJob(key.toInt()); });
    } else {
        const PrinterPtr film = GetFilmPrinter();
        // When another program works on this queue, there is no menu for its jobs.
        if (!film || film->IsQueueElsewhere())
            return;
        // Turns a command for a job into one for a key. The job is looked up when the command
        // runs, so one that has left the queue while the menu was open is passed over.
        const auto withJob = [film](const std::function<void(const PrintJobPtr&)>& run) {
            return [film, run](const QString& key) {
                for (const PrintJobPtr& job : film->GetJobs())
                    if (job->GetFileName() == key)
                        run(job);
            };
        };
        add(text::CancelJob, withJob([film](const PrintJobPtr& job) { film->Cancel(*job); }));
        add(text::DeletePrintJob, withJob([film](const PrintJobPtr& job) { film->Delete(job); }));
        auto* sendAgain =
            add(text::SendAgain, withJob([film](const PrintJobPtr& job) { film->Resend(*job); }));
        // One selected job that still has its images is enough to offer sending again.
        sendAgain->setEnabled(std::ranges::any_of(film->GetJobs(), [&](const PrintJobPtr& job) {
            return selected.contains(job->GetFileName()) && job->HasImages();
        }));
    }
    menu.exec(m_jobs->viewport()->mapToGlobal(position));
}

// Recording goes with the visible tab: showing it starts the recording, hiding it stops it. The
// protocol follows the film printer chosen at the moment when the tab is shown.
void TfrmPrintPreviewDlg::ToggleProtocol()
{
    const bool isShown = !m_pages->isTabVisible(2);
    m_pages->setTabVisible(2, isShown);
    m_printers->RecordProtocol(isShown);
    if (isShown) {
        m_pages->setCurrentWidget(m_protocolPage);
        m_protocol->SetObservedItem(m_filmPrinter->currentText());
    }
}

void TfrmPrintPreviewDlg::Print()
{
    // From here on null means paper. Refresh enables the button on the film tab only while a film
    // printer is found.
    const PrinterPtr film = IsPaper() ? nullptr : GetFilmPrinter();
    // What the worker needs is read from the widgets here, because they may be used in the main
    // thread only.
    const PrintOrder order{.fields = m_preview->GetFields(),
        .fieldCount = m_preview->GetFieldCount(),
        .params = GetParams(),
        .wholeImages = film && m_wholeImages->isChecked(),
        .trueSize = m_trueSize->isChecked()};
    TPaperSetup setup = m_paper.GetSetup();
    // The field for the copies goes down to 0, but paper gets at least one.
    setup.copies = std::max(1, order.params.numberOfCopies);
    const QString title =
        Edition().applicationTitle + QStringLiteral("  ") + TimeText(QDateTime::currentDateTime());

    // A range from 0 to 0 shows a busy bar until the renderer reports the number of steps.
    QProgressDialog progress(Text(text::PreparingImages), Text(text::Cancel), 0, 0, this);
    progress.setWindowTitle(windowTitle());
    progress.setWindowModality(Qt::ApplicationModal);
    // Otherwise the box would reset and close itself when the last step is reported, though the
    // renderer may not have finished.
    progress.setAutoReset(false);
    ResizeToTexts(progress, {420, 110});
    std::stop_source cancelled;
    connect(&progress, &QProgressDialog::canceled, this, [&] { cancelled.request_stop(); });
    // Declared outside the block below, which destroys the worker at its end, before the exception
    // is looked at.
    std::exception_ptr problem;
    {
        TWorker<int> worker(QStringLiteral("Print"), [&](int, const std::stop_token&) {
            try {
                TPrintRenderer renderer(order, cancelled.get_token(), [&](int done, int all) {
                    // The renderer reports from the worker thread, so the box is changed by a call
                    // in the main thread. That call may come after the box is gone; the QPointer
                    // is then null.
                    RunInMainThread([shown = QPointer(&progress), done, all] {
                        if (shown) {
                            shown->setMaximum(all);
                            shown->setValue(done);
                        }
                    });
                });
                if (film)
                    renderer.RenderDICOMPrint(*film);
                else
                    renderer.RenderWindowsPrint(setup, title);
            } catch (...) {
                // The exception is kept here and thrown again by the thread that called Print.
                problem = std::current_exception();
            }
            // Ends progress.exec() after success and after an exception alike; without it the box
            // would stay open.
            RunInMainThread([shown = QPointer(&progress)] {
                if (shown)
                    shown->accept();
            });
        });
        // The value has no meaning, as the function ignores it; one entry makes it run once.
        worker.Enqueue(0);
        progress.exec();
    }
    // Leaves before the jobs are shown, so after a failure the user stays on the page where he
    // was.
    if (problem)
        std::rethrow_exception(problem);
    if (!film)
        m_printedOn = setup.printer; // a quick one has no job any more when the list is shown
    Refresh();
    // The user has to see that the print is on its way, else he prints it twice.
    m_pages->setCurrentWidget(m_jobs->parentWidget());
}

// Clones the views, so that window, zoom and place can be changed in the preview while those in
// the viewer stay as they are. Returns when the dialog is closed.
void PrintViews(const PrintFields& views, QWidget* parent)
{
    PrintFields copies;
    for (const auto& view : views)
        copies.push_back(TViewItemCloner::CloneViewItem(view));
    TfrmPrintPreviewDlg dialog(std::move(copies), parent);
    const TActiveWindowKeeper keeper;
    dialog.exec();
}
