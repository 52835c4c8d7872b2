/*
 * Holds the fixed table of layouts and translates the compact text of their places into values
 * that the hanging code can use. The table is shared and constant, so a layout that depends on the
 * configuration is handed out as a changed copy.
 */
#include "viewer/mammo/MammoLayouts.h"

#include "frame/config/viewer/GUIGeneralConfig.h"
#include "viewer/ViewerTexts.h"

namespace {

// Columns times rows must equal the number of places, and neighbours in the text form the pairs:
// areas 0 and 1, then 2 and 3.
constexpr MammoLayout kLayouts[] = {
    {"{A4A02090-57BB-4A70-8C29-2BF0037BB98D}", "actMammoViews", "F2", text::MammoAll, "", 2, 2,
        "C4 C3 C2 C1"},
    {"{B535EF0D-D51A-459F-8BA3-5C4E6689C5A7}", "actMammoMLO", "F3", text::MammoBoth, "MLO", 2, 1, "C4 C3"},
    {"{B705ABF4-2662-444C-B2F4-60EBED7E081F}", "actMammoCC", "F4", text::MammoBoth, "CC", 2, 1, "C2 C1"},
    {"{F1AF513D-DF41-4449-84E0-0411AF58FED3}", "actMammoMLO1To1", "F5", text::MammoBothPixels, "MLO", 2, 1,
        "C4 C3", true},
    {"{31FF26FF-DE05-412D-9165-FC040071AF8F}", "actMammoCC1To1", "F6", text::MammoBothPixels, "CC", 2, 1,
        "C2 C1", true},
    {"{C7920CB2-C0E5-4590-B7BE-533AF3FD0F5F}", "actMammoLeftPrior", "F7", text::MammoLeftPrior, "", 2, 2,
        "P3 C3 P1 C1"},
    {"{CBB4D4FB-55F1-448C-A819-A8105254735D}", "actMammoRightPrior", "F8", text::MammoRightPrior, "", 2, 2,
        "P4 C4 P2 C2"},
    {"{99D3BEA8-D620-478E-851C-90C3578A112B}", "actMammoLeftMLOPrior", "F9", text::MammoLeftViewPrior, "MLO",
        2, 1, "P3 C3"},
    {"{7E5A5028-69E4-42D2-B1B6-1163F0F72567}", "actMammoLeftCCPrior", "F10", text::MammoLeftViewPrior, "CC",
        2, 1, "P1 C1"},
    {"{5C2B60B2-B965-4771-A539-432B448CC2E1}", "actMammoRightMLOPrior", "F11", text::MammoRightViewPrior,
        "MLO", 2, 1, "P4 C4"},
    {"{499E8CF4-5708-4589-85C5-B298C6B7C426}", "actMammoRightCCPrior", "F12", text::MammoRightViewPrior, "CC",
        2, 1, "P2 C2"},
    {"{F00EF225-4A5A-4D60-BA5F-6DB8438F9245}", "actMammoAllPriors", "Ctrl+F12", text::MammoAllPriors, "", 4,
        2, "P3 C3 P4 C4 P1 C1 P2 C2"},
};

}

std::span<const MammoLayout> MammoLayouts()
{
    return kLayouts;
}

MammoLayout FourViewLayout()
{
    MammoLayout layout = kLayouts[0];
    // One row of four keeps the order of the places, so the same pairs stand side by side.
    if (GUIConfig().MammoBaseLayout) {
        layout.columns = 4;
        layout.rows = 1;
    }
    return layout;
}

std::vector<MammoPlace> MammoLayout::GetPlaces() const
{
    std::vector<MammoPlace> result;
    // "P3 C3" becomes {true, 3} and {false, 3}. Exactly one space may separate places: a second
    // would yield an empty part without a first character.
    for (const QString& place : QString::fromLatin1(places).split(u' '))
        result.push_back({place[0] == u'P', place[1].digitValue()});
    return result;
}
