/*
 * Shows a structured report as HTML and prints it. ShowReport keeps the window and fills it
 * through SetReport, which renders the report into m_page; the text on the screen and the printed
 * pages are both built from that string. Print, Preview and SetUpPage run their dialogs inside
 * UsePrinter, which creates the printer at first use and lends it to them, so that what is set in
 * one dialog holds in the next.
 */
#include "viewer/studies/ReportForm.h"

#include "data/reports/ReportPage.h"
#include "data/reports/StructuredReport.h"
#include "foundation/files/SaveFile.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/FormPlacement.h"
#include "frame/gui/PushButton.h"
#include "frame/gui/SingleWindow.h"
#include "frame/gui/WindowSize.h"
#include "frame/link/SystemPrinters.h"
#include "viewer/ViewerTexts.h"

#include <QApplication>
#include <QBuffer>
#include <QPageSetupDialog>
#include <QPaintEngine>
#include <QPdfWriter>
#include <QPointer>
#include <QPrintDialog>
#include <QPrintPreviewDialog>
#include <QPrinter>
#include <QTextBrowser>
#include <QVBoxLayout>

namespace {

constexpr QSize kUsualSize(760, 640);

// Shows what it is given, and loads nothing.
class PageBrowser : public QTextBrowser
{
public:
    explicit PageBrowser(QWidget* parent)
        : QTextBrowser(parent)
    {
        // Otherwise a click would make the browser load the link in place of the report. Just the
        // part after the # is used, to scroll within the page.
        setOpenLinks(false);
        connect(this, &QTextBrowser::anchorClicked, this,
            [this](const QUrl& link) { scrollToAnchor(link.fragment()); });
    }
    // QTextBrowser asks here for images and style sheets that the HTML names; an invalid value
    // leaves them out.
    QVariant loadResource(int, const QUrl&) override { return {}; }
};

// Values are underlined, too.
QColor LinkColour(const QPalette& palette)
{
    constexpr QRgb kOnDark = 0xFF8AB4F8;
    constexpr QRgb kOnLight = 0xFF1B4BA5;
    // Lightness runs from 0 to 255: a white background has 255 and gets the darker blue, a black
    // one has 0 and gets the lighter.
    return QColor::fromRgb(palette.color(QPalette::Base).lightness() < 128 ? kOnDark : kOnLight);
}

QString LinkStyle(const QColor& colour)
{
    return QStringLiteral("a:link { color: %1 }").arg(colour.name());
}

// Climbs from a dialog to the window at the top that has no parent. If an owned report window is
// active itself, its owner is found.
QWidget* OwnerOf(QWidget* window)
{
    while (window && window->parentWidget())
        window = window->parentWidget()->window();
    return window;
}

}

void ShowReport(IDataItem& report, QWidget* owner)
{
    // Becomes null when the window is destroyed, for instance together with its owner; the next
    // report then gets a new one.
    static QPointer<TReportForm> form;
    if (!owner)
        owner = OwnerOf(QApplication::activeWindow());
    if (!form)
        form = new TReportForm(owner);
    form->SetReport(report);
    ShowFor(owner, *form);
}

TReportForm::TReportForm(QWidget* parent)
    : QDialog(parent, Qt::Dialog | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint)
    , m_browser(new PageBrowser(this))
{
    // Qt doesn't count this window among those that keep the application running.
    setAttribute(Qt::WA_QuitOnClose, false);
    m_browser->document()->setDocumentMargin(12);
    // Has to stand before setHtml, since a default style sheet affects only HTML that is set after
    // it.
    m_browser->document()->setDefaultStyleSheet(LinkStyle(LinkColour(palette())));

    auto* buttons = new QHBoxLayout;
    const auto add = [&](text::Number caption, void (TReportForm::*action)()) {
        buttons->addWidget(MakePushButton(caption, [this, action] { (this->*action)(); }));
    };
    add(text::Print, &TReportForm::Print);
    add(text::PreviewShort, &TReportForm::Preview);
    add(text::PageSetUp, &TReportForm::SetUpPage);
    buttons->addStretch();
    auto* close = new QPushButton(Text(text::OK));
    close->setDefault(true);
    connect(close, &QPushButton::clicked, this, &QDialog::accept);
    buttons->addWidget(close);

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_browser, 1);
    layout->addLayout(buttons);
    ResizeToTexts(*this, kUsualSize);
    new TFormPlacement(*this, QStringLiteral("frmSR"));
}

// Defined here because the unique_ptr needs the complete QPrinter to delete it.
TReportForm::~TReportForm() = default;

void TReportForm::SetReport(IDataItem& report)
{
    const SRDocument document = ReadReport(report);
    setWindowTitle(PersonNameToDisplayText(document.patientName));
    m_page = RenderHTML(document);
    m_browser->setHtml(m_page);
}

void TReportForm::UsePrinter(const std::function<bool(QPrinter&)>& use)
{
    AskPrintServer(this);
    if (!m_printer)
        m_printer = std::make_unique<QPrinter>(QPrinter::HighResolution);
    // The printer outlives a single report, so the name is set anew each time.
    m_printer->setDocName(windowTitle());
    // Output to a file makes no print job, so none is required then, nor when the dialog was
    // cancelled.
    if (use(*m_printer) && m_printer->outputFileName().isEmpty())
        RequirePrintJob();
}

void TReportForm::PrintTo(QPrinter& printer) const
{
    QTextDocument page; // for the printer: that on the screen has the colours of the window
    page.setDefaultStyleSheet(LinkStyle(Qt::black));
    page.setHtml(m_page);
    // A preview has another engine.
    if (printer.outputFileName().isEmpty() || printer.paintEngine()->type() != QPaintEngine::Pdf)
        return page.print(&printer);
    // The printer would say nothing when the disk is full, and leave a part of the file.
    QBuffer content;
    content.open(QIODevice::WriteOnly);
    {
        QPdfWriter writer(&content);
        // The writer knows nothing of the printer. Without these calls the file would ignore the
        // paper, margins and page range chosen in the dialogs.
        writer.setTitle(printer.docName());
        writer.setResolution(printer.resolution());
        writer.setPageLayout(printer.pageLayout());
        writer.setPageRanges(printer.pageRanges());
        page.print(&writer);
    }
    SaveFile(printer.outputFileName(), content.data());
}

void TReportForm::Print()
{
    UsePrinter([this](QPrinter& printer) {
        QPrintDialog dialog(&printer, this);
        const bool isAccepted = dialog.exec() == QDialog::Accepted;
        if (isAccepted)
            PrintTo(printer);
        return isAccepted;
    });
}

void TReportForm::Preview()
{
    UsePrinter([this](QPrinter& printer) {
        QPrintPreviewDialog dialog(&printer, this);
        // The signal comes for the display and again for the real printing. An exception mustn't
        // pass through Qt's own code, hence Guarded.
        connect(&dialog, &QPrintPreviewDialog::paintRequested, this,
            [this](QPrinter* page) { Guarded([&] { PrintTo(*page); }); });
        return dialog.exec() == QDialog::Accepted;
    });
}

void TReportForm::SetUpPage()
{
    UsePrinter([this](QPrinter& printer) {
        QPageSetupDialog(&printer, this).exec();
        // Nothing was printed, so UsePrinter mustn't look for a print job. The choices stay in the
        // printer.
        return false;
    });
}
