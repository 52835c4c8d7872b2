// Real images against what pydicom and numpy make of them.

#include "FakeView.h"
#include "data/buffers/BufferAllocator.h"
#include "filters/transform/TransformationFilter.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "foundation/dicom/DicomObject.h"
#include "support/ScopedService.h"
#include "support/TestFiles.h"
#include "support/TestImageItem.h"

#include <gtest/gtest.h>

namespace {

class FileImage : public TestImageItem
{
public:
    explicit FileImage(std::shared_ptr<TDicomObject> object)
        : TestImageItem(object->GetPixelDescription(), object->GetNumberOfFrames())
        , m_object(std::move(object))
    {
        modality = m_object->Data().GetString(tag::Modality);
        dataset = &m_object->Data();
        onLoadFrame = [this](int frame, PixelBlockPtr& pixels) {
            pixels = std::make_shared<TPixelBlock>(GetPixelDescription().FrameSize());
            m_object->ReadFrameBytes(frame, pixels->Bytes());
            return TAcquisitionStatus::acqLoaded;
        };
    }

private:
    std::shared_ptr<TDicomObject> m_object;
};

template <class Filter> std::shared_ptr<Filter> MakeFilter(int id)
{
    auto filter = std::make_shared<Filter>();
    filter->SetID(id);
    return filter;
}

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

def picture(path, frame, window, level, voi, inverse):
    d = pydicom.dcmread(path)
    a = d.pixel_array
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
        value = a * float(d.get('RescaleSlope', 1)) + float(d.get('RescaleIntercept', 0))
        grey = np.clip((value - (float(level) - float(window) / 2)) * 255 / float(window), 0, 255)
    if (d.PhotometricInterpretation == 'MONOCHROME1') != (inverse == '1'):
        grey = 255 - grey
    return np.repeat(grey[:, :, None], 3, 2)

for i in range(1, len(sys.argv), 6):
    out = np.round(picture(*sys.argv[i:i + 6])).astype('u1')
    sys.stdout.buffer.write(np.ascontiguousarray(out).tobytes())
)";

// Runs the filters as a view of the size of the image does.
class Pictures : public testing::Test
{
protected:
    // The settings of a new view.
    void Show(const Case& c, const QString& path)
    {
        const auto object = std::make_shared<TDicomObject>();
        object->LoadFromFile(path);
        m_image = std::make_shared<FileImage>(object);
        m_image->LoadBuffer(c.frame);
        m_view.item = m_image;
        m_view.frame = c.frame;
        m_transform->CreateFilterSetting()->Reset(m_view);
        m_window->CreateFilterSetting()->Reset(m_view);
        EditValues(*WindowSetting(), nullptr, [&](WindowLevelValues& values) {
            values.voiLut = c.voiLut;
            values.inverse = c.inverse;
        });
    }
    std::shared_ptr<TWindowLevelFS> WindowSetting()
    {
        return std::dynamic_pointer_cast<TWindowLevelFS>(m_view.FindFilterSetting(filterid::WindowLevel));
    }

    QImage Render()
    {
        const auto source = m_image->GetImageBuffer(m_view.frame);
        if (!source)
            return {};
        const auto picture = m_allocator->AllocBitmapBuffer(m_image->GetWidth(), m_image->GetHeight());
        const auto transformed = source->GetBytesPerPixel() == 4
            ? std::shared_ptr<IImgBuffer>(picture)
            : m_allocator->AllocImgBuffer(m_image->GetWidth(), m_image->GetHeight(), 2);
        EXPECT_TRUE(m_transform->ApplyFilter(
            &m_view, source.get(), *transformed, m_view.FindFilterSetting(filterid::Transformation).get()));
        if (transformed == picture)
            return picture->GetImage().copy();
        EXPECT_TRUE(m_window->ApplyFilter(&m_view, transformed.get(), *picture, WindowSetting().get()));
        return picture->GetImage().copy();
    }

    const std::shared_ptr<TBufferAllocator> m_allocator = std::make_shared<TBufferAllocator>();
    const ScopedService<IBufferAllocator> m_allocatorService{m_allocator};
    const std::shared_ptr<TLTransformationFilter> m_transform = MakeFilter<TLTransformationFilter>(0);
    const std::shared_ptr<TWindowLevelFilter> m_window = MakeFilter<TWindowLevelFilter>(1);
    std::shared_ptr<FileImage> m_image;
    FakeView m_view;
};

}

TEST_F(Pictures, AreThoseOfPydicomAndNumpy)
{
    const Case cases[] = {
        {"CT_small.dcm"}, // signed, rescaled, no window
        {"MR_small.dcm"},
        {"MR_small.dcm", 0, -1, true},
        {"ExplVR_BigEnd.dcm"},       // RGB
        {"compression/RG3_UNC.dcm"}, // MONOCHROME1
        {"various/MR-SIEMENS-DICOM-WithOverlays.dcm"},
        {"various/emri_small.dcm", 5},
        {"various/gdcm-US-ALOKA-16.dcm"}, // palette
        {"various/SC_ybr_full_uncompressed.dcm"},
        {"various/vlut_04.dcm", 0, 0},
    };
    std::vector<std::pair<const char*, QImage>> pictures;
    QStringList arguments;
    for (const Case& c : cases) {
        const QString name = QLatin1String(c.file);
        const QString path = name.contains('/') ? SampleFile(name) : PydicomFile(name);
        if (path.isEmpty())
            continue; // the folder of sample files is not there
        Show(c, path);
        pictures.emplace_back(c.file, Render());
        const WindowLevelValues values = WindowSetting()->GetValues();
        arguments << path;
        for (const int number : {c.frame, values.window, values.level, c.voiLut, int{c.inverse}})
            arguments << QString::number(number);
    }

    const QByteArray expected = RunPython(kReference, arguments);
    auto next = expected.begin();
    for (const auto& [name, picture] : pictures) {
        ASSERT_GE(expected.end() - next, qsizetype{picture.width()} * picture.height() * 3) << name;
        int largest = 0;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x) {
                const QRgb pixel = picture.pixel(x, y);
                for (const int part : {qRed(pixel), qGreen(pixel), qBlue(pixel)})
                    largest = std::max(largest, std::abs(part - static_cast<std::uint8_t>(*next++)));
            }
        EXPECT_LE(largest, 1) << name;
    }
    EXPECT_EQ(next, expected.end());
}
