/*
 * Holds the lines of one log channel in memory, up to a limit, and appends them to a file when the
 * options ask for it. AddText cuts the text into lines, puts a time stamp before each, drops the
 * oldest beyond m_capacity and then writes the file. m_mutex guards the lines and m_fileMutex the
 * file; they are never held together, so a window that reads lines doesn't wait for the disk.
 * Readers get copies.
 */
#include "foundation/log/ObservedItem.h"

#include "platform/DataFolder.h"
#include "platform/ValueText.h"

#include <QDir>
#include <QFile>
#include <QStringList>

#include <algorithm>

namespace {

// What the characters 0x10 to 0x1F of a logged text draw: blocks, shades, and the lines and corners of boxes.
constexpr char16_t kDrawings[] =
    u"\u2580\u2584\u2591\u2588\u2550\u2551\u2554\u2557\u255A\u255D\u2500\u2502\u250C\u2510"
    u"\u2514\u2518";
constexpr QChar kSeparator = u'\u2502'; // between the time and the text

// Every character below 0x10 ends a line, CR and LF together once.
QStringList CutIntoLines(QString text)
{
    text.replace(QStringLiteral("\r\n"), QStringLiteral("\n"));
    QStringList lines;
    QString line;
    for (const QChar character : std::as_const(text)) {
        // An empty line between two line ends is kept, but none is added after the last:
        // "a\n\nb\n" gives "a", "" and "b".
        if (character < QChar(0x10))
            lines << std::exchange(line, {});
        else
            line += character < QChar(0x20) ? QChar(kDrawings[character.unicode() - 0x10]) : character;
    }
    if (!line.isEmpty())
        lines << line;
    return lines;
}

QString TimeStamp(const QDateTime& now, const LogOptions& options)
{
    QString stamp;
    if (options.showDate)
        stamp += now.toString(kDateFormat) + u' ';
    if (options.showTime)
        stamp += now.toString(u"hh:mm:ss.zzz") + u' ';
    // Without date and time there is no separator either, and the line stands as it was logged.
    return stamp.isEmpty() ? stamp : stamp + kSeparator + u' ';
}

QByteArray Utf16LittleEndian(const QString& text)
{
    QByteArray bytes;
    bytes.reserve(2 * text.size());
    // The low byte goes first on any machine: U+2502 becomes 02 25.
    for (const QChar character : text)
        bytes.append(static_cast<char>(character.cell())).append(static_cast<char>(character.row()));
    return bytes;
}

}

TObservedItem::TObservedItem(const QString& name, const QString& fileNamePart)
    : m_name(name)
    , m_fileBase(QStringLiteral("LOGFILE_") + fileNamePart)
{
}

void TObservedItem::AddText(const QString& text, LineKind kind, const LogOptions& options)
{
    const QStringList lines = CutIntoLines(text);
    // Taken once, so that all lines of one text carry the same time, in the window and in the
    // file.
    const QDateTime now = QDateTime::currentDateTime();
    const QString shownStamp = TimeStamp(now, options);
    {
        const std::lock_guard lock(m_mutex);
        for (const QString& line : lines)
            m_lines.push_back({shownStamp + line, kind});
        while (m_lines.size() > m_capacity)
            m_lines.pop_front();
    }
    if (!options.writeFile || lines.isEmpty())
        return;

    const QString fileStamp = now.toString(u"dd.MM.yyyy hh:mm:ss.zzz") + QStringLiteral("  ");
    const QString lineEnd = QStringLiteral("\r\n");
    AppendToFile(fileStamp + lines.join(lineEnd + fileStamp) + lineEnd, options.maxFileSizeInMB);
}

void TObservedItem::Clear()
{
    const std::lock_guard lock(m_mutex);
    m_lines.clear();
}

void TObservedItem::Grow(std::size_t maxLines)
{
    const std::lock_guard lock(m_mutex);
    m_capacity = std::max(m_capacity, maxLines);
}

std::size_t TObservedItem::GetCount() const
{
    const std::lock_guard lock(m_mutex);
    return m_lines.size();
}

std::vector<LogLine> TObservedItem::GetLines(std::size_t first, std::size_t count) const
{
    const std::lock_guard lock(m_mutex);
    // Lines may have gone since the caller last counted them. With 98 lines, first 95 and count 10
    // give the three from 95 to 97; a first beyond the end gives none.
    const std::size_t begin = std::min(first, m_lines.size());
    const std::size_t end = begin + std::min(count, m_lines.size() - begin);
    return {m_lines.begin() + static_cast<std::ptrdiff_t>(begin),
        m_lines.begin() + static_cast<std::ptrdiff_t>(end)};
}

qsizetype TObservedItem::GetLongestLine() const
{
    const std::lock_guard lock(m_mutex);
    qsizetype longest = 0;
    for (const LogLine& line : m_lines)
        longest = std::max(longest, line.text.size());
    return longest;
}

QString TObservedItem::GetText() const
{
    const std::lock_guard lock(m_mutex);
    QString text;
    for (const LogLine& line : m_lines)
        text += line.text + QStringLiteral("\r\n");
    return text;
}

// Trouble with the file loses its lines, never the program's work.
void TObservedItem::AppendToFile(const QString& lines, int maxSizeInMB)
{
    const std::lock_guard lock(m_fileMutex);
    const QString folder = DataPath(kLogFolder);
    QDir().mkpath(folder);
    const QString path = QDir(folder).filePath(m_fileBase);

    QFile file(path + QStringLiteral(".log"));
    if (!file.open(QFile::Append))
        return;
    if (file.size() == 0)
        file.write("\xFF\xFE"); // tells readers that the text is UTF-16
    file.write(Utf16LittleEndian(lines));
    file.close();
    // Checked after writing, so the last text may carry the file past the limit. The product is
    // made in 64 bits, since 2048 MB would already overflow an int.
    if (file.size() <= qint64(maxSizeInMB) * 1024 * 1024)
        return;
    const QString previous = path + QStringLiteral(".bak.log");
    // QFile::rename doesn't overwrite a file, so the older copy must go first. The next text then
    // starts a new .log file.
    QFile::remove(previous);
    file.rename(previous);
}
