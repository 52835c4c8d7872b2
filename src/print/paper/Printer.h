#pragma once

#include "foundation/texts/Texts.h"
#include "platform/Worker.h"
#include "print/paper/PaperDocument.h"
#include "print/paper/PrinterSetupDialog.h"

#include <QStringList>
#include <QTimer>

// The printers of the operating system, and the one that pages go to. The main thread uses this object;
// another thread asks the print server, so that answers come later.
class TPrinter
{
public:
    using ChangeEvent = std::function<void()>;

    // Takes the printer that the user last set up, or the usual one.
    explicit TPrinter(ChangeEvent onChange);

    const QStringList& GetPrinters() const { return m_state->printers; }
    // Tells the user why there are no printers; empty when there are some.
    const QString& GetProblem() const { return m_state->problem; }
    // The set-up names no printer as long as none is known.
    const TPaperSetup& GetSetup() const { return m_state->dialog.GetSetup(); }
    QSize GetPageSize() const { return PrintablePixels(GetSetup().layout); }
    // False while the server is asked for the paper.
    bool IsReady() const { return m_state->isReady; }

    // Takes the printer that the user has chosen, and remembers it for the next time.
    void SetPrinter(const QString& name);
    void SetOrientation(QPageLayout::Orientation orientation);
    // Shows the dialog of the system. False when the user chose nothing.
    bool Execute(QWidget* parent);

private:
    struct State
    {
        ChangeEvent onChange;
        QStringList printers;
        QString problem = Text(text::AskingPrintServer);
        TPBPrinterSetupDialog dialog{kSetupFile};
        bool isReady = false;
    };
    using Task = std::function<void(const std::stop_token&)>;
    inline static const QString kSetupFile = QStringLiteral("Config/PaperPrinter.cfg");

    void Find();
    // Makes the change in the main thread, if the object still lives. The change answers false when nothing
    // is new.
    static void Change(const std::weak_ptr<State>& weak, std::function<bool(State&)> change);

    std::shared_ptr<State> m_state = std::make_shared<State>();
    TWorker<Task> m_worker{
        QStringLiteral("PaperPrinters"), [](const Task& task, const std::stop_token& stop) { task(stop); }};
    QTimer m_retry;
};
