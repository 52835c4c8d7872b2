/*
 * Keeps the list of printers and the chosen set-up current while a worker thread asks the print
 * server. Tasks work on copies and hand their results to Change, which applies them to the shared
 * state in the main thread and then reports through onChange. Tasks hold that state weakly, so an
 * answer that comes after the object's end is dropped.
 */
#include "print/paper/Printer.h"

#include "foundation/services/Guarded.h"
#include "platform/Exception.h"
#include "print/PrintTexts.h"
#include "print/paper/PrintServer.h"

namespace {

// While there are no printers the server is asked again and again: it may come back, or somebody sets up the
// first printer.
constexpr auto kRetryTime = std::chrono::seconds(3);

}

TPrinter::TPrinter(ChangeEvent onChange)
{
    m_state->onChange = std::move(onChange);
    Find();
    m_retry.callOnTimeout([this] {
        // The idle test keeps requests from piling up while one still waits for the server.
        if (m_state->printers.isEmpty() && m_worker.IsIdle())
            Find();
    });
    m_retry.start(kRetryTime);
}

void TPrinter::Find()
{
    m_worker.Enqueue([weak = std::weak_ptr(m_state)](const std::stop_token& stop) {
        PaperPrinters found;
        QString problem;
        // The worker loads into a dialog object of its own, because the one in the state belongs
        // to the main thread.
        TPBPrinterSetupDialog dialog(kSetupFile);
        try {
            TPrintServer server(stop);
            found = server.GetPrinters();
            dialog.LoadSetup(stop);
            // The server's usual printer is asked for its paper only when the loaded set-up is
            // still the default one.
            if (dialog.GetSetupType() == SetupType::Default && !found.usual.isEmpty())
                dialog.SetSetup(server.GetUsualSetup(found.usual));
        } catch (const Exception& error) {
            problem = error.Message();
        }
        if (found.names.isEmpty() && problem.isEmpty())
            problem = Text(text::NoPaperPrinters);
        Change(weak, [=](State& state) {
            // Compared before the state is overwritten, since afterwards nothing would differ.
            const bool isNew = state.printers != found.names || state.problem != problem;
            state.printers = found.names;
            state.problem = found.names.isEmpty() ? problem : QString();
            if (state.dialog.GetSetup().printer.isEmpty()) { // else the user has already chosen one
                state.dialog.SetSetup(dialog.GetSetup());
                state.isReady = !dialog.GetSetup().printer.isEmpty();
            }
            return isNew;
        });
    });
}

void TPrinter::SetPrinter(const QString& name)
{
    if (name == GetSetup().printer)
        return;
    TPaperSetup setup{.printer = name};
    setup.layout.setOrientation(GetSetup().layout.orientation());
    // The new printer shows at once with the default A4 paper and the old orientation, and IsReady
    // stays false until the task has answered.
    m_state->dialog.SetSetup(setup);
    m_state->isReady = false;
    m_worker.Enqueue([weak = std::weak_ptr(m_state), setup](const std::stop_token& stop) mutable {
        bool isKnown = false;
        try {
            setup.layout = TPrintServer(stop).GetUsualSetup(setup.printer).layout;
            isKnown = true;
        } catch (const Exception&) {
            // The set-up keeps the paper that most printers have.
        }
        Change(weak, [setup, isKnown](State& state) mutable {
            const TPaperSetup& current = state.dialog.GetSetup();
            // A late answer is dropped when another printer has been chosen meanwhile, or when the
            // dialog has already made the set-up ready.
            if (current.printer != setup.printer || state.isReady)
                return false;
            // The orientation may have been changed during the wait, so the current one counts,
            // not the one captured with the task.
            setup.layout.setOrientation(current.layout.orientation());
            state.dialog.SetSetup(setup);
            state.isReady = true;
            // Saved only if the server told the paper, so that the assumed A4 isn't stored as the
            // printer's own.
            if (isKnown)
                Guarded([&] { state.dialog.SaveSetup(); });
            return true;
        });
    });
}

void TPrinter::SetOrientation(QPageLayout::Orientation orientation)
{
    TPaperSetup setup = GetSetup();
    setup.layout.setOrientation(orientation);
    // This neither saves the set-up nor calls onChange.
    m_state->dialog.SetSetup(setup);
}

bool TPrinter::Execute(QWidget* parent)
{
    if (!m_state->dialog.Execute(parent))
        return false;
    // The dialog gives a complete set-up, and being ready also makes a pending answer of
    // SetPrinter void.
    m_state->isReady = true;
    return true;
}

void TPrinter::Change(const std::weak_ptr<State>& weak, std::function<bool(State&)> change)
{
    RunInMainThread([weak, change = std::move(change)] {
        // The lock is taken in the main thread and keeps the state alive until onChange has
        // returned.
        if (const auto state = weak.lock(); state && change(*state))
            state->onChange();
    });
}
