// The order in which the series of a study are listed, loaded and hung.
#pragma once

#include <QString>

#include <limits>

// Where a series stands by its number. Those without a number come last.
inline int SeriesOrder(const QString& number)
{
    bool isNumber = false;
    const int order = number.trimmed().toInt(&isNumber);
    return isNumber ? order : std::numeric_limits<int>::max();
}
