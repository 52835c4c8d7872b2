/*
 * Checks overlay drawing against expectations worked out independently. A Python script writes
 * DICOM files and one mask per frame; the filter then draws each frame in a view of the image's
 * own size, and its white pixels must equal the mask byte for byte, also with two threads sharing
 * one view. The second test needs no files: it draws a BitPicture through transforms of differing
 * orientation and scale and compares the result with a picture built from the set points.
 */
#include "filters/overlay/OverlayFilter.h"

#include "FakeView.h"
#include "data/items/DicomDataFactory.h"
#include "support/TestFiles.h"

#include <QFile>

#include <gtest/gtest.h>

namespace {

// Beside a sample with a stored overlay, makes an image that has it in its pixels, and a film of three frames
// whose last two have overlays of their own, which reach beyond the image. For each frame of the three files
// it writes a byte for each pixel of the image: 1 where the overlay is to be seen.
const char kMakeFiles[] = R"(
import sys, pydicom, numpy as np
sample, folder = sys.argv[1:]

def write_mask(name, frame, shape, overlay=None, row=1, column=1):
    mask = np.zeros((shape[0] + 99, shape[1] + 99), np.uint8)
    if overlay is not None:
        mask[row - 1:row - 1 + overlay.shape[0], column - 1:column - 1 + overlay.shape[1]] = overlay
    mask[:shape[0], :shape[1]].tofile(f'{folder}/{name}.{frame}')

d = pydicom.dcmread(sample)
shape = (d.Rows, d.Columns)
d.save_as(folder + '/stored')
overlay = d.overlay_array(0x6000)
write_mask('stored', 0, shape, overlay)

part = overlay[100:400, 90:401]
pixels = d.pixel_array & 0x0FFF
pixels[100:400, 90:401] |= part.astype(np.uint16) << 13
d.PixelData = pixels.tobytes()
d[0x6000, 0x10].value, d[0x6000, 0x11].value = part.shape
d[0x6000, 0x50].value = [101, 91]
d[0x6000, 0x100].value, d[0x6000, 0x102].value = 16, 13
del d[0x6000, 0x3000], d[0x6000, 0x15], d[0x6000, 0x51]
d.save_as(folder + '/embedded')
write_mask('embedded', 0, shape, part, 101, 91)

d.Rows, d.Columns, d.NumberOfFrames = 40, 50, 3
d.PixelData = bytes(3 * 40 * 50 * 2)
bits = np.random.default_rng(1).integers(0, 2, (2, 21, 33), np.uint8)
d[0x6000, 0x10].value, d[0x6000, 0x11].value = 21, 33
d[0x6000, 0x50].value = [10, 20]
del d[0x6000, 0x100], d[0x6000, 0x102]
d.add_new((0x6000, 0x15), 'IS', 2)
d.add_new((0x6000, 0x51), 'US', 2)
packed = np.packbits(bits.ravel(), bitorder='little').tobytes()
d.add_new((0x6000, 0x3000), 'OW', packed + b'\0' * (len(packed) % 2))
d.save_as(folder + '/film')
write_mask('film', 0, (40, 50))
write_mask('film', 1, (40, 50), bits[0], 10, 20)
write_mask('film', 2, (40, 50), bits[1], 10, 20)
)";

// Goes row by row, the order in which the script writes its mask, so the two can be compared
// directly. Just pure white counts as overlay.
QByteArray WhitePixels(const QImage& picture)
{
    QByteArray white;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            white += picture.pixel(x, y) == qRgb(255, 255, 255) ? '\1' : '\0';
    return white;
}

}

