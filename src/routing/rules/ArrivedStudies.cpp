/*
 * Notes in the routing table, as rows with an empty actiontype, which studies are still arriving.
 * Add writes or renews a note, FindComplete gathers the notes by patient and study and returns
 * those that have gone quiet, and Take deletes them in the caller's transaction after testing
 * their age again. The mutex guards m_notes, which only Add uses, to find the row it wrote before.
 * Add learns that a row was taken when Renew can't update it, and then inserts a new one.
 */
#include "routing/rules/ArrivedStudies.h"

#include "database/connection/FixedConnectionPool.h"
#include "foundation/services/Log.h"
#include "platform/NetworkAdapter.h"
#include "routing/OwnRows.h"

#include <set>

namespace {

constexpr int kTitleCharacters = 64;
constexpr int kNotesInQuietTime = 12; // renewals at most: a note's time only has to be about right

// The age of a note in milliseconds. It is negative when the clock was put back.
const QString kAge = QStringLiteral("DATEDIFF(MILLISECOND FROM insertdate TO LOCALTIMESTAMP)");

std::vector<QString> KeyOf(const QString& database, const TImageKeys& keys, const AssociationTitles& titles)
{
    // Add binds entries 1 to 5 of this key to the columns, so their order and their cut lengths
    // matter there.
    return {database, CutText(keys.GetPatientName(), 255), CutText(keys.GetPatientID(), 64),
        keys.studyInstanceUID, titles.calling.left(kTitleCharacters), titles.called.left(kTitleCharacters)};
}

// The answer is false when the rules have taken the study.
bool Renew(int id, const IConnection& connection)
{
    try {
        TSqlQuery update(connection, "UPDATE routing SET insertdate = CURRENT_TIMESTAMP WHERE id = :id");
        // No updated row means that the note was deleted in the meantime.
        return update.Bind("id", id).Exec() == 1;
    } catch (const Exception&) { // the rules are just taking the study
        return false;
    }
}

}

void TArrivedStudies::Add(const TUIDSet& image, const AssociationTitles& titles) noexcept
try {
    const Key key = KeyOf(image.databaseFile, image, titles);
    // Held during the database work too: otherwise two threads with images of the same study could
    // both insert a note.
    const std::lock_guard lock(m_mutex);
    const Clock::time_point now = Clock::now();
    const auto known = m_notes.find(key);
    // With a quiet time of 60 seconds a note is written at most every 5 seconds, however many
    // images come. Until then its age is far below what Take asks for.
    if (known != m_notes.end() && now - known->second.written < m_quiet / kNotesInQuietTime)
        return;
    const IConnection connection = GetConnection(image.databaseFile);
    if (known != m_notes.end() && Renew(known->second.id, connection)) {
        known->second.written = now;
        return;
    }
    TSqlQuery insert(connection,
        "INSERT INTO routing (mac, patientname, patientid, studyuid, callingtitle, calledtitle, actiontype) "
        "VALUES (:mac, :name, :patientid, :study, :calling, :called, '') RETURNING id");
    insert.Bind("mac", GetOwnerTexts().first())
        .Bind("name", key[1])
        .Bind("patientid", key[2])
        .Bind("study", key[3])
        .Bind("calling", key[4])
        .Bind("called", key[5])
        .ExecFirst();
    // Only the memory of old notes goes; their rows wait in the database for the rules.
    std::erase_if(m_notes, [&](const auto& note) { return now - note.second.written > m_quiet; });
    // Reached only when the insert has succeeded, so after a failure the next image tries again.
    m_notes[key] = {insert.GetInt(0), now};
} catch (const std::exception& error) {
    LogError(QStringLiteral("Autorouting"), QString::fromUtf8(error.what()));
}

std::vector<TArrivedStudies::Study> TArrivedStudies::FindComplete(const QString& database) const
{
    if (Clock::now() - m_started < m_quiet)
        return {};
    TSqlFilter filter;
    filter.Add(QStringLiteral("actiontype = ''"));
    AddOwnRows(filter, database);
    TSqlQuery notes(GetConnection(database),
        QStringLiteral("SELECT id, patientname, patientid, studyuid, callingtitle, calledtitle, %1 "
                       "FROM routing")
                .arg(kAge)
            + filter.Where());
    filter.BindTo(notes).Exec();

    std::map<std::vector<QString>, Study> studies;
    std::set<std::vector<QString>> arriving;
    while (notes.Next()) {
        const TImageKeys keys{.patient = PatientIdentity{.id = notes.GetText(2), .name = notes.GetText(1)},
            .studyInstanceUID = notes.GetText(3)};
        // A study has a note for each pair of titles that sent some of it. They are put together
        // here, and a corrected patient makes a separate entry.
        const std::vector<QString> name{keys.GetPatientName(), keys.GetPatientID(), keys.studyInstanceUID};
        Study& study = studies[name];
        study.keys = keys;
        study.titles.push_back({notes.GetText(4), notes.GetText(5)});
        study.notes.push_back(notes.GetInt(0));
        const qint64 age = notes.GetInt64(6);
        // One young note holds back the whole study: with a quiet time of 60000, ages of 70000 and
        // 5000 leave it out. A negative age counts as quiet, so a clock that was put back doesn't
        // block the study.
        if (age >= 0 && age < m_quiet.count())
            arriving.insert(name);
    }
    std::vector<Study> complete;
    for (auto& [name, study] : studies)
        if (!arriving.contains(name))
            complete.push_back(std::move(study));
    return complete;
}

bool TArrivedStudies::Take(const Study& study, const IConnection& connection) const
{
    // The age test mirrors the one in FindComplete: with 60000, ages from 0 to 59999 are refused.
    // A renewed or corrected note matches no row.
    TSqlQuery remove(connection,
        QStringLiteral("DELETE FROM routing WHERE id = :id AND patientname = :name AND patientid = :patient "
                       "AND %1 NOT BETWEEN 0 AND CAST(:arriving AS BIGINT)")
            .arg(kAge));
    remove.Bind("name", study.keys.GetPatientName())
        .Bind("patient", study.keys.GetPatientID())
        .Bind("arriving", qint64(m_quiet.count() - 1));
    // Stops at the first note that is gone, when earlier ones may already be deleted. Only a
    // rollback brings those back.
    return std::ranges::all_of(study.notes, [&](int note) { return remove.Bind("id", note).Exec() == 1; });
}
