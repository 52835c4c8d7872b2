#pragma once

#include "interfaces/RegisteredInterface.h"

// A service whose work would be lost with the program.
class IUnfinishedWork : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{9E0C2B1D-4E3F-4B5A-8D0C-7A64F2C1B3E8}";

    // Before the program ends: asks the user while something is under way. Main thread only.
    virtual bool MayEnd() = 0;
};
