/*
 * Parses an ini file into sections of lines and writes it back from them. Each line keeps its
 * original text beside the key and value found in it, so that an edit rewrites its own line and
 * the others come out as they were read. The first section has no header and holds what stands
 * before the first one; it is always there, so the last section can be asked for without a test.
 * Reading goes through FindSection and FindEntry, while SetValue adds what is missing through
 * LinesOf. UpdateIniFile wraps loading, changing and saving in a lock file.
 */
#include "foundation/ini/IniFile.h"

#include "foundation/files/SaveFile.h"
#include "platform/AnsiText.h"
#include "platform/Exception.h"

#include <QDeadlineTimer>
#include <QFile>
#include <QLockFile>

#include <algorithm>
#include <array>

namespace {

// Well above kStaleLockMs, so that a lock left behind expires before the waiting program gives up.
constexpr int kLockTimeoutMs = 10000;
constexpr int kLockRetryMs = 20; // left to itself, the lock tries more and more seldom
// No program holds the lock for longer. One that was killed while it took the lock leaves it behind, and must
// not keep the others waiting until they give up.
constexpr int kStaleLockMs = 2000;

// Blanks around a name are lost in the file.
bool SameName(const QString& stored, const QString& asked)
{
    return QStringView(stored).compare(QStringView(asked).trimmed(), Qt::CaseInsensitive) == 0;
}

// Skips the lines before the first header, so an empty name never finds them. A template, so that
// it serves const and changeable sections alike.
template <class Sections> auto FindSection(Sections& sections, const QString& name)
{
    return std::ranges::find_if(sections,
        [&](const auto& section) { return !section.header.isEmpty() && SameName(section.name, name); });
}

template <class Lines> auto FindEntry(Lines& lines, const QString& key)
{
    return std::ranges::find_if(
        lines, [&](const auto& line) { return !line.key.isEmpty() && SameName(line.key, key); });
}

// The two names under which a list may hold its entry.
std::array<QString, 2> NumberedKeys(const QString& key, int number)
{
    // For "Path" and 3 these are "Path3" and "Identifier03".
    return {key + QString::number(number), QStringLiteral("Identifier%1").arg(number, 2, 10, QChar(u'0'))};
}

// Line breaks would end the value in the file.
QString Storable(QString text)
{
    // Each character is replaced by one blank, so a CR LF pair becomes two.
    for (const QChar lineBreak : {u'\r', u'\n', u'\0'})
        text.replace(lineBreak, u' ');
    return text;
}

}

TIniFile::TIniFile(const QByteArray& content)
{
    const QString text = DecodeText(content);
    if (text.isEmpty())
        return;
    // A single CR LF is enough to have all lines written with it. Empty content returns above and
    // keeps the default, CR LF.
    if (!text.contains(QLatin1String("\r\n")))
        m_lineEnd = QStringLiteral("\n");

    QStringList lines = text.split(u'\n');
    // The line end of the last line leaves an empty piece after it: "a\nb\n" splits into three.
    // Kept, it would add a blank line at each save.
    if (lines.last().isEmpty())
        lines.removeLast();
    for (QString& line : lines) {
        if (line.endsWith(u'\r'))
            line.chop(1);
        // Blanks around the brackets and inside them don't belong to the name, but the header
        // keeps them for writing.
        const QString plain = line.trimmed();
        if (plain.startsWith(u'[') && plain.endsWith(u']'))
            m_sections.push_back({plain.mid(1, plain.size() - 2).trimmed(), line, {}});
        else
            m_sections.back().lines.push_back(ParseLine(line));
    }
}

TIniFile TIniFile::Load(const QString& path)
{
    QFile file(path);
    if (!file.open(QFile::ReadOnly)) {
        // A missing file is an empty one, but one that exists and can't be opened must raise an
        // error: taken as empty, it would be overwritten by the next save.
        if (!file.exists())
            return {};
        throw EInOutError(QStringLiteral("Can't read the file %1: %2").arg(path, file.errorString()));
    }
    return TIniFile(file.readAll());
}

QByteArray TIniFile::Content() const
{
    QString text;
    for (const Section& section : m_sections) {
        if (!section.header.isEmpty())
            text += section.header + m_lineEnd;
        for (const Line& line : section.lines)
            text += line.text + m_lineEnd;
    }
    return EncodeText(text);
}

QStringList TIniFile::Sections() const
{
    QStringList names;
    for (const Section& section : m_sections)
        if (!section.header.isEmpty())
            names << section.name;
    return names;
}

bool TIniFile::HasSection(const QString& section) const
{
    return FindSection(m_sections, section) != m_sections.end();
}

QStringList TIniFile::Entries(const QString& section) const
{
    QStringList entries;
    if (const auto found = FindSection(m_sections, section); found != m_sections.end())
        for (const Line& line : found->lines)
            if (!line.key.isEmpty())
                entries << line.key + u'=' + line.value;
    return entries;
}

std::optional<QString> TIniFile::Value(const QString& section, const QString& key) const
{
    const auto found = FindSection(m_sections, section);
    if (found == m_sections.end())
        return {};
    const auto entry = FindEntry(found->lines, key);
    return entry == found->lines.end() ? std::nullopt : std::optional(entry->value);
}

QStringList TIniFile::List(const QString& section, const QString& key) const
{
    QStringList list;
    for (int number = 1;; ++number) {
        // The key's own name wins over the other one, number by number. An entry with an empty
        // value still counts; only a number with neither name ends the list.
        const auto [own, identifier] = NumberedKeys(key, number);
        std::optional<QString> value = Value(section, own);
        if (!value)
            value = Value(section, identifier);
        if (!value)
            return list;
        list << *value;
    }
}

