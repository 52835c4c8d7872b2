// What the enhancement filters make of the pixels.

#include "FakeView.h"
#include "data/codecs/PictureFormats.h"
#include "data/items/DicomDataFactory.h"
#include "filters/enhancement/ContextVisionFilter.h"
#include "filters/enhancement/HighPassFilter.h"
#include "filters/enhancement/NoiseReductionFilter.h"
#include "filters/enhancement/UnsharpMask.h"
#include "foundation/ini/Serializer.h"
#include "support/ConfigFiles.h"
#include "support/ScopedService.h"
#include "support/TestFiles.h"
#include "support/TestImageItem.h"
#include "support/TestLog.h"

#include <QScopeGuard>

#include <gtest/gtest.h>

namespace {

// The same as plain sums over all neighbours, with a curve that is a straight line.
std::vector<int> SharpenPlainly(IImgBuffer& source, int kernel, double gain, int limit)
{
    // Source and result stay apart: each blurred value is taken from original pixels, so nothing
    // corrected earlier in the loop may leak into a later mean.
    const int width = source.GetWidth();
    const int height = source.GetHeight();
    // The window has an odd width whatever the kernel is: 20 gives a reach of 10 and 21 pixels, 4
    // and 5 both give 5 pixels, and 1 leaves the pixel alone.
    const int reach = kernel / 2;
    const auto mean = [&](auto valueAt, int centre, int size) {
        std::int64_t sum = 0;
        // Positions beyond the edge repeat the edge pixel, so the divisor is the same everywhere,
        // even when the window is wider than the picture.
        for (int i = centre - reach; i <= centre + reach; ++i)
            sum += valueAt(std::clamp(i, 0, size - 1));
        // The mean is cut to a whole number after each direction. The filter must cut in the same
        // places, rows first and then columns, or single pixels would differ by one.
        return static_cast<int>(sum / (2 * reach + 1));
    };
    std::vector<int> rows(std::size_t(width) * height);
    std::vector<int> result(rows.size());
    for (int y = 0; y < height; ++y) {
        const auto in = source.GetWords(y);
        for (int x = 0; x < width; ++x)
            rows[std::size_t(y) * width + x] = mean([&](int i) { return in[i]; }, x, width);
    }
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const int value = source.GetWords(y)[x];
            const int blurred = mean([&](int i) { return rows[std::size_t(i) * width + x]; }, y, height);
            // A tie is rounded to the even number, the default mode of nearbyint. With std::round
            // here a gain of 0.5 would give other results.
            const int raised = std::abs(static_cast<int>(std::nearbyint(gain * (value - blurred))));
            // The correction fades as the difference grows: with a limit of 400, a raised
            // difference of 200 keeps half and corrects by 100, and one of 400 or more corrects by
            // nothing. Strong edges therefore stay as they are.
            const double part = 1 - double(raised) / limit;
            const int correction = raised < limit ? static_cast<int>(std::nearbyint(raised * part)) : 0;
            // Where the value equals its blurred one, the correction is 0 and its sign doesn't
            // matter. The clamp keeps the sum within 16 bits, as the result is compared with
            // unsigned words.
            result[std::size_t(y) * width + x] =
                std::clamp(value + (value > blurred ? correction : -correction), 0, 65535);
        }
    }
    return result;
}

// The item ends with this function, and the shared pointer keeps the picture for the caller. The
// allocator and the codec factories have to be registered before the call.
std::shared_ptr<IImgBuffer> LoadPicture(const QString& path)
{
    const auto image = Supports<IImageItem>(TDicomDataFactory().CreateItem({.fileName = path}));
    image->LoadBuffer(0);
    return image->GetImageBuffer(0);
}

}

