#include "routing/rules/Constraint.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "routing/rules/RoutingTags.h"

#include <QRegularExpression>

namespace {

const QString kCallingTitle = QStringLiteral("CallingAETITLE");
const QString kCalledTitle = QStringLiteral("CalledAETITLE");

template <class... Functions> struct Overloaded : Functions...
{
    using Functions::operator()...;
};

QString Unquoted(const QString& text)
{
    QString value = text.trimmed();
    if (value.startsWith(u'\''))
        value.remove(0, 1);
    if (value.endsWith(u'\''))
        value.chop(1);
    return value.replace(QLatin1String("''"), QLatin1String("'"));
}

// Where a value that begins with a quote at that place ends. Without an end the quote is part of the text.
qsizetype FindClosingQuote(QStringView text, qsizetype opening)
{
    for (qsizetype i = opening + 1; i < text.size(); ++i) {
        if (text[i] != u'\'')
            continue;
        if (i + 1 < text.size() && text[i + 1] == u'\'') {
            ++i;
            continue;
        }
        qsizetype next = i + 1;
        while (next < text.size() && text[next].isSpace())
            ++next;
        if (next < text.size() && text[next] == u')')
            return i;
    }
    return -1;
}

// Parentheses, and what stands between them. What follows the last one is dropped.
QStringList Tokenize(const QString& text)
{
    QStringList tokens;
    QString collected;
    for (qsizetype i = 0; i < text.size(); ++i) {
        const QChar character = text[i];
        if (character == u'\'' && collected.trimmed().endsWith(u'=')) {
            if (const qsizetype end = FindClosingQuote(text, i); end > 0) {
                collected += QStringView(text).sliced(i, end - i + 1);
                i = end;
                continue;
            }
        }
        if (character != u'(' && character != u')') {
            collected += character;
            continue;
        }
        if (!collected.isEmpty()) {
            const QString token = collected.trimmed();
            const QString upper = token.toUpper();
            tokens << (upper == QLatin1String("AND") || upper == QLatin1String("OR") ? upper : token);
            collected.clear();
        }
        tokens << QString(character);
    }
    return tokens;
}

std::optional<TagMatch> ReadTagMatch(const QString& text)
{
    const qsizetype place = text.toUpper().indexOf(QLatin1String("TAG"));
    if (place < 0 || text.size() < place + 11)
        return {};
    const QString digits = text.sliced(place + 3, 8);
    static const QRegularExpression hexadecimal(QStringLiteral("^[0-9A-Fa-f]{8}$"));
    const DicomTag tag = digits.toUInt(nullptr, 16);
    if (!hexadecimal.match(digits).hasMatch() || TagGroup(tag) == 0 || TagElement(tag) == 0)
        return {};
    return TagMatch{tag, Unquoted(text.sliced(text.indexOf(u'=') + 1))};
}

std::optional<TitleMatch> ReadTitleMatch(const QString& text)
{
    const qsizetype equals = text.indexOf(u'=');
    const QString name = text.left(equals).trimmed();
    const bool isCalling = name.compare(kCallingTitle, Qt::CaseInsensitive) == 0;
    if (equals < 0 || (!isCalling && name.compare(kCalledTitle, Qt::CaseInsensitive) != 0))
        return {};
    const QString value = text.sliced(equals + 1).trimmed();
    // Quotes stand there only for the sake of parentheses.
    return TitleMatch{isCalling, value.contains(u'(') || value.contains(u')') ? Unquoted(value) : value};
}

class Parser
{
public:
    explicit Parser(const QString& text)
        : m_tokens(QStringList(QStringLiteral("(")) + Tokenize(text) + QStringList(QStringLiteral(")")))
    {
    }

    // "(leaf)", "(expression)", or "(expression AND expression)". Nothing when the text is no such thing.
    std::optional<Constraint> ReadExpression()
    {
        if (Take() != u'(')
            return {};
        std::optional<Constraint> first;
        if (Peek() == u'(') {
            first = ReadExpression();
            if (!first)
                return {};
            const QString joint = Take();
            if (joint == u')')
                return first;
            if (joint != QLatin1String("AND") && joint != QLatin1String("OR"))
                return {};
            std::optional<Constraint> second = ReadExpression();
            if (!second)
                return {};
            first = Join(std::move(*first), joint == QLatin1String("OR"), std::move(*second));
        } else {
            first = ReadLeaf(Take());
        }
        return first && Take() == u')' ? first : std::nullopt;
    }

private:
    static std::optional<Constraint> ReadLeaf(const QString& text)
    {
        if (const auto match = ReadTagMatch(text))
            return Constraint{*match};
        if (const auto match = ReadTitleMatch(text))
            return Constraint{*match};
        return {};
    }

    QString Peek() const
    {
        if (m_next == m_tokens.size())
            throw EParserError(QStringLiteral("Unexpected End of Command."));
        return m_tokens[m_next];
    }
    QString Take()
    {
        const QString token = Peek();
        ++m_next;
        return token;
    }

