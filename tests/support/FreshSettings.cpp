// Each test finds the settings that the files in its data folder have, whatever others have changed. Linked
// to the tests of all rooms that know settings.

#include "frame/config/ConfigBase.h"

#include <gtest/gtest.h>

namespace {

class FreshSettings : public testing::EmptyTestEventListener
{
    void OnTestStart(const testing::TestInfo&) override { TConfigBase::RenewAll(); }
};

const bool kIsAdded = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new FreshSettings);
    return true;
}();

}