TEST(UnsharpMask, EqualsAPlainReference)
{
    TPluginServices::Instance().Register<IBufferAllocator>(std::make_shared<TestBufferAllocator>());
    RegisterCodecFactories();
    // The guard is declared before the pictures, so they are released first and the services are
    // shut down after them.
    const auto ended = qScopeGuard([] { TPluginServices::Instance().Shutdown(); });
    const QString radiograph = SampleFile("compression/RG3_UNC.dcm");
    REQUIRE_SAMPLE(radiograph);
    // With a kernel of 4 and a gain of 100 only the last pixel changes. Its window holds 40, 40,
    // 9, 9, 9 with the mean 21, the difference of -12 is raised to 1200, and the correction of
    // 1178 is clamped to 0. At the other pixels the raised difference exceeds the limit.
    const auto row = std::make_shared<TestBuffer>(7, 1, 2);
    std::ranges::copy(
        std::to_array<std::uint16_t>({0, 9, 65535, 65535, 40, 40, 9}), row->GetWords(0).begin());
    const struct
    {
        const char* name;
        std::shared_ptr<IImgBuffer> source;
        int kernel;
        double gain;
        int limit;
    } cases[] = {
        {"a radiograph", LoadPicture(radiograph), 20, 3, 6554},
        {"a signed CT", LoadPicture(SampleFile("various/explicit_VR-UN.dcm")), 5, 0.5, 65535},
        {"a kernel larger than the picture", LoadPicture(PydicomFile("CT_small.dcm")), 301, 2, 400},
        {"one row", row, 4, 100, 65535},
        {"a kernel of one pixel changes nothing", row, 1, 100, 65535},
    };
    for (const auto& c : cases) {
        TestBuffer sharpened(c.source->GetWidth(), c.source->GetHeight(), 2);
        ApplyUnsharpMask(
            {.kernel = c.kernel, .gain = c.gain, .limit = double(c.limit)}, *c.source, sharpened);
        const auto expected = SharpenPlainly(*c.source, c.kernel, c.gain, c.limit);
        // The rows lie one after another in memory without padding, so the whole picture is
        // compared as one run of words. A failure names the case and doesn't print the pixels.
        const auto* words = reinterpret_cast<const std::uint16_t*>(sharpened.GetMemory().data());
        EXPECT_TRUE(std::equal(expected.begin(), expected.end(), words)) << c.name;
    }
}

TEST(NoiseReduction, SpreadsASpotOverItsNeighbours)
{
    const ScopedService<IBufferAllocator> allocator(std::make_shared<TestBufferAllocator>());
    const auto filter = std::make_shared<TNoiseReductionFilter>();
    // Runs the filter on a black 5 x 5 picture with one bright spot and returns the centre, the
    // pixel left of it and the one diagonal to it. The property is put into the setting before the
    // run, as the filter reads its strength from there.
    const auto smooth = [&](int strength) {
        TestBuffer source(5, 5, 2);
        std::ranges::fill(source.GetMemory(), 0);
        source.GetWords(2)[2] = 160;
        source.GetWords(0)[4] = 7; // edges stay
        TestBuffer result(5, 5, 2);
        FilterProperties properties = filter->GetProperties();
        properties.front().value = strength;
        const auto setting = filter->CreateFilterSetting();
        filter->ApplyProperties(*setting, properties);
        EXPECT_TRUE(filter->ApplyFilter(nullptr, &source, result, setting.get()));
        EXPECT_EQ(result.GetWords(0)[4], 7);
        return std::vector<int>{result.GetWords(2)[2], result.GetWords(2)[1], result.GetWords(1)[1]};
    };
    // The numbers are those of passes that replace each inner pixel by the mean of its four direct
    // neighbours. The first pass moves 160 / 4 = 40 to the sides, the second brings 4 * 40 / 4 =
    // 40 back to the centre and 2 * 40 / 4 = 20 to the diagonals, and the third gives the sides
    // (40 + 20 + 20 + 0) / 4 = 20.
    EXPECT_EQ(smooth(1), (std::vector{0, 40, 0}));
    EXPECT_EQ(smooth(2), (std::vector{40, 0, 20}));
    EXPECT_EQ(smooth(3), (std::vector{0, 20, 0}));
}

TEST(FilterProperties, AreStoredAsMacrosHoldThem)
{
    // The second field changes the first by a percentage: 30 and 10 give 33, 2.5 and -50 give
    // 1.25. What can't be read leaves the preset 3, and writing then stores a complete entry of
    // five fields.
    const struct
    {
        const char* name;
        const char* stored; // of "Enhancement", a value of 3 when it can't be read
        double value;
        const char* written;
    } cases[] = {
        {"relative", "30;10;-50;50;201", 33, "30;10;-50;50;201"},
        {"with a decimal comma", "2,5;-50;-50;50;201", 1.25, "2.5;-50;-50;50;201"},
        {"a plain number is tenfold", "3", 30, "30;0;-50;50;201"},
        {"missing", nullptr, 3, "3;0;-50;50;201"},
        {"four fields", "30;10;-50;50", 3, "3;0;-50;50;201"},
        {"no number", "x;10;-50;50;201", 3, "3;0;-50;50;201"},
    };
    for (const auto& c : cases) {
        const ConfigFiles files;
        files.Write("macro.ini", c.stored ? QByteArray("[m]\r\nF.Enhancement=") + c.stored : "[m]");
        TDataSerializer file(files.Path("macro.ini"), "m");
        FilterProperties properties{{.name = "Enhancement", .value = 3}};
        {
            // The pass has a block of its own, so that reading has ended before the write pass on
            // the same file begins.
            const ReadPass pass(file.GetReader());
            ReadProperties(file.GetReader(), "F", properties);
        }
        EXPECT_DOUBLE_EQ(properties.front().GetValue(), c.value) << c.name;
        WritePass pass(file.GetWriter());
        WriteProperties(file.GetWriter(), "F", properties);
        pass.Commit();
        EXPECT_EQ(files.Section("macro.ini", "m"), QStringList(QString("F.Enhancement=") + c.written))
            << c.name;
    }
}

