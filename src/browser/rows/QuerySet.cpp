/*
 * Turns the values of a row into sort keys, cell texts and the items that name the row to a
 * source. A RowOrder is built from the columns of one level and works in two steps: MakeKeys
 * computes a key for each sorted column, and IsBefore compares only the keys already stored in the
 * rows. Both match keys to columns by position, so rows need new keys whenever the sorted columns
 * change.
 */
#include "browser/rows/QuerySet.h"

#include "browser/BrowserTexts.h"
#include "database/records/StudyStates.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "platform/ValueText.h"

#include <limits>

namespace {

// Lies below every finite number, so unreadable values lead a column that is sorted upwards and
// trail one that is sorted downwards.
constexpr double kUnreadable = -std::numeric_limits<double>::infinity();

// An age in days, with months of four weeks, so that "006M" sorts with "024W".
double AgeKey(const QString& value)
{
    double number = 0;
    // Digits add up until the first other character, which is taken as the unit and ends the loop:
    // "006M" gives 6 * 28 = 168, and "001Y" gives 364, as much as 52 weeks. Without a unit the
    // number counts as days, and an empty value as 0.
    for (const QChar character : value.trimmed().toUpper()) {
        if (character.isDigit())
            number = number * 10 + character.digitValue();
        else
            return number * (character == u'W' ? 7 : character == u'M' ? 28 : character == u'Y' ? 364 : 1);
    }
    return number;
}

double NumberKey(const TQueryItem& item)
{
    switch (item.vr) {
    case VR::AS:
        return AgeKey(item.value);
    case VR::DA: {
        const QDate date = DateOfDicomText(item.value);
        return date.isValid() ? date.toJulianDay() : kUnreadable;
    }
    case VR::TM: {
        const QTime time = TimeOfDicomText(item.value);
        return time.isValid() ? time.msecsSinceStartOfDay() : kUnreadable;
    }
    case VR::DS:
    case VR::FD:
    case VR::FL:
        return item.value.trimmed().isEmpty() ? 0 : FloatFromText(item.value).value_or(kUnreadable);
    default: {
        bool isNumber;
        const qlonglong number = item.value.trimmed().toLongLong(&isNumber);
        return isNumber ? static_cast<double>(number) : kUnreadable;
    }
    }
}

// Settles by the VR alone which alternative of a sort key is used. IsBefore relies on that when it
// reads the second key with the type of the first.
bool IsSortedAsText(VR vr)
{
    switch (vr) {
    case VR::AE:
    case VR::CS:
    case VR::DT:
    case VR::LO:
    case VR::LT:
    case VR::PN:
    case VR::SH:
    case VR::ST:
    case VR::UI:
    case VR::UT:
        return true;
    default:
        return false;
    }
}

QString ProgressText(const TQuerySet& row)
{
    const MoveCounts& counts = row.counts;
    const int done = counts.completed + counts.failed + counts.warning;
    const auto failures = [&](text::Number withoutFailures) {
        if (counts.failed == 0)
            return Text(withoutFailures);
        return counts.failed == 1 ? Text(text::OneFailure) : Text(text::Failures).arg(counts.failed);
    };
    switch (row.moveState) {
    case msNone:
        break;
    case msPending:
        // Failed images count as done: 3 completed, 1 failed and 4 remaining give 4 * 100 / 8 =
        // 50%. Splitting off the case of none done also keeps the divisor above zero.
        return done == 0 ? Text(text::QueryPending)
                         : QStringLiteral("%1%").arg(done * 100 / (counts.remaining + done), 3);
    case msFinished:
        return failures(text::QueryComplete);
    case msFailure:
        return failures(text::QueryFailure);
    case msCancelled:
        return Text(text::QueryCancelled);
    }
    return {};
}

QString StateText(const QString& value)
{
    bool isNumber;
    const int number = value.trimmed().toInt(&isNumber);
    const auto states = StudyStates();
    const auto state = std::ranges::find(states, number, &StudyState::number);
    return Text(isNumber && state != states.end() ? state->name : text::UnknownState);
}

}

int RowDepth(const TQuerySet& row)
{
    int depth = 0;
    for (const TQuerySet* parent = row.parent; parent; parent = parent->parent)
        ++depth;
    return depth;
}

