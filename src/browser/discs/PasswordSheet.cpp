/*
 * Lays out and prints the sheet with a disc's password, and lets the user set up its printer. Both
 * entry points begin with LoadPrinter, which may wait for the print server and so runs away from
 * the main thread. Dialogs are shown in the main thread: PrintPasswordSheet switches there for its
 * question, while SetUpSheetPrinter starts there and sends only the loading away.
 */
#include "browser/discs/PasswordSheet.h"

#include "browser/BrowserTexts.h"
#include "browser/tools/BusyThread.h"
#include "foundation/texts/Texts.h"
#include "platform/MainThread.h"
#include "print/paper/PaperDocument.h"
#include "print/paper/PrintServer.h"
#include "print/paper/PrinterSetupDialog.h"

#include <QApplication>

namespace {

const QString kTitle = QStringLiteral("Patient-Medium Password Printout");

// Loads the printer of the last sheet. For the first one it is the usual printer, with the paper that sheets
// are laid out for.
TPBPrinterSetupDialog LoadPrinter(const std::stop_token& stop)
{
    TPBPrinterSetupDialog printer;
    printer.LoadSetup(stop);
    // With a saved setup the print server isn't asked at all.
    if (printer.GetSetupType() == SetupType::Saved)
        return printer;
    TPrintServer server(stop);
    if (const QString usual = server.GetPrinters().usual; !usual.isEmpty()) {
        TPaperSetup setup = server.GetUsualSetup(usual);
        // Only the paper changes; the margins are those of the printer's usual setup.
        setup.layout.setPageSize(QPageSize(QPageSize::ExecutiveStandard), setup.layout.margins());
        printer.SetSetup(setup);
    }
    return printer;
}

// Writes texts below each other on the document's page. It keeps a reference to the document's
// painter and so must not outlive the document.
class Sheet
{
public:
    explicit Sheet(TPaperDocument& document)
        : m_painter(document.GetPainter())
        , m_width(document.GetPageSize().width() - 2 * kLeft)
    {
    }

    // Answers where the text ends: names of many patients take several lines.
    int Draw(int size, int y, const QString& text)
    {
        m_painter.setFont(FontOf(size));
        QRect used;
        m_painter.drawText(
            QRect(kLeft, y, m_width, kHeight), Qt::TextWrapAnywhere | Qt::AlignLeft, text, &used);
        return y + std::max(used.height(), GetHeight(size));
    }
    int GetHeight(int size) const { return QFontMetrics(FontOf(size), m_painter.device()).height(); }

private:
    static constexpr int kLeft = 50;
    static constexpr int kHeight = 10'000; // enough for any text

    static QFont FontOf(int size)
    {
        QFont font(QStringLiteral("Courier New"), size, QFont::Bold);
        font.setStyleHint(QFont::Monospace); // stands in where the named font is missing
        return font;
    }

    QPainter& m_painter;
    const int m_width;
};

void Draw(TPaperDocument& document, const PasswordSheet& content)
{
    constexpr int kTitleSize = 12;
    constexpr int kSize = 8;
    constexpr int kPasswordSize = 14;
    Sheet sheet(document);
    const int title = sheet.GetHeight(kTitleSize);
    sheet.Draw(kTitleSize, title + 15, kTitle);
    // Places depend on the font heights of the device. With a title 20 high and small text 13
    // high, the title begins at 35 and the first line at 118.
    int y = title + 85 + sheet.GetHeight(kSize);
    // Each label is padded to 17 characters, so the values line up in a font of fixed width. Each
    // line begins where the one before ended.
    for (const QString& line : {QStringLiteral("Name of Patient: ") + content.patientNames,
             QStringLiteral("Date of Birth:   ") + content.birthDate,
             QStringLiteral("Medium-Name:     ") + content.mediumName})
        y = sheet.Draw(kSize, y, line);
    y += sheet.GetHeight(kPasswordSize) - sheet.GetHeight(kSize) + 60;
    sheet.Draw(kPasswordSize, y, QStringLiteral("Password: ") + content.password);
}

}

bool PrintPasswordSheet(const PasswordSheet& sheet, const std::stop_token& stop)
{
    TPBPrinterSetupDialog printer = LoadPrinter(stop);
    bool isChosen = printer.GetSetupType() == SetupType::Saved;
    // The worker waits here until the user has answered in the main thread.
    if (!isChosen)
        Synchronize([&] {
            isChosen = printer.Execute(QApplication::activeWindow(), Text(text::PrintPasswordSheetCommand));
        });
    if (!isChosen)
        return false;
    TPaperDocument document(printer.GetSetup(), kTitle);
    Draw(document, sheet);
    document.Print(stop);
    return true;
}

void SetUpSheetPrinter(QWidget* parent)
{
    // Optional, because the object is made inside the busy thread and used after it.
    std::optional<TPBPrinterSetupDialog> printer;
    TBusyThread().Run([&] { printer.emplace(LoadPrinter({})); });
    printer->Execute(parent);
}
