/*
 * Joins two study rows by moving series, images and notes to the target, then deletes the emptied
 * row. Run first lets JoinSeries merge the series that share a UID; there MoveImages gives the
 * files new names and notes the former ones for deletion. The new names are listed in m_newFiles,
 * so that another call of Run or the destructor can remove them. After the commit the caller calls
 * End, which keeps the new files and removes the old ones, or Leave when the outcome is unknown.
 */
#include "database/correct/StudyJoin.h"

#include "database/DatabaseTexts.h"
#include "database/connection/Schema.h"
#include "database/correct/FileExchange.h"
#include "database/store/Companions.h"
#include "database/store/ImageRows.h"
#include "database/store/StoredFile.h"
#include "foundation/texts/Texts.h"
#include "interfaces/ImageNames.h"

#include <QFileInfo>

namespace {

std::vector<FoundImage> FindImagesOf(const IConnection& connection, int series, const ImageDatabase& database)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("ser.id = %1"), series);
    return FindImages(filter, database, connection);
}

// Files on discs and in the user's own folders keep their names.
bool CanBeRenamed(const FoundImage& image)
{
    // A file that can't be found raises unless a disc label explains it. With a label the result
    // is false, and JoinSeries tries the other direction.
    const auto path = GetPaths().FindFullPath(image.file, false);
    if (!path->IsResolved() && image.mediaLabel.isEmpty())
        throw Exception(QStringLiteral("File %1 not found!").arg(ExpectedPath(image.file)));
    return path->IsResolved() && path->GetSearchPath()->GetFlag();
}

// What the user wrote about either part.
void JoinComments(const IConnection& connection, int series, int target)
{
    QStringList comments;
    for (const int id : {target, series}) {
        TSqlQuery query(connection, "SELECT seriescomment FROM dicseries WHERE id = :id");
        if (query.Bind("id", id).ExecFirst())
            comments << query.GetText(0);
    }
    // Nothing is added when the target's text already holds the other one. The target's comes
    // first, and dropping empty entries saves a leading line break when it had none.
    if (comments.size() == 2 && !comments[1].isEmpty() && !comments[0].contains(comments[1])) {
        comments.removeAll(QString());
        TSqlQuery(connection, "UPDATE dicseries SET seriescomment = :comment WHERE id = :id")
            .Bind("comment", CutText(comments.join(u'\n'), 4000))
            .Bind("id", target)
            .Exec();
    }
}

}

TStudyJoin::TStudyJoin(ImageDatabase database)
    : m_database(std::move(database))
{
}

TStudyJoin::~TStudyJoin()
{
    RemoveNewFiles();
}

void TStudyJoin::RemoveNewFiles()
{
    for (const QString& file : std::exchange(m_newFiles, {}))
        QFile::remove(file);
}

void TStudyJoin::Run(const IConnection& connection, int study, int target)
{
    RemoveNewFiles();
    int patient = -1;
    std::vector<std::pair<QString, Series>> series;
    std::map<QString, Series> others;
    {
        TSqlQuery owner(connection, "SELECT dicpatid FROM dicstud WHERE id = :id");
        if (owner.Bind("id", target).ExecFirst())
            patient = owner.GetInt(0);
        // Both lists are read to the end before JoinSeries changes the rows that they come from.
        TSqlQuery rows(
            connection, "SELECT tag0020000E, id, seriesfilename FROM dicseries WHERE dicstudid = :study");
        rows.Bind("study", study).Exec();
        while (rows.Next())
            series.emplace_back(rows.GetText(0), Series{rows.GetInt(1), rows.GetText(2)});
        rows.Bind("study", target).Exec();
        while (rows.Next())
            others.emplace(rows.GetText(0), Series{rows.GetInt(1), rows.GetText(2)});
    }
    for (const auto& [uid, each] : series)
        if (const auto other = others.find(uid); other != others.end())
            JoinSeries(connection, each, other->second);

    // This has to follow the merging: whichever row of a pair JoinSeries has left, it ends under
    // the target.
    TSqlQuery(
        connection, "UPDATE dicseries SET dicstudid = :target, dicpatid = :patient WHERE dicstudid = :study")
        .Bind("target", target)
        .Bind("patient", patient)
        .Bind("study", study)
        .Exec();
    TSqlQuery(connection,
        "UPDATE dicinstance SET dicstudid = :target, dicpatid = :patient WHERE dicstudid = :study")
        .Bind("target", target)
        .Bind("patient", patient)
        .Bind("study", study)
        .Exec();
    for (const QString& table : FindStudyNotes(connection))
        TSqlQuery(connection,
            QStringLiteral("UPDATE %1 SET dicstudid = :target WHERE dicstudid = :study").arg(table))
            .Bind("target", target)
            .Bind("study", study)
            .Exec();
    TSqlQuery(connection, "DELETE FROM dicstud WHERE id = :id").Bind("id", study).Exec();

    std::set<QString> folders;
    for (const QString& file : m_newFiles)
        folders.insert(QFileInfo(file).path());
    // Once the caller commits, the rows name the new files, so the disk should have their names by
    // then.
    FlushNames(folders);
}

