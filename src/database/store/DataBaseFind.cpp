/*
 * Runs one search of the current database and hands the answers to a callback. The request and the
 * depth settle the level of the answers, TFindStatement turns the request into SQL, and the rows
 * are read into memory within one transaction. References to thumbnails are added there too, when
 * the request has an icon sequence. The callbacks run only after the scope of the connection has
 * ended, and the one for answers can stop the rest.
 */
#include "database/store/DataBaseFind.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/store/FindStatement.h"
#include "foundation/dicom/DicomDateTime.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"

namespace {

// A known level name in the request wins, in upper or lower case. Otherwise the depth counts: 0 is
// the patient level, or the study level in vkPatientStudyView, where the clamp keeps a depth of 3
// at the image level instead of 4.
ImageLevel LevelOfRequest(TViewKind viewKind, int depth, const TDataset& request)
{
    const QString name = request.GetString(tag::QueryRetrieveLevel);
    for (const ImageLevel level :
        {ImageLevel::Patient, ImageLevel::Study, ImageLevel::Series, ImageLevel::Image})
        if (name.compare(TableOf(level).levelName, Qt::CaseInsensitive) == 0)
            return level;
    return static_cast<ImageLevel>(std::clamp(depth + (viewKind == vkPatientStudyView ? 1 : 0), 0, 3));
}

// One item a series, without pixels: whoever shows them loads the thumbnail's file.
class IconFinder
{
public:
    IconFinder(const IConnection& connection, ImageLevel level)
        : m_query(connection, StatementFor(level))
        , m_smallPicDir(GetApplication()->GetSmallPicDir())
    {
    }

    void AddTo(TDataset& answer, int id)
    {
        TSequence& icons = answer.MakeSequence(tag::IconImageSequence);
        // One statement serves all answers: only the id is bound anew.
        m_query.Bind("id", id).Exec();
        while (m_query.Next()) {
            const QString stem = m_query.GetText(0);
            const QString file =
                stem.size() == 8 ? m_smallPicDir + ImageSubFolder(stem) + m_query.GetText(1) : QString();
            TDataset& icon = icons.Add();
            icon.Put(TElement::CreateFromString(tag::ReferencedFileID, file, VR::UT));
            icon.SetString(tag::SeriesInstanceUID, m_query.GetText(2));
            icon.SetString(tag::SeriesDate, DateToDicomDate(m_query.GetDateTime(3).date()));
            icon.SetString(tag::SeriesDescription, m_query.GetText(4));
        }
    }

private:
    static QString StatementFor(ImageLevel level)
    {
        // In the order of ImageLevel, whose value is the index. Each entry ties the series to the
        // id of a row at that level.
        const char* const selections[] = {
            "JOIN dicstud stud ON stud.id = ser.dicstudid WHERE stud.dicpatid = :id",
            "WHERE ser.dicstudid = :id", "WHERE ser.id = :id",
            "JOIN dicinstance inst ON inst.dicserid = ser.id WHERE inst.id = :id"};
        return QStringLiteral(
            "SELECT ser.seriesfilename, ser.smallpicfilename, ser.tag0020000E, ser.tag00080021, "
            "ser.tag0008103E FROM dicseries ser %1 "
            "ORDER BY ser.dicstudid, CAST(NULLIF(TRIM(ser.tag00200011), '') AS INTEGER), ser.id")
            .arg(QLatin1String(selections[static_cast<int>(level)]));
    }

    TSqlQuery m_query;
    QString m_smallPicDir;
};

}

TDataBaseFind::TDataBaseFind(std::function<void()> onLimitReached)
    : m_onLimitReached(std::move(onLimitReached))
{
}

void TDataBaseFind::Execute(TViewKind viewKind, int depth, const TDataset& request)
{
    const ImageLevel level = LevelOfRequest(viewKind, depth, request);
    // Only searches at depth 0 are limited; a limit of 0 means none.
    const std::size_t limit = depth == 0 ? DBPreferences().MaxDBQueryResults.Get() : 0;
    TFindStatement statement(level, request, KnowsLetters(GetConnection()));

    // All answers first: whoever takes them may be slow, or search again, and the connection is free by then.
    std::vector<std::pair<int, std::unique_ptr<TDataset>>> answers;
    {
        const IConnection connection = GetConnection();
        TSqlTransaction transaction(connection);
        // Has to come before Text, which builds on the level chosen here.
        statement.BeginWithFew(connection);
        // One row more than allowed shows that the list is cut: with a limit of 500, a 501st
        // answer proves it and is dropped below.
        TSqlQuery query(connection, statement.Text(limit > 0 ? static_cast<int>(limit) + 1 : 0));
        statement.BindTo(query);
        query.Exec();
        while (query.Next())
            answers.emplace_back(statement.ReadId(query), statement.ReadAnswer(query));
        if (request.Find(tag::IconImageSequence)) {
            IconFinder icons(connection, level);
            for (const auto& [id, answer] : answers)
                icons.AddTo(*answer, id);
        }
    }

    const bool isCut = limit > 0 && answers.size() > limit;
    if (isCut)
        answers.resize(limit);
    bool cancel = false;
    for (const auto& [id, answer] : answers) {
        if (m_onResponse)
            m_onResponse(*answer, cancel);
        // This also leaves out the notice about the limit.
        if (cancel)
            return;
    }
    if (isCut && m_onLimitReached)
        m_onLimitReached();
}
