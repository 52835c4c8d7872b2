/*
 * Raised for an invalid pipe name, or a change of it while connected.
 */
#pragma once

#include "platform/Exception.h"

class EPipeException : public Exception
{
    using Exception::Exception;
};
