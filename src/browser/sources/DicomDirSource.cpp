/*
 * Lists what a DICOMDIR holds as rows for the browser and hands the files of a chosen row to the
 * data loader. A search for top rows reads the directory into m_directory; searches further down
 * and retrieves work with that one, holding it by shared pointer while a newer one may take its
 * place. Each row carries a record name made of its node number and the hash of the directory.
 * Later requests bring that name back, and FindNode gets the node from it or finds that the row
 * belongs to another directory.
 */
#include "browser/sources/DicomDirSource.h"

#include "browser/BrowserTexts.h"
#include "browser/rows/Columns.h"
#include "browser/sources/DicomDirTree.h"
#include "browser/sources/RowText.h"
#include "browser/sources/ViewerWish.h"
#include "data/items/DicomDirectory.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "platform/ValueText.h"
#include "viewer/studies/SmallPicRenderer.h"

#include <QBuffer>
#include <QCryptographicHash>
#include <QFile>
#include <QFileInfo>

// The tree holds plain pointers into the object, so both live in one shared block, and the tree is
// declared last to be destroyed first.
struct TListedDirectory
{
    QString hash; // of the file's content
    TDicomObject object;
    std::unique_ptr<TDicomDirTree> tree;
};

namespace {

constexpr std::chrono::seconds kDiscChange(1); // nobody changes a disc sooner

// Gives 40 hex digits and so never an '@', which separates the number from the hash in a record
// name.
QString HashOf(const QByteArray& content)
{
    return QString::fromLatin1(QCryptographicHash::hash(content, QCryptographicHash::Sha1).toHex());
}

// Whether the path names the file itself. Its name tells, since the disc may not be there yet.
bool IsDirectoryFile(const QString& path)
{
    const QFileInfo file(path);
    // A folder that is itself called DICOMDIR stays a folder. For "D:/dicomdir" the constructor
    // keeps "D:/".
    return !file.isDir() && file.fileName().compare(QLatin1String("DICOMDIR"), Qt::CaseInsensitive) == 0;
}

bool IsRecordColumn(DicomTag tag)
{
    // The tags of the record columns must stay one unbroken range, and FindNode needs the deeper
    // level to have the higher tag.
    return tag >= kPatientStudyRecord && tag <= kImageRecord;
}

// Whether the column names the records of that level.
bool NamesLevel(DicomTag tag, TDicomDirTree::Level level)
{
    switch (tag) {
    case kPatientRecord:
        return level == TDicomDirTree::Patient;
    case kPatientStudyRecord:
    case kStudyRecord:
        return level == TDicomDirTree::Study;
    case kSeriesRecord:
        return level == TDicomDirTree::Series;
    default:
        // MakeRow asks for record columns only, so what is left here counts as the image level.
        return level == TDicomDirTree::Image;
    }
}

// Other discs have records of the same numbers, so the directory is named too.
QString RecordName(const TListedDirectory& directory, int node)
{
    // Node 26 becomes "$0000001a@" followed by the hash.
    return QStringLiteral("$%1@%2").arg(node, 8, 16, QLatin1Char('0')).arg(directory.hash);
}

// The deepest record that the values name; -1 for none. Raises ESourceChanged when it is one of another
// directory.
int FindNode(const TListedDirectory& directory, const TQueryItems& items)
{
    const TQueryItem* deepest = nullptr;
    // The highest tag wins, whatever the order of the items. Empty values are skipped because a
    // row leaves the record columns of other levels empty.
    for (const TQueryItem& item : items)
        if (IsRecordColumn(item.tag) && !item.value.isEmpty() && (!deepest || item.tag >= deepest->tag))
            deepest = &item;
    if (!deepest)
        return -1;
    // Checked before the number is used: a number from another directory may well be in range here
    // and would lead to the wrong record. A value without '@' raises, too.
    if (deepest->value.section(u'@', 1) != directory.hash)
        throw ESourceChanged(Text(text::DiscChanged));
    const int node = IntegerFromText(deepest->value.section(u'@', 0, 0)).value_or(-1);
    // Unreadable numbers and those beyond the tree end as -1, which the callers take for nothing
    // found.
    return node < directory.tree->GetCount() ? node : -1;
}

// Makes a row from the texts of its record. A top row has those of its patient, too.
FoundRow MakeRow(const TListedDirectory& directory, int node, const FindRequest& request)
{
    FoundRow row;
    const TDicomDirTree& tree = *directory.tree;
    const TDicomDirTree::Node& own = tree.GetNode(node);
    // Among top rows only studies have a parent. Its record is null where the patient is an
    // unnamed node.
    const TDataset* patient =
        request.depth == 0 && own.parent >= 0 ? tree.GetNode(own.parent).record : nullptr;
    for (const TQueryItem& column : request.columns) {
        // Added before a value is known, so that a column without one keeps its empty place and
        // the values stay in step with the columns.
        QString& value = row.values.emplace_back();
        if (IsRecordColumn(column.tag)) {
            if (NamesLevel(column.tag, own.level))
                value = RecordName(directory, node);
            continue;
        }
        // The row's own record goes first. Once it has the element, even an empty one, the patient
        // isn't asked.
        for (const TDataset* record : {own.record, patient})
            if (const TElement* element = record ? record->Find(column.tag) : nullptr) {
                value = RowTextOf(*element);
                break;
            }
    }
    return row;
}

const TDataset* FindIcon(const TDataset* record)
{
    // Accepts null, since a series may have no record of a first image.
    const TSequence* icons = record ? record->GetSequence(tag::IconImageSequence) : nullptr;
    return icons && icons->GetCount() > 0 ? &icons->GetItem(0) : nullptr;
}

// Draws the picture of a series when the disc has no icon for it. By now another disc may be in the drive.
QImage DrawImage(const QString& folder, const TDataset& record)
{
    const QString file = TMediumFiles(folder).Find(record.GetString(tag::ReferencedFileID));
    const auto container = FindService<IDataContainer2>();
    const auto item =
        container && !file.isEmpty() ? container->GetDataLoader().CreateDataItem(file) : nullptr;
    // The file was found by its name alone; the UID from the directory tells whether it is the
    // image that was meant.
    const bool isSame =
        item && item->GetSOPInstanceUID() == record.GetString(tag::ReferencedSOPInstanceUIDInFile);
    return isSame ? TryRenderSmallPic(item) : QImage();
}

// Adds the pictures of all series below a patient or study. The icon of a series may stand with its first
// image. The pictures keep the directory alive.
void AddPictures(const std::shared_ptr<const TListedDirectory>& directory, const QString& folder, int node,
    TJPEGList& list)
{
    const TDicomDirTree& tree = *directory->tree;
    const TDicomDirTree::Node& current = tree.GetNode(node);
    // A patient with 2 studies of 3 series each gets 6 pictures, in the order of the tree.
    if (current.level != TDicomDirTree::Series) {
        for (const int child : current.children)
            AddPictures(directory, folder, child, list);
        return;
    }
    if (!current.record)
        return;
    SeriesPicture picture;
    picture.seriesUID = current.record->GetString(tag::SeriesInstanceUID);
    picture.record = RecordName(*directory, node);
    picture.seriesDate = current.record->GetString(tag::SeriesDate);
    picture.seriesDescription = current.record->GetString(tag::SeriesDescription);
    // Modality MR and series number 4 give "MR 4".
    if (picture.seriesDescription.isEmpty())
        picture.seriesDescription =
            current.record->GetString(tag::Modality) + u' ' + current.record->GetString(tag::SeriesNumber);
    const TDataset* first =
        current.children.empty() ? nullptr : tree.GetNode(current.children.front()).record;
    const TDataset* icon = FindIcon(current.record);
    if (!icon)
        icon = FindIcon(first);
    // Only the way to the picture is stored, so the search doesn't wait for decoding or for image
    // files. With neither an icon nor a first image, load stays unset.
    if (icon)
        picture.load = [directory, icon] { return DecodeIcon(*icon); };
    else if (first)
        picture.load = [directory, folder, first] { return DrawImage(folder, *first); };
    list.push_back(std::move(picture));
}

}

