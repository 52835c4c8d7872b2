/*
 * Cuts a rectangle out of DICOM images and opens the written file again to compare it with its
 * source. CutStoredImage works on the image as stored, CutShownFrame on the frame of a view, and
 * both write to a path the test chooses. CutOut asks the user in a dialog which of the two images
 * to keep and works on the data container. The fixture supplies the codecs, filters and buffers
 * that this needs, and a temporary folder for the results.
 */
#include "viewer/cutter/ImageCutter.h"

#include "data/buffers/BufferAllocator.h"
#include "data/codecs/PictureFormats.h"
#include "data/container/DataContainer.h"
#include "data/container/PatientTree.h"
#include "data/items/DicomDataFactory.h"
#include "data/items/UnsavedScans.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/overlay/OverlayPlanes.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/PluginServices.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "support/ScopedService.h"
#include "support/StandardFilters.h"
#include "support/TestApplication.h"
#include "support/TestFiles.h"
#include "viewer/cutter/CutterTool.h"
#include "viewer/views/DicomViewFactory.h"
#include "viewer/views/DicomViewItem.h"

#include <QApplication>
#include <QDialog>
#include <QDir>
#include <QTimer>
#include <QToolButton>

#include <gtest/gtest.h>

namespace {

// Columns 11 to 30 and rows 6 to 19. The odd left edge falls inside a pair of pixels that share
// their colour, and the corner lies off the grid of 8 x 8 blocks in JPEG files.
constexpr QRect kPart(11, 6, 20, 14);

class Cutter : public testing::Test
{
protected:
    Cutter()
    {
        // The registry is common to the whole process, so the destructor shuts it down. Everything
        // is registered before InitializeAll, and the folder is removed only after the shutdown,
        // as members go after the destructor's body.
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        RegisterCodecFactories();
        RegisterStandardFilters(services);
        services.Register<IFilter>(std::make_shared<TMeasurementsFilter>());
        services.InitializeAll();
    }
    ~Cutter() override { TPluginServices::Instance().Shutdown(); }

    static std::shared_ptr<IImageItem> Open(const QString& path)
    {
        // Yields null for a file that holds no image. The first frame is loaded at once because
        // the tests compare its pixels.
        const auto image = Supports<IImageItem>(TDicomDataFactory().CreateItem({.fileName = path}));
        if (image)
            image->LoadBuffer(0);
        return image;
    }
    // One path for the cuts of a test, so a later cut replaces the earlier one.
    QString Target() const { return m_folder.filePath("cut.dcm"); }
    // Complaints about the second file that the first doesn't get.
    static QByteArray NewErrors(const QString& source, const QString& cut)
    {
        // Needs the program dciodvfy. Errors are compared as sets of lines: one that the source
        // has too is left out, and an empty answer means that cutting added none.
        return RunPython(R"(
import subprocess, sys
def errors(path):
    told = subprocess.run(['dciodvfy', path], capture_output=True, text=True, errors='replace').stderr
    return {line for line in told.splitlines() if line.startswith('Error')}
print('\n'.join(errors(sys.argv[2]) - errors(sys.argv[1])), end='')
)",
            {source, cut});
    }

    const QTemporaryDir m_folder;
};

// A failed ASSERT leaves only this function, and the calling test goes on.
void ExpectSamePixels(IImageItem& source, IImageItem& cut)
{
    const auto whole = source.GetImageBuffer(0);
    const auto part = cut.GetImageBuffer(0);
    ASSERT_TRUE(whole && part);
    ASSERT_EQ(QSize(part->GetWidth(), part->GetHeight()), kPart.size());
    const int bytes = whole->GetBytesPerPixel();
    ASSERT_EQ(part->GetBytesPerPixel(), bytes);
    for (int y = 0; y < kPart.height(); ++y) {
        // Spans count bytes, not pixels: with 2 bytes per pixel a row of the part starts at byte
        // 22 and has 40 bytes.
        const auto expected =
            whole->GetScanLine(kPart.top() + y).subspan(kPart.left() * bytes, kPart.width() * bytes);
        // A scan line may be longer than its pixels, so only the expected length is compared.
        ASSERT_TRUE(std::ranges::equal(part->GetScanLine(y).first(expected.size()), expected)) << "row " << y;
    }
}

}

