/*
 * Reads, writes, evaluates and describes the conditions of routing rules. Tokenize cuts the text
 * at its parentheses, and Parser builds a tree from the pieces, in which a Constraint is either a
 * single Condition or two constraints joined by AND or OR. ToText, Matches and Describe walk that
 * tree recursively. Each parsed condition points to its entry in kKinds, which supplies its name
 * in the text, its description and the function that tests it.
 */
#include "routing/rules/Constraint.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "platform/Wildcards.h"
#include "routing/RoutingTexts.h"
#include "routing/rules/RoutingTags.h"

#include <QRegularExpression>

namespace {

bool HoldsForTag(const Condition& condition, const TDataset& image, const AssociationTitles&)
{
    LogMessage({}, QStringLiteral("Autorouting"),
        QStringLiteral("Constraint: ") + ToText(Describe({condition})), LogLevel::Information);
    const TElement* element = image.Find(condition.tag);
    // An element that is absent never matches, whatever the pattern, while one without a value is
    // compared as an empty text.
    if (!element)
        return false;
    const QString text = element->GetValueLength() > 0 ? element->GetTextValue() : QString();
    return MatchesPattern(text, condition.pattern, Qt::CaseInsensitive);
}

constexpr ConditionKind kKinds[] = {
    {.name = "Tag", .text = text::TagCondition, .hasTag = true, .holds = HoldsForTag},
    {.name = "CallingAETITLE",
        .text = text::CallingTitleCondition,
        .holds =
            [](const Condition& condition, const TDataset&, const AssociationTitles& titles) {
                return MatchesPattern(titles.calling, condition.pattern);
            }},
    {.name = "CalledAETITLE",
        .text = text::CalledTitleCondition,
        .holds =
            [](const Condition& condition, const TDataset&, const AssociationTitles& titles) {
                return MatchesPattern(titles.called, condition.pattern);
            }},
};

QString Unquoted(const QString& text)
{
    // Takes off at most one quote at each end, then makes single quotes of doubled ones: `'it''s'`
    // becomes it's. This undoes what ToText does to a value.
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
        // A doubled quote belongs to the value, so both are passed over.
        if (i + 1 < text.size() && text[i + 1] == u'\'') {
            ++i;
            continue;
        }
        qsizetype next = i + 1;
        while (next < text.size() && text[next].isSpace())
            ++next;
        // Only a quote before a closing parenthesis ends the value, with or without blanks between
        // them. In `'a'b')` the second quote is followed by b and is text; the third one ends it.
        if (next < text.size() && text[next] == u')')
            return i;
    }
    return -1;
}

// The text is cut into parentheses and what stands between them. What follows the last one is dropped.
QStringList Tokenize(const QString& text)
{
    QStringList tokens;
    QString collected;
    for (qsizetype i = 0; i < text.size(); ++i) {
        const QChar character = text[i];
        // A quote only has a meaning right after the equals sign. The value is then taken whole,
        // so parentheses in it don't cut: `(Tag0008103E = 'CT (low)')` gives three tokens, the
        // middle one being all between the outer parentheses.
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
            // The joining words are put in upper case because Parser compares them exactly. Other
            // tokens keep their case, as they hold patterns.
            tokens << (upper == QLatin1String("AND") || upper == QLatin1String("OR") ? upper : token);
            collected.clear();
        }
        tokens << QString(character);
    }
    return tokens;
}

// "Tag00080060 = 'CR'", wherever in the text that stands.
std::optional<Condition> ReadWithTag(const ConditionKind& kind, const QString& text)
{
    constexpr int kDigits = 8;
    const qsizetype place = text.indexOf(QLatin1String(kind.name), 0, Qt::CaseInsensitive);
    const qsizetype start = place + qsizetype(qstrlen(kind.name));
    // The eight digits must follow the name at once. This test also covers a name that wasn't
    // found, before the place is used.
    if (place < 0 || text.size() < start + kDigits)
        return {};
    const QString digits = text.sliced(start, kDigits);
    static const QRegularExpression hexadecimal(QStringLiteral("^[0-9A-Fa-f]{8}$"));
    const DicomTag tag = digits.toUInt(nullptr, 16);
    // The number alone doesn't prove eight digits, since toUInt also accepts a prefix such as 0x;
    // the expression does. Tags with a zero group or element are refused.
    if (!hexadecimal.match(digits).hasMatch() || TagGroup(tag) == 0 || TagElement(tag) == 0)
        return {};
    return Condition{&kind, Unquoted(text.sliced(text.indexOf(u'=') + 1)), tag};
}

// "CalledAETITLE = ROUTER"
std::optional<Condition> ReadNamed(const ConditionKind& kind, const QString& text)
{
    const qsizetype equals = text.indexOf(u'=');
    // Here the name must be all that stands before the equals sign, apart from blanks.
    if (equals < 0 || text.left(equals).trimmed().compare(QLatin1String(kind.name), Qt::CaseInsensitive) != 0)
        return {};
    // `'A(1)'` becomes A(1), but `'A'` keeps its quotes as part of the pattern. ToText follows the
    // same rule when it writes titles.
    const QString value = text.sliced(equals + 1).trimmed();
    // Quotes stand there only for the sake of parentheses.
    return Condition{&kind, value.contains(u'(') || value.contains(u')') ? Unquoted(value) : value};
}

