// A routing rule as the editor shows it: conditions that are all joined in the same way, and actions.
#pragma once

#include "frame/config/exchange/AutoroutingConfig.h"
#include "routing/rules/Action.h"
#include "routing/rules/Constraint.h"

struct EditedRule
{
    QString name;
    bool isActive = true;
    bool isOr = false;
    std::vector<Condition> conditions = {};
    std::vector<RoutingAction> actions = {};
};

// Raises an Exception that says why the rule can't be shown.
EditedRule TakeApart(const RoutingRuleTexts& rule);
RoutingRuleTexts PutTogether(const EditedRule& rule);

// Where a link in the text of a rule leads.
struct RulePlace
{
    enum Kind
    {
        Join,
        Condition,
        Action
    };
    Kind kind = Join;
    int index = 0;     // of the condition or action
    int parameter = 0; // its place among the parameters
    ParameterType type = ParameterType::None;
    bool isSet = true;
};

struct RuleText
{
    QString html;
    std::vector<RulePlace> links; // the HTML names each link by its number here
};

enum class RuleLinks
{
    None,
    Shown
};

// Names and values may come from other workstations: nothing in them is taken for layout.
RuleText RenderRule(const EditedRule& rule, const QString& header, RuleLinks links);
