// Real images against what pydicom and numpy make of them.

#include "data/buffers/BufferAllocator.h"
#include "data/codecs/PictureFormats.h"
#include "data/items/DicomDataFactory.h"
#include "filters/transform/TransformationSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/services/PluginServices.h"
#include "platform/ValueText.h"
#include "support/HeaderFacts.h"
#include "support/StandardFilters.h"
#include "support/TestFiles.h"
#include "support/TestImageItem.h"
#include "viewer/views/DicomViewItem.h"

#include <QPainter>

#include <gtest/gtest.h>

namespace {

// The frame counts from 0. voiLut is the index of a table in the image, and -1 means that the
// window is used instead.
struct Case
{
    const char* file;
    int frame = 0;
    int voiLut = -1;
    bool inverse = false;
};

// Grey images are windowed as the view shows them. Those with a table of their own go through the display
// function of the standard, for a monitor with these luminances.
constexpr char kReference[] = R"(
import sys, numpy as np, pydicom
from pydicom.pixel_data_handlers.util import apply_color_lut, apply_voi_lut, convert_color_space

def luminance(j):
    x = np.log(j)
    top = np.polyval([1.3635334e-3, -2.5468404e-2, 1.3646699e-1, 8.0242636e-2, -1.3011877], x)
    bottom = np.polyval([1.2992634e-4, -3.1978977e-3, 2.8745620e-2, -1.0320229e-1, -2.5840191e-2, 1], x)
    return 10 ** (top / bottom)

def displayed(p):
    monitor = [0.3, 0.301, 0.303, 0.305, 0.306, 0.309, 0.31, 0.32, 0.34, 0.38, 0.442, 0.562, 0.71, 0.888, 1.108, 1.366,
        1.702, 2.056, 2.456, 2.908, 3.46, 4.006, 4.608, 5.268, 6.05, 6.82, 7.644, 8.528, 9.574, 10.56, 11.62, 12.7, 14.36,
        15.6, 16.92, 18.24, 19.8, 21.36, 22.96, 24.6, 26.48, 28.04, 29.84, 31.88, 34.04, 35.9, 38.3, 39.98, 42.8, 44.62,
        47.4, 49.38, 52.42, 55.42, 57.82, 60.72, 63.48, 66.5, 68.98, 72.18, 75.32, 78.22, 81.56, 84.34]
    steps = np.linspace(1, 1023, 100001)
    dark, bright = np.interp([monitor[0], monitor[-1]], luminance(steps), steps)
    return np.interp(luminance(dark + p / p.max() * (bright - dark)), monitor, np.linspace(0, 255, 64))

def number(d, frame, name, missing):
    value = fact(d, int(frame), name, missing)
    return float(value[0] if isinstance(value, pydicom.multival.MultiValue) else value)

# The window is that of the header when it has one.
def picture(path, frame, window, level, voi, inverse):
    d = pydicom.dcmread(path)
    a = d.pixel_array
    window = number(d, frame, 'WindowWidth', window)
    level = number(d, frame, 'WindowCenter', level)
    if int(d.get('NumberOfFrames', 1) or 1) > 1:
        a = a[int(frame)]
    if d.PhotometricInterpretation == 'PALETTE COLOR':
        return apply_color_lut(a, d) >> 8
    if d.PhotometricInterpretation == 'RGB':
        return a
    if d.SamplesPerPixel == 3:
        return convert_color_space(a, d.PhotometricInterpretation, 'RGB')
    if int(voi) >= 0:
        grey = displayed(apply_voi_lut(a, d, int(voi)).astype(float))
    else:
        value = a * number(d, frame, 'RescaleSlope', 1) + number(d, frame, 'RescaleIntercept', 0)
        grey = np.clip((value - (level - window / 2)) * 255 / window, 0, 255)
    if (d.PhotometricInterpretation == 'MONOCHROME1') != (inverse == '1'):
        grey = 255 - grey
    return np.repeat(grey[:, :, None], 3, 2)

for i in range(1, len(sys.argv), 6):
    out = np.round(picture(*sys.argv[i:i + 6])).astype('u1')
    sys.stdout.buffer.write(np.ascontiguousarray(out).tobytes())
)";

