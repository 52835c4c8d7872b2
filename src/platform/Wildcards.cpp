#include "platform/Wildcards.h"

bool MatchesPattern(QStringView text, QStringView pattern, Qt::CaseSensitivity caseSensitivity)
{
    const auto isSame = [&](QChar a, QChar b) {
        return a == b || (caseSensitivity == Qt::CaseInsensitive && a.toCaseFolded() == b.toCaseFolded());
    };
    qsizetype inText = 0;
    qsizetype inPattern = 0;
    qsizetype star = -1; // the last star passed, and where its text may end at the earliest
    qsizetype afterStar = 0;
    while (inText < text.size()) {
        if (inPattern < pattern.size() && pattern[inPattern] == u'*') {
            star = inPattern++;
            afterStar = inText;
        } else if (inPattern < pattern.size()
            && (pattern[inPattern] == u'?' || isSame(pattern[inPattern], text[inText]))) {
            ++inPattern;
            ++inText;
        } else if (star >= 0) {
            inPattern = star + 1;
            inText = ++afterStar;
        } else {
            return false;
        }
    }
    while (inPattern < pattern.size() && pattern[inPattern] == u'*')
        ++inPattern;
    return inPattern == pattern.size();
}

bool MatchesMask(QStringView mask, QStringView fileName)
{
    const auto matches = [&](QStringView pattern) {
        return MatchesPattern(fileName, pattern, Qt::CaseInsensitive);
    };
    return matches(mask) || (mask.endsWith(u".*") && matches(mask.chopped(2)));
}
