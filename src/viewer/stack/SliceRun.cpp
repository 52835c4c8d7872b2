#include "viewer/stack/SliceRun.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>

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

// How many slices most places have; 1 when there is no such number.
std::size_t UsualSize(const std::vector<Group>& groups)
{
    std::map<std::size_t, int> counts;
    for (const Group& group : groups)
        ++counts[group.size()];
    const auto most = std::ranges::max_element(counts, {}, [](const auto& count) { return count.second; });
    return most != counts.end() && most->second * 2 > std::ssize(groups) ? most->first : 1;
}

// The instance numbers that a place would have if none of its slices were missing, as the two nearest whole
// places let expect. Empty without these.
std::vector<double> ExpectedNumbers(const Group& place, const std::vector<Group>& groups, std::size_t size)
{
    std::vector<const Group*> whole;
    for (const Group& group : groups)
        if (group.size() == size)
            whole.push_back(&group);
    if (whole.size() < 2)
        return {};
    const double along = place.front().along;
    std::ranges::partial_sort(whole, whole.begin() + 2, {},
        [along](const Group* group) { return std::abs(group->front().along - along); });
    const Group& a = *whole[0];
    const Group& b = *whole[1];
    const double part = (along - a.front().along) / (b.front().along - a.front().along);
    std::vector<double> numbers;
    for (std::size_t i = 0; i < size; ++i)
        numbers.push_back(std::lerp(a[i].instanceNumber, b[i].instanceNumber, part));
    return numbers;
}

// The run of each slice of a place.
std::vector<std::size_t> RunsOf(const Group& place, const std::vector<Group>& groups, std::size_t usualSize)
{
    std::vector<std::size_t> runs(place.size());
    std::iota(runs.begin(), runs.end(), 0);
    const std::vector<double> expected =
        place.size() < usualSize ? ExpectedNumbers(place, groups, usualSize) : std::vector<double>();
    if (expected.empty())
        return runs;
    std::size_t next = 0;
    for (std::size_t i = 0; i < place.size(); ++i) {
        const auto distance = [&](std::size_t run) {
            return std::abs(expected[run] - place[i].instanceNumber);
        };
        const std::size_t last = usualSize - (place.size() - i); // each of the slices after it needs a run
        for (std::size_t run = runs[i] = next; run <= last; ++run)
            if (distance(run) < distance(runs[i]))
                runs[i] = run;
        next = runs[i] + 1;
    }
    return runs;
}

}

std::vector<SlicePlace> SelectRun(std::vector<SlicePlace> slices, int reference, double samePlace)
{
    const std::vector<Group> groups = GroupByPlace(std::move(slices), samePlace);
    const std::size_t usualSize = UsualSize(groups);
    std::vector<std::vector<std::size_t>> runs;
    std::size_t wanted = 0;
    for (const Group& group : groups) {
        runs.push_back(RunsOf(group, groups, usualSize));
        if (const auto found = std::ranges::find(group, reference, &SlicePlace::index); found != group.end())
            wanted = runs.back()[found - group.begin()];
    }
    const auto inRun = std::ranges::count_if(
        runs, [wanted](const auto& ofPlace) { return std::ranges::find(ofPlace, wanted) != ofPlace.end(); });
    const bool isRun = inRun * 2 > std::ssize(groups); // else a few slices were only taken again

    std::vector<SlicePlace> run;
    for (std::size_t i = 0; i < groups.size(); ++i)
        if (const auto found = std::ranges::find(runs[i], wanted); found != runs[i].end())
            run.push_back(groups[i][found - runs[i].begin()]);
        else if (!isRun)
            run.push_back(groups[i].back());
    return run;
}
