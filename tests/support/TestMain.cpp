// Every test program runs with an application and a data folder of its own.

#include "foundation/services/Messages.h"

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <QTimer>

#include <gtest/gtest.h>

#ifdef __SANITIZE_THREAD__
#include <cstdarg>
#include <dlfcn.h>
#include <sched.h>
#endif

// Asked by the thread sanitizer, which can't see the locks of Qt, GLib and the database engine, nor those
// that guard the C library's time zone and the memory of its threads.
extern "C" const char* __tsan_default_suppressions()
{
    return "called_from_lib:libQt6Core.so\n"
           "called_from_lib:libQt6Gui.so\n"
           "race:libglib-2.0.so\n"
           "race:libEngine12.so\n"
           "race:tzset_internal\n"
           "race:_dl_deallocate_tls\n";
}

// What the database's own client library keeps to its end is no fault of the program, nor are the texts that
// the print system's library loses while it reads what a printer can do.
extern "C" const char* __lsan_default_suppressions()
{
    return "leak:libfbclient\nleak:libEngine12\nleak:_ppdCacheCreateWithPPD\n";
}

#ifdef __SANITIZE_THREAD__
// Tests start other programs while they have threads.
extern "C" const char* __tsan_default_options()
{
    return "die_after_fork=0";
}

// Qt starts programs by it. A child that shares the parent's memory would switch the thread sanitizer off for
// the thread that starts it, whose locks it then misses: it would report races that are none.
extern "C" int clone(int (*run)(void*), void* stack, int flags, void* argument, ...) noexcept
{
    static const auto next = reinterpret_cast<decltype(&clone)>(dlsym(RTLD_NEXT, "clone"));
    va_list more;
    va_start(more, argument);
    void* const parent = va_arg(more, void*);
    void* const storage = va_arg(more, void*);
    void* const child = va_arg(more, void*);
    va_end(more);
    return next(run, stack, flags & ~CLONE_VM, argument, parent, storage, child);
}
#endif

namespace {

// Each test finds the program as it starts, whatever ran before it.
class FreshStart : public testing::EmptyTestEventListener
{
public:
    explicit FreshStart(const QString& dataFolder)
        : m_dataFolder(dataFolder)
    {
    }

private:
    void OnTestStart(const testing::TestInfo&) override
    {
        // Who closed the last window asked the application to end: no dialog would wait for its user any
        // more.
        QTimer::singleShot(0, [] { QCoreApplication::exit(); });
        QCoreApplication::exec();
        RemoveSettings();
        // Tests run side by side, and beside a workstation: none receives images at its port.
        QFile receiver(m_dataFolder.filePath(QStringLiteral("DicomService.ini")));
        if (!receiver.open(QFile::WriteOnly) || receiver.write("[DICOM]\nServerPort=0\n") < 0)
            qFatal("can't write to the data folder");
    }
    void RemoveSettings()
    {
        for (const QString& file : m_dataFolder.entryList(QDir::Files | QDir::Hidden))
            m_dataFolder.remove(file);
        for (const char* folder : {"Config", "Hanging Protocols"})
            QDir(m_dataFolder.filePath(QLatin1String(folder))).removeRecursively();
    }

    QDir m_dataFolder;
};

}

int main(int argc, char* argv[])
{
    testing::InitGoogleTest(&argc, argv);
    const QTemporaryDir dataFolder;
    qputenv("KORVU_DATA", dataFolder.path().toUtf8());
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    const TMessageAnswers nobody; // a message must not wait for a user
    testing::UnitTest::GetInstance()->listeners().Append(new FreshStart(dataFolder.path()));
    return RUN_ALL_TESTS();
}
