/*
 * Scans a folder, imports the files found or sends them to a station, each as a job that a worker
 * thread carries out. Start gives a job its own stop token and queues it, and Run executes it and
 * turns exceptions into log lines. A scan leaves its result in the state, where Import and Send
 * pick it up at the moment they are called. The state is shared between the worker and the owner
 * under one mutex; jobs write progress and log lines to it, and TakeState hands them out. During
 * an import, FolderStore stores file by file and counts the outcomes for the closing summary.
 */
#include "import/DirectoryJob.h"

#include "data/codecs/LegacyCompressedFile.h"
#include "database/records/Stations.h"
#include "database/store/Companions.h"
#include "foundation/dicom/DicomException.h"
#include "foundation/files/TextFileWriter.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "import/DicomConversion.h"
#include "import/ImportTexts.h"
#include "interfaces/DataBase.h"
#include "network/services/StoreImages.h"
#include "platform/Drive.h"

#include <QDir>
#include <QFileInfo>
#include <QLocale>

namespace {

// 200 << 20 makes 209,715,200 and still fits the int in which it is calculated; 2048 << 20 would
// not.
constexpr std::int64_t kLeastSpace = 200 << 20;     // an import ends before less is left
constexpr std::int64_t kUsualReserve = 250'000'000; // a scan warns when less would be left

QString LogFile()
{
    return DataPath(kLogFolder) + QStringLiteral("/DirImport.log");
}

// A large log gets the first free number, and a new one begins.
void WriteLogLine(const QString& line)
{
    constexpr qint64 kMostBytes = 10 << 20;
    constexpr int kMostLogs = 99;
    const QFileInfo file(LogFile());
    QDir().mkpath(file.path());
    // A log that doesn't exist yet has the size 0 and is simply begun. The size is tested before
    // the line is added, so a log can exceed the limit by its last line. When all 99 names are
    // taken, nothing is renamed and the line goes to the large log.
    if (file.size() > kMostBytes)
        for (int i = 1; i <= kMostLogs; ++i) {
            const QString name = file.path() + QStringLiteral("/DirImport(%1).log").arg(i);
            if (!QFileInfo::exists(name)) {
                QFile::rename(file.filePath(), name);
                break;
            }
        }
    TTextFileWriter::AppendTimedLine(file.filePath(), line);
}

// Companions come along with their images, and the directory of a disc is no image.
bool IsImageCandidate(const FoundFile& file)
{
    // The whole name is compared, in any case of letters: "dicomdir" is left out, while
    // "DICOMDIR.bak" passes this test.
    const QString name = QFileInfo(file.path).fileName();
    return name.compare(QLatin1String("DICOMDIR"), Qt::CaseInsensitive) != 0 && !IsCompanionFile(file.path);
}

// A file can count more than once: one that is expanded, found damaged and stored adds to
// Compressed, Damaged and Imported, and one that can't be expanded adds to Compressed, NotExpanded
// and Failed. The counts therefore don't have to add up to the number of files. Cancelled is not
// set per file but worked out at the end of the import.
enum class Outcome
{
    Imported,
    Damaged, // and imported all the same
    Skipped,
    Failed,
    Cancelled,
    Compressed,
    NotExpanded
};
// The summary is logged in this order. An outcome without an entry here would be counted but not
// reported.
constexpr std::pair<Outcome, const char*> kSummary[] = {
    {Outcome::Imported, " File(s) imported."},
    {Outcome::Damaged, " File(s) of them damaged."},
    {Outcome::Skipped, " File(s) skipped (SOPInstanceUID already exists)."},
    {Outcome::Failed, " File(s) failed."},
    {Outcome::Cancelled, " File(s) canceled."},
    {Outcome::Compressed, " File(s) compressed."},
    {Outcome::NotExpanded, " File(s) decompressing failed."},
};

// What the reader found in the place of a header tells nobody that a photo is a photo.
QString DescribeUnreadable(const QString& file, const EDicomException& error)
{
    return CanBeConverted(file) ? QStringLiteral("No DICOM file: \"Open files...\" adds it to a patient.")
                                : QStringLiteral("Damaged, or no DICOM file: ") + error.Message();
}

// Names the patient from the store's latest result, so it has to be called before the next file is
// stored. The path is passed in because an expanded file is stored under another name than the
// source.
QString DescribeLast(const IDBStore& store, const QString& file)
{
    const TUIDSet& last = store.GetResult();
    // All three texts go in with one call of arg. With chained calls, a "%2" inside a patient's
    // name would be taken for a place to fill.
    return QStringLiteral("\"%1\"/\"%2\"  Source: \"%3\"")
        .arg(last.GetPatientName(), last.GetPatientID(), file);
}

// Stores files one by one, in the database that is on display when it begins.
class FolderStore
{
public:
    using LogFunction = std::function<void(const QString&)>;