// m_folder is declared before m_medium, so it is ready when that is made from it.
TDicomDirSource::TDicomDirSource(const QString& folder, bool doFileSorting)
    : m_folder(IsDirectoryFile(folder) ? QFileInfo(folder).path() : folder)
    , m_doFileSorting(doFileSorting)
    , m_medium(m_folder)
{
}

// A disc shows all that is on it.
int TDicomDirSource::GetRowLimit() const
{
    return std::numeric_limits<int>::max();
}

QByteArray TDicomDirSource::ReadFile() const
{
    const QString name = TMediumFiles(m_folder).Find(QStringLiteral("DICOMDIR"));
    QFile file(name);
    if (name.isEmpty() || !file.open(QFile::ReadOnly))
        throw EInOutError(Text(text::NoDicomDir).arg(m_folder));
    const QByteArray content = file.readAll();
    // A short read must fail here: the hash of partial content would look like that of another
    // disc.
    if (file.error() != QFile::NoError || content.size() < file.size())
        throw EInOutError(Text(text::DicomDirDamaged).arg(m_folder));
    return content;
}

TDicomDirSource::DirectoryPtr TDicomDirSource::GetDirectory() const
{
    const std::lock_guard lock(m_mutex);
    return m_directory;
}

TDicomDirSource::DirectoryPtr TDicomDirSource::Refresh()
{
    QByteArray content = ReadFile();
    const QString hash = HashOf(content);
    // The same content would give the same tree, so it isn't parsed again.
    if (const DirectoryPtr known = GetDirectory(); known && known->hash == hash)
        return known;

    const auto directory = std::make_shared<TListedDirectory>();
    directory->hash = hash;
    QBuffer buffer(&content);
    buffer.open(QBuffer::ReadOnly);
    DicomReadOptions options;
    options.loadPixelData = true; // the icons of series are pixel data, too
    directory->object.LoadFromStream(buffer, options);
    if (!IsDicomDirectory(directory->object.Data()))
        throw EStreamError(Text(text::DicomDirDamaged).arg(m_folder));
    directory->tree = std::make_unique<TDicomDirTree>(directory->object.Data());
    // Locked only now, so that GetDirectory doesn't wait for the parsing. The directory must be
    // finished before it is shared, because the tree's constructor still changes the links in it.
    const std::lock_guard lock(m_mutex);
    m_directory = directory;
    return directory;
}

