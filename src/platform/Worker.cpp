#include "platform/Worker.h"

#include <QDebug>

#include <exception>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

void PrepareWorkerThread(const QString& name, WorkerPriority priority)
{
    pthread_setname_np(pthread_self(), name.toLatin1().left(15).constData());
    // On Linux a nice value belongs to a single thread.
    if (priority == WorkerPriority::Low)
        setpriority(PRIO_PROCESS, static_cast<id_t>(syscall(SYS_gettid)), 10);
}

void ReportWorkerError(const QString& name)
{
    try {
        throw;
    } catch (const std::exception& error) {
        qWarning().noquote() << name << "-" << error.what();
    } catch (...) {
        qWarning().noquote() << name << "- unknown error";
    }
}
