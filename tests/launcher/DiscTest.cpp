/*
 * Runs the programs of the build as separate processes and judges them by exit code, output and
 * the files they leave. The first test installs the build into a temporary folder and lets ldd
 * name the libraries that the programs of the CD folder ask for. The other two start the
 * workstation straight from the build folder, once beside a bogus library and once with a
 * temporary folder as its home.
 */
#include <QDir>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// Waits without a limit for the program to end. An exit code other than 0 fails the test with the
// error output as its text, but what was printed is still returned.
QString OutputOf(const QString& program, const QStringList& arguments)
{
    QProcess process;
    process.start(program, arguments);
    process.waitForFinished(-1);
    EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardError().toStdString();
    return QString::fromUtf8(process.readAllStandardOutput());
}

}

TEST(Disc, IsInstalledBesideTheWorkstationWithWhatItsProgramsNeed)
{
    const QTemporaryDir installed;
    OutputOf("cmake", {"--install", KORVU_BUILD, "--prefix", installed.path()});
    // The canonical path follows links, so CD is looked for beside the real program even if bin
    // holds only a link to it.
    const QFileInfo workstation(QFileInfo(installed.filePath("bin/korvu-workstation")).canonicalFilePath());
    const QDir folder(workstation.dir().filePath("CD"));
    // From a line like "libz.so.1 => /lib/libz.so.1" this takes "libz.so.1"; lines without an
    // arrow are passed over.
    const QRegularExpression library("^\\s*(lib[^ ]+) => ", QRegularExpression::MultilineOption);
    const QRegularExpression common("^lib(c|m|gcc_s|stdc\\+\\+|resolv|dl|rt|pthread)\\.so");
    int count = 0;
    for (const char* program : {"Olvendo", "program/korvu-workstation", "program/platforms/libqxcb.so"})
        for (const auto& match : library.globalMatch(OutputOf("ldd", {folder.filePath(program)}))) {
            const QString name = match.captured(1);
            ++count;
            EXPECT_TRUE(
                common.match(name).hasMatch() || QFile::exists(folder.filePath("program/lib/" + name)))
                << program << " needs " << name.toStdString();
        }
    // Without a least number the loop would also pass if no line of ldd matched.
    EXPECT_GT(count, 50);
    for (const char* file : {"viewer", "readme.txt", "program/data/DicomService.ini",
             "program/iconengines/libqsvgicon.so", "program/icons.rcc"})
        EXPECT_TRUE(QFile::exists(folder.filePath(file))) << file;
}

TEST(Workstation, TakesNoLibraryFromTheFolderInWhichItIsStarted)
{
    const QTemporaryDir folder;
    QFile library(folder.filePath("libsodium.so.23")); // whoever loads it fails
    ASSERT_TRUE(library.open(QFile::WriteOnly) && library.write("no library") > 0);
    library.close();
    // The exit code checked in OutputOf is the whole test: a loader that picked up the bogus file
    // would end the program with an error.
    OutputOf("env", {"-C", folder.path(), KORVU_BUILD "/korvu-workstation", "--version"});
}

TEST(Workstation, KeepsItsImagesFromOtherAccountsOfTheComputer)
{
    const QTemporaryDir home;
    QProcess program;
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.remove("KORVU_DATA");
    for (const char* name : {"HOME", "XDG_DATA_HOME", "XDG_RUNTIME_DIR"})
        environment.insert(name, home.path());
    program.setProcessEnvironment(environment);
    program.start(KORVU_BUILD "/korvu-workstation");
    const QDir data(home.filePath("korvu-workstation"));
    // Each turn gives the program 50 ms; if it ends early without the file, the loop ends too and
    // the assertion below reports it.
    while (!data.exists("LANGUAGE.DAT") && !program.waitForFinished(50))
        ;
    program.kill();
    program.waitForFinished();
    ASSERT_TRUE(data.exists("LANGUAGE.DAT"));
    EXPECT_FALSE(QFile::permissions(data.path()) & (QFile::ReadGroup | QFile::ExeGroup | QFile::ExeOther));
}
