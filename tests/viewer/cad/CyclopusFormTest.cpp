/*
 * Opens two forms at once and checks that a click or a moved slider in one shows in the other.
 * Both work on the registered filter and the common configuration.
 */
#include "viewer/cad/CyclopusForm.h"

#include "filters/annotation/CADFindings.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "support/ScopedService.h"

#include <QCheckBox>
#include <QSlider>

#include <gtest/gtest.h>

TEST(CyclopusForm, AgreesWithThoseOfOtherWindows)
{
    const auto filter = std::make_shared<TCADFindingsFilter>();
    filter->SetEnabled(false);
    const ScopedService<IFilter> service(filter);
    TCyclopusForm first(nullptr);
    TCyclopusForm second(nullptr);
    const auto* threshold = second.findChild<QSlider*>();
    // The slider can be used only while the filter is on.
    EXPECT_FALSE(threshold->isEnabled());
    first.findChild<QCheckBox*>()->click();
    EXPECT_TRUE(filter->GetEnabled());
    EXPECT_TRUE(second.findChild<QCheckBox*>()->isChecked());
    EXPECT_TRUE(threshold->isEnabled());

    // The configuration outlives the test, so its threshold is put back at the end.
    const int before = GUIConfig().CyclopusCADThreshold;
    first.findChild<QSlider*>()->setValue(40);
    EXPECT_EQ(GUIConfig().CyclopusCADThreshold, 40);
    EXPECT_EQ(threshold->value(), 40);
    GUIConfig().CyclopusCADThreshold = before;
}
