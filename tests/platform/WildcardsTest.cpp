/*
 * Runs tables of cases through the two matchers. MatchesPattern is for texts and minds capitals;
 * MatchesMask is for file names, ignores case and lets a final ".*" stand for no ending at all.
 */
#include "platform/Wildcards.h"

#include <gtest/gtest.h>

TEST(Wildcards, MatchTexts)
{
    struct Case
    {
        const char* text;
        const char* pattern;
        bool matches;
    };
    // For abcabd and *ab? the star first takes nothing, which leaves "abd" over; it must grow to
    // "abc" to succeed. The row of a's has no b, and a matcher that tries each split of the stars
    // would hardly come to an end.
    const Case cases[] = {{"CT THORAX", "CT*", true}, {"CT", "CT*", true}, {"ba", "*a", true},
        {"a", "a**", true}, {"CT", "ct", false}, {"", "*", true}, {"abcabd", "*ab?", true},
        {"abcabd", "ab?", false},
        {"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa", "*a*a*a*a*a*a*a*a*a*a*a*a*a*a*b", false}};
    for (const Case& c : cases)
        EXPECT_EQ(MatchesPattern(QString(c.text), QString(c.pattern)), c.matches)
            << c.text << ' ' << c.pattern;
}

TEST(Wildcards, MatchFileNames)
{
    const struct
    {
        const char* name;
        const char* mask;
        const char* file;
        bool matches;
    } cases[] = {
        {"star point star takes names without a point", "*.*", "DICOMDIR", true},
        {"so does any final point star", "Backup2.*", "Backup2", true},
        {"but not a longer name", "Backup2.*", "Backup21.tif", false},
        {"case is ignored", "*.DCM", "\u00fc.dcm", true},
        {"a point is a point", "*.dcm", "adcm", false},
        {"a question mark is one character", "IM??.dcm", "im01.dcm", true},
        {"not none", "IM??.dcm", "im1.dcm", false},
        {"a star tries again", "*ab*c", "xaabxabzc", true},
        {"nothing matches only itself", "", "a", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(MatchesMask(QString::fromUtf8(c.mask), QString::fromUtf8(c.file)), c.matches) << c.name;
}
