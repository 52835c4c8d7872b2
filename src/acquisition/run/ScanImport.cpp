#include "acquisition/run/ScanImport.h"

#include "acquisition/images/SideFile.h"
#include "acquisition/run/ScanLog.h"
#include "export/TurnImage.h"
#include "foundation/frames/PixelRange.h"
#include "frame/config/exchange/ScanConfig.h"
#include "import/UnsavedScans.h"
#include "platform/Wildcards.h"

#include <QDir>

#include <thread>

namespace {

std::vector<std::uint16_t> Widen(const QByteArray& bytes)
{
    return {reinterpret_cast<const std::uint8_t*>(bytes.begin()),
        reinterpret_cast<const std::uint8_t*>(bytes.end())};
}

PixelRange MeasureWindow(const TDataset& image)
{
    const QByteArray& pixels = image.Find(tag::PixelData)->GetRawData();
    const std::size_t count = image.GetInt(tag::Rows) * image.GetInt(tag::Columns);
    TPixelLevels levels(int(image.GetInt(tag::BitsStored)), true);
    if (image.GetInt(tag::BitsAllocated) == 8)
        levels.Add(std::span<const std::uint16_t>(Widen(pixels)).first(count));
    else
        levels.Add({reinterpret_cast<const std::uint16_t*>(pixels.constData()), count});
    return levels.EstimateDisplayRange({.pixelCountDivisor = ScanConfig().WindowLevelValue});
}

void SetWindow(TDataset& image)
{
    const PixelRange range = MeasureWindow(image);
    image.SetFloat(tag::WindowCenter, (range.maximum + range.minimum) / 2);
    image.SetFloat(tag::WindowWidth, std::max(range.maximum - range.minimum, 1));
}

// The size of a file and its age tell whether somebody still writes it.
struct FileState
{
    explicit FileState(const QString& path)
        : size(QFileInfo(path).size())
        , modified(QFileInfo(path).lastModified())
    {
    }
    bool IsOlderThan(std::chrono::milliseconds age) const
    {
        return std::abs(modified.msecsTo(QDateTime::currentDateTime())) >= age.count();
    }
    bool operator==(const FileState&) const = default;

    qint64 size;
    QDateTime modified;
};

// Waits for a file that is still growing.
void ConvertWhenWhole(const ScannerDriver& driver, const ScanFile& file, const ScanOrder& order,
    const QString& target, const std::stop_token& stop)
{
    constexpr std::chrono::milliseconds kPause(100);
    constexpr std::chrono::seconds kSettled(1); // nobody has written for so long
    // Others may give it its whole size first. A program that was started here has ended, or says it is
    // whole.
    const bool isFromOthers = order.scanner.program.isEmpty();
    while (!stop.stop_requested()) {
        const FileState state(file.path);
        const bool isSettled = state.IsOlderThan(kSettled);
        try {
            if (isSettled || !isFromOthers) {
                ConvertScan(driver, file, order, target);
                if (state == FileState(file.path))
                    return;
            }
        } catch (const Exception&) {
            if (isSettled && state == FileState(file.path))
                throw;
        }
        std::this_thread::sleep_for(kPause);
    }
    throw EAbort(QStringLiteral("Cancelled."));
}

// Images that couldn't be moved away have come to their patient already, and mustn't come to the next one.
class StuckFiles
{
public:
    void Add(const QString& path)
    {
        const std::lock_guard lock(m_mutex);
        m_files.insert_or_assign(path, FileState(path));
    }
    bool Contain(const QString& path) const
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_files.find(path);
        return found != m_files.end() && found->second == FileState(path);
    }

private:
    mutable std::mutex m_mutex;
    std::map<QString, FileState> m_files;
};

StuckFiles& GetStuckFiles()
{
    static StuckFiles files;
    return files;
}