// Opens real files by the way the viewer does, with codecs and standard filters registered. A
// picture can be had by painting the view or by filtering into a buffer, and the two are expected
// to agree.
class Pictures : public testing::Test
{
protected:
    Pictures()
    {
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        RegisterCodecFactories();
        RegisterStandardFilters(services);
        services.InitializeAll();
    }
    ~Pictures() override { TPluginServices::Instance().Shutdown(); }

    static std::shared_ptr<TDicomViewItem> Open(const QString& path, int frame)
    {
        const auto item = TDicomDataFactory().CreateItem({.fileName = path});
        auto view = TDicomViewItem::Create(item, frame);
        const auto image = view->GetImageItem();
        view->SetStateLoaded(false); // else a radiograph opens pixel for pixel in any view
        // One pixel of the screen for each pixel of the image, so that no scaling blurs the
        // comparison with the reference.
        view->SetRenderSize(QSize(image->GetWidth(), image->GetHeight()));
        return view;
    }
    // May be null, as not each picture has a window; callers that are not sure have to check.
    static std::shared_ptr<TWindowLevelFS> WindowOf(const IViewItem& view)
    {
        return std::dynamic_pointer_cast<TWindowLevelFS>(view.FindFilterSetting(filterid::WindowLevel));
    }
    // Shows what the last Render() has made, so that has to be called before.
    static QImage Paint(IViewItem& view)
    {
        QImage screen(view.GetRenderSize(), QImage::Format_RGB32);
        QPainter painter(&screen);
        view.Paint(painter);
        return screen;
    }
    static QImage RenderInto(IViewItem& view, QSize size)
    {
        const auto target = FindService<IBufferAllocator>()->AllocBitmapBuffer(size.width(), size.height());
        EXPECT_EQ(view.FilterInto(*target, true), RenderResult::Done);
        // The copy outlives the buffer, which is given up on return.
        return target->GetImage().copy();
    }
};

}

TEST_F(Pictures, AreThoseOfPydicomAndNumpy)
{
    // Files of the sample folder have a slash in their name, the others come with pydicom.
    const Case cases[] = {
        {"CT_small.dcm"}, // signed, rescaled, no window
        {"MR_small.dcm"},
        {"MR_small.dcm", 0, -1, true},
        {"ExplVR_BigEnd.dcm"},       // RGB
        {"compression/RG3_UNC.dcm"}, // MONOCHROME1
        {"various/MR-SIEMENS-DICOM-WithOverlays.dcm"},
        {"various/emri_small.dcm", 5},
        {"odd/enhanced_ct.dcm", 1},
        {"odd/byte_behind_pixels.dcm"},
        {"odd/delimiter_with_length.dcm"},
        {"odd/un_any_bytes.dcm"},
        {"odd/un_undefined_length_explicit.dcm"},
        {"odd/un_with_explicit_content.dcm"},
        {"odd/unknown_vr.dcm"},
        {"odd/wrong_length_in_sequence.dcm"},
        {"odd/fraction_0_1.dcm"},
        {"odd/fraction_0_1_no_window.dcm"},
        {"various/gdcm-US-ALOKA-16.dcm"}, // palette
        {"various/SC_ybr_full_uncompressed.dcm"},
        {"various/vlut_04.dcm", 0, 0},
    };
    // Pictures and arguments are gathered first so that Python has to start just once. Both lists
    // keep the same order, and a file that is skipped is added to neither.
    std::vector<std::pair<const char*, QImage>> pictures;
    QStringList arguments;
    for (const Case& c : cases) {
        const QString name = QLatin1String(c.file);
        const QString path = name.contains('/') ? SampleFile(name) : PydicomFile(name);
        if (path.isEmpty())
            continue; // the folder of sample files is not there
        const auto view = Open(path, c.frame);
        const auto window = WindowOf(*view);
        if (window)
            EditValues(*window, nullptr, [&](WindowLevelValues& values) {
                values.voiLut = c.voiLut;
                values.inverse = c.inverse;
            });
        EXPECT_EQ(view->Render(true), RenderResult::Done) << c.file;
        pictures.emplace_back(c.file, RenderInto(*view, view->GetRenderSize()));
        // Filtering into another buffer must not disturb the view's own picture, so it is rendered
        // again and compared with the buffer.
        EXPECT_EQ(view->Render(true), RenderResult::Done) << c.file;
        EXPECT_EQ(Paint(*view), pictures.back().second) << c.file;
        // An image without a window of its own has got one.
        const WindowLevelValues values = window ? WindowOf(*view)->GetValues() : WindowLevelValues();
        // Six arguments for each picture, as the script walks through them in steps of six. For
        // emri_small.dcm they are the path, 5, the window, the level, -1 and 0. The script reads
        // the frame with int() and compares the last with '1', so whole numbers must be written
        // without a decimal point. Window and level count just where the header has none.
        arguments << path;
        for (const double number :
            {double(c.frame), values.window, values.level, double(c.voiLut), double(c.inverse)})
            arguments << FloatToText(number);
    }

    // The script calls fact(), so kPythonFact has to stand before it.
    const QByteArray expected = RunPython(QLatin1String(kPythonFact) + kReference, arguments);
    // The pictures follow each other without any header, three bytes a pixel and row by row. One
    // of 128 by 128 takes 49152 bytes, and the next begins right behind it.
    auto next = expected.begin();
    for (const auto& [name, picture] : pictures) {
        // Ends the test, since the loop below would read past the end of the output. After a
        // picture of the wrong size the later ones could not be matched either.
        ASSERT_GE(expected.end() - next, qsizetype{picture.width()} * picture.height() * 3) << name;
        int largest = 0;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x) {
                const QRgb pixel = picture.pixel(x, y);
                // The bytes come as char, which may be signed: without the cast 200 would count as
                // -56.
                for (const int part : {qRed(pixel), qGreen(pixel), qBlue(pixel)})
                    largest = std::max(largest, std::abs(part - static_cast<std::uint8_t>(*next++)));
            }
        // One step is allowed for rounding, as the two sides calculate in different ways.
        EXPECT_LE(largest, 1) << name;
    }
    // Bytes left over would mean that the script has made a larger picture than the view.
    EXPECT_EQ(next, expected.end());
}

