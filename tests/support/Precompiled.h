// As interfaces/Precompiled.h, with what every test includes.
#pragma once

#include "interfaces/Precompiled.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

// A comparison that fails shows texts as they are read.
inline void PrintTo(const QString& text, std::ostream* stream)
{
    *stream << '"' << text.toStdString() << '"';
}
