/*
 * Rates protocols against a patient's studies and, the other way round, turns what hangs on the
 * screen into a protocol or a layout. Matching goes from the outside in: a protocol has to fit the
 * first study, then its layouts pick series for their positions, and one that scores nothing is
 * dropped. Capturing a layout runs the same rating on its own result to learn which positions need
 * a series number. Ratings hold bare pointers into the protocols and studies passed in, so both
 * must outlive them.
 */
#include "viewer/protocols/ProtocolMatching.h"

#include "platform/Wildcards.h"

#include <QSet>

namespace {

using Modalities = QSet<QString>;

Modalities WithoutCompanions(Modalities modalities)
{
    // An empty entry comes from a series without a modality or from a stray slash. Left in, it
    // would make sets differ that are otherwise equal.
    modalities.remove({});
    modalities.removeIf([](const QString& modality) { return IsCompanion(modality); });
    return modalities;
}

Modalities ModalitiesOf(const HangableStudy& study)
{
    Modalities modalities;
    for (const HangableSeries& series : study.series)
        modalities.insert(series.modality);
    return WithoutCompanions(modalities);
}

// The text lists modalities with slashes between them. Order, blanks and repeats don't matter, as
// the result is a set.
Modalities ModalitiesOf(const THangingProtocol& protocol)
{
    Modalities modalities;
    for (const QString& modality : protocol.modality.split(u'/'))
        modalities.insert(modality.trimmed());
    return WithoutCompanions(modalities);
}

// The relation with the value 1 stands for the first study, 2 for the second. Null for 0 and for a
// study that the patient doesn't have.
const HangableStudy* FindStudy(const HangableStudies& studies, TStudyRelationType relation)
{
    const int index = static_cast<int>(relation) - 1;
    return index >= 0 && index < std::ssize(studies) ? &studies[index] : nullptr;
}

enum class Reading
{
    Literal,
    Pattern
};

// An empty restriction is met by any series, and those that are set must all be met. The view
// isn't looked at here but in FindSeries.
bool Meets(const HangableSeries& series, const TDisplaySet& set, Reading reading)
{
    const QString& wanted = set.seriesDescription;
    const bool isWanted = wanted.isEmpty() || series.description == wanted
        || (reading == Reading::Pattern && MatchesPattern(series.description, wanted));
    return isWanted && (set.seriesNumber.isEmpty() || series.number == set.seriesNumber);
}

// Null when no series is left that meets it. A mammogram that isn't loaded yet may have any view.
const HangableSeries* FindSeries(const TDisplaySet& set, const HangableStudies& studies,
    const std::vector<const HangableSeries*>& hung, Reading reading)
{
    const HangableStudy* study = set.IsValid() ? FindStudy(studies, set.studyRelation) : nullptr;
    if (!study)
        return nullptr;
    const HangableSeries* possible = nullptr;
    for (const HangableSeries& series : study->series) {
        // Compares addresses, not contents, so two series that look alike can still hang side by
        // side, each once.
        if (!Meets(series, set, reading) || std::ranges::find(hung, &series) != hung.end())
            continue;
        if (set.mammoView == 0 || series.mammoView == set.mammoView)
            return &series;
        // Only remembered, as a later series may have the very view. With view 2 wanted, series of
        // the views 0, 1 and 2 give the third; views 0 and 1 give the first.
        if (series.mammoView == 0 && !possible)
            possible = &series;
    }
    return possible;
}

// False when a comparison finds nothing to compare with.
bool HasPriors(const LayoutRating& rating)
{
    bool isComparison = false;
    for (std::size_t i = 0; i < rating.series.size(); ++i)
        if (rating.layout->displaySets[i].studyRelation > TStudyRelationType::Primary) {
            // One prior that was found is enough, even if other positions for priors stay empty.
            if (rating.series[i])
                return true;
            isComparison = true;
        }
    return !isComparison;
}

// Nothing when the study is of another kind.
std::optional<int> RateStudy(
    const THangingProtocol& protocol, const HangableStudy& study, const Modalities& modalities)
{
    // A restriction that is left empty neither excludes the study nor adds a point. So 0 is still
    // a fit, unlike the empty result.
    int score = 0;
    if (!protocol.modality.isEmpty()) {
        // The sets must be equal: a study with one modality more than the protocol names doesn't
        // fit, nor does one with fewer.
        if (ModalitiesOf(protocol) != modalities)
            return {};
        ++score;
    }
    if (!protocol.studyDescription.isEmpty()) {
        if (!MatchesPattern(study.description, protocol.studyDescription))
            return {};
        ++score;
    }
    return score;
}

std::vector<LayoutRating> RateLayouts(const THangingProtocol& protocol, const HangableStudies& studies)
{
    std::vector<LayoutRating> ratings;
    for (const THangingProtocolLayout& layout : protocol.layouts)
        if (auto rating = RateLayout(layout, studies))
            ratings.push_back(std::move(*rating));
    // Stable, so that layouts with the same score keep the order they have in the protocol.
    if (protocol.orderLayoutsByQuality)
        std::ranges::stable_sort(ratings, std::greater(), &LayoutRating::score);
    return ratings;
}

const HangableSeries* FindShown(const QString& key, const HangableStudy& study)
{
    const auto series = std::ranges::find(study.series, key, &HangableSeries::key);
    return series == study.series.end() ? nullptr : &*series;
}

// Describes a shown series by the first study that has it, up to the third prior. A key that isn't
// found there gives an empty set, and with it an empty area.
TDisplaySet CaptureSeries(const QString& key, const HangableStudies& studies)
{
    constexpr int kMostStudies = static_cast<int>(TStudyRelationType::Prior3);
    for (int i = 0; i < std::min<int>(studies.size(), kMostStudies); ++i)
        if (const HangableSeries* series = FindShown(key, studies[i])) {
            // The reverse of FindStudy: index 0 becomes the relation 1.
            TDisplaySet set{.studyRelation = static_cast<TStudyRelationType>(i + 1),
                .seriesDescription = series->description,
                .mammoView = series->mammoView};
            // The number is a last resort here. Where a description or a view exists, TellApart
            // adds it only if needed, so that the layout also fits studies numbered in another
            // way.
            if (set.seriesDescription.isEmpty() && set.mammoView == 0)
                set.seriesNumber = series->number;
            if (!set.IsValid())
                set.seriesDescription = u'*'; // nothing tells the series from others: any will do
            return set;
        }
    return {};
}

// Tells series with the same description apart. They hang in the order of their numbers; where the screen
// shows another order, the number is named. False when nothing is left to be told.
bool TellApart(
    THangingProtocolLayout& layout, const std::vector<QString>& shownKeys, const HangableStudies& studies)
{
    // Hangs the layout as it stands now and looks for the first position that gets another series
    // than the screen shows.
    const auto rating = RateLayout(layout, studies);
    for (std::size_t i = 0; rating && i < std::min(shownKeys.size(), layout.displaySets.size()); ++i) {
        TDisplaySet& set = layout.displaySets[i];
        const HangableSeries* hung = rating->series[i];
        if (set.IsEmpty() || !set.seriesNumber.isEmpty() || (hung && hung->key == shownKeys[i]))
            continue;
        // Neither this pointer nor the one below is checked: a set that isn't empty must come from
        // CaptureSeries, called with the same key and studies.
        const HangableStudy& study = *FindStudy(studies, set.studyRelation);
        set.seriesNumber = FindShown(shownKeys[i], study)->number;
        // Stops after one number, since it can change what the other positions get; the caller has
        // the layout rated anew. A series without a number can't be told apart this way, so the
        // search goes on.
        if (!set.seriesNumber.isEmpty())
            return true;
    }
    return false;
}

}