TEST(ContextVision, ChoosesPlainFilesByTheBits)
{
    // The stem keeps its case while the extension becomes lower case. Twelve bits have a file of
    // their own, ten bits use the one for 16.
    EXPECT_EQ(ParameterFileFor("Knee_Soft.GOP", 12), "Knee_Soft_12.gop");
    EXPECT_EQ(ParameterFileFor("knee_strong.gop", 10), "knee_strong_16.gop");
    for (const char* name : {"", "knee.gop", "../knee_soft.gop", "C:\\knee_soft.gop"})
        EXPECT_FALSE(ParameterFileFor(name, 12)) << name;
}

// A small library stands in for that of the other maker: it inverts the pixels.
TEST(ContextVision, PassesImagesUnchangedWhenSomethingFails)
{
    const auto log = std::make_shared<TestLog>();
    const ScopedService<ILogMessage> logging(log);
    const ConfigFiles program;
    FakeView view;
    PixelDescription pixels;
    // The twelve bits decide which file is looked for: knee_soft.gop leads to knee_soft_12.gop in
    // the Preprocessing directory.
    pixels.bitsStored = 12;
    view.item = std::make_shared<TestImageItem>(pixels);
    TestBuffer source(2, 1, 2);
    std::ranges::copy(std::to_array<std::uint16_t>({1, 4000}), source.GetWords(0).begin());
    // Runs the filter on the two pixels. ApplyFilter has to return true also when enhancement
    // fails, because the result then holds the source pixels and the picture can still be shown.
    const auto enhance = [&](TContextVisionFilter& filter, const char* parameterFile) {
        const auto setting =
            std::dynamic_pointer_cast<TContextVisionFilterSetting>(filter.CreateFilterSetting());
        setting->SetValues({parameterFile});
        TestBuffer result(2, 1, 2);
        EXPECT_TRUE(filter.ApplyFilter(&view, &source, result, setting.get()));
        return std::vector<int>(result.GetWords(0).begin(), result.GetWords(0).end());
    };
    const std::vector<int> unchanged{1, 4000};

    const auto without = std::make_shared<TContextVisionFilter>(program.Path({}));
    EXPECT_EQ(enhance(*without, ""), unchanged);
    EXPECT_TRUE(log->errors.isEmpty()) << "not asked for";
    // Two runs ask for enhancement and the log gets one line, so a missing library isn't reported
    // anew for each image.
    EXPECT_EQ(enhance(*without, "knee_soft.gop"), unchanged);
    EXPECT_EQ(enhance(*without, "knee_soft.gop"), unchanged);
    EXPECT_EQ(log->errors, QStringList("CVIE.dll not found"));

    ASSERT_TRUE(QFile::copy(QStringLiteral(ENHANCEMENT_LIBRARY), program.Path("CVIE.dll")));
    program.Write("sx32w.dll", {});
    program.Write("Preprocessing/knee_soft_12.gop", {});
    program.Write("Preprocessing/broken_soft_12.gop", {});
    const auto filter = std::make_shared<TContextVisionFilter>(program.Path({}));
    log->errors.clear();
    // The inverted pixels are 65535 - 1 and 65535 - 4000.
    EXPECT_EQ(enhance(*filter, "knee_soft.gop"), (std::vector{65534, 61535}));
    EXPECT_TRUE(log->errors.isEmpty()) << log->errors.join('\n').toStdString();
    EXPECT_EQ(enhance(*filter, "knee_strong.gop"), unchanged) << "no such file";
    // This file exists, unlike the one before, so the failure comes from a later step. Each of the
    // two adds one error.
    EXPECT_EQ(enhance(*filter, "broken_soft.gop"), unchanged);
    EXPECT_EQ(log->errors.size(), 2);
    EXPECT_EQ(enhance(*filter, "knee_soft.gop"), (std::vector{65534, 61535})) << "the last good file again";
}
