/*
 * Finds the files that tests read and runs the outside programs that judge them. IsFaulty splits
 * the samples, so a file found there is in either SampleFiles or FaultySampleFiles, not in both. A
 * program that can't do its work fails the running test, but the caller still gets a text back.
 */
#include "support/TestFiles.h"

#include <QDir>
#include <QDirIterator>
#include <QProcess>

#include <gtest/gtest.h>

#include <thread>

namespace {

// Leaves out notes and scripts by their endings. Sorting gives a fixed order, which the directory
// walk doesn't promise. A missing folder gives an empty list.
QStringList FilesBelow(const QString& folder)
{
    QStringList files;
    QDirIterator walk(folder, QDir::Files, QDirIterator::Subdirectories);
    while (walk.hasNext()) {
        const QString file = walk.next();
        if (!file.endsWith(".md") && !file.endsWith(".py") && !file.endsWith(".pyc")
            && !file.endsWith(".txt"))
            files << file;
    }
    files.sort();
    return files;
}

// Only the folder that directly holds the file counts: "odd/a.dcm" is faulty, "odd/more/a.dcm" and
// "odd/enhanced.dcm" are not.
bool IsFaulty(const QString& sample)
{
    const QFileInfo file(sample);
    return file.dir().dirName() == u"odd" && !file.fileName().startsWith(u"enhanced")
        && !file.fileName().startsWith(u"fraction");
}

QString PydicomFolder()
{
    return QStringLiteral("/usr/lib/python3/dist-packages/pydicom/data/test_files");
}

}

QString SampleFile(const QString& name)
{
    const QString path = QDir(QStringLiteral(KORVU_SAMPLES)).filePath(name);
    return QFile::exists(path) ? path : QString();
}

QStringList SampleFiles()
{
    QStringList files = FilesBelow(QStringLiteral(KORVU_SAMPLES));
    files.removeIf(IsFaulty);
    return files;
}

QStringList FaultySampleFiles()
{
    QStringList files = FilesBelow(QStringLiteral(KORVU_SAMPLES));
    files.removeIf([](const QString& file) { return !IsFaulty(file); });
    return files;
}

QString SourceFile(const QString& name)
{
    return QDir(QStringLiteral(KORVU_SOURCE)).filePath(name);
}

QStringList PydicomFiles()
{
    return FilesBelow(PydicomFolder());
}

QString PydicomFile(const QString& name)
{
    return QDir(PydicomFolder()).filePath(name);
}

QByteArray RunPython(const QString& program, const QStringList& arguments)
{
    // The thread writes here by reference, which works because it is joined before the return.
    QByteArray output;
    // The thread sanitizer no longer sees the locks of a thread that has started a process, and reports races
    // that are none. So the process is started by a thread that does nothing else.
    std::thread([&] {
        QProcess python;
        // The system's own interpreter: others on the path lack pydicom.
        python.start(
            QStringLiteral("/usr/bin/python3"), QStringList{"-W", "ignore", "-c", program} + arguments);
        // After two minutes the wait gives up, and the exit status is only asked of a program that
        // has ended.
        const bool ended = python.waitForFinished(120000);
        if (!ended || python.exitStatus() != QProcess::NormalExit || python.exitCode() != 0)
            ADD_FAILURE() << "Python failed: " << python.readAllStandardError().constData();
        output = python.readAllStandardOutput();
    }).join();
    return output;
}

QString DicomErrors(const QString& file)
{
    QProcess checker;
    checker.setProcessChannelMode(QProcess::MergedChannels);
    checker.start("dciodvfy", {file});
    checker.waitForFinished();
    // UnknownError is what QProcess reports as long as nothing went wrong. A checker that is
    // missing or outlasts the wait gives another value. Its exit code isn't looked at.
    EXPECT_EQ(checker.error(), QProcess::UnknownError) << "dciodvfy didn't run";
    return QString::fromUtf8(checker.readAll()).split('\n').filter("Error").join('\n');
}
