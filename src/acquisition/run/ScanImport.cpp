/*
 * Turns the image files that a scanner's program left in a folder into unsaved scans for one
 * order. ImportScans lists the files through FindScans, converts each into a new unsaved scan as
 * soon as it is whole, and then moves the originals to a backup folder, also those that couldn't
 * be converted. Files that can't be moved are remembered in GetStuckImages, which ListImages
 * consults, so that they aren't taken for new images at the next search. PassOverSideFiles does
 * the like for side files without an image, which FindCompanions then leaves out.
 */
#include "acquisition/run/ScanImport.h"

#include "acquisition/images/FormerFiles.h"
#include "acquisition/images/SideFile.h"
#include "acquisition/run/ScanLog.h"
#include "data/codecs/TiffReader.h"
#include "data/items/UnsavedScans.h"
#include "export/TurnImage.h"
#include "foundation/frames/FrameHeader.h"
#include "foundation/frames/PixelRange.h"
#include "foundation/frames/SampleBits.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/ScanConfig.h"
#include "platform/Wildcards.h"

#include <QDir>

#include <thread>

namespace {

// The range of stored pixel values that an image shows first.
PixelRange MeasureWindow(const TDataset& image)
{
    PixelDescription layout;
    layout.columns = int(image.GetInt(tag::Columns));
    layout.bitsStored = int(image.GetInt(tag::BitsStored));
    layout.highBit = int(image.GetInt(tag::HighBit, layout.bitsStored - 1));
    layout.isSigned = image.GetInt(tag::PixelRepresentation) == 1;
    // Adding bits.half lifts signed values so that they fit the unsigned rows that are counted; it
    // is taken off the range again at the end.
    const SampleBits bits(layout);
    TPixelLevels levels(layout.bitsStored, true);
    std::vector<std::uint16_t> row(layout.columns);
    const auto addRows = [&](const auto* pixel) {
        // Expects the rows to follow each other without padding, with one sample for each pixel.
        for (auto rows = image.GetInt(tag::Rows); rows > 0; --rows, pixel += layout.columns) {
            std::transform(pixel, pixel + layout.columns, row.begin(),
                [&bits](int stored) { return static_cast<std::uint16_t>(bits.Value(stored) + bits.half); });
            levels.Add(row);
        }
    };
    // The image must have pixel data, as the result of Find is used unchecked. Whatever isn't
    // allocated 8 bits is read as 16.
    const char* const pixels = image.Find(tag::PixelData)->GetRawData().constData();
    if (image.GetInt(tag::BitsAllocated) == 8)
        addRows(reinterpret_cast<const std::uint8_t*>(pixels));
    else
        addRows(reinterpret_cast<const std::uint16_t*>(pixels));
    const PixelRange range =
        levels.EstimateDisplayRange({.pixelCountDivisor = ScanConfig().WindowLevelValue});
    return {range.minimum - bits.half, range.maximum - bits.half};
}

void SetWindow(TDataset& image)
{
    // The range is in stored values, but the window has to be in units after the rescale. With a
    // range of 100 to 300, slope 2 and intercept -50, the center is 200 * 2 - 50 = 350 and the
    // width 2 * 200 = 400. The intercept doesn't affect the width, a negative slope must not make
    // it negative, and an image of a single value still gets a width of 1.
    const PixelRange range = MeasureWindow(image);
    const Rescale rescale = ReadFrameFacts(image, 0).rescale;
    image.SetFloat(tag::WindowCenter, rescale.ToUnits((range.maximum + range.minimum) / 2));
    image.SetFloat(
        tag::WindowWidth, std::max(std::abs(rescale.slope) * (range.maximum - range.minimum), 1.0));
}

// Waits for a file that is still growing.
void ConvertWhenWhole(const ScannerDriver& driver, const ScanFile& file, const ScanOrder& order,
    const QString& target, const std::stop_token& stop)
{
    constexpr std::chrono::milliseconds kPause(100);
    constexpr std::chrono::seconds kSettled(1); // nobody has written for so long
    // Another computer may give a file its whole size before it writes the content. A program that was
    // started here has ended by now, or has told that its file is whole, unless it was found there before.
    const bool isFromOthers = order.scanner.program.isEmpty() || order.found == FoundImages::Doubtful;
    while (!stop.stop_requested()) {
        // Taken before the file is read and compared afterwards: a conversion counts only if
        // nobody has changed the file meanwhile. Otherwise the next round converts it again into
        // the same target.
        const FileState state(file.path);
        if (!state.modified.isValid())
            throw EAbort(QStringLiteral("It has gone."));
        const bool isSettled = state.IsOlderThan(kSettled);
        try {
            if (isSettled || !isFromOthers) {
                ConvertScan(driver, file, order, target);
                if (state == FileState(file.path))
                    return;
            }
        } catch (const Exception&) {
            // An error is final only when the file has rested for a second and is still the same.
            // A file written 0.4 seconds ago that can't be read yet is tried again every 100
            // milliseconds until then.
            if (isSettled && state == FileState(file.path))
                throw;
        }
        std::this_thread::sleep_for(kPause);
    }
    // Must throw, because the caller takes a plain return for a finished image.
    throw EAbort(QStringLiteral("Cancelled."));
}

QStringList ListImages(const ScannerDriver& driver, const QString& folder, const QString& study = {})
{
    const QDir dir(folder);
    QStringList files;
    // A file with the suffix of a side file is no image when one of the same base name is already
    // listed. With the masks *.tif and *.jpg and the side file .jpg, A.jpg is left out beside
    // A.tif but taken when it is alone. So the order of the masks matters.
    const auto belongsToAnother = [&](const QString& file) {
        return driver.sideFiles.contains(u'.' + QFileInfo(file).suffix(), Qt::CaseInsensitive)
            && std::ranges::any_of(files, [&](const QString& image) {
                   return QFileInfo(image).completeBaseName() == QFileInfo(file).completeBaseName();
               });
    };
    for (const QString& mask : driver.masks)
        for (const QString& name : folder.isEmpty() ? QStringList() : dir.entryList(QDir::Files))
            if (const QString file = dir.absoluteFilePath(name);
                MatchesMask(mask, name) && !GetStuckImages().Contain(file, study) && !belongsToAnother(file))
                files += file;
    files.sort(Qt::CaseInsensitive);
    return files;
}

}

