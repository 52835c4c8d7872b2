#include "routing/rules/ArrivedStudies.h"

#include "database/connection/FixedConnectionPool.h"
#include "foundation/services/Log.h"
#include "platform/NetworkAdapter.h"
#include "routing/OwnRows.h"

#include <set>

namespace {

constexpr int kTitleCharacters = 64;

std::vector<QString> KeyOf(const QString& database, const TImageKeys& keys, const AssociationTitles& titles)
{
    return {database, CutText(keys.patientName, 255), CutText(keys.patientID, 64), keys.studyInstanceUID,
        titles.calling.left(kTitleCharacters), titles.called.left(kTitleCharacters)};
}

}

// The note is written before its study counts as noted, so that it can't get lost between the two.
void TArrivedStudies::Add(const TUIDSet& image, const AssociationTitles& titles) noexcept
try {
    const Key key = KeyOf(image.databaseFile, image, titles);
    const std::lock_guard lock(m_mutex);
    if (const auto known = m_lastImages.find(key); known != m_lastImages.end()) {
        known->second = Clock::now();
        return;
    }
    TSqlQuery(GetConnection(image.databaseFile),
        "INSERT INTO routing (mac, patientname, patientid, studyuid, callingtitle, calledtitle, actiontype) "
        "VALUES (:mac, :name, :patientid, :study, :calling, :called, '')")
        .Bind("mac", GetMACAddressText())
        .Bind("name", key[1])
        .Bind("patientid", key[2])
        .Bind("study", key[3])
        .Bind("calling", key[4])
        .Bind("called", key[5])
        .Exec();
    m_lastImages[key] = Clock::now();
} catch (const std::exception& error) {
    LogError(QStringLiteral("Autorouting"), QString::fromUtf8(error.what()));
}

std::vector<TArrivedStudies::Study> TArrivedStudies::TakeComplete(
    const QString& database, std::chrono::milliseconds quiet)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("actiontype = ''"));
    AddOwnRows(filter, database);
    const std::lock_guard lock(m_mutex);
    TSqlQuery notes(GetConnection(database),
        QStringLiteral("SELECT id, patientname, patientid, studyuid, callingtitle, calledtitle FROM routing")
            + filter.Where());
    filter.BindTo(notes).Exec();

    struct Noted
    {
        Study study;
        std::vector<Key> keys;
        Clock::time_point lastImage;
    };
    std::map<std::vector<QString>, Noted> studies;
    while (notes.Next()) {
        const TImageKeys keys{notes.GetText(1), notes.GetText(2), notes.GetText(3)};
        const AssociationTitles titles{notes.GetText(4), notes.GetText(5)};
        Noted& noted = studies[{keys.patientName, keys.patientID, keys.studyInstanceUID}];
        noted.study.keys = keys;
        noted.study.titles.push_back(titles);
        noted.study.notes.push_back(notes.GetInt(0));
        noted.keys.push_back(KeyOf(database, keys, titles));
        const auto last = m_lastImages.find(noted.keys.back());
        noted.lastImage = std::max(noted.lastImage, last == m_lastImages.end() ? m_started : last->second);
    }

    std::vector<Study> complete;
    for (auto& [name, noted] : studies) {
        if (Clock::now() - noted.lastImage < quiet)
            continue;
        for (const Key& key : noted.keys)
            m_lastImages.erase(key);
        complete.push_back(std::move(noted.study));
    }
    return complete;
}
