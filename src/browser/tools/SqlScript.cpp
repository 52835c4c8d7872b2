#include "browser/tools/SqlScript.h"

#include <QDir>
#include <QRegularExpression>

namespace {

// Where a comment begins that takes the whole line; -1 in a line of SQL.
qsizetype CommentLineStart(const QString& line)
{
    constexpr qsizetype kLatestStart = 2;
    for (const QLatin1String mark : {QLatin1String("--"), QLatin1String("(*")})
        if (const qsizetype at = line.indexOf(mark); at >= 0 && at <= kLatestStart)
            return at;
    return -1;
}

QString CommentOf(const QString& line)
{
    const qsizetype dashes = line.indexOf(QLatin1String("--"));
    const qsizetype at = dashes >= 0 ? dashes : CommentLineStart(line);
    if (at < 0)
        return {};
    return line.mid(at + 2).section(QStringLiteral("*)"), 0, 0).trimmed();
}

}

TSQLScript TSQLScript::FromText(const QString& name, const QString& content)
{
    QStringList comments;
    for (const QString& line : content.split(u'\n'))
        if (const QString comment = CommentOf(line); !comment.isEmpty())
            comments << comment;
    return {name.trimmed(), SqlWithoutComments(content), comments.join(u'\n')};
}

std::vector<TSQLScript> LoadSqlScripts(const QString& folder)
{
    std::vector<TSQLScript> scripts;
    for (const QFileInfo& entry : QDir(folder).entryInfoList(QDir::Files, QDir::Name))
        if (QFile file(entry.filePath()); file.open(QFile::ReadOnly))
            scripts.push_back(TSQLScript::FromText(entry.fileName(), QString::fromUtf8(file.readAll())));
    return scripts;
}

QString SqlWithoutComments(const QString& text)
{
    QStringList lines;
    for (const QString& line : text.split(u'\n'))
        if (CommentLineStart(line) < 0)
            lines << line.trimmed();
    QString statement = lines.join(u'\n').trimmed();
    while (statement.endsWith(u';'))
        statement = statement.chopped(1).trimmed();
    return statement;
}

bool MayChangeData(const QString& statement)
{
    static const QRegularExpression reading(
        QStringLiteral("^\\s*(SELECT|WITH)\\b"), QRegularExpression::CaseInsensitiveOption);
    return !reading.match(statement).hasMatch();
}

QStringList FindSqlParameters(const QString& statement)
{
    static const QRegularExpression parts(QStringLiteral("'[^']*'|\"[^\"]*\"|:([A-Za-z]\\w*)"));
    QStringList names;
    for (auto found = parts.globalMatch(statement); found.hasNext();)
        if (const QString name = found.next().captured(1); !name.isEmpty() && !names.contains(name))
            names << name;
    return names;
}
