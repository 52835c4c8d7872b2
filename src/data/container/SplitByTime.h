// Series that hold several passes of an examination, with pauses in between.
#pragma once

#include <QDate>
#include <QTime>

#include <memory>
#include <span>
#include <vector>

class TSeries;

// When an image was made, as far as it tells that.
struct ImageTime
{
    QDate date;
    QTime time;
};

// The indexes at which a pause of more than the limit has ended. Images without a time belong to the part
// before them.
std::vector<int> PartStarts(std::span<const ImageTime> times, int limitSeconds);

// The part before the first pause stays in the series; each later one becomes a series of its own.
std::vector<std::shared_ptr<TSeries>> SplitByTime(TSeries& series, int limitSeconds);