FoundScans FindScans(
    const ScannerDriver& driver, const ScannerSetup& scanner, const QString& folder, const QString& study)
{
    WriteScanLog(QStringLiteral("Search images : %1 %2").arg(folder, driver.masks.join(u' ')));
    FoundScans found{folder, ListImages(driver, folder, study)};
    // The other folder is searched only when this one has nothing. A backup that is imported again
    // must not bring in images from elsewhere.
    if (!found.files.isEmpty() || !driver.otherFolder || IsBackup(folder))
        return found;
    const QString other = driver.otherFolder(scanner);
    return other.isEmpty() ? found : FoundScans{other, ListImages(driver, other, study)};
}

void PassOverSideFiles(const ScannerDriver& driver, const QString& folder)
{
    QStringList expected = ListImages(driver, folder);
    // Loops over a copy, since the list grows inside the loop.
    for (const QString& image : QStringList(expected))
        expected += FindCompanions(image, driver.sideFiles);
    for (const QString& image : ListImages(driver, folder, kAnyStudy)) // also those that wait for their study
        for (const QString& name : driver.sideFiles)
            if (name.startsWith(u'.'))
                expected += SideFile(image, name);
    const QDir dir(folder);
    for (const QString& name : driver.sideFiles)
        for (const QString& file : folder.isEmpty() ? QStringList() : dir.entryList(QDir::Files))
            if (MatchesMask(name.startsWith(u'.') ? u'*' + name : name, file)
                && !expected.contains(dir.absoluteFilePath(file)))
                GetFormerSideFiles().Add(dir.absoluteFilePath(file));
}