// Reads the tokens from left to right, looking at most one ahead, with one call of ReadExpression
// for each pair of parentheses.
class Parser
{
public:
    // The added outer pair lets a text such as `(a) AND (b)` do without its own. Where the text
    // has one already, the extra pair does no harm.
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
            // Superfluous parentheses leave no trace in the tree: `((a))` gives the same as `(a)`.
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
        // After two operands only a closing parenthesis may follow, so `(a) AND (b) AND (c)` is
        // refused; a chain must be nested, as in `((a) AND (b)) AND (c)`.
        return first && Take() == u')' ? first : std::nullopt;
    }

private:
    static std::optional<Constraint> ReadLeaf(const QString& text)
    {
        // The first kind that can read the text gets it, in the order of kKinds.
        for (const ConditionKind& kind : kKinds)
            if (const auto condition = kind.hasTag ? ReadWithTag(kind, text) : ReadNamed(kind, text))
                return Constraint{*condition};
        return {};
    }

    QString Peek() const
    {
        // Running out of tokens raises instead of returning nothing. So `((a)`, where a
        // parenthesis isn't closed, gives another message than a text that is wrong in itself.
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

DescriptionPart Parameter(const QString& value, text::Number name, ParameterType type, int place)
{
    const bool isSet = !value.isEmpty();
    return {isSet ? value : Text(name), type, place, isSet};
}

QString ToText(const Condition& condition)
{
    const ConditionKind& kind = *condition.kind;
    // Zero stands for a tag that isn't chosen yet. Such a text must not be stored, as ReadWithTag
    // would refuse it.
    if (kind.hasTag && condition.tag == 0)
        throw Exception(QStringLiteral("Tag is not assigned."));
    QString value = condition.pattern;
    // Values of tags are always quoted because ReadWithTag always removes quotes. For titles
    // ReadNamed does so only when there are parentheses, so other quotes must not be added.
    if (kind.hasTag || value.contains(u'(') || value.contains(u')'))
        value = u'\'' + value.replace(u'\'', QLatin1String("''")) + u'\'';
    // Padded with zeros to the eight digits that ReadWithTag expects, as in `(Tag00080060 =
    // 'CR')`.
    const QString tag =
        kind.hasTag ? QStringLiteral("%1").arg(condition.tag, 8, 16, QLatin1Char('0')) : QString();
    return u'(' + QLatin1String(kind.name) + tag + QStringLiteral(" = ") + value + u')';
}

Description DescribeJoined(const JoinedConstraints& joined)
{
    Description description = {{QStringLiteral("(")}};
    const auto append = [&](const Description& parts) {
        description.insert(description.end(), parts.begin(), parts.end());
    };
    // Describe calls this function again for nested joins, so all levels end up in one flat list,
    // with the parentheses as parts of their own.
    append(Describe(*joined.first));
    append({{u' ' + Text(joined.isOr ? text::RuleOr : text::RuleAnd) + u' '}});
    append(Describe(*joined.second));
    append({{QStringLiteral(")")}});
    return description;
}

}

std::span<const ConditionKind> ConditionKinds()
{
    return kKinds;
}

Constraint Join(Constraint first, bool isOr, Constraint second)
{
    // The operands are constant and shared, so copies of a constraint share their branches. To
    // change one, build a new join.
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
    if (const auto* condition = std::get_if<Condition>(&constraint.value))
        return ToText(*condition);
    const auto& joined = std::get<JoinedConstraints>(constraint.value);
    // Each join writes its own parentheses, which keeps the nesting clear: `((a) OR (b)) AND (c)`
    // can't be confused with `(a) OR ((b) AND (c))`.
    return u'(' + ToText(*joined.first) + (joined.isOr ? QLatin1String(" OR ") : QLatin1String(" AND "))
        + ToText(*joined.second) + u')';
}

bool Matches(const Constraint& constraint, const TDataset& image, const AssociationTitles& titles)
{
    // An exception from a condition that stands alone reaches the caller; only within a join does
    // it count as false.
    if (const auto* condition = std::get_if<Condition>(&constraint.value))
        return condition->kind->holds(*condition, image, titles);
    const auto& joined = std::get<JoinedConstraints>(constraint.value);
    const auto holds = [&](const Constraint& operand) {
        try {
            return Matches(operand, image, titles);
        } catch (const Exception&) { // as for a number, which has no text: the other one may hold
            return false;
        }
    };
    const bool first = holds(*joined.first);
    // The second operand is tested only if the first leaves the result open: a false one settles
    // AND, a true one settles OR.
    return first == joined.isOr ? first : holds(*joined.second);
}

Description Describe(const Constraint& constraint)
{
    if (const auto* joined = std::get_if<JoinedConstraints>(&constraint.value))
        return DescribeJoined(*joined);
    const auto& condition = std::get<Condition>(constraint.value);
    const ConditionKind& kind = *condition.kind;
    std::vector<DescriptionPart> parameters;
    if (kind.hasTag)
        parameters.push_back(Parameter(TagToText(condition.tag), text::TagParameter, ParameterType::Tag, 0));
    // The value has place 1 in all kinds, even in those of titles, where no tag takes place 0.
    parameters.push_back(Parameter(condition.pattern, text::ValueParameter,
        kind.hasTag ? ParameterType::TagValue : ParameterType::Value, 1));
    return Describe(kind.text, std::move(parameters));
}
