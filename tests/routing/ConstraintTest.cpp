/*
 * Conditions are parsed from text and then either written back as text or matched against an image
 * header and a pair of association titles. Reading and writing are checked together: accepted text
 * must come back in its standard form, while refused text comes back as the parser's message, so
 * one table holds both kinds. Matching builds its header in memory and needs no database. The last
 * test joins conditions into a deep tree, to check the time as well as the result.
 */
#include "routing/rules/Constraint.h"
#include "support/TestHeader.h"

#include <gtest/gtest.h>

namespace {

// The text that the parsed constraint writes, or the error.
QString Reread(const QString& text)
{
    try {
        return ToText(ParseConstraint(text));
    } catch (const EParserError& error) {
        return error.Message();
    }
}

}

TEST(Constraint, ReadsWhatRulesHold)
{
    const QString fails = "Failed to parse: ";
    const struct
    {
        const char* text;
        QString result; // empty: the same text
    } cases[] = {
        {"(Tag00100010 = 'A*')", {}},
        {"((Tag00100010 = 'A*') OR (Tag00100020 = '12?'))", {}},
        {"(Tag00100010 = 'A') AND (Tag00080060 = 'CR')", "((Tag00100010 = 'A') AND (Tag00080060 = 'CR'))"},
        {"(Tag00100010 = 'O''Brien')", {}},
        {"(Tag00080080 = 'Klinik (Nord)')", {}},
        {"((Tag00080080 = 'a'') AND (b') OR (CalledAETITLE = X))", {}},
        {"(Tag00100010 = 'O'Brien')", "(Tag00100010 = 'O''Brien')"},
        {"(Tag00100010 = 'A)", "(Tag00100010 = 'A')"},
        {"( tag00100010='A' )", "(Tag00100010 = 'A')"},
        {"(CallingAETITLE = )", {}},
        {"(callingaetitle = Mod 1)", "(CallingAETITLE = Mod 1)"},
        {"(CallingAETITLE = 'A(B)')", {}},
        {"(Tag00100010 = 'A') or", "(Tag00100010 = 'A')"},
        {"(A = 1)", fails + "(A = 1)"},
        {"()", fails + "()"},
        {"", fails},
        {"(Tag00000010 = 'A')", fails + "(Tag00000010 = 'A')"},
        {"( (Tag00100010 = 'A'))", fails + "( (Tag00100010 = 'A'))"},
        {"(Tag00100010 = 'A') AND (Tag00100010 = 'B') AND (Tag00100010 = 'C')",
            fails + "(Tag00100010 = 'A') AND (Tag00100010 = 'B') AND (Tag00100010 = 'C')"},
        {"((Tag00100010 = 'A')", "Unexpected End of Command."},
    };
    // A result of {} is a null QString, so that row expects its own text back: "(Tag00100010 =
    // 'O''Brien')" must keep its doubled quote, while the row with a single quote names the
    // doubled form.
    for (const auto& c : cases)
        EXPECT_EQ(Reread(c.text), c.result.isNull() ? QString(c.text) : c.result) << c.text;
}

TEST(Constraint, MatchesImagesAndTitles)
{
    // PatientID is left out on purpose of the header, since a missing tag must fail even '*'.
    // Patterns cover the whole value, so 'SMITH' fails where 'SMITH*' fits. Tag values are
    // compared without regard to case, titles with it.
    const auto image =
        MakeHeader({{tag::PatientName, "Smith^John"}, {tag::Modality, "CT"}, {tag::StudyID, ""}});
    image->SetInt(tag::Rows, 640);
    const AssociationTitles titles{"MOD1", "ROUTER"};
    const struct
    {
        const char* text;
        bool matches;
    } cases[] = {
        {"(Tag00100010 = 'SMITH*')", true},
        {"(Tag00100010 = 'SMITH')", false},
        {"(Tag00080060 = 'C?')", true},
        {"(Tag00100020 = '*')", false}, // not there
        {"(Tag00200010 = '*')", true},
        {"(Tag00200010 = '?')", false},
        {"(CallingAETITLE = MOD?)", true},
        {"(CallingAETITLE = mod?)", false},
        {"(CalledAETITLE = *OUT*R)", true},
        {"((CalledAETITLE = X) OR (Tag00080060 = 'ct'))", true},
        {"((CalledAETITLE = X) AND (Tag00080060 = 'ct'))", false},
        {"((Tag00280010 = '640') OR (Tag00080060 = 'ct'))", true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Matches(ParseConstraint(c.text), *image, titles), c.matches) << c.text;
}

// As the editor writes many conditions; each one used to triple the time.
TEST(Constraint, DeepTreesAreReadInOneGo)
{
    Constraint constraint = ParseConstraint("(Tag00080060 = 'CT')");
    // Each round wraps all earlier conditions in a new pair, so the text ends up 200 levels deep.
    // Reading every inner part three times would take 3^200 steps and never end.
    for (int i = 0; i < 200; ++i)
        constraint =
            Join(std::move(constraint), i % 2 == 0, ParseConstraint(QString("(CallingAETITLE = %1)").arg(i)));
    const QString text = ToText(constraint);
    EXPECT_EQ(Reread(text), text);
}
