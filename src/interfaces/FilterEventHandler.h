// Leads mouse buttons to filters; registered by the room that has them.
#pragma once

#include "interfaces/RegisteredInterface.h"

#include <qnamespace.h>

#include <string_view>

class IFilterEventHandler : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{F5E85D8D-C6A7-465D-83AB-6991DE83075F}";

    // Takes the place of a former binding of the same button and keys. The mode is the filter's own: the
    // transformation filter zooms when it is true and pans when it is false.
    virtual void BindMouseButton(
        std::string_view filterID, bool mode, Qt::MouseButton button, Qt::KeyboardModifiers keys) = 0;
};