FindResult TDicomDirSource::Find(
    const FindRequest& request, const std::function<void(FoundRow)>& add, std::stop_token stop)
{
    // Lower rows must fit the top rows on display, so they use the directory that is kept and
    // don't look at the disc.
    const DirectoryPtr directory = request.depth == 0 ? Refresh() : GetDirectory();
    if (!directory)
        return FindResult::All;
    const TDicomDirTree& tree = *directory->tree;

    std::vector<int> nodes;
    if (request.depth > 0) {
        // FindNode takes one list and picks the deepest name: with a patient and a study above,
        // the new rows are the series of that study.
        TQueryItems above;
        for (const TQueryItems& row : request.rows)
            above.insert(above.end(), row.begin(), row.end());
        if (const int node = FindNode(*directory, above); node >= 0)
            nodes = tree.GetNode(node).children;
    } else if (request.viewKind == vkPatientView) {
        nodes = tree.GetPatients();
    } else {
        // Here the top rows are studies, so the patients are skipped as a level.
        for (const int patient : tree.GetPatients())
            std::ranges::copy(tree.GetNode(patient).children, std::back_inserter(nodes));
    }

    for (const int node : nodes) {
        if (stop.stop_requested())
            return FindResult::All;
        FoundRow row = MakeRow(*directory, node, request);
        if (request.depth == 0) {
            const auto pictures = std::make_shared<TJPEGList>();
            AddPictures(directory, m_folder, node, *pictures);
            row.thumbnails = pictures;
        }
        add(std::move(row));
    }
    // Raised after the loop, so that the readable part of a damaged directory is listed first.
    if (request.depth == 0 && !directory->object.IsComplete())
        throw EStreamError(Text(text::DicomDirDamaged).arg(m_folder));
    return FindResult::All;
}

