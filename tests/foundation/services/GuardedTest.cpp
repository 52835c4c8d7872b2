/*
 * Runs actions whose exceptions become messages to the user, and asks questions that
 * TMessageAnswers replies to in the test.
 */
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "platform/Exception.h"

#include <gtest/gtest.h>

#include <stdexcept>

TEST(Guarded, ShowsErrorsAndKeepsQuietAboutAborts)
{
    const TMessageAnswers user;
    Guarded([] { throw Exception(QStringLiteral("<b>M\u00FCller</b>")); });
    Guarded([] { throw std::runtime_error("plain"); });
    // What isn't an exception object has no text, so a general one is shown.
    Guarded([] { throw 5; });
    Guarded([] { throw EAbort("silent"); });
    EXPECT_EQ(user.Texts(), QStringList({QStringLiteral("<b>M\u00FCller</b>"), "plain", "Unknown error"}));
}

TEST(Messages, GiveTheUsersAnswer)
{
    const TMessageAnswers user({Answer::Yes, Answer::No, Answer::Cancel, Answer::Ok});
    EXPECT_TRUE(AskYesNo("1"));
    // A plain message uses up no answer, so the next question still gets No.
    ShowMessage("in between");
    EXPECT_FALSE(AskYesNo("2"));
    EXPECT_EQ(AskYesNoCancel("3"), Answer::Cancel);
    EXPECT_TRUE(AskOkCancel("4"));
    // The four answers are used up, and this question still gets OK.
    EXPECT_TRUE(AskOkCancel("and again"));
}
