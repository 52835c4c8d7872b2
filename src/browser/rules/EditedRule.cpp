/*
 * Translates between the stored texts of a routing rule and the flat form that the editor changes,
 * and renders that form as HTML. TakeApart parses the constraint into a tree and flattens it with
 * Collect; PutTogether builds the same left-leaning tree again, so the two are counterparts.
 * RenderRule passes conditions and then actions through a Renderer, which gathers the HTML and the
 * places its links lead to side by side.
 */
#include "browser/rules/EditedRule.h"

#include "browser/BrowserTexts.h"
#include "foundation/texts/Texts.h"

#include <QGuiApplication>
#include <QPalette>

namespace {

// From the left: "((a AND b) AND c)".
void Collect(const Constraint& constraint, EditedRule& rule)
{
    if (const auto* condition = std::get_if<Condition>(&constraint.value)) {
        rule.conditions.push_back(*condition);
        return;
    }
    // Only the left side may be a join itself, and only of the same sort. "(a AND b) OR c" is
    // refused because the operators differ, "a AND (b AND c)" because the right side isn't a
    // single condition.
    const auto& joined = std::get<JoinedConstraints>(constraint.value);
    const auto* first = std::get_if<JoinedConstraints>(&joined.first->value);
    const auto* second = std::get_if<Condition>(&joined.second->value);
    if (!second || (first && first->isOr != joined.isOr))
        throw Exception(Text(text::RuleMixesAndOr));
    Collect(*joined.first, rule);
    rule.isOr = joined.isOr;
    rule.conditions.push_back(*second);
}

// Gathers HTML and links for one text. AddLine takes finished HTML, so plain text must be escaped
// before, as Link and Describe do.
class Renderer
{
public:
    explicit Renderer(RuleLinks links)
        : m_links(links)
    {
    }

    void AddLine(const QString& text, bool isBold = false)
    {
        m_text.html += QStringLiteral("<p style=\"margin:3px\">")
            + (isBold ? QStringLiteral("<b>") + text + QStringLiteral("</b>") : text)
            + QStringLiteral("</p>");
    }
    QString Link(const QString& text, const RulePlace& place)
    {
        const QString shown = text.toHtmlEscaped();
        if (m_links == RuleLinks::None)
            return place.isSet ? shown : Red(shown);
        // Stored before the tag is built, so that size() - 1 is the number of this very link: the
        // first one gets 0.
        m_text.links.push_back(place);
        // The colour is set for values that are there as well, so that they look like plain text
        // instead of links; those not yet set are red.
        return QStringLiteral("<a href=\"%1\">").arg(m_text.links.size() - 1)
            + (place.isSet ? Colored(shown, QGuiApplication::palette().color(QPalette::Text)) : Red(shown))
            + QStringLiteral("</a>");
    }
    QString Describe(const Description& description, RulePlace::Kind kind, int index)
    {
        QString html;
        for (const DescriptionPart& part : description)
            html += part.type == ParameterType::None
                ? part.text.toHtmlEscaped()
                : Link(u'"' + part.text + u'"', {kind, index, part.parameter, part.type, part.isSet});
        return html;
    }
    // Moves the text out, so the renderer is finished after this.
    RuleText Take() { return std::move(m_text); }

private:
    static QString Colored(const QString& html, const QColor& color)
    {
        return QStringLiteral("<span style=\"color:%1\">").arg(color.name()) + html
            + QStringLiteral("</span>");
    }
    static QString Red(const QString& html) { return Colored(html, {224, 64, 64}); }

    const RuleLinks m_links;
    RuleText m_text;
};

}

EditedRule TakeApart(const RoutingRuleTexts& texts)
{
    if (const QStringList problems = texts.GetProblems(); !problems.isEmpty())
        throw Exception(problems.join(u'\n'));
    EditedRule rule{.name = texts.name, .isActive = texts.active};
    // A single condition has no join and leaves isOr at false.
    Collect(ParseConstraint(texts.constraint), rule);
    for (const auto& [type, data] : texts.actions)
        rule.actions.push_back(ReadAction(type, data));
    return rule;
}

RoutingRuleTexts PutTogether(const EditedRule& rule)
{
    RoutingRuleTexts texts{.name = rule.name, .active = rule.isActive, .constraint = {}, .actions = {}};
    if (!rule.conditions.empty()) {
        // Joined from the left, as Collect expects: a, b and c become "((a, b), c)". Without
        // conditions the constraint stays empty.
        Constraint all = {rule.conditions.front()};
        for (std::size_t i = 1; i < rule.conditions.size(); ++i)
            all = Join(std::move(all), rule.isOr, {rule.conditions[i]});
        texts.constraint = ToText(all);
    }
    for (const RoutingAction& action : rule.actions)
        texts.actions.push_back({action.type, ParametersToText(action)});
    return texts;
}

RuleText RenderRule(const EditedRule& rule, const QString& header, RuleLinks links)
{
    Renderer renderer(links);
    renderer.AddLine(header.toHtmlEscaped(), true);
    const QString join = Text(rule.isOr ? text::RuleOr : text::RuleAnd);
    for (int i = 0; i < std::ssize(rule.conditions); ++i) {
        QString line; // its links are numbered from left to right
        // An empty RulePlace means a join that is set. The link is made in a statement before the
        // condition's own links, which keeps the numbers in reading order.
        if (i > 0)
            line = QStringLiteral("&nbsp;&nbsp;") + renderer.Link(join, {}) + u' ';
        line += renderer.Describe(Describe({rule.conditions[i]}), RulePlace::Condition, i);
        renderer.AddLine(line);
    }
    // Actions are always joined by "and", whatever isOr says, so the word is plain text here and
    // not a link.
    const QString both = Text(text::RuleAnd).remove(u'<').remove(u'>').toHtmlEscaped();
    for (int i = 0; i < std::ssize(rule.actions); ++i)
        renderer.AddLine((i == 0 ? QString() : QStringLiteral("&nbsp;&nbsp;") + both + u' ')
            + renderer.Describe(Describe(rule.actions[i]), RulePlace::Action, i));
    return renderer.Take();
}
