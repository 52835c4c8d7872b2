/*
 * Lets the user choose a printer of the system in Qt's print dialog and keeps the choice in a
 * small binary file. Execute copies the stored set-up into a QPrinter, runs the dialog on it,
 * reads the QPrinter back and saves the result. LoadSetup goes the other way, from the file to
 * m_setup, and takes a printer only if the print server lists it. Both work on m_setup and m_type
 * without a lock, so a LoadSetup in another thread must have ended before the main thread uses the
 * object.
 */
#include "print/paper/PrinterSetupDialog.h"

#include "foundation/files/SaveFile.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/link/SystemPrinters.h"
#include "platform/AnsiText.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "print/PrintTexts.h"
#include "print/paper/PrintServer.h"

#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFile>
#include <QPointer>
#include <QPrintDialog>
#include <QPrintEngine>
#include <QPrinter>
#include <QPrinterInfo>
#include <QPushButton>
#include <QtEndian>

namespace {

// The file: name, driver and port of the printer, each ended by a zero byte, the size of the settings, then
// the settings. Other programs keep those of their driver there.
constexpr int kNameSize = 261;
// Three names of 261 bytes take 783, and one more zero byte puts the size at offset 784. Its four
// bytes end at 788, where the settings begin.
constexpr int kSizePlace = 3 * kNameSize + 1;
constexpr int kHeaderSize = kSizePlace + 4;

// Where Qt keeps what the user has chosen on the pages of the printer itself: names and values in turn.
constexpr auto kServerOptions = QPrintEngine::PrintEnginePropertyKey(0xfe00);

const QString kSides = QStringLiteral("sides");
const QString kLongSide = QStringLiteral("two-sided-long-edge");
const QString kShortSide = QStringLiteral("two-sided-short-edge");

// Leaves in the dialog what concerns the printer. Which pages are printed is chosen elsewhere.
void ShowAsSetup(QPrintDialog& dialog)
{
    dialog.setWindowTitle(Text(text::SettingsCommand));
    dialog.setOptions(QAbstractPrintDialog::PrintShowPageSize);
    // Qt would show a hidden box again as soon as the user chooses another printer.
    if (auto* range = dialog.findChild<QWidget*>(QStringLiteral("gbPrintRange"))) {
        range->setMaximumSize(0, 0);
        // Disabled fields don't take the keyboard focus, so the tab key passes over the invisible
        // box.
        range->setDisabled(true);
    }
    for (auto* buttons : dialog.findChildren<QDialogButtonBox*>())
        if (QPushButton* print = buttons->button(QDialogButtonBox::Ok))
            print->setText(Text(text::OK));
}

// Qt's dialog forgets the paper: its pages with the details of the printer begin with the usual one, also
// when the user never opens them.
class PaperKeeper : public QObject
{
public:
    explicit PaperKeeper(const QPageSize& paper)
        : m_paper(paper)
    {
        // Qt creates the pages itself, so there is no object yet to watch. A filter on the
        // application sees them when they are shown, and QObject's destructor takes it off again.
        qApp->installEventFilter(this);
    }

    // The QPointer becomes null when Qt deletes the pages, and then the answer is no.
    bool HasUserChosen() const { return m_pages && m_pages->result() == QDialog::Accepted; }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (event->type() != QEvent::Show || HasUserChosen())
            return false;
        // The pages are known by the object name of their list of paper sizes. Without such a list
        // the widget is of no interest.
        if (auto* sizes = watched->findChild<QComboBox*>(QStringLiteral("pageSizeCombo"))) {
            m_pages = qobject_cast<QDialog*>(watched);
            // Counts up to the first entry of the same size, whatever its name. When none fits,
            // paper ends at count() and the list keeps its own choice.
            int paper = 0;
            while (
                paper < sizes->count() && !sizes->itemData(paper).value<QPageSize>().isEquivalentTo(m_paper))
                ++paper;
            if (paper < sizes->count())
                sizes->setCurrentIndex(paper);
        }
        // False passes the event on, so the widget is shown as usual.
        return false;
    }

private:
    const QPageSize m_paper;
    QPointer<QDialog> m_pages;
};

// The printer's name comes first, so that layout, copies and options are set for that printer and
// not for the usual one. The options are flattened to name, value, name, value, which SetupOf
// takes apart again.
void Apply(const TPaperSetup& setup, QPrinter& printer)
{
    printer.setPrinterName(setup.printer);
    printer.setPageLayout(setup.layout);
    printer.setCopyCount(setup.copies);
    QStringList options;
    for (const auto& [name, value] : setup.options)
        options << name << value;
    printer.printEngine()->setProperty(kServerOptions, options);
}