    FolderStore(bool expandsFiles, LogFunction log)
        : m_store(GetDataBase()->OpenStore(GetApplication()->GetDatabaseFile()))
        , m_expandsFiles(expandsFiles)
        , m_log(std::move(log))
    {
    }

    void Store(const QString& file);

    // Reading a missing outcome through the index operator creates it with 0, which the summary
    // relies on.
    std::map<Outcome, std::int64_t> counts;

private:
    void StoreImage(const QString& file);

    const std::unique_ptr<IDBStore> m_store;
    const bool m_expandsFiles;
    const LogFunction m_log;
};

void FolderStore::Store(const QString& file)
{
    // Failed is the default: a handler below that doesn't set another outcome leaves the file
    // counted as failed, and the import goes on with the next one.
    Outcome outcome = Outcome::Failed;
    try {
        StoreImage(file);
        if (m_store->GetResult().isDamaged) {
            m_log(
                QStringLiteral("Damaged - a part of the image is missing.  ") + DescribeLast(*m_store, file));
            // Counted in addition to Imported, which follows below for damaged files too.
            ++counts[Outcome::Damaged];
        } else {
            // Goes straight to the log file and not through m_log, so successes don't fill the
            // lines that the owner displays.
            WriteLogLine(QStringLiteral("\"%1\" was imported successfully.").arg(file));
        }
        outcome = Outcome::Imported;
    } catch (const EDBStoreUnavailable&) {
        // Passes through ImportFiles up to Run, which logs the error; the summary and the time are
        // then not written.
        throw; // the next files would fare no better
    } catch (const EDBStoreSOPInstanceOfAnother& error) {
        // This handler stands before the one for an instance that already exists, since the first
        // match wins: the file has to count as failed, not as skipped.
        m_log(QStringLiteral("Failed - %1  %2").arg(error.Message(), DescribeLast(*m_store, file)));
    } catch (const EDBStoreSOPInstanceAlreadyExists&) {
        m_log(QStringLiteral("SOPInstanceUID exists - ") + DescribeLast(*m_store, file));
        outcome = Outcome::Skipped;
    } catch (const EDicomException& error) {
        m_log(QStringLiteral("Failed - %1  %2")
                  .arg(DescribeUnreadable(file, error), DescribeLast(*m_store, file)));
    } catch (const std::exception& error) {
        m_log(QStringLiteral("Failed - %1  %2")
                  .arg(QString::fromUtf8(error.what()), DescribeLast(*m_store, file)));
    }
    ++counts[outcome];
}

void FolderStore::StoreImage(const QString& file)
{
    if (!m_expandsFiles || !TLegacyCompressedFile::IsCompressedFile(file)) {
        try {
            m_store->Store(file);
        } catch (const EDBStoreSOPInstanceOfAnother&) {
            // Rethrown before the next handler can take it, so no companions are copied beside an
            // image that isn't this one.
            throw;
        } catch (const EDBStoreSOPInstanceAlreadyExists&) {
            CopyCompanionFiles(file, m_store->GetResult().storagePath); // an earlier import was cut short
            throw;
        }
    } else {
        // Counted before the attempt, so files that can't be expanded are included.
        ++counts[Outcome::Compressed];
        TLegacyCompressedFile compressed(file);
        compressed.Decompress();
        if (compressed.GetResultFileName().isEmpty()) {
            ++counts[Outcome::NotExpanded];
            throw EAbort(QStringLiteral("The file is compressed in a format that can't be expanded here."));
        }
        m_store->Store(compressed.GetResultFileName());
    }
    // The companions are looked for beside the original file, even when an expanded copy of it was
    // stored.
    CopyCompanionFiles(file, m_store->GetResult().storagePath);
}

}

