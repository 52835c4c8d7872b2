// The lines of an ini file: what is asked for by section and key, and everything else as it stood.
#pragma once

#include <QString>
#include <QStringList>

#include <functional>
#include <optional>
#include <vector>

// Sections and keys are found in any case. Of several with one name the first counts. Comments, blank lines,
// order and keys that nobody asks for stay as they are.
//
// Files are read and written as DecodeText and EncodeText have it.
class TIniFile
{
public:
    TIniFile() = default;
    explicit TIniFile(const QByteArray& content);

    // The content of a file; empty when there is none. One that can't be read raises EInOutError.
    static TIniFile Load(const QString& path);
    QByteArray Content() const;

    QStringList Sections() const;
    bool HasSection(const QString& section) const;
    // "key=value" of each entry.
    QStringList Entries(const QString& section) const;
    std::optional<QString> Value(const QString& section, const QString& key) const;
    // The list stored as key1, key2, ... up to the first gap.
    QStringList List(const QString& section, const QString& key) const;

    // Line breaks in names and values become blanks: a value is never more than one line.
    void SetValue(const QString& section, const QString& key, const QString& value);
    void SetList(const QString& section, const QString& key, const QStringList& list);
    void RemoveKey(const QString& section, const QString& key);
    void RemoveSection(const QString& section);
    // Puts a later section before another one.
    void MoveSection(const QString& section, const QString& next);

private:
    struct Line
    {
        QString text;
        QString key; // empty when the line is no entry
        QString value;
    };
    struct Section
    {
        QString name;
        QString header; // its line; the lines before the first section have none
        std::vector<Line> lines;
    };

    static Line ParseLine(const QString& text);
    std::vector<Line>& LinesOf(const QString& section); // adds a missing section

    std::vector<Section> m_sections = std::vector<Section>(1);
    QString m_lineEnd = QStringLiteral("\r\n");
};

// False for images and the like, which may bear the name of a file with settings. Reads only the beginning.
bool MayBeIniFile(const QString& path);

// Reads the file afresh, lets the function change it and replaces it in one step, all under a lock that other
// processes respect. Returns what is in the file now. A file that can't be written raises EInOutError and
// stays as it was.
TIniFile UpdateIniFile(const QString& path, const std::function<void(TIniFile&)>& change);