TEST_F(Cutter, KeepsPixelsAndUnits)
{
    const QString files[] = {
        PydicomFile("CT_small.dcm"), // signed and rescaled
        PydicomFile("MR_small_bigendian.dcm"),
        PydicomFile("JPGExtended.dcm"),
        PydicomFile("JPEG2000.dcm"),
        PydicomFile("SC_rgb_jpeg_dcmtk.dcm"),
        PydicomFile("SC_ybr_full_422_uncompressed.dcm"),
        SampleFile("various/SC_ybr_full_uncompressed.dcm"),
        SampleFile("various/OT-PAL-8-face.dcm"),
        SampleFile("compression/RG3_UNC.dcm"),
        SampleFile("compression/US1_J2KR.dcm"),
    };
    for (const QString& file : files) {
        if (file.isEmpty())
            continue; // the samples aren't there
        SCOPED_TRACE(file.toStdString());
        const auto image = Open(file);
        ASSERT_TRUE(image);
        const auto view = TDicomViewItem::Create(image, 0);
        // Both ways write to the same target, so each result is checked before the next cut.
        for (const bool isShown : {true, false}) {
            SCOPED_TRACE(isShown ? "as shown" : "as stored");
            const CutImage cut =
                isShown ? CutShownFrame(*view, kPart, Target()) : CutStoredImage(*image, kPart, Target());
            const auto opened = Open(Target());
            ASSERT_TRUE(opened);
            EXPECT_EQ(opened->GetSOPInstanceUID(), cut.sopInstanceUID);
            EXPECT_NE(opened->GetStoredSeriesInstanceUID(), image->GetStoredSeriesInstanceUID());
            ExpectSamePixels(*image, *opened);
            const FrameFacts facts = opened->GetFrameFacts(0);
            const FrameFacts expected = image->GetFrameFacts(0);
            // Compares what a stored value of 100 means, not how the rescaling is written down.
            EXPECT_EQ(facts.rescale.ToUnits(100), expected.rescale.ToUnits(100));
            EXPECT_EQ(facts.pixelSpacing, expected.pixelSpacing);
            EXPECT_EQ(NewErrors(file, Target()), "");
            // The position in the patient is compared only for the stored image, and only when the
            // source tells its plane and spacing.
            if (isShown || !expected.plane || expected.pixelSpacing.isEmpty())
                continue;
            // The first pixel of the cut has to lie where pixel (11, 6) of the source lies.
            const Vector3 corner = expected.plane->ToPatient(kPart.topLeft());
            EXPECT_LT((facts.plane->ToPatient({}) - corner).Length(), 1e-3);
        }
        view->InitDestroy();
    }
}

// Drawings in spare bits of the pixels, values where the patient isn't, and the side of the patient.
TEST_F(Cutter, KeepsWhatTheDeviceTold)
{
    TDicomObject object;
    object.LoadFromFile(PydicomFile("CT_small.dcm"));
    TDataset& data = object.Data();
    // With 12 of 16 bits in use and the highest at 11, bit 12 is free for the drawing that is
    // declared below.
    data.SetInt(tag::BitsStored, 12);
    data.SetInt(tag::HighBit, 11);
    data.SetString(tag::BodyPartExamined, "HAND");
    data.SetString(tag::ImageLaterality, "L");
    data.SetInt(tag::OverlayRows, 128);
    data.SetInt(tag::OverlayColumns, 128);
    data.SetString(tag::OverlayType, "G");
    // Two little-endian numbers of 16 bits, both 1: the drawing starts at the first row and
    // column.
    data.Put(TElement::CreateFromData(tag::OverlayOrigin, QByteArray("\1\0\1\0", 4), VR::SS));
    data.SetInt(tag::OverlayBitsAllocated, 16);
    data.SetInt(tag::OverlayBitPosition, 12);
    const QString path = m_folder.filePath("source.dcm");
    object.SaveToFile(path);
    const auto image = Open(path);
    // Makes sure that the source has a drawing at all, as the check after the cut would mean
    // nothing otherwise.
    ASSERT_TRUE(TOverlayPlanes::Read(*image));
    CutStoredImage(*image, kPart, Target());
    EXPECT_TRUE(TOverlayPlanes::Read(*Open(Target())));

    const auto view = TDicomViewItem::Create(image, 0);
    CutShownFrame(*view, kPart, Target());
    TDicomObject shown;
    shown.LoadFromFile(Target());
    EXPECT_EQ(shown.Data().GetInt(tag::PixelPaddingValue), -2000);
    // The source has the side in ImageLaterality, while the shown frame is expected to tell it in
    // Laterality.
    EXPECT_EQ(shown.Data().GetString(tag::Laterality), "L");
    EXPECT_EQ(NewErrors(path, Target()), "");
    view->InitDestroy();
}