// Divides by 1024 until the number is below that or the units run out: 1536 gives 1.50 KB, and 2
// to the power of 41 stays at 2048 GB. The decimal sign and grouping follow the user's locale.
QString FormatSize(std::int64_t bytes)
{
    static constexpr const char* kUnits[] = {" Bytes", " KB", " MB", " GB"};
    auto size = static_cast<double>(bytes);
    std::size_t unit = 0;
    for (; size >= 1024 && unit + 1 < std::size(kUnits); ++unit)
        size /= 1024;
    return QLocale().toString(size, 'f', 2) + QLatin1String(kUnits[unit]);
}

void TDirectoryJob::Start(Work work)
{
    // The new stop source and the flag change under one lock, because IsLatest compares tokens
    // while the worker finishes an older job. A fresh source also means that an earlier request to
    // stop doesn't end the new job.
    Update([this](DirectoryJobState& state) {
        m_stop = {};
        state.isRunning = true;
        state.done = state.count = 0;
    });
    m_worker.Enqueue({std::move(work), m_stop.get_token()});
}

void TDirectoryJob::Run(const Job& job)
{
    try {
        job.work(job.stop);
    } catch (const std::exception& error) {
        Log(QStringLiteral("Failed: ") + QString::fromUtf8(error.what()));
        LogRule('=');
    }
    Update([&](DirectoryJobState& state) {
        // When a scan is cancelled because another was asked for, the old one ends here with a
        // token that is no longer the latest. The flag then stays true for the job that is still
        // waiting.
        state.isRunning = !IsLatest(job.stop);
        state.file.clear();
    });
}

void TDirectoryJob::Cancel()
{
    // Only asks, and returns at once. The job notices at its next file or folder entry. The
    // request reaches the job that was started last, as Start replaces the source.
    m_stop.request_stop();
}

void TDirectoryJob::Stop()
{
    // Comes first, so that a running job ends at its next check and not after its last file.
    Cancel();
    m_worker.Stop();
}

DirectoryJobState TDirectoryJob::TakeState()
{
    const std::lock_guard lock(m_mutex);
    // Copy and clearing happen under one lock, so no line is lost or delivered twice. It also
    // means that only one reader can get the lines.
    DirectoryJobState state = m_state;
    m_state.lines.clear();
    return state;
}

void TDirectoryJob::AddLine(const QString& line)
{
    Update([&](DirectoryJobState& state) { state.lines << line; });
}

// Must not be called from within a change passed to Update: AddLine locks the same mutex, which is
// not recursive. The log file is written after the lock is released, so a slow disk doesn't hold
// up TakeState.
void TDirectoryJob::Log(const QString& text)
{
    const QString now = QLocale().toString(QDateTime::currentDateTime(), QLocale::ShortFormat);
    AddLine(now + QStringLiteral(": ") + text);
    if (m_writesLog)
        WriteLogLine(text);
}

void TDirectoryJob::LogRule(char character)
{
    const QString rule(125, QLatin1Char(character));
    AddLine(rule);
    if (m_writesLog)
        WriteLogLine(rule);
}

void TDirectoryJob::LogTime(const QElapsedTimer& clock, std::int64_t bytes)
{
    // At least a millisecond is assumed, so that nothing is divided by 0. With 3,145,728 bytes in
    // 1500 ms, the speed is 2,097,152 bytes, shown as 2.00 MB/sec.
    const double seconds = std::max(double(clock.elapsed()) / 1000, 0.001);
    Log(QStringLiteral("%1 second(s)  -  %2/sec")
            .arg(QString::number(seconds, 'f', 2), FormatSize(std::int64_t(double(bytes) / seconds))));
    LogRule('=');
}

