#pragma once

#include "print/paper/PaperSetup.h"

#include <stop_token>

class QWidget;

enum class SetupType
{
    Default, // the system's usual printer, or none yet
    Saved,
    User // chosen, but not in the file
};

// A printer of the operating system with its settings, as the user has chosen them, and the file that keeps
// them for the next time.
class TPBPrinterSetupDialog
{
public:
    // The file lies in the data folder.
    explicit TPBPrinterSetupDialog(const QString& setupFile = QStringLiteral("PrinterSetup.cfg"));

    // Asks the user, and stores what he chooses. False when he chooses nothing. The main thread calls it. The
    // title says what will be printed, for dialogs that the user didn't ask for.
    bool Execute(QWidget* parent, const QString& title = {});

    // Takes the stored printer when the system has it, else the set-up stays as it is. Waits for the print
    // server, so call it in another thread than the main one.
    void LoadSetup(const std::stop_token& stop = {});
    void SaveSetup();

    SetupType GetSetupType() const { return m_type; }
    const TPaperSetup& GetSetup() const { return m_setup; }
    void SetSetup(const TPaperSetup& setup);
    int GetPaperSize() const { return m_setup.layout.pageSize().windowsId(); } // 7 is Executive

private:
    const QString m_path;
    SetupType m_type = SetupType::Default;
    TPaperSetup m_setup;
};

// Which of the printers a stored name means: that very one, else the first that begins with it. -1 for none.
qsizetype FindPrinterByName(const QStringList& printers, const QString& name);