TQueryItems RowKeys(const TQuerySet& row, const BrowserLayout& layout)
{
    if (!row.parent)
        return {};
    TQueryItems keys = RowKeys(*row.parent, layout);
    const THeaderIndex header = *HeaderOfDepth(layout.viewKind, RowDepth(row) - 1);
    for (const TTagItem& column : layout.headers[header])
        if (const TQueryItem* item = FindItem(row.items, column.tag);
            item && (column.keyValue || IsFilenameColumn(column.tag)))
            keys.push_back(*item);
    // Patients carry their birth date along even when its column is no key. The last check keeps
    // it from being added twice.
    if (const TQueryItem* birthDate = FindItem(row.items, tag::PatientBirthDate);
        birthDate && header == PatientHeader && !FindItem(keys, tag::PatientBirthDate))
        keys.push_back(*birthDate);
    return keys;
}

RowOrder::RowOrder(const TTagItems& columns)
{
    for (const TTagItem& column : columns)
        if (column.sortOrder != soNone)
            m_columns.push_back({column.tag, column.vr, column.sortOrder == soDescending});
    // The day and time added here decide only between rows that are equal in all sorted columns.
    // If the user sorts days upwards, 09:00 comes before 14:00 within a day, otherwise after it.
    const auto day = std::ranges::find(m_columns, tag::StudyDate, &SortedColumn::tag);
    const bool isNewestFirst = day == m_columns.end() || day->isDescending;
    m_columns.push_back({tag::StudyDate, VR::DA, true});
    m_columns.push_back({tag::StudyTime, VR::TM, isNewestFirst}); // runs as the days do
}

SortKeys RowOrder::MakeKeys(const TQueryItems& items) const
{
    SortKeys keys;
    keys.reserve(m_columns.size());
    for (const SortedColumn& column : m_columns) {
        const TQueryItem* found = FindItem(items, column.tag);
        // A column that the row lacks still gets a key, made from an empty value, since a skipped
        // one would shift all later keys. Names are sorted by the text the user sees.
        const TQueryItem item{column.tag, column.vr, found ? found->value : QString()};
        if (IsSortedAsText(column.vr))
            keys.emplace_back(m_collator.sortKey(column.vr == VR::PN ? FormatItem(item) : item.value));
        else
            keys.emplace_back(NumberKey(item));
    }
    return keys;
}

bool RowOrder::IsBefore(const TQuerySet& a, const TQuerySet& b) const
{
    for (std::size_t i = 0; i < m_columns.size(); ++i) {
        const auto& keyA = a.sortKeys[i];
        const auto& keyB = b.sortKeys[i];
        const auto* textA = std::get_if<QCollatorSortKey>(&keyA);
        const int order = textA ? textA->compare(std::get<QCollatorSortKey>(keyB))
                                : (std::get<double>(keyA) > std::get<double>(keyB))
                - (std::get<double>(keyA) < std::get<double>(keyB));
        if (order != 0)
            return (order < 0) != m_columns[i].isDescending;
    }
    return false;
}

QString FormatItem(const TQueryItem& item)
{
    switch (item.vr) {
    case VR::DA:
        return DicomDateToDisplayText(item.value);
    case VR::TM:
        return DicomTimeToDisplayText(item.value);
    case VR::PN:
        return PersonNameToDisplayText(item.value);
    default:
        return item.value.trimmed();
    }
}

QString CellText(const TQuerySet& row, const TTagItem& column)
{
    if (column.tag == kProgressColumn)
        return ProgressText(row);
    const TQueryItem* item = FindItem(row.items, column.tag);
    if (!item)
        return {};
    if (column.tag == tag::StudyState)
        return StateText(item->value);
    return column.format ? FormatItem({column.tag, column.vr, item->value}) : item->value;
}

bool IsArchived(const TQuerySet& row)
{
    for (const DicomTag tag : {tag::ImageFile, tag::SeriesFile, tag::StudyFiles})
        if (const TQueryItem* item = FindItem(row.items, tag)) {
            // Each file needs an @ of its own, and commas separate the files: two @ and one comma
            // pass, one @ and one comma don't. The first of the three tags that the row has
            // decides.
            const QString files = item->value.trimmed();
            return !files.isEmpty() && files.count(u'@') == files.count(u',') + 1;
        }
    return false;
}
