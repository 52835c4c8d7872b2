// A long dose report on its way into its window.
#include "data/items/DicomItems.h"
#include "data/reports/ReportPage.h"
#include "data/reports/StructuredReport.h"
#include "viewer/studies/ReportForm.h"

#include <QApplication>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

namespace {

// Times two stages of a structured report: reading it and rendering it as HTML, and showing it in
// a TReportForm. SetName and AddItem build the content tree from the root container through the
// exposures to the numeric values. DoseReport keeps the finished tree in a static, so both
// benchmarks work on the same object.
void SetName(TDataset& item, const char* meaning)
{
    TDataset& code = item.MakeSequence(tag::ConceptNameCodeSequence).Add();
    code.SetString(tag::CodeValue, "113830");
    code.SetString(tag::CodingSchemeDesignator, "DCM");
    code.SetString(tag::CodeMeaning, meaning);
}

TDataset& AddItem(TDataset& parent, const char* type, const char* name)
{
    TDataset& item = parent.MakeSequence(tag::ContentSequence).Add();
    item.SetString(tag::RelationshipType, "CONTAINS");
    item.SetString(tag::ValueType, type);
    SetName(item, name);
    return item;
}

// 500 exposures with 19 values each.
TDicomDataSetObject& DoseReport()
{
    // Built on the first call and reused. 500 exposures and 500 * 19 values make 10000 content
    // items below the root.
    static TDicomDataSetObject report = [] {
        auto object = std::make_unique<TDicomObject>();
        object->Data().SetString(tag::ValueType, "CONTAINER");
        for (int i = 0; i < 500; ++i) {
            TDataset& exposure = AddItem(object->Data(), "CONTAINER", "CT Acquisition");
            // The values of an exposure are 0 to 18, each in a measured value sequence inside its
            // own NUM item.
            for (int k = 0; k < 19; ++k)
                AddItem(exposure, "NUM", "Mean CTDIvol")
                    .MakeSequence(tag::MeasuredValueSequence)
                    .Add()
                    .SetString(tag::NumericValue, QString::number(k));
        }
        return TDicomDataSetObject(std::move(object), QString());
    }();
    return report;
}

void MakePage(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(RenderHTML(ReadReport(DoseReport())));
}
BENCHMARK(MakePage)->Unit(benchmark::kMillisecond);

void ShowWindow(benchmark::State& state)
{
    for (auto _ : state) {
        // The form lives for one pass, so its making and destruction are timed along with the
        // painting.
        TReportForm form;
        form.SetReport(DoseReport());
        form.show();
        QCoreApplication::processEvents();
    }
}
BENCHMARK(ShowWindow)->Unit(benchmark::kMillisecond);

}

int main(int argc, char* argv[])
{
    // Declared before the application, so the folder is removed after the application is gone.
    const QTemporaryDir folder;
    qputenv("KORVU_DATA", folder.path().toUtf8());
    // Has to be set before QApplication is constructed, which picks the platform plugin. With
    // "offscreen" no display is needed.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    // Comes after QApplication, which takes the arguments meant for Qt out of argv.
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