// Of a scan the user keeps one of both. Files in the temporary folder go with the last item that reads them.
TEST_F(Cutter, TakesThePlaceOfAScan)
{
    const ScopedService<IApplication> application(std::make_shared<TestApplication>(DataPath({})));
    const ScopedService<IDataItemFactory> items(std::make_shared<TDicomDataFactory>());
    const ScopedService<IViewFactory> views(std::make_shared<TDicomViewFactory>());
    const auto container = std::make_shared<TDataContainer2>();
    const ScopedService<IDataContainer2> registered(container);
    const QString scan = NewUnsavedScan("its.gdb");
    // Runs also when an ASSERT ends the test early.
    const auto end = qScopeGuard(LeaveUnsavedScans);
    ASSERT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), scan));
    container->GetDataLoader().LoadNow({.fileName = scan, .options = DataItemOption::Scanned});
    const auto images = [&] { return container->SelectInstances([](const TInstance&) { return true; }); };
    ASSERT_EQ(images().size(), 1u);

    // The order matters: choice 0 keeps the scan, so the second round still finds it. Choice 1
    // keeps the cut, which is 20 columns wide instead of 128.
    for (const int choice : {0, 1}) {
        const auto source = Supports<IImageItem>(images().front()->GetDataItem());
        const auto view = TDicomViewItem::Create(source, 0);
        // Has to be queued before CutOut, which doesn't return while its dialog is open. The event
        // loop of the dialog runs this, and the click ends it.
        QTimer::singleShot(0, [&] {
            auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            dialog->findChildren<QToolButton*>()[choice]->click();
        });
        CutOut(view, kPart);
        ASSERT_EQ(images().size(), 1u);
        const auto left = Supports<IImageItem>(images().front()->GetDataItem());
        EXPECT_EQ(left != source, choice == 1);
        EXPECT_EQ(left->GetWidth(), choice == 1 ? kPart.width() : 128);
        EXPECT_TRUE(QFile::exists(left->GetFileName()));
        EXPECT_EQ(DatabaseOfScan(left->GetFileName()), "its.gdb") << "a kill loses neither";
        // Only the choice of the cut removes the file of the scan.
        EXPECT_EQ(QFile::exists(scan), choice == 0);
        view->InitDestroy();
    }
}

TEST_F(Cutter, LeavesNothingWhenItFails)
{
    const auto film = Open(PydicomFile("rtdose.dcm"));
    ASSERT_TRUE(film);
    EXPECT_THROW(CutStoredImage(*film, kPart, Target()), Exception);
    const auto truncated = Open(PydicomFile("MR_truncated.dcm"));
    ASSERT_TRUE(truncated);
    EXPECT_THROW(CutStoredImage(*truncated, kPart, Target()), Exception);
    const auto image = Open(PydicomFile("CT_small.dcm"));
    // An empty rectangle is an error, not a request for the whole image.
    EXPECT_THROW(CutStoredImage(*image, {}, Target()), Exception);
    // /dev/full is a device, so no file can be created below it.
    EXPECT_THROW(CutStoredImage(*image, kPart, "/dev/full/cut.dcm"), Exception);
    // No failed cut may leave a target or a partial file behind.
    EXPECT_TRUE(QDir(m_folder.path()).isEmpty());
}

TEST(PartToCut, IsEvenAndWithinTheImage)
{
    struct Case
    {
        QRect drawn;
        QRect part;
    };
    // In an image of 100 x 50, odd sizes grow by one: 3 x 5 becomes 4 x 6. At the lower right
    // there is no room to grow, so the corner moves from (95, 45) to (94, 44). A part that starts
    // at -5 is first clipped to 5 x 5 and then grows to 6 x 6. One that lies outside gives an
    // empty rectangle.
    const Case cases[] = {
        {{10, 10, 4, 6}, {10, 10, 4, 6}},
        {{10, 10, 3, 5}, {10, 10, 4, 6}},
        {{95, 45, 5, 5}, {94, 44, 6, 6}},
        {{-5, -5, 10, 10}, {0, 0, 6, 6}},
        {{0, 0, 101, 50}, {0, 0, 100, 50}},
        {{200, 0, 10, 10}, {}},
    };
    for (const Case& c : cases)
        EXPECT_EQ(PartToCut(c.drawn, {100, 50}), c.part) << c.drawn.x();
}