    const QStringList m_tokens;
    qsizetype m_next = 0;
};

bool MatchesTag(const TagMatch& match, const TDataset& image)
{
    const TElement* element = image.Find(match.tag);
    if (!element)
        return false;
    const QString text = element->GetValueLength() > 0 ? element->GetTextValue() : QString();
    return WildcardMatch(text.toUpper(), match.pattern.toUpper());
}

DescriptionPart Parameter(const QString& value, text::Number name, ParameterType type, int place)
{
    const bool isSet = !value.isEmpty();
    return {isSet ? value : Text(name), type, place, isSet};
}

Description DescribeJoined(const JoinedConstraints& joined)
{
    Description description = {{QStringLiteral("(")}};
    const auto append = [&](const Description& parts) {
        description.insert(description.end(), parts.begin(), parts.end());
    };
    append(Describe(*joined.first));
    append({{u' ' + Text(joined.isOr ? text::RuleOr : text::RuleAnd) + u' '}});
    append(Describe(*joined.second));
    append({{QStringLiteral(")")}});
    return description;
}

}

Constraint Join(Constraint first, bool isOr, Constraint second)
{
    return {JoinedConstraints{isOr, std::make_shared<const Constraint>(std::move(first)),
        std::make_shared<const Constraint>(std::move(second))}};
}

Constraint ParseConstraint(const QString& text)
{
    if (auto constraint = Parser(text).ReadExpression())
        return std::move(*constraint);
    throw EParserError(QStringLiteral("Failed to parse: ") + text);
}

QString ToText(const Constraint& constraint)
{
    return std::visit(
        Overloaded{
            [](const TagMatch& match) {
                if (match.tag == 0)
                    throw Exception(QStringLiteral("Tag is not assigned."));
                return QStringLiteral("(Tag%1 = '%2')")
                    .arg(match.tag, 8, 16, QLatin1Char('0'))
                    .arg(QString(match.pattern).replace(u'\'', QLatin1String("''")));
            },
            [](const TitleMatch& match) {
                const bool isQuoted = match.pattern.contains(u'(') || match.pattern.contains(u')');
                const QString value = isQuoted
                    ? u'\'' + QString(match.pattern).replace(u'\'', QLatin1String("''")) + u'\''
                    : match.pattern;
                return QStringLiteral("(%1 = %2)").arg(match.isCalling ? kCallingTitle : kCalledTitle, value);
            },
            [](const JoinedConstraints& joined) {
                return u'(' + ToText(*joined.first)
                    + (joined.isOr ? QLatin1String(" OR ") : QLatin1String(" AND ")) + ToText(*joined.second)
                    + u')';
            },
        },
        constraint.value);
}

bool Matches(const Constraint& constraint, const TDataset& image, const AssociationTitles& titles)
{
    if (const auto* joined = std::get_if<JoinedConstraints>(&constraint.value)) {
        const bool first = Matches(*joined->first, image, titles);
        return first == joined->isOr ? first : Matches(*joined->second, image, titles);
    }
    if (const auto* title = std::get_if<TitleMatch>(&constraint.value))
        return WildcardMatch(title->isCalling ? titles.calling : titles.called, title->pattern);
    LogMessage({}, QStringLiteral("Autorouting"),
        QStringLiteral("Constraint: ") + ToText(Describe(constraint)), LogLevel::Information);
    return MatchesTag(std::get<TagMatch>(constraint.value), image);
}

Description Describe(const Constraint& constraint)
{
    return std::visit(
        Overloaded{
            [](const TagMatch& match) {
                return Describe(text::TagCondition,
                    {Parameter(TagToText(match.tag), text::TagParameter, ParameterType::Tag, 0),
                        Parameter(match.pattern, text::ValueParameter, ParameterType::TagValue, 1)});
            },
            [](const TitleMatch& match) {
                return Describe(match.isCalling ? text::CallingTitleCondition : text::CalledTitleCondition,
                    {Parameter(match.pattern, text::ValueParameter, ParameterType::Value, 1)});
            },
            [](const JoinedConstraints& joined) { return DescribeJoined(joined); },
        },
        constraint.value);
}

bool WildcardMatch(QStringView text, QStringView pattern)
{
    // After a mismatch, the last star takes one character more.
    qsizetype at = 0;
    qsizetype in = 0;
    qsizetype star = -1;
    qsizetype afterStar = 0;
    while (at < text.size()) {
        if (in < pattern.size() && pattern[in] == u'*') {
            star = in++;
            afterStar = at;
        } else if (in < pattern.size() && (pattern[in] == u'?' || pattern[in] == text[at])) {
            ++in;
            ++at;
        } else if (star >= 0) {
            in = star + 1;
            at = ++afterStar;
        } else {
            return false;
        }
    }
    while (in < pattern.size() && pattern[in] == u'*')
        ++in;
    return in == pattern.size();
}