void TDirectoryJob::Scan(const DirectoryScanRequest& request)
{
    // Has to come before Start, which replaces the stop source through which the old job is
    // reached.
    Cancel(); // another folder or mask was chosen meanwhile
    Update([](DirectoryJobState& state) { state.found.reset(); });
    // The request is copied into the job, since the caller's may be gone when the worker gets to
    // it.
    Start([this, request](const std::stop_token& stop) { ScanFolder(request, stop); });
}

void TDirectoryJob::ScanFolder(const DirectoryScanRequest& request, const std::stop_token& stop)
{
    Log(QStringLiteral("Scanning ") + request.folder);
    if (const QDateTime since = request.options.since; since.isValid())
        Log(QStringLiteral("Only files created on %1 or later.")
                .arg(QLocale().toString(since.date(), QLocale::ShortFormat)));
    Log(QStringLiteral("Only files matching ") + request.maskText);

    // Each entry updates the path on display and is also the point at which a cancelled scan ends.
    // What was found until then is kept and goes through the steps below.
    auto found = ScanDirectory(request.folder, request.options, [&](const QFileInfo& entry) {
        Update([&](DirectoryJobState& state) { state.file = entry.filePath(); });
        return !stop.stop_requested();
    });
    if (found.end == ScanEnd::Cancelled)
        Log(QStringLiteral(">>> Scanning Import Directory canceled by User <<<"));
    // The walk has already added the sizes of the files removed here, so the total is calculated
    // anew below.
    std::erase_if(found.files, [](const FoundFile& file) { return !IsImageCandidate(file); });
    // Files are imported and sent in this order. It compares characters, not numbers: "img10"
    // comes before "img2".
    std::ranges::sort(found.files, {}, &FoundFile::path);
    found.size = 0;
    for (const FoundFile& file : found.files)
        found.size += file.size;

    Log(QStringLiteral("Scan complete: %1 Files found.").arg(found.files.size()));
    const bool hasSubfolders = !QDir(request.folder).isEmpty(QDir::Dirs | QDir::NoDotAndDotDot);
    if (found.files.empty() && !request.options.isRecursive && hasSubfolders)
        Log(Text(text::FolderHasNoImages));
    Log(QStringLiteral("Scan complete: Size = ") + FormatSize(found.size));
    const auto free = request.needsDiskSpace ? FreeSpace(GetApplication()->GetPicDir()) : std::nullopt;
    // Warns but stops nothing. With 1,000,000,000 bytes free, 750,000,000 count as available, so
    // files of 800,000,000 bytes cause the warning. When less than the reserve is free, 0 is shown
    // and not a negative size.
    if (free && *free - kUsualReserve < found.size)
        Log(QStringLiteral(">>> Low on free Disk space! <<<  required %1 available %2")
                .arg(FormatSize(found.size), FormatSize(std::max<std::int64_t>(*free - kUsualReserve, 0))));
    LogRule('-');
    Update([&](DirectoryJobState& state) {
        // A scan that the user cancelled is still the latest, so its partial list can be imported.
        // The result is moved away here, which is why this comes after the last line that reads
        // it.
        if (IsLatest(stop)) // else these are files of a folder that the user has left
            state.found = std::make_shared<DirectoryScanResult>(std::move(found));
    });
}

std::shared_ptr<const DirectoryScanResult> TDirectoryJob::GetFound()
{
    const std::lock_guard lock(m_mutex);
    // Gives an empty result, not null, before the first scan and while one runs, so callers
    // needn't test for it. Whoever holds the pointer keeps the list even if a new scan resets the
    // state.
    return m_state.found ? m_state.found : std::make_shared<DirectoryScanResult>();
}

