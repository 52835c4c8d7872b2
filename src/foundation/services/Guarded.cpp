/*
 * Sorts the exception in flight by its type: an EAbort becomes a log entry, anything else a log
 * entry and an error message.
 */
#include "foundation/services/Guarded.h"

#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "platform/Exception.h"

namespace {

void ShowAndLog(const QString& message)
{
    LogError({}, message);
    ShowMessage(message, MessageKind::Error);
}

}

void ReportException()
{
    try {
        // Throws the current exception again to learn its type. Outside a catch block there is
        // none, and this would end in std::terminate.
        throw;
    } catch (const EAbort& abort) {
        LogInformation(QStringLiteral("Abort"), abort.Message());
    } catch (const std::exception& error) {
        ShowAndLog(QString::fromUtf8(error.what()));
    } catch (...) {
        ShowAndLog(QStringLiteral("Unknown error"));
    }
}