void TStudyJoin::JoinSeries(const IConnection& connection, const Series& series, const Series& target)
{
    const Series* from = &series;
    const Series* to = &target;
    std::vector<FoundImage> images = FindImagesOf(connection, from->id, m_database);
    // Normally the target's row stays. When a file of the other part can't be renamed, the
    // target's images move instead and its row goes. If neither part can be renamed, this raises
    // before a file of the pair is touched.
    if (!std::ranges::all_of(images, CanBeRenamed)) {
        std::swap(from, to);
        images = FindImagesOf(connection, from->id, m_database);
        if (!std::ranges::all_of(images, CanBeRenamed))
            throw Exception(Text(text::BothPartsOnDiscs));
    }
    MoveImages(connection, images, *to);
    JoinComments(connection, from->id, to->id);
    TSqlQuery(connection, "DELETE FROM dicseries WHERE id = :id").Bind("id", from->id).Exec();
}

void TStudyJoin::MoveImages(
    const IConnection& connection, const std::vector<FoundImage>& images, const Series& target)
{
    int number = FindLastNumber(connection, target.id);
    std::vector<DeletedImage> oldFiles;
    // A disc with the image under its former name no longer counts.
    TSqlQuery update(connection,
        "UPDATE dicinstance SET dicserid = :series, fileext = :number, archivestatus = 0, archivejobid = NULL "
        "WHERE id = :id");
    for (const FoundImage& image : images) {
        const QString name = image.file.name;
        const QString path = GetPaths().FindFullPath(image.file, false)->GetFullImagePath();
        const QString place = ImageSubFolder(name) + name;
        // The folder above the place: for the place a/b, the path /im/a/b gives /im/. A file that
        // lies elsewhere gets its new place below its own folder.
        const QString root =
            path.endsWith(place) ? path.chopped(place.size()) : QFileInfo(path).path() + u'/';
        TStoredFile file(path, root, FileOwner::Program);
        QString newName;
        // After a last number of 7 this tries 8, then 9 and so on until MoveTo succeeds; the next
        // image goes on from there.
        do
            newName = InstanceFileName(target.stem, ++number);
        while (!file.MoveTo(ImageSubFolder(newName) + newName));
        file.Keep();
        m_newFiles << file.GetPath();
        const QString expected = ExpectedPath(m_database.FileOf(newName, {}));
        // Listed before they are copied, so that what a failed copy leaves is removed as well.
        for (const Companion companion : {Companion::ViewSettings, Companion::Measurements})
            m_newFiles << QFileInfo(expected).path() + u'/' + CompanionFileName(newName, companion);
        CopyCompanionFiles(ExpectedPath(image.file), expected);
        update.Bind("series", target.id).Bind("number", number).Bind("id", image.record.instanceDBID).Exec();
        oldFiles.push_back({name.first(8), image.fileNumber, image.record.sopInstanceUID});
    }
    // Noted on the caller's connection, like the changed rows. The removal itself waits for End.
    NoteDeletedFiles(connection, oldFiles);
    m_hasOldFiles = true;
}

void TStudyJoin::End()
{
    // Cleared first: the committed rows need these files, and the destructor must not remove them
    // even if the next step raises.
    m_newFiles.clear();
    if (m_hasOldFiles)
        RemoveDeletedFiles(m_database);
}
