#include <QDir>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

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
    const QFileInfo workstation(QFileInfo(installed.filePath("bin/korvu-workstation")).canonicalFilePath());
    const QDir folder(workstation.dir().filePath("CD"));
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
    EXPECT_GT(count, 50);
    for (const char* file : {"viewer", "readme.txt", "program/data/DicomService.ini",
             "program/iconengines/libqsvgicon.so", "program/icons.rcc"})
        EXPECT_TRUE(QFile::exists(folder.filePath(file))) << file;
}
