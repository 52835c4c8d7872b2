#include "print/paper/Printer.h"

#include "platform/Exception.h"
#include "print/paper/PrintServer.h"

TPrinter::TPrinter(ChangeEvent onChange)
{
    m_state->onChange = std::move(onChange);
    Refresh();
    m_worker.Enqueue(
        [weak = std::weak_ptr(m_state), dialog = m_state->dialog](const std::stop_token& stop) mutable {
            dialog.LoadSetup(stop);
            if (dialog.GetSetupType() == SetupType::Default) {
                TPrintServer server(stop);
                if (const QString usual = server.GetPrinters().usual; !usual.isEmpty())
                    dialog.SetSetup(server.GetUsualSetup(usual));
            }
            Change(weak, [dialog](State& state) {
                if (!state.dialog.GetSetup().printer.isEmpty())
                    return; // the user was quicker
                state.dialog.SetSetup(dialog.GetSetup());
                state.isReady = !dialog.GetSetup().printer.isEmpty();
            });
        });
}

void TPrinter::Refresh()
{
    m_worker.Enqueue([weak = std::weak_ptr(m_state)](const std::stop_token& stop) {
        Change(weak,
            [printers = TPrintServer(stop).GetPrinters().names](State& state) { state.printers = printers; });
    });
}

void TPrinter::SetPrinter(const QString& name)
{
    if (name == GetSetup().printer)
        return;
    TPaperSetup setup{.printer = name};
    setup.layout.setOrientation(GetSetup().layout.orientation());
    m_state->dialog.SetSetup(setup);
    m_state->isReady = false;
    m_worker.Enqueue([weak = std::weak_ptr(m_state), setup](const std::stop_token& stop) mutable {
        try {
            setup.layout = TPrintServer(stop).GetUsualSetup(setup.printer).layout;
        } catch (const Exception&) {
            // Then it gets the paper that most have.
        }
        Change(weak, [setup](State& state) mutable {
            const TPaperSetup& current = state.dialog.GetSetup();
            if (current.printer != setup.printer || state.isReady)
                return;
            setup.layout.setOrientation(current.layout.orientation());
            state.dialog.SetSetup(setup);
            state.isReady = true;
        });
    });
}

void TPrinter::SetOrientation(QPageLayout::Orientation orientation)
{
    TPaperSetup setup = GetSetup();
    setup.layout.setOrientation(orientation);
    m_state->dialog.SetSetup(setup);
}

bool TPrinter::Execute(QWidget* parent)
{
    if (!m_state->dialog.Execute(parent))
        return false;
    m_state->isReady = true;
    return true;
}

void TPrinter::Change(const std::weak_ptr<State>& weak, std::function<void(State&)> change)
{
    RunInMainThread([weak, change = std::move(change)] {
        if (const auto state = weak.lock()) {
            change(*state);
            state->onChange();
        }
    });
}
