#pragma once

#include "foundation/texts/Texts.h"
#include "platform/Worker.h"
#include "print/paper/PaperDocument.h"
#include "print/paper/PrinterSetupDialog.h"

#include <QStringList>
#include <QTimer>

// The printers of the operating system, and the one that pages go to. Main thread: the print server is asked
// in another, so its answers come later.
class TPrinter
{
public:
    using ChangeEvent = std::function<void()>;

    // Takes the printer that the user last set up, or the usual one.
    explicit TPrinter(ChangeEvent onChange);

    const QStringList& GetPrinters() const { return m_state->printers; }
    // Why there are none, for the user; else empty.
    const QString& GetProblem() const { return m_state->problem; }
    // Without a printer as long as none is known.
    const TPaperSetup& GetSetup() const { return m_state->dialog.GetSetup(); }
    QSize GetPageSize() const { return PrintablePixels(GetSetup().layout); }
    // False while the server is asked for the paper.
    bool IsReady() const { return m_state->isReady; }

    // As the user chose it, who finds it again the next time.
    void SetPrinter(const QString& name);
    void SetOrientation(QPageLayout::Orientation orientation);
    // The dialog of the system. False when the user chose nothing.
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
    // In the main thread, as long as the object lives. False when nothing is new.
    static void Change(const std::weak_ptr<State>& weak, std::function<bool(State&)> change);

    std::shared_ptr<State> m_state = std::make_shared<State>();
    TWorker<Task> m_worker{
        QStringLiteral("PaperPrinters"), [](const Task& task, const std::stop_token& stop) { task(stop); }};
    QTimer m_retry;
};