void TDirectoryJob::Import(const QString& folder, bool expandsFiles)
{
    // GetFound runs now, in the caller's thread, and not when the worker begins. A later scan
    // therefore doesn't change what this job imports.
    Start([=, this, found = GetFound()](const std::stop_token& stop) {
        Log(QStringLiteral("Fileimport started..."));
        Log(QStringLiteral("Importing %1 Files from: %2").arg(found->files.size()).arg(folder));
        QElapsedTimer clock;
        clock.start();
        const std::int64_t bytes = ImportFiles(*found, expandsFiles, stop);
        LogTime(clock, bytes);
    });
}

std::int64_t TDirectoryJob::ImportFiles(
    const DirectoryScanResult& found, bool expandsFiles, const std::stop_token& stop)
{
    constexpr qint64 kSpaceCheck = 2000; // milliseconds
    // Returns before a FolderStore is made, so the database isn't opened for nothing.
    if (found.files.empty()) {
        Log(QStringLiteral("No files to import."));
        LogRule('-');
        return 0;
    }
    FolderStore store(expandsFiles, [this](const QString& line) { Log(line); });
    QElapsedTimer clock;
    clock.start();
    std::optional<std::int64_t> free = FreeSpace(GetApplication()->GetPicDir());
    qint64 lastCheck = 0;
    std::int64_t bytes = 0;
    std::size_t done = 0;
    for (const FoundFile& file : found.files) {
        if (stop.stop_requested()) {
            Log(QStringLiteral(">>> Import canceled by User <<<"));
            break;
        }
        // The free space is asked for again only when more than two seconds have passed, not for
        // each file. If it can't be determined, the import goes on without this limit.
        if (clock.elapsed() - lastCheck > kSpaceCheck) {
            free = FreeSpace(GetApplication()->GetPicDir());
            lastCheck = clock.elapsed();
        }
        if (free && *free < kLeastSpace) {
            Log(QStringLiteral(">>> Low on Disk space (< 200Mb) - Import canceled <<<"));
            break;
        }
        // 5,000,000 bytes after 2000 ms make 2,500,000 per second. The divisor is at least 1, as
        // the first file may come within the first millisecond.
        const std::int64_t rate = bytes * 1000 / std::max<qint64>(clock.elapsed(), 1);
        Update([&](DirectoryJobState& state) {
            // The numbers go in first, and the path together with the last text, so that a percent
            // sign in a path isn't taken for a place to fill.
            state.file = QStringLiteral("(%1/%2) \"%3\" (%4) ...")
                             .arg(done + 1)
                             .arg(found.files.size())
                             .arg(file.path, FormatSize(file.size));
            state.speed = rate < 2 || !free
                ? QString()
                : QStringLiteral("%1/s  %2 Free").arg(FormatSize(rate), FormatSize(*free));
            // Counts finished files, while the text above names the current one: the first of 10
            // shows as 1/10 with 0 done.
            state.done = static_cast<int>(done);
            state.count = static_cast<int>(found.files.size());
        });
        store.Store(file.path);
        // Skipped and failed files count as well, as long as Store returns.
        bytes += file.size;
        ++done;
    }
    // After a stop at 40 of 100 files these are the other 60, whether the user or the disk space
    // ended the import. After a full run it is 0, and the summary leaves the line out.
    store.counts[Outcome::Cancelled] = static_cast<std::int64_t>(found.files.size() - done);
    LogRule('-');
    for (const auto& [outcome, text] : kSummary)
        if (const std::int64_t count = store.counts[outcome]; count > 0)
            Log(QString::number(count) + QLatin1String(text));
    LogRule('=');
    return bytes;
}