std::optional<LayoutRating> RateLayout(const THangingProtocolLayout& layout, const HangableStudies& studies)
{
    if (layout.requireRelatedStudy && studies.size() < 2)
        return {};
    LayoutRating rating{.layout = &layout};
    rating.series.resize(layout.displaySets.size());
    // The star of "T2* ax" belongs to its name: what is called so comes before what merely fits.
    for (const Reading reading : {Reading::Literal, Reading::Pattern})
        for (std::size_t i = 0; i < layout.displaySets.size(); ++i) {
            const TDisplaySet& set = layout.displaySets[i];
            // The second pass fills only what the first left empty, so a literal match is never
            // replaced.
            if (rating.series[i])
                continue;
            rating.series[i] = FindSeries(set, studies, rating.series, reading);
            // Counts only positions that found a series: "Thorax" with the number 3 adds 2,
            // "Thorax" alone adds 1.
            if (rating.series[i])
                rating.score += !set.seriesDescription.isEmpty() + !set.seriesNumber.isEmpty();
        }
    if (rating.score == 0 || (layout.requireRelatedStudy && !HasPriors(rating)))
        return {};
    return rating;
}

std::vector<ProtocolRating> MatchProtocols(
    std::span<const THangingProtocol> protocols, const HangableStudies& studies, bool orderByQuality)
{
    std::vector<ProtocolRating> ratings;
    if (studies.empty())
        return ratings;
    const HangableStudy& newest = studies.front();
    const Modalities modalities = ModalitiesOf(newest);
    for (const THangingProtocol& protocol : protocols)
        if (const auto score = RateStudy(protocol, newest, modalities))
            if (auto layouts = RateLayouts(protocol, studies); !layouts.empty())
                ratings.push_back({&protocol, *score, std::move(layouts)});
    // The score decides before the time of saving: a protocol with 2 points comes before one with
    // 1 point that was saved later.
    if (orderByQuality)
        std::ranges::stable_sort(ratings, std::greater(),
            [](const ProtocolRating& rating) { return std::tuple(rating.score, rating.protocol->saved); });
    return ratings;
}

THangingProtocol CaptureProtocol(const HangableStudies& studies)
{
    THangingProtocol protocol;
    if (studies.empty())
        return protocol;
    // A set has no fixed order. Sorting gives equal studies the same text and name.
    QStringList modalities = ModalitiesOf(studies.front()).values();
    modalities.sort();
    protocol.modality = modalities.join(u'/');
    protocol.studyDescription = studies.front().description;
    protocol.name = protocol.studyDescription.isEmpty()
        ? protocol.modality
        : protocol.modality + u',' + protocol.studyDescription;
    return protocol;
}

THangingProtocolLayout CaptureLayout(
    int rows, int columns, const std::vector<QString>& shownKeys, const HangableStudies& studies)
{
    THangingProtocolLayout layout;
    layout.name = QStringLiteral("%1x%2").arg(rows).arg(columns);
    layout.SetGrid(rows, columns);
    // Positions beyond the keys stay empty, and keys beyond the grid are ignored.
    for (std::size_t i = 0; i < std::min(shownKeys.size(), layout.displaySets.size()); ++i)
        layout.displaySets[i] = CaptureSeries(shownKeys[i], studies);

    // Ends because each round that returns true fills a number that was empty, and no position is
    // visited again once it has one.
    while (TellApart(layout, shownKeys, studies)) { }
    // A comparison without a prior study would leave half the screen empty.
    layout.requireRelatedStudy = std::ranges::any_of(layout.displaySets,
        [](const TDisplaySet& set) { return set.studyRelation > TStudyRelationType::Primary; });
    return layout;
}
