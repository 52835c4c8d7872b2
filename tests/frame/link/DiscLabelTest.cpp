/*
 * Checks, case by case, when the name a system shows for a disc may stand for the label it is
 * expected to have.
 */
#include "frame/link/DiscLabel.h"

TEST(DiscLabel, IsKnownByWhatTheSystemShows)
{
    struct Case
    {
        const char* name;
        QString shown;
        QString label;
        bool isKnown;
    };
    // A shortened name is accepted only for the label with letters beyond ASCII; a plain label has
    // to match in full. An empty name fails even for such a label.
    const Case cases[] = {
        {"as it is", "Zoo-0001-02.01.2027", "Zoo-0001-02.01.2027", true},
        {"another disc", "Zoo-0001-02.01.2027", "Zoo-0002-02.01.2027", false},
        {"other letters are shown in part", QStringLiteral("Zv\u011b\u0159inec-0001-02"),
            QStringLiteral("Zv\u011b\u0159inec-0001-02.01.2027"), true},
        {"a part of a plain label is another one", "Zoo-0001-02.01.2", "Zoo-0001-02.01.2027", false},
        {"a drive without a label", "", QStringLiteral("\u011b"), false},
    };
    for (const Case& c : cases)
        EXPECT_EQ(MayHaveLabel(c.shown, c.label), c.isKnown) << c.name;
}
