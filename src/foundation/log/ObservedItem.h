// One channel of the log: its last lines, and its file.
#pragma once

#include <QString>

#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

enum class LineKind : std::uint8_t
{
    Plain = 0,
    Notice = 1,
    Warning = 2,
    Error = 3
};

struct LogLine
{
    QString text;
    LineKind kind = LineKind::Plain;
};

struct LogOptions
{
    bool showDate = false; // in front of each line
    bool showTime = true;
    bool writeFile = false;
    int maxFileSizeInMB = 10;
};

// Lines may come from any thread.
class TObservedItem
{
public:
    static constexpr std::size_t kMinLines = 1000;

    // The file is Logs/LOGFILE_<fileNamePart>.log in the data folder.
    TObservedItem(const QString& name, const QString& fileNamePart);

    const QString& Name() const { return m_name; }

    // Each line of the text becomes one of the channel. A file past its size becomes ".bak.log" and a new one
    // starts.
    void AddText(const QString& text, LineKind kind, const LogOptions& options);
    void Clear();
    // Keeps more lines from now on; never fewer.
    void Grow(std::size_t maxLines);

    std::size_t GetCount() const;
    // The oldest line is the first.
    std::vector<LogLine> GetLines(std::size_t first, std::size_t count) const;
    qsizetype GetLongestLine() const; // in characters
    // All lines, as they go to the clipboard.
    QString GetText() const;

private:
    void AppendToFile(const QString& lines, int maxSizeInMB);

    const QString m_name;
    const QString m_fileBase;
    mutable std::mutex m_mutex;
    std::mutex m_fileMutex;
    std::deque<LogLine> m_lines;
    std::size_t m_capacity = kMinLines;
};
