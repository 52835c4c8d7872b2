#include "viewer/stack/SliceRun.h"

#include <algorithm>

namespace {

using Group = std::vector<SlicePlace>;

// The slices of each place in the order in which they were taken.
std::vector<Group> GroupByPlace(std::vector<SlicePlace> slices, double samePlace)
{
    std::ranges::stable_sort(slices, {}, &SlicePlace::along);
    std::vector<Group> groups;
    for (const SlicePlace& slice : slices) {
        if (groups.empty() || slice.along - groups.back().front().along >= samePlace)
            groups.emplace_back();
        groups.back().push_back(slice);
    }
    for (Group& group : groups)
        std::ranges::stable_sort(group, {}, &SlicePlace::instanceNumber);
    return groups;
}

std::size_t RankOf(int reference, const std::vector<Group>& groups)
{
    for (const Group& group : groups)
        if (const auto found = std::ranges::find(group, reference, &SlicePlace::index); found != group.end())
            return found - group.begin();
    return 0;
}

}

std::vector<SlicePlace> SelectRun(std::vector<SlicePlace> slices, int reference, double samePlace)
{
    const std::vector<Group> groups = GroupByPlace(std::move(slices), samePlace);
    const std::size_t rank = RankOf(reference, groups);
    const auto inRun = std::ranges::count_if(groups, [&](const Group& group) { return rank < group.size(); });
    const bool isRun = inRun * 2 > std::ssize(groups); // else a few slices were only taken again

    std::vector<SlicePlace> run;
    for (const Group& group : groups)
        if (!isRun || rank < group.size())
            run.push_back(group[std::min(rank, group.size() - 1)]);
    return run;
}