QStringList ListImages(const ScannerDriver& driver, const QString& folder)
{
    const QDir dir(folder);
    QStringList files;
    const auto belongsToAnother = [&](const QString& file) {
        return driver.sideFiles.contains(u'.' + QFileInfo(file).suffix(), Qt::CaseInsensitive)
            && std::ranges::any_of(files, [&](const QString& image) {
                   return QFileInfo(image).completeBaseName() == QFileInfo(file).completeBaseName();
               });
    };
    for (const QString& mask : driver.masks)
        for (const QString& name : folder.isEmpty() ? QStringList() : dir.entryList(QDir::Files))
            if (const QString file = dir.absoluteFilePath(name);
                MatchesMask(mask, name) && !GetStuckFiles().Contain(file) && !belongsToAnother(file))
                files += file;
    files.sort(Qt::CaseInsensitive);
    return files;
}

}

FoundScans FindScans(const ScannerDriver& driver, const ScannerSetup& scanner, const QString& folder)
{
    WriteScanLog(QStringLiteral("Search images : %1 %2").arg(folder, driver.masks.join(u' ')));
    FoundScans found{folder, ListImages(driver, folder)};
    if (!found.files.isEmpty() || !driver.otherFolder || IsBackup(folder))
        return found;
    const QString other = driver.otherFolder(scanner);
    return other.isEmpty() ? found : FoundScans{other, ListImages(driver, other)};
}

void ConvertScan(
    const ScannerDriver& driver, const ScanFile& file, const ScanOrder& order, const QString& target)
{
    const ScannedImage image = ReadImage(driver, file);
    WriteScanLog(QStringLiteral("Read Image Data: ") + file.path);
    TDataset& data = image->Data();
    driver.describe(data, order, driver);
    if (file.exposure)
        for (const auto& [tag, value] : file.exposure->values)
            SetMakersValue(data, tag, value);
    if (!data.HasValue(tag::WindowWidth))
        SetWindow(data);
    TurnImage(data, Orientation(ScanConfig().RotateImage));
    image->SaveToFile(target);
}

MovedScans MoveAway(
    const ScannerDriver& driver, const QStringList& images, const ScanOrder& order, QStringList& problems)
{
    MovedScans moved = MoveToBackup(driver, images, order);
    for (const QString& file : moved.stuck) {
        GetStuckFiles().Add(file);
        problems += QStringLiteral("Image %1 could not be moved to the backup folder.").arg(file);
    }
    return moved;
}

ImportedScans ImportScans(
    const ScannerDriver& driver, const ScanOrder& order, const QString& folder, const std::stop_token& stop)
{
    const FoundScans found = FindScans(driver, order.scanner, folder);

    Exposure exposure;
    if (driver.getExposure && !found.files.isEmpty())
        exposure = driver.getExposure(order, found.folder, stop);
    ImportedScans scans{.problems = exposure.problems};
    std::vector<std::pair<QString, QString>> failed; // the file and the reason
    QString newest;
    for (const QString& file : found.files)
        if (newest.isEmpty() || QFileInfo(newest).lastModified() <= QFileInfo(file).lastModified())
            newest = file;
    for (const QString& file : found.files) {
        QString target;
        try {
            target = NewUnsavedScan(order.database.file);
            ConvertWhenWhole(
                driver, {file, order.scanner, file == newest ? &exposure : nullptr}, order, target, stop);
            scans.files += target;
        } catch (const std::exception& error) {
            QFile::remove(target);
            failed.emplace_back(file, QString::fromUtf8(error.what()));
        }
    }

    QStringList stuck;
    const MovedScans moved = MoveAway(driver, found.files, order, stuck);
    if (stop.stop_requested()) {
        for (const QString& file : scans.files)
            QFile::remove(file);
        return {{}, stuck};
    }
    for (const auto& [file, reason] : failed) {
        const QString place = moved.stuck.contains(file) ? file : moved.folder + QFileInfo(file).fileName();
        scans.problems += QStringLiteral("Image %1 could not be parsed: %2").arg(place, reason);
    }
    scans.problems += stuck;
    return scans;
}
