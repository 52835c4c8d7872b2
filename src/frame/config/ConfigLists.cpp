/*
 * Sorts the lines of an ini section into groups of numbered keys, which the templates in
 * ConfigLists.h read and write as lists. Finding, reading and deleting share one parser, so they
 * agree on which entry a line belongs to, whatever its case or leading zeros. The remaining
 * functions make names and keys, or read lists kept in other forms.
 */
#include "frame/config/ConfigLists.h"

#include <QRegularExpression>

namespace {

// "SCP#03.Node=..." is "SCP#03" of number 3.
struct NumberedLine
{
    QString key;
    int number;
};

std::optional<NumberedLine> ParseLine(const QString& line, const QString& prefix)
{
    // Nine digits at most, so that toInt can't overflow. The dot is required: "SCP#3=x" belongs to
    // no entry.
    static const QRegularExpression form(QStringLiteral("^(\\d{1,9})\\."));
    if (!line.startsWith(prefix, Qt::CaseInsensitive))
        return {};
    const auto match = form.match(line.mid(prefix.size()));
    if (!match.hasMatch())
        return {};
    return NumberedLine{line.left(prefix.size() + match.capturedLength(1)), match.captured(1).toInt()};
}

}

std::map<int, QString> FindNumberedKeys(const IDataReader& file, const QString& prefix)
{
    std::map<int, QString> found;
    // Two spellings of one number, "SCP#3" and "SCP#03", count as one entry, under the key that
    // comes first.
    for (const QString& line : file.ReadSectionValues())
        if (const auto numbered = ParseLine(line, prefix))
            found.try_emplace(numbered->number, numbered->key);
    return found;
}

QString UniqueName(const QString& name, const std::function<bool(const QString&)>& isTaken)
{
    QString unique = name;
    for (int number = 2; isTaken(unique); ++number)
        unique = QStringLiteral("%1(%2)").arg(name).arg(number);
    return unique;
}

QString NumberedKey(const QString& prefix, int number, int digits)
{
    return prefix + QString::number(number).rightJustified(digits, u'0');
}

QStringList ReadNumberedLines(const IDataReader& file, const QString& prefix, int number)
{
    QStringList lines;
    for (const QString& line : file.ReadSectionValues())
        if (const auto numbered = ParseLine(line, prefix); numbered && numbered->number == number)
            lines << line.mid(numbered->key.size());
    return lines;
}

void DeleteNumberedKeys(IDataWriter& file, const QString& prefix, int number)
{
    for (const QString& line : file.GetSerializer().GetReader().ReadSectionValues())
        if (const auto numbered = ParseLine(line, prefix); numbered && numbered->number == number)
            file.DeleteKey(file.GetSection(), line.section(u'=', 0, 0));
}

ConfigRules<QStringList> SectionLines()
{
    return {.flags = ReadOnly, .read = [](const IDataReader& file, const QString&, const QStringList&) {
                return file.ReadSectionValues();
            }};
}

// Quotes only switch the splitting off and on and aren't kept: `CT, "OT MR"` gives CT and OT MR.
// Empty items are dropped, and after an unclosed quote the rest stays in one item.
QStringList SplitDelimitedText(const QString& text, QChar delimiter)
{
    QStringList items;
    QString item;
    bool quoted = false;
    for (const QChar c : text) {
        if (c == u'"')
            quoted = !quoted;
        else if (quoted || (c != delimiter && !c.isSpace()))
            item += c;
        else if (!item.isEmpty())
            items << std::exchange(item, {});
    }
    if (!item.isEmpty())
        items << item;
    return items;
}