void TIniFile::SetValue(const QString& section, const QString& key, const QString& value)
{
    const QString name = Storable(key).trimmed();
    const QString text = Storable(value);
    std::vector<Line>& lines = LinesOf(Storable(section).trimmed());
    // Keeps the spelling of the stored key but drops blanks around the sign. ParseLine trims a
    // value whose sign follows a blank, so "Key = 5" has to become "Key=6" for blanks in a new
    // value to survive.
    if (const auto entry = FindEntry(lines, name); entry != lines.end()) {
        *entry = {entry->key + u'=' + text, entry->key, text};
        return;
    }
    // Blank lines at the end keep the next section apart.
    const auto last =
        std::find_if(lines.rbegin(), lines.rend(), [](const Line& line) { return !line.text.isEmpty(); });
    // The base of the reverse iterator is the place right after the last line with text: "a=1" and
    // a blank line become "a=1", "b=2" and the blank line. Without such a line it is the
    // beginning.
    lines.insert(last.base(), {name + u'=' + text, name, text});
}

void TIniFile::SetList(const QString& section, const QString& key, const QStringList& list)
{
    for (qsizetype i = 0; i < list.size(); ++i)
        SetValue(section, key + QString::number(i + 1), list[i]);
    // What an older list has left would be read as more entries.
    for (qsizetype number = List(section, key).size(); number > list.size(); --number)
        for (const QString& old : NumberedKeys(key, static_cast<int>(number)))
            RemoveKey(section, old);
}

void TIniFile::RemoveKey(const QString& section, const QString& key)
{
    // LinesOf would add the section just to remove nothing from it.
    if (!HasSection(section))
        return;
    std::vector<Line>& lines = LinesOf(section);
    // Removes duplicates too, or the next of them would come to count. Erasing invalidates the
    // iterator, hence the new search.
    for (auto entry = FindEntry(lines, key); entry != lines.end(); entry = FindEntry(lines, key))
        lines.erase(entry);
}

void TIniFile::RemoveSection(const QString& section)
{
    // All sections of the name go, as a second one would otherwise take the place of the first.
    for (auto old = FindSection(m_sections, section); old != m_sections.end();
         old = FindSection(m_sections, section))
        m_sections.erase(old);
}

void TIniFile::MoveSection(const QString& section, const QString& next)
{
    const auto place = FindSection(m_sections, next);
    const auto moved = FindSection(m_sections, section);
    // An unknown next section gives the end as place, so nothing moves then either.
    if (moved == m_sections.end() || moved < place)
        return;
    if (moved->lines.empty() || !moved->lines.back().text.isEmpty())
        moved->lines.push_back({}); // keeps the next section apart
    // Moves one section and keeps the order of the others: A, B, C becomes C, A, B when C goes
    // before A.
    std::rotate(place, moved, moved + 1);
}

TIniFile::Line TIniFile::ParseLine(const QString& text)
{
    const qsizetype equals = text.indexOf(u'=');
    // A line that starts with the sign has no key and is kept as plain text. Only the first sign
    // parts key and value: "a=b=c" is "b=c" under "a".
    if (equals <= 0 || text.trimmed().startsWith(u';'))
        return {text, {}, {}};
    // A value is all that follows the sign, blanks too; only people and programs that write "key = value"
    // mean none.
    const QString value = text.mid(equals + 1);
    // "Name = Roe" gives "Roe", "Name= Roe" keeps the blank before it.
    return {text, text.first(equals).trimmed(), text[equals - 1].isSpace() ? value.trimmed() : value};
}

// The reference holds until the next section is added or removed, as that may move the sections in
// memory.
std::vector<TIniFile::Line>& TIniFile::LinesOf(const QString& section)
{
    if (const auto found = FindSection(m_sections, section); found != m_sections.end())
        return found->lines;
    std::vector<Line>& before = m_sections.back().lines;
    if (m_sections.size() > 1 && (before.empty() || !before.back().text.isEmpty()))
        before.push_back({});
    m_sections.push_back({section, u'[' + section + u']', {}});
    return m_sections.back().lines;
}

bool MayBeIniFile(const QString& path)
{
    constexpr int kHeader = 256;
    QFile file(path);
    // A file that can't be opened passes, which leaves the error to whoever loads it.
    return !file.open(QFile::ReadOnly) || !file.read(kHeader).contains('\0');
}

TIniFile UpdateIniFile(const QString& path, const std::function<void(TIniFile&)>& change)
{
    QLockFile lock(path + QStringLiteral(".lock"));
    lock.setStaleLockTime(kStaleLockMs);
    const QDeadlineTimer deadline(kLockTimeoutMs);
    while (!lock.tryLock(kLockRetryMs)) {
        if (lock.error() != QLockFile::LockFailedError)
            break; // where no lock can be written, the file can't either, and says why
        if (deadline.hasExpired())
            throw EInOutError(QStringLiteral("The file %1 is in use by another program.").arg(path));
    }

    TIniFile ini = TIniFile::Load(path);
    // Compared with the content as it would be written, not with the bytes of the file: a missing
    // last line end alone causes no save. If the change throws, nothing is written and the lock is
    // released.
    const QByteArray before = ini.Content();
    change(ini);
    const QByteArray content = ini.Content();
    if (content != before)
        SaveFile(path, content);
    return ini;
}
