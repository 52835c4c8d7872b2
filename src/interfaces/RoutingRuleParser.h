// Understands the texts of auto-routing rules; registered by the room that runs them.
#pragma once

#include "interfaces/RegisteredInterface.h"

class IRoutingRuleParser : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{5D9C3C0E-2C1B-4E0B-9A53-7B1C4E2A6F18}";

    virtual bool HasActionType(const QString& type) const = 0;
    // Both raise an Exception that says what is wrong.
    virtual void CheckConstraint(const QString& text) const = 0;
    virtual void CheckAction(const QString& type, const QString& data) const = 0;
};