void TDirectoryJob::Send(const QString& folder, const QString& station)
{
    Start([=, this, found = GetFound()](const std::stop_token& stop) {
        Log(QStringLiteral("Filesend started..."));
        Log(QStringLiteral("Sending %1 Files from: %2").arg(found->files.size()).arg(folder));
        QElapsedTimer clock;
        clock.start();
        // Caught here and not in Run, so the log names a problem of the transfer. The time is
        // logged only if SendFiles returns normally, which it doesn't after a cancellation.
        try {
            SendFiles(*found, station, stop);
            LogTime(clock, found->size);
        } catch (const std::exception& error) {
            Log(QStringLiteral("DICOM Problem: ") + QString::fromUtf8(error.what()));
            Log(QStringLiteral("<< Import aborted >>"));
        }
    });
}

void TDirectoryJob::SendFiles(
    const DirectoryScanResult& found, const QString& station, const std::stop_token& stop)
{
    // The station is looked up and tested before any file is read, so an unsuitable one is
    // reported at once.
    const std::optional<TServerEntryDB> target = FindStation(station);
    if (!target)
        throw EAbort(QStringLiteral("Station: \"%1\" not found in Stationslist.").arg(station));
    if (target->protocol != StationProtocol::Dicom)
        throw EAbort(QStringLiteral("Station: \"%1\" does not use Dicom - Protocol.").arg(station));
    if (target->anonymization)
        throw EAbort(
            QStringLiteral("Station: \"%1\" gets anonymous images: import these, and send them from the "
                           "patient list.")
                .arg(station));

    TStoreImages images;
    images.node = {.callingAETitle = DicomserviceConfig().ServerAeTitle,
        .calledAETitle = target->aeTitle,
        .host = target->hostname,
        .port = static_cast<std::uint16_t>(target->port)};
    Log(QStringLiteral("CallingAETitle : ") + images.node.callingAETitle);
    Log(QStringLiteral("CalledAETitle  : ") + images.node.calledAETitle);
    Log(QStringLiteral("Port           : %1").arg(images.node.port));
    Log(QStringLiteral("PDUSize        : %1").arg(images.maxPDULength));

    // Serves both passes, the analysis and the transfer. It shows the progress and answers false
    // when the job is to end.
    const auto show = [&](const QString& file, int done, int count) {
        Update([&](DirectoryJobState& state) {
            state.file = QStringLiteral("(%1/%2) %3").arg(done + 1).arg(count).arg(file);
            state.done = done;
            state.count = count;
        });
        return !stop.stop_requested();
    };
    const int count = static_cast<int>(found.files.size());
    Log(QStringLiteral("Analyzing %1 Files... ").arg(count));
    for (int i = 0; i < count; ++i) {
        if (!show(found.files[i].path, i, count))
            throw EAbort(QStringLiteral("Canceled by User."));
        try {
            // A file that is refused is logged and left out, and the others are still sent.
            images.AddFile(found.files[i].path);
        } catch (const std::exception& error) {
            Log(QStringLiteral("Not sent - %1  Source: \"%2\"")
                    .arg(QString::fromUtf8(error.what()), found.files[i].path));
        }
    }
    if (images.GetCount() == 0)
        throw EAbort(QStringLiteral("There is no DICOM file among them."));
    Log(QStringLiteral("Sending %1 Files").arg(images.GetCount()));
    int sent = 0;
    // The index counts the images that were accepted, not the files of the scan, so the path comes
    // from images. If the first file was refused, the two no longer match.
    images.onOutcome = [&](int index, StoreOutcome outcome, const QString& error) {
        if (outcome == StoreOutcome::Stored)
            ++sent;
        else
            Log(QStringLiteral("Not sent - %1  Source: \"%2\"").arg(error, images.GetFilePath(index)));
    };
    // Logs the number however the function is left from here on, also by an exception. It is
    // declared after sent and images, and so runs while both still exist.
    const auto summary =
        qScopeGuard([&] { Log(QStringLiteral("%1 of %2 Files sent").arg(sent).arg(images.GetCount())); });
    images.SendAll(show, stop);
    // SendAll may come back normally after a stop; without this test a cancelled transfer would be
    // logged as complete.
    if (stop.stop_requested())
        throw EAbort(QStringLiteral("Canceled by User."));
    Log(QStringLiteral("Transmission complete"));
}