TEST_F(Pictures, LieInAllOrientations)
{
    // No two pixels are the same.
    const auto image = std::make_shared<TestImageItem>(PixelDescription{.rows = 3,
        .columns = 5,
        .bitsAllocated = 8,
        .bitsStored = 8,
        .highBit = 7,
        .photometricInterpretation = "MONOCHROME2"});
    image->modality = "CT";
    // Values from 0 to 14 * 17 = 238 in steps of 17, so each pixel tells where it came from.
    image->onLoadFrame = [](int, PixelBlockPtr& pixels) {
        pixels = std::make_shared<TPixelBlock>(15);
        for (int i = 0; i < 15; ++i)
            pixels->Bytes()[i] = static_cast<std::uint8_t>(i * 17);
        return TAcquisitionStatus::acqLoaded;
    };
    const auto view = TDicomViewItem::Create(image, 0);
    const QImage upright = RenderInto(*view, QSize(5, 3));
    EXPECT_EQ(qGreen(upright.pixel(0, 0)), 0);
    // The largest value is 238 and shows as 255, so the view has fitted its window to the image.
    // That keeps the 15 greys apart.
    EXPECT_EQ(qGreen(upright.pixel(4, 2)), 255);

    const auto setting =
        std::dynamic_pointer_cast<TLTransformationFS>(view->FindFilterSetting(filterid::Transformation));
    // States 0 to 3 are quarter turns, 4 to 7 the same after turning upside down. State 5 is thus
    // mirrored and then turned by 90 * (5 % 4) = 90 degrees, which makes 3 by 5 pixels out of 5 by
    // 3.
    for (int state = 0; state < 8; ++state) {
        EditValues(*setting, nullptr, [&](TransformationValues& v) { v.orientation = Orientation(state); });
        // Turned upside down first, then by quarters clockwise.
        const QImage expected =
            upright.mirrored(false, state >= 4).transformed(QTransform().rotate(90 * (state % 4)));
        // The view renders at the size of the turned picture, so nothing is scaled. Both images
        // need the same format, because QImage compares that as well.
        EXPECT_EQ(RenderInto(*view, expected.size()), expected.convertToFormat(QImage::Format_RGB32))
            << state;
    }
}