TEST(ImageOverlays, StandWherePydicomHasThem)
{
    const QString sample = SampleFile("various/MR-SIEMENS-DICOM-WithOverlays.dcm");
    REQUIRE_SAMPLE(sample);
    const QTemporaryDir folder;
    RunPython(kMakeFiles, {sample, folder.path()});

    const auto filter = std::make_shared<TImgOverlayFilter>();
    filter->SetID(0);
    // The film's two overlays are packed as one run of bits, 21 * 33 = 693 each, so the second
    // starts at bit 5 of byte 86. Their first frame, 2, counts from 1: frame 0 has an empty mask.
    // They fill columns 19 to 51 counted from 0, and the mask drops the last two, as the image is
    // 50 wide.
    const std::pair<const char*, int> cases[] = {
        {"stored", 0}, {"embedded", 0}, {"film", 0}, {"film", 1}, {"film", 2}};
    for (const auto& [name, frame] : cases) {
        const auto image =
            Supports<IImageItem>(TDicomDataFactory().CreateItem({.fileName = folder.filePath(name)}));
        ASSERT_TRUE(image) << name;
        const QSize size(image->GetWidth(), image->GetHeight());
        const auto view = std::make_shared<FakeView>();
        view->item = image;
        view->frame = frame;
        view->transform =
            std::make_shared<TTransformInfo>(TTransformInfo::Placement{.imageSize = size, .viewSize = size});
        QFile file(folder.filePath(QStringLiteral("%1.%2").arg(name).arg(frame)));
        ASSERT_TRUE(file.open(QFile::ReadOnly));
        const QByteArray mask = file.readAll();
        // Frame 0 of the film gets a setting too: the image has overlays, even if this frame has
        // none.
        ASSERT_TRUE(filter->StartSetting(*view)) << name;

        // Several views show the image, in threads that all want its pixels.
        std::atomic<int> goodCount = 0;
        // Setting and buffer belong to the call; filter, view and image are shared. Both threads
        // add to the counter, hence the atomic, and a failed ApplyFilter adds 0.
        const auto draw = [&] {
            const auto setting = filter->StartSetting(*view);
            TestBuffer buffer(size.width(), size.height(), 4);
            goodCount += filter->ApplyFilter(view.get(), &buffer, buffer, setting.get())
                && WhitePixels(buffer.GetImage()) == mask;
        };
        constexpr int kRounds = 20;
        for (int round = 0; round < kRounds; ++round) {
            // The name keeps the thread alive until the end of the round, where its destructor
            // joins it. A nameless one would be joined before draw() began, and nothing would
            // overlap.
            const std::jthread other(draw);
            draw();
        }
        EXPECT_EQ(goodCount, 2 * kRounds) << name << frame;
    }

    const auto view = std::make_shared<FakeView>();
    view->item = TDicomDataFactory().CreateItem({.fileName = PydicomFile("CT_small.dcm")});
    EXPECT_FALSE(filter->StartSetting(*view)) << "an image without overlays";
}

// Shrunk, no set pixel gets lost; enlarged, each covers its share.
TEST(ImageOverlays, FollowTheImage)
{
    const QSize size(70, 90);
    BitPicture overlay(size);
    std::vector<QPoint> points;
    // 37 and 70 share no factor, so the 60 columns all differ and no point occurs twice; i = 3
    // gives (41, 9).
    for (int i = 0; i < 60; ++i)
        points.emplace_back(i * 37 % size.width(), i * i * 11 % size.height());
    for (const QPoint point : points)
        overlay.Set(point.x(), point.y());

    // Puts the overlay on rows -5 to 84 of an image with rows 0 to 79. What sticks out is still
    // expected, as far as the screen reaches.
    const QPoint place(7, -5);
    for (int number = 0; number < 8; ++number)
        for (const double scale : {0.31, 1.0, 2.7}) {
            const TTransformInfo transform({.imageSize = {100, 80},
                .viewSize = {130, 120},
                .orientation = Orientation(number),
                .pan = {scale == 1 ? 3.5 : 3.3, 2.1},
                .scale = scale,
                .pixelAspect = {1, 1.3}});
            QImage screen(130, 120, QImage::Format_RGB32);
            screen.fill(Qt::black);
            overlay.Draw(screen, transform, place);

            QImage expected(screen.size(), QImage::Format_RGB32);
            expected.fill(Qt::black);
            const auto whiten = [&](QPoint point) {
                if (expected.rect().contains(point))
                    expected.setPixelColor(point, Qt::white);
            };
            // At scale 0.31 the look-up below, which reads one image pixel per screen pixel, would
            // skip some set pixels. So each is also carried forward to the screen pixel that holds
            // its middle. From scale 1 upwards this list is empty.
            for (const QPoint point : scale < 1 ? points : std::vector<QPoint>()) {
                const QPointF middle = transform.ImageToScreen(QPointF(place + point) + QPointF(0.5, 0.5));
                whiten({static_cast<int>(std::floor(middle.x())), static_cast<int>(std::floor(middle.y()))});
            }
            for (int y = 0; y < screen.height(); ++y)
                for (int x = 0; x < screen.width(); ++x) {
                    // Goes back from the middle of each screen pixel, so an enlarged pixel fills
                    // its whole area. Without floor, (-0.4, 0.2) would be cut to (0, 0), a set
                    // point, and whiten a pixel outside the overlay.
                    const QPointF under = transform.ScreenToImage(QPointF(x + 0.5, y + 0.5)) - place;
                    if (std::ranges::find(points,
                            QPoint(static_cast<int>(std::floor(under.x())),
                                static_cast<int>(std::floor(under.y()))))
                        != points.end())
                        whiten({x, y});
                }
            EXPECT_TRUE(screen == expected) << number << ' ' << scale;
        }
}