void ConvertScan(
    const ScannerDriver& driver, const ScanFile& file, const ScanOrder& order, const QString& target)
{
    const ScannedImage image = ReadImage(driver, file);
    WriteScanLog(QStringLiteral("Read Image Data: ") + file.path);
    TDataset& data = image->Data();
    driver.describe(data, order, driver);
    // Within one import only the newest file comes with an exposure; the pointer is null for the
    // others.
    if (file.exposure)
        for (const auto& [tag, value] : file.exposure->values)
            SetMakersValue(data, tag, value);
    // Measured only when neither the file nor the driver's description has brought a window.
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
        // The original stays in the scanner's folder, and the next search would otherwise import
        // it once more, perhaps for another patient.
        GetStuckImages().Add(file);
        problems += QStringLiteral("Image %1 could not be moved to the backup folder.").arg(file);
    }
    return moved;
}

ImportedScans ImportScans(
    const ScannerDriver& driver, const ScanOrder& order, const QString& folder, const std::stop_token& stop)
{
    FoundScans found = FindScans(driver, order.scanner, folder, order.study.studyInstanceUID);

    QString newest;
    // The files are sorted by name, and <= lets the later name win when two times are equal: of
    // A.tif and B.tif, both of 10:00, B.tif gets the exposure.
    for (const QString& file : found.files)
        if (newest.isEmpty() || QFileInfo(newest).lastModified() <= QFileInfo(file).lastModified())
            newest = file;
    Exposure exposure;
    if (driver.getExposure && !newest.isEmpty())
        exposure = driver.getExposure(order, newest, stop);
    ImportedScans scans{.problems = exposure.problems};
    std::vector<std::pair<QString, QString>> failed; // the file and the reason
    QStringList firstPages;                          // files of which only the first page was taken
    for (const QString& file : found.files) {
        // Declared outside the try block so that a half-written target can be deleted when the
        // conversion fails.
        QString target;
        try {
            target = NewUnsavedScan(order.database.file);
            ConvertWhenWhole(
                driver, {file, order.scanner, file == newest ? &exposure : nullptr}, order, target, stop);
            scans.files += target;
            if (CountTiffPages(file) > 1)
                firstPages += file;
        } catch (const std::exception& error) {
            QFile::remove(target);
            failed.emplace_back(file, QString::fromUtf8(error.what()));
        }
    }

    // Some programs give an image its name last.
    const auto hasGone = [](const auto& entry) { return !QFileInfo::exists(entry.first); };
    // A file that vanished during its conversion isn't reported as failed, as it probably goes on
    // under another name. If scan.tmp became 0007.tif, the further import at the end finds it.
    const bool isRenamed = std::erase_if(failed, hasGone) > 0;
    // What has gone can't be moved, and would be reported as stuck.
    found.files.removeIf([](const QString& file) { return !QFileInfo::exists(file); });

    QStringList stuck;
    const MovedScans moved = MoveAway(driver, found.files, order, stuck);
    scans.backups += moved.folder;
    // The scans made so far are thrown away, but the originals have already been moved. Their
    // folder isn't marked as taken here, so they stay available for another import.
    if (stop.stop_requested()) {
        for (const QString& file : scans.files)
            QFile::remove(file);
        return {{}, stuck};
    }
    // Names the place where the user finds the file now. For a backup that is imported again
    // nothing was moved, and moved.folder is that backup itself.
    const auto placeOf = [&](const QString& file) {
        return moved.stuck.contains(file) ? file : moved.folder + QFileInfo(file).fileName();
    };
    for (const auto& [file, reason] : failed) {
        // Added with the study this time, which FindScans also passes on when it searches.
        if (moved.stuck.contains(file))
            GetStuckImages().Add(file, order.study.studyInstanceUID);
        scans.problems += QStringLiteral("Image %1 could not be parsed: %2").arg(placeOf(file), reason);
    }
    for (const QString& file : firstPages)
        scans.problems += Text(text::OnlyFirstPages) + u' ' + placeOf(file);
    scans.problems += stuck;
    if (isRenamed) {
        // Doesn't meet the same files again: they were moved away or are known as stuck. What it
        // finds goes to a backup folder of its own, which is why there can be several.
        const ImportedScans others = ImportScans(driver, order, folder, stop);
        scans.files += others.files;
        scans.problems += others.problems;
        scans.backups += others.backups;
    }
    return scans;
}
