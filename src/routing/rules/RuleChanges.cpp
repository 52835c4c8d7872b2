/*
 * Traces a waiting action through one edit of the rules: it finds the old rule and the action's
 * place in it, then the edited rule, by name or by likeness, and then the action there. An action
 * that the old rules don't contain comes back unchanged.
 */
#include "routing/rules/RuleChanges.h"

namespace {

using Rules = std::vector<RoutingRuleTexts>;

const RoutingRuleTexts* FindRule(const QString& name, const Rules& rules)
{
    const auto found = std::ranges::find(rules, name, &RoutingRuleTexts::name);
    return found == rules.end() ? nullptr : &*found;
}

// A renamed rule still has the same conditions or the same actions.
const RoutingRuleTexts* FollowRule(const RoutingRuleTexts& rule, const Rules& before, const Rules& now)
{
    if (const auto* same = FindRule(rule.name, now))
        return same;
    const auto renamed = std::ranges::find_if(now, [&](const RoutingRuleTexts& other) {
        // Only a name that is new in this edit can be a renaming; without this test, an older rule
        // with the same conditions would be taken for the missing one.
        return !FindRule(other.name, before)
            && (other.constraint == rule.constraint || other.actions == rule.actions);
    });
    return renamed == now.end() ? nullptr : &*renamed;
}

}

std::optional<RuleAction> FollowAction(const RuleAction& action, const Rules& before, const Rules& now)
{
    const RoutingRuleTexts* rule = FindRule(action.rule, before);
    if (!rule)
        return action; // the rule is from an edit that this program hasn't seen
    const auto place = std::ranges::find(rule->actions, action.action);
    if (place == rule->actions.end())
        return action;
    const RoutingRuleTexts* edited = FollowRule(*rule, before, now);
    if (!edited)
        return {};
    if (std::ranges::find(edited->actions, action.action) != edited->actions.end())
        return RuleAction{edited->name, action.action};

    // One that is new in its place, or else of its kind.
    const auto isNew = [&](const RoutingActionTexts& other) {
        return std::ranges::find(rule->actions, other) == rule->actions.end();
    };
    const auto index = std::size_t(place - rule->actions.begin());
    // When actions A, B become A, C, a task for B goes on as C. When A is deleted and B moves up,
    // B isn't new, so a task for A finds no successor unless another new action has its type.
    if (index < edited->actions.size() && isNew(edited->actions[index]))
        return RuleAction{edited->name, edited->actions[index]};
    const auto other = std::ranges::find_if(edited->actions, [&](const RoutingActionTexts& candidate) {
        return isNew(candidate) && candidate.type == action.action.type;
    });
    return other == edited->actions.end() ? std::nullopt : std::optional(RuleAction{edited->name, *other});
}
