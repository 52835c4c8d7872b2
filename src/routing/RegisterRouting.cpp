/*
 * Offers the checks of routing rules as a service, so that its callers need only the interface and
 * not the rules' own parsers.
 */
#include "routing/RegisterRouting.h"

#include "foundation/services/PluginServices.h"
#include "interfaces/RoutingRuleParser.h"
#include "routing/rules/Action.h"
#include "routing/rules/Constraint.h"

namespace {

class TRoutingRuleParser : public IRoutingRuleParser
{
public:
    QString GetServiceName() const override { return QStringLiteral("IRoutingRuleParser"); }
    bool HasActionType(const QString& type) const override { return FindActionKind(type) != nullptr; }
    // The parsed result is dropped and nothing is returned, so only an exception from
    // ParseConstraint can tell the caller of a wrong text.
    void CheckConstraint(const QString& text) const override { ParseConstraint(text); }
    void CheckAction(const QString& /*type*/, const QString& /*data*/) const override { } // any text is one
};

}

void RegisterRouting()
{
    TPluginServices::Instance().Register<IRoutingRuleParser>(std::make_shared<TRoutingRuleParser>());
}
