/*
 * Finds out in a second thread whether the print server answers, while the main thread shows a
 * window that can be cancelled, and turns a failed print request into an exception.
 */
#include "frame/link/SystemPrinters.h"

#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/gui/WindowSize.h"
#include "frame/link/PrintServerConnection.h"

#include <QProgressDialog>
#include <QTimer>

#include <cups/cups.h>

#include <future>
#include <thread>

using namespace std::chrono_literals;

bool AskPrintServer(QWidget* parent)
{
    std::promise<bool> promise;
    std::future<bool> answer = promise.get_future();
    // Declared after the promise, so that the thread is joined before the promise goes. Its
    // destructor also requests the stop, which ends a question that the user no longer waits for.
    const std::jthread question([&promise](const std::stop_token& stop) {
        try {
            const TPrintServerConnection connection(stop);
            promise.set_value(true);
        } catch (const EPrintServerHangs&) {
            promise.set_exception(std::current_exception());
        } catch (const Exception&) {
            promise.set_value(false);
        }
    });
    const auto isThere = [&](std::chrono::milliseconds limit) {
        return answer.wait_for(limit) == std::future_status::ready;
    };
    // An answer within 100 ms brings up no window.
    if (!isThere(100ms)) {
        QProgressDialog waiting(Text(text::AskingPrintServer), Text(text::Cancel), 0, 0, parent);
        waiting.setWindowTitle(Text(text::Print));
        waiting.setWindowModality(Qt::ApplicationModal);
        ResizeToTexts(waiting, {420, 110});
        QTimer watch;
        watch.callOnTimeout([&] {
            if (isThere({}))
                waiting.accept();
        });
        watch.start(50ms);
        if (waiting.exec() != QDialog::Accepted)
            throw EAbort(QStringLiteral("The user didn't wait for the print server."));
    }
    return answer.get();
}

void RequirePrintJob()
{
    // Statuses up to this one mean success. The library keeps the last one per thread, so this
    // must run in the thread that printed.
    if (cupsLastError() > IPP_STATUS_OK_EVENTS_COMPLETE)
        throw Exception(Text(text::PagesNotPrinted).arg(QString::fromUtf8(cupsLastErrorString())));
}