TPaperSetup SetupOf(const QPrinter& printer)
{
    TPaperSetup setup{
        .printer = printer.printerName(), .layout = printer.pageLayout(), .copies = printer.copyCount()};
    const QStringList options = printer.printEngine()->property(kServerOptions).toStringList();
    // A last name without a value is passed over, as i + 1 must still lie in the list.
    for (qsizetype i = 0; i + 1 < options.size(); i += 2)
        setup.options[options[i]] = options[i + 1];
    const bool isPortrait = setup.layout.orientation() == QPageLayout::Portrait;
    // Runs after the options were copied, so the dialog's choice of sides replaces a stored one.
    // DuplexNone writes nothing and leaves a copied value as it is.
    switch (printer.duplex()) {
    case QPrinter::DuplexNone:
        break;
    case QPrinter::DuplexLongSide:
        setup.options[kSides] = kLongSide;
        break;
    case QPrinter::DuplexShortSide:
        setup.options[kSides] = kShortSide;
        break;
    // Automatic means turning over the long side for portrait and over the short side for
    // landscape.
    case QPrinter::DuplexAuto:
        setup.options[kSides] = isPortrait ? kLongSide : kShortSide;
        break;
    }
    if (printer.colorMode() == QPrinter::GrayScale)
        setup.options[QStringLiteral("print-color-mode")] = QStringLiteral("monochrome");
    return setup;
}

// Cuts the name to 260 bytes and fills it with zeros up to 261, so at least one zero ends it and
// the next field begins at a fixed place.
QByteArray NameField(const QString& name)
{
    return TextToAnsi(name).left(kNameSize - 1).leftJustified(kNameSize, '\0');
}

}

TPBPrinterSetupDialog::TPBPrinterSetupDialog(const QString& setupFile)
    : m_path(DataPath(setupFile))
{
}

void TPBPrinterSetupDialog::SetSetup(const TPaperSetup& setup)
{
    m_setup = setup;
    m_type = SetupType::User;
}

// m_setup changes only after the user has accepted. A missing print server throws, while a system
// without printers gives a message and false.
bool TPBPrinterSetupDialog::Execute(QWidget* parent, const QString& title)
{
    if (!AskPrintServer(parent))
        throw Exception(Text(text::NoPrintServer));
    const QStringList printers = QPrinterInfo::availablePrinterNames();
    if (printers.isEmpty()) {
        ShowMessage(Text(text::NoPaperPrinters));
        return false;
    }
    QPrinter printer(QPrinter::HighResolution);
    // A printer that the system no longer has isn't applied, and the dialog begins with the usual
    // one.
    if (printers.contains(m_setup.printer))
        Apply(m_setup, printer);
    QPrintDialog dialog(&printer, parent);
    ShowAsSetup(dialog);
    if (!title.isEmpty())
        dialog.setWindowTitle(title);
    // Must exist before exec(), because the pages are shown while that runs.
    const PaperKeeper paper(m_setup.layout.pageSize());
    if (dialog.exec() != QDialog::Accepted)
        return false;
    TPaperSetup setup = SetupOf(printer);
    // If the printer is the same and its pages weren't accepted, the layout in the QPrinter may
    // hold Qt's usual paper, so the former layout stays.
    if (setup.printer == m_setup.printer && !paper.HasUserChosen())
        setup.layout = m_setup.layout;
    // SetSetup marks the choice as User and SaveSetup turns that into Saved. Should saving throw,
    // the type still says that the file lacks it.
    SetSetup(setup);
    SaveSetup();
    return true;
}

void TPBPrinterSetupDialog::SaveSetup()
{
    // Driver and port stay empty fields. Settings of 120 bytes, for instance, give a file of 788 +
    // 120 = 908 bytes.
    const QByteArray settings = m_setup.ToText();
    QByteArray size(4, '\0');
    qToLittleEndian(static_cast<quint32>(settings.size()), size.data());
    SaveFile(m_path, NameField(m_setup.printer) + NameField({}) + NameField({}) + '\0' + size + settings);
    m_type = SetupType::Saved;
}

void TPBPrinterSetupDialog::LoadSetup(const std::stop_token& stop)
{
    QFile file(m_path);
    if (!file.open(QFile::ReadOnly))
        return;
    const QByteArray content = file.readAll();
    if (content.size() < kHeaderSize)
        return;
    // When the size is larger than what follows, mid() gives just the bytes that are there.
    const auto size = qFromLittleEndian<quint32>(content.data() + kSizePlace);
    const std::optional<TPaperSetup> stored = TPaperSetup::FromText(content.mid(kHeaderSize, size));
    // Settings that FromText can't read may still follow a usable name, so the first field of the
    // file counts then.
    const QString name = stored ? stored->printer : AnsiToText(content.constData());

    TPrintServer server(stop);
    const QStringList printers = server.GetPrinters().names;
    const qsizetype found = FindPrinterByName(printers, name);
    if (found < 0)
        return;
    m_setup = stored ? *stored : server.GetUsualSetup(printers[found]);
    // The search also accepts the beginning of a name, so the system's full spelling replaces the
    // stored one.
    m_setup.printer = printers[found];
    m_type = SetupType::Saved;
}

qsizetype FindPrinterByName(const QStringList& printers, const QString& name)
{
    // Every text begins with an empty one, so an empty name must not reach the search below. There
    // "laser" would find "LASER 2" at place 1 of "Office", "LASER 2".
    if (name.isEmpty() || printers.contains(name))
        return printers.indexOf(name);
    const auto found = std::ranges::find_if(
        printers, [&](const QString& printer) { return printer.startsWith(name, Qt::CaseInsensitive); });
    return found == printers.end() ? -1 : found - printers.begin();
}
