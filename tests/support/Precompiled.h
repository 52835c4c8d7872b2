// As interfaces/Precompiled.h, with what every test includes.
#pragma once

#include "interfaces/Precompiled.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
