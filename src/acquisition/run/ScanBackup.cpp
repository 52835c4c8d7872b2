/*
 * Moves the files that a scan left into a numbered backup folder and reads such folders back.
 * MoveToBackup takes the next folder that isn't waiting, empties it, moves the images with their
 * companions and then writes two small files there. Waiting.txt reserves the folder until
 * MarkAsTaken deletes it; FindFreeBackup looks at nothing else to tell whether a folder may be
 * used again. Patient.txt is what ReadBackup and ListBackups go by, so a folder without it isn't
 * listed.
 */
#include "acquisition/run/ScanBackup.h"

#include "acquisition/images/FormerFiles.h"
#include "acquisition/images/SideFile.h"
#include "foundation/files/FileUtilities.h"
#include "frame/config/exchange/ScanConfig.h"
#include "platform/AnsiText.h"
#include "platform/ValueText.h"
#include "platform/Wildcards.h"

#include <QDir>
#include <QRegularExpression>

namespace {

const QString kPatientFile = QStringLiteral("Patient.txt");
const QString kWaitingFile = QStringLiteral("Waiting.txt"); // while no patient has got the images
// BackupFolder pads the number to two digits and IsBackup accepts exactly two, so no higher number
// would be recognised as a backup.
constexpr int kMostBackups = 99;

// Moves a file, also to another disk, and keeps its time: that tells which image was the last.
bool Move(const QString& source, const QString& target)
{
    if (RenameFile(source, target))
        return true;
    const QDateTime time = QFileInfo(source).lastModified();
    if (!CopyFileOver(source, target))
        return false;
    // Qt sets the time only of an open file, and Append opens the copy without emptying it. When
    // this fails, the move still counts.
    if (QFile copy(target); copy.open(QFile::Append))
        copy.setFileTime(time, QFile::FileModificationTime);
    return QFile::remove(source);
}

void WritePatientFile(const QString& folder, const ScanOrder& order)
{
    // ReadBackup finds these by their position, so the order of the four lines must stay.
    const QStringList lines{order.patient.patientName, order.patient.patientID, order.study.accessionNumber,
        QDateTime::currentDateTime().toString(kDateTimeFormat)};
    WriteTextFile(folder + kPatientFile, lines);
}

// The folders are used in turn. Further ones follow when images wait in all of them.
std::optional<int> FindFreeBackup()
{
    const auto isFree = [](int number) { return !QFileInfo::exists(BackupFolder(number) + kWaitingFile); };
    const int count = ScanConfig().MaxBackup;
    // When NextBackup gives no number, the search ends at once without a folder. With a MaxBackup
    // of 10, up to ten numbers are tried here, and then 11 to 99 in order below.
    for (int tries = 0; tries < count; ++tries)
        if (const std::optional<int> number = TScanConfig::NextBackup(); !number || isFree(*number))
            return number;
    for (int number = count + 1; number <= kMostBackups; ++number)
        if (isFree(number))
            return number;
    return {};
}
}

QStringList FindCompanions(const QString& image, const QStringList& names)
{
    const QDir folder = QFileInfo(image).dir();
    QStringList found;
    for (const QString& name : names)
        if (name.startsWith(u'.'))
            found += SideFile(image, name);
        else
            for (const QString& file : folder.entryList(QDir::Files))
                if (MatchesMask(name, file))
                    found += folder.filePath(file);
    // A mask may match the image itself, and a name that was built from a suffix needn't exist on
    // the disk.
    found.removeIf([&](const QString& file) {
        return file == image || !QFileInfo(file).isFile() || GetFormerSideFiles().Contain(file);
    });
    return found;
}

QString BackupFolder(int number)
{
    // Callers append file names directly, hence the slash at the end: 7 gives ScanBackup07/.
    return QStringLiteral("%1/ScanBackup%2/")
        .arg(QDir(ScanConfig().ImageBackupPath).absolutePath())
        .arg(number, 2, 10, QChar(u'0'));
}

bool IsBackup(const QString& folder)
{
    static const QRegularExpression name(QStringLiteral("^ScanBackup\\d\\d$"));
    const QDir dir(QDir(folder).absolutePath());
    // A folder of that name elsewhere doesn't count. Canonical paths make the comparison hold when
    // one of them leads through a link.
    return name.match(dir.dirName()).hasMatch()
        && QFileInfo(dir.filePath(QStringLiteral(".."))).canonicalFilePath()
        == QFileInfo(ScanConfig().ImageBackupPath).canonicalFilePath();
}

std::optional<ScanBackup> ReadBackup(const QString& folder)
{
    QFile file(ResolvePath(folder + kPatientFile));
    if (!file.open(QFile::ReadOnly))
        return {};
    QStringList lines = DecodeText(file.readAll()).split(u'\n');
    // A shorter file gives empty fields instead of an access past the end; further lines are
    // dropped.
    lines.resize(4);
    for (QString& line : lines)
        line = line.trimmed();
    const QDateTime written = QFileInfo(file).lastModified();
    return ScanBackup{
        folder, lines[0], lines[1], lines[2], DateTimeFromText(lines[3]).value_or(written), written};
}

std::vector<ScanBackup> ListBackups()
{
    std::vector<ScanBackup> backups;
    // Goes beyond MaxBackup, because FindFreeBackup may have used higher numbers.
    for (int number = 1; number <= kMostBackups; ++number)
        if (auto backup = ReadBackup(BackupFolder(number)))
            backups.push_back(std::move(*backup));
    std::ranges::sort(backups, std::greater(),
        [](const ScanBackup& backup) { return std::pair(backup.time, backup.written); });
    return backups;
}

MovedScans MoveToBackup(const ScannerDriver& driver, const QStringList& images, const ScanOrder& order)
{
    if (images.isEmpty())
        return {};
    const QString source = QFileInfo(images.first()).path() + u'/';
    if (IsBackup(source))
        return {source, {}};
    const std::optional<int> number = FindFreeBackup();
    const QString target = BackupFolder(number.value_or(0));
    // Without a number, target names folder 0 merely to have a value, and nothing may be deleted
    // there. All images are then reported as stuck.
    if (number)
        QDir(target).removeRecursively();
    if (!number || !QDir().mkpath(target))
        return {source, images};

    MovedScans moved{target, {}};
    for (const QString& image : images) {
        const QStringList companions = FindCompanions(image, driver.sideFiles);
        const QStringList leftovers = FindCompanions(image, driver.leftovers);
        // An image that can't be moved keeps its companions and leftovers beside it.
        if (!Move(image, target + QFileInfo(image).fileName())) {
            moved.stuck += image;
            continue;
        }
        for (const QString& file : companions)
            Move(file, target + QFileInfo(file).fileName());
        for (const QString& file : leftovers)
            QFile::remove(file);
    }
    try {
        // Comes before the patient file, so that the folder is reserved even if writing that one
        // fails. When every image is stuck, the folder has none to protect and stays free.
        if (moved.stuck.size() < images.size())
            WriteTextFile(target + kWaitingFile, {});
        WritePatientFile(target, order);
    } catch (const Exception&) {
        // The images are worth more than the file that names them.
    }
    return moved;
}

void MarkAsTaken(const QString& folder)
{
    if (IsBackup(folder)) // not when the images couldn't be moved
        QFile::remove(folder + kWaitingFile);
}
