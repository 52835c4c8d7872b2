// Choosing among many hanging protocols when studies are opened.
#include "viewer/protocols/ProtocolMatching.h"

#include <benchmark/benchmark.h>

namespace {

// Times MatchProtocols for 200 equal protocols against four CT studies of 20 series each.
// MakeStudies and MakeProtocols build both sides before the loop, so nothing but the matching is
// timed. Their texts belong together: the number after B in a series description is what the
// display sets look for, so a change to one needs the other changed too.
HangableStudies MakeStudies()
{
    HangableStudies studies;
    for (int study = 0; study < 4; ++study) {
        studies.push_back(
            {.uid = QString::number(study), .description = QStringLiteral("CT Thorax/Abdomen")});
        for (int series = 0; series < 20; ++series)
            studies.back().series.push_back({.key = QStringLiteral("%1.%2").arg(study).arg(series),
                .storedUID = {},
                .description = QStringLiteral("Thorax 1.0 B%1 axial").arg(series),
                .number = QString::number(series),
                .modality = QStringLiteral("CT")});
    }
    return studies;
}

// All fit the study, with three layouts of nine areas each.
std::vector<THangingProtocol> MakeProtocols()
{
    THangingProtocol protocol;
    protocol.modality = QStringLiteral("CT");
    protocol.studyDescription = QStringLiteral("*Thorax*");
    for (int i = 0; i < 3; ++i) {
        THangingProtocolLayout layout;
        layout.SetGrid(3, 3);
        // Area 0 asks for "*B19 a*", the text of the last series of a study, and area 8 for "*B11
        // a*". The relation runs 1, 2, 3, 4 and starts again at 1.
        for (int area = 0; area < 9; ++area)
            layout.displaySets[area] = {
                static_cast<TStudyRelationType>(1 + area % 4), QStringLiteral("*B%1 a*").arg(19 - area), {}};
        protocol.layouts.push_back(layout);
    }
    return std::vector(200, protocol);
}

}

static void MatchTwoHundredProtocols(benchmark::State& state)
{
    const HangableStudies studies = MakeStudies();
    const std::vector<THangingProtocol> protocols = MakeProtocols();
    for (auto _ : state)
        benchmark::DoNotOptimize(MatchProtocols(protocols, studies, true));
}
BENCHMARK(MatchTwoHundredProtocols)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
