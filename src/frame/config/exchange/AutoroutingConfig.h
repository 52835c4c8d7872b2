#pragma once

#include "frame/config/ConfigBase.h"

struct RoutingActionTexts
{
    QString type; // the name of its class
    QString data;

    bool operator==(const RoutingActionTexts&) const = default;
};

// An auto-routing rule in the texts that the file holds. They are kept also when nobody here understands
// them.
struct RoutingRuleTexts
{
    QString name = QStringLiteral("Unknown Rulename");
    bool active = true;
    QString constraint;
    std::vector<RoutingActionTexts> actions;

    // Why the rule can't be used, one line a reason; empty for a rule that can, and while no
    // IRoutingRuleParser is there.
    QStringList GetProblems() const;

    bool operator==(const RoutingRuleTexts&) const = default;
};

// The rules by which received images are passed on, in their order.
class TAutoroutingConfig : public TConfigBase
{
public:
    TAutoroutingConfig();

    ConfigValue<std::vector<RoutingRuleTexts>> Rules{this, "AUTOROUTING_RULES", "", {}, RuleKeys()};

    // When the rules were last gone through. Raises when the file is missing.
    QString GetLastRulesCheck() const
    {
        return ReadStringValue(
            QStringLiteral("AUTOROUTING_GENERAL"), QStringLiteral("LastAutoroutingrulesCheck"), {});
    }

    // The rules as they stand in the file now, where another program may have changed them. Nothing without a
    // file. Any thread.
    std::optional<std::vector<RoutingRuleTexts>> FindSavedRules() const;

private:
    static ConfigRules<std::vector<RoutingRuleTexts>> RuleKeys();
};

TAutoroutingConfig& AutoroutingConfig();
