// The texts that only this room shows. What they say stands in resources/LANGUAGE.DAT.
#pragma once

#include "foundation/texts/TextNumbers.h"

namespace text {
// This run goes from 51030 to 51042 without a gap. Each number must agree with the one its text
// has in the language file; the compiler can't notice a mismatch.
inline constexpr Number NodeUnreachable{51030};
inline constexpr Number NodeRefuses{51031};
inline constexpr Number NodeKnowsNotUs{51032};
inline constexpr Number NodeHasOtherTitle{51033};
inline constexpr Number NodeCannotSearch{51034};
inline constexpr Number NodeCannotSend{51035};
inline constexpr Number NodeStoppedAnswering{51036};
inline constexpr Number NodeBrokeOff{51037};
inline constexpr Number SearchRefused{51038};
inline constexpr Number NodeKnowsNotDestination{51039};
inline constexpr Number RetrieveIncomplete{51040};
inline constexpr Number RetrieveMissesImages{51041};
inline constexpr Number AnswerUnreadable{51042};
// A second run, 52206 to 52209; the last two numbers below stand apart from it again.
inline constexpr Number NoneSent{52206};
inline constexpr Number ImagesCame{52207};
inline constexpr Number NotStoredHere{52208};
inline constexpr Number DiskFull{52209};
inline constexpr Number NodeSilent{52250};
inline constexpr Number NodeMayNotKnowUs{52251};
}
