// What becomes of the studies that wait for a routing rule when the user edits it.
#pragma once

#include "frame/config/exchange/AutoroutingConfig.h"

#include <optional>

struct RuleAction
{
    QString rule;
    RoutingActionTexts action;

    bool operator==(const RuleAction&) const = default;
};

// The place of an action in the edited rules, also when it or its rule has been changed; nothing when it was
// deleted.
std::optional<RuleAction> FollowAction(const RuleAction& action, const std::vector<RoutingRuleTexts>& before,
    const std::vector<RoutingRuleTexts>& now);