std::vector<const TDataset*> TDicomDirSource::CollectImages(
    const TListedDirectory& directory, const MoveRequest& request) const
{
    const TDicomDirTree& tree = *directory.tree;
    const int node = FindNode(directory, request.keys);
    if (node < 0)
        return {};
    // None of these is null: only levels above the images can have unnamed nodes.
    std::vector<const TDataset*> records;
    for (const int image : tree.CollectImages(node))
        records.push_back(tree.GetNode(image).record);
    // Images with equal instance numbers keep the order of the directory.
    if (m_doFileSorting)
        std::ranges::stable_sort(
            records, {}, [](const TDataset* record) { return record->GetInt(tag::InstanceNumber); });
    return records;
}

void TDicomDirSource::RequireDisc(const TListedDirectory& directory) const
{
    // When no directory can be read at all, ReadFile raises EInOutError instead.
    if (HashOf(ReadFile()) != directory.hash)
        throw ESourceChanged(Text(text::DiscChanged));
}

std::vector<LoadItem> TDicomDirSource::FindFiles(const TListedDirectory& directory,
    const std::vector<const TDataset*>& records, const std::stop_token& stop)
{
    const std::lock_guard lock(m_mediumMutex);
    // A row that comes 0.3 seconds after the last search ended goes straight to its files; after 2
    // seconds the disc is checked again. If RequireDisc raises, the members stay as they were and
    // the next call checks, too.
    if (m_mediumHash != directory.hash || std::chrono::steady_clock::now() - m_mediumUse > kDiscChange) {
        RequireDisc(directory);
        m_medium = TMediumFiles(m_folder);
        m_mediumHash = directory.hash;
    }
    std::vector<LoadItem> items;
    for (const TDataset* record : records) {
        if (stop.stop_requested())
            break;
        // A missing file is left out without an error; Move sees it in the difference of the
        // counts.
        const QString file = m_medium.Find(record->GetString(tag::ReferencedFileID));
        if (file.isEmpty())
            continue;
        LoadItem& item = items.emplace_back(LoadItem{.fileName = file});
        item.options = DataItemOption::FromMedium;
        // The file is read later, when another disc may hold one of the same name.
        item.identity.sopInstanceUID = record->GetString(tag::ReferencedSOPInstanceUIDInFile);
    }
    // Taken at the end, so that a long search doesn't use up the second.
    m_mediumUse = std::chrono::steady_clock::now();
    return items;
}

void TDicomDirSource::Move(
    const MoveRequest& request, const std::function<void(const MoveCounts&)>& notify, std::stop_token stop)
{
    const DirectoryPtr directory = GetDirectory();
    if (!directory)
        throw ESourceChanged(Text(text::DiscChanged));
    const std::vector<const TDataset*> records = CollectImages(*directory, request);
    std::vector<LoadItem> items = FindFiles(*directory, records, stop);
    // A stopped search returns fewer items, which must not pass for missing files below.
    if (stop.stop_requested())
        return;
    MoveCounts counts;
    // With 120 records and 117 files found, 3 have failed and 117 will count as completed.
    counts.failed = static_cast<int>(records.size() - items.size());
    // Also reached when the keys name no record or no image lies below it.
    if (items.empty())
        throw EInOutError(Text(text::DiscUnreadable));
    if (counts.failed > 0) {
        if (!AskOkCancel(Text(text::FilesNotAccessible)))
            throw EMoveCancelled(QStringLiteral("Files of a disc are missing."));
        RequireDisc(*directory); // the user had time to change the disc
    }
    if (stop.stop_requested())
        return;

    // Counted before LoadFiles, since the items are moved away there.
    counts.completed = static_cast<int>(items.size());
    LoadFiles(request.wish, std::move(items));
    notify(counts);
}
