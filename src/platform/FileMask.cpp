/*
 * Matches names against wildcard masks in one forward scan that returns only to the last star, so
 * it needs neither recursion nor extra memory.
 */
#include "platform/FileMask.h"

namespace {

bool MatchesPlain(QStringView mask, QStringView name)
{
    qsizetype inMask = 0;
    qsizetype inName = 0;
    qsizetype star = -1; // the last star passed, and where its text may end at the earliest
    qsizetype afterStar = 0;
    while (inName < name.size()) {
        if (inMask < mask.size() && mask[inMask] == u'*') {
            star = inMask++;
            afterStar = inName;
        } else if (inMask < mask.size()
            && (mask[inMask] == u'?' || mask[inMask].toCaseFolded() == name[inName].toCaseFolded())) {
            ++inMask;
            ++inName;
        } else if (star >= 0) {
            // The last star takes one more character: "*ab" on "aab" fails at the second a, then
            // matches from position 1.
            inMask = star + 1;
            inName = ++afterStar;
        } else {
            return false;
        }
    }
    while (inMask < mask.size() && mask[inMask] == u'*')
        ++inMask;
    return inMask == mask.size();
}

}

bool MatchesMask(QStringView mask, QStringView fileName)
{
    return MatchesPlain(mask, fileName) || (mask.endsWith(u".*") && MatchesPlain(mask.chopped(2), fileName));
}
