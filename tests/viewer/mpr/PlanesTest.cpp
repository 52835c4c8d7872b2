// Planes cut from stacks of slices: a sphere and a slanted rod must lie where they were put, whatever the
// stack looks like.
#include "data/items/DicomDataFactory.h"
#include "foundation/dicom/DicomObject.h"
#include "interfaces/SourceFile.h"
#include "platform/Exception.h"
#include "support/ScopedService.h"
#include "support/TestFiles.h"
#include "support/TestImageItem.h"
#include "viewer/mpr/CrossDrag.h"
#include "viewer/mpr/PlanePicture.h"
#include "viewer/mpr/SubVolume.h"

#include <QDir>

#include <numbers>

namespace {

// Writes the slices of one stack: a sphere of 300 HU and a rod of 800 HU in water, in air.
constexpr char kWritePhantom[] = R"(
import sys, numpy as np
from pydicom.dataset import FileDataset, FileMetaDataset
from pydicom.uid import ExplicitVRLittleEndian
folder, kind = sys.argv[1:]
X, Y, Z = np.eye(3)
rod, direction = np.array([-20., 10., 0.]), np.array([0.5, 0.3, 1.]) / np.sqrt(1.34)
def values(p):
    sphere = 300 * np.clip(20.5 - np.linalg.norm(p - np.array([6., -4., 8.]), axis=-1), 0, 1)
    q = p - rod
    aside = np.linalg.norm(q - (q @ direction)[..., None] * direction, axis=-1)
    tissue = np.maximum(sphere, 800 * np.clip(4.5 - aside, 0, 1))
    return np.where(np.abs(p[..., 0]) < 45, tissue, -1000)
def write(number, middle, row, column, size=(90, 100), signed=False, intercept=-1024, gain=1):
    y, x = np.mgrid[0:size[0], 0:size[1]]
    corner = middle - row * (size[1] - 1) / 2 - column * (size[0] - 1) / 2
    stored = values(corner + x[..., None] * row + y[..., None] * column) * gain - intercept
    meta = FileMetaDataset()
    meta.TransferSyntaxUID = ExplicitVRLittleEndian
    d = FileDataset(None, {}, file_meta=meta, preamble=b'\0' * 128)
    d.is_little_endian, d.is_implicit_VR = True, False
    d.SOPClassUID, d.SOPInstanceUID = '1.2.840.10008.5.1.4.1.1.2', '1.2.3.%d' % number
    d.PatientID, d.StudyInstanceUID, d.SeriesInstanceUID, d.FrameOfReferenceUID = kind, '1.2', '1.2.3', '1.5'
    d.Modality, d.InstanceNumber = 'CT', number
    d.ImagePositionPatient = ['%.4f' % v for v in corner]
    d.ImageOrientationPatient = ['%.8f' % v for v in [*row, *column]]
    d.PixelSpacing = [1, 1]
    d.Rows, d.Columns = size
    d.SamplesPerPixel, d.PhotometricInterpretation = 1, 'MONOCHROME2'
    d.BitsAllocated, d.BitsStored, d.HighBit, d.PixelRepresentation = 16, 16, 15, int(signed)
    d.RescaleSlope, d.RescaleIntercept = 1, intercept
    d.PixelData = np.round(stored).astype(np.int16 if signed else np.uint16).tobytes()
    d.save_as('%s/%05d.dcm' % (folder, number))
places = np.arange(-30, 46, 2.)
if kind == 'uneven':
    places = np.concatenate([np.arange(-30, 0, 2.), np.arange(0, 20, 3.), np.arange(21, 46, 1.5)])
if kind == 'thin':
    places = np.arange(-200, 200.1, 0.5)
for i, place in enumerate(places):
    if kind.startswith('tilted'):
        angle = np.radians(20 if kind == 'tilted up' else -20)
        write(i + 1, Z * place, X, Y * np.cos(angle) + Z * np.sin(angle))
    elif kind == 'sagittal':
        write(i + 1, X * place, Y, -Z)
    elif kind == 'signed':
        write(i + 1, Z * place, X, Y, signed=True, intercept=0)
    elif kind == 'rescaled':
        write(i + 1, Z * place, X, Y, signed=i % 2 == 1, intercept=-1024 if i % 3 else -2000)
    elif kind == 'time points':
        write(i + 1, Z * place, X, Y)
        write(i + 1001, Z * place, X, Y, gain=2)
    elif kind == 'stations':
        write(i + 1, X * place, Y, -Z)
        write(i + 1001, X * place + Z * 80, Y, -Z)
    elif kind == 'thin':
        write(i + 1, Z * place, X, Y, size=(60, 90))
    else:
        write(i + 1, Z * place, X, Y)
)";

// A stack of slices written by the script and read back through the real factory. The folder lives
// as long as the object, since pixels are read from the files when a volume is built. Files are
// named by instance number with leading zeros, so sorting by name gives the images in that order.
class Phantom
{
public:
    explicit Phantom(const char* kind)
    {
        RunPython(QString::fromLatin1(kWritePhantom), {m_folder.path(), QString::fromLatin1(kind)});
        TDicomDataFactory factory;
        for (const QFileInfo& file : QDir(m_folder.path()).entryInfoList({"*.dcm"}, QDir::Files, QDir::Name))
            images.push_back(Supports<IImageItem>(factory.CreateItem({.fileName = file.filePath()})));
    }

    // The first image decides which stack is taken. For the kinds with two sets, "time points" and
    // "stations", it belongs to the one numbered from 1, and the set numbered from 1001 has to be
    // left out.
    SliceStack Stack() const { return SelectStack(images, images.front()); }
    std::shared_ptr<const Volume> Build() const
    {
        const SliceStack stack = Stack();
        const int last = static_cast<int>(stack.size()) - 1;
        // The range runs from the first to the last slice and asks for as many slices as there
        // are: for the 38 of the plain stack it is 0, 37, 38.
        return BuildVolume(stack, *images.front(), {0, last, last + 1}, [](double) {}, {});
    }

    std::vector<std::shared_ptr<IImageItem>> images;

private:
    QTemporaryDir m_folder;
};

// A plane through a point, in units of the modality.
class Picture
{
public:
    // Cuts the plane once, into one word for each pixel, row after row. m_words takes its size
    // from m_side, so m_side has to be declared before it. The volume is only referred to and has
    // to outlive the picture.
    Picture(const Volume& volume, const Vector3& point, PlaneKind kind)
        : m_volume(volume)
        , m_side(PlanePicture(volume).GetSide())
        , m_plane(PlanePicture(volume).Place(CrossPlanes(point), kind))
        , m_words(std::size_t(m_side) * m_side)
    {
        CutPlane(volume, m_plane, {m_side, m_side}, m_words);
    }

    // Gives the value of the pixel that holds the point, or nothing where the volume has no data.
    // Place is cut down to whole pixels: (3.7, 2.2) is column 3 of row 2. The point has to lie on
    // the plane and within the picture, as the index isn't checked.
    std::optional<double> At(const Vector3& point) const
    {
        const QPointF place = m_plane.ToImage(point);
        const auto word = m_words[std::size_t(place.y()) * m_side + std::size_t(place.x())];
        return word == m_volume.nothing ? std::nullopt : std::optional(m_volume.rescale.ToUnits(word));
    }

    // The middle and the width and height of what is at least that bright around a point, in the patient.
    struct Blob
    {
        Vector3 middle;
        double width;
        double height;
    };
    // Takes the pixels no farther than reach from the point and no darker than from, and works out
    // their mean place and spread. At least one pixel has to qualify, since the sums are divided
    // by their count.
    Blob Measure(const Vector3& around, double reach, double from) const
    {
        double count = 0;
        QPointF sum;
        QPointF squares;
        for (int y = 0; y < m_side; ++y)
            for (int x = 0; x < m_side; ++x) {
                const auto word = m_words[std::size_t(y) * m_side + x];
                const double value = m_volume.rescale.ToUnits(word);
                // The middle of the pixel, half a pixel from its corner. The sums below use the
                // corners, so the half is added to the mean at the end.
                const Vector3 point = m_plane.ToPatient({x + 0.5, y + 0.5});
                if (word == m_volume.nothing || value < from || (point - around).Length() > reach)
                    continue;
                ++count;
                sum += QPointF(x, y);
                squares += QPointF(double(x) * x, double(y) * y);
            }
        const QPointF mean = sum / count;
        // A disc's variance along an axis is a quarter of the radius squared.
        const auto diameter = [&](double square, double m) {
            // With a radius of 20 the variance is 100 and its root 10, and four times that is the
            // diameter of 40. The width of a pixel is used for both directions, so pixels are
            // taken to be square.
            return 4 * std::sqrt(square / count - m * m) * m_plane.spacing.width();
        };
        return {m_plane.ToPatient(mean + QPointF(0.5, 0.5)), diameter(squares.x(), mean.x()),
            diameter(squares.y(), mean.y())};
    }

private:
    const Volume& m_volume;
    const int m_side;
    const ImagePlane m_plane;
    std::vector<std::uint16_t> m_words;
};

const Vector3 kSphere{6, -4, 8};

}

TEST(ReconstructedPlanes, ShowThingsWhereTheyAre)
{
    // The rod and the sphere have to agree with the script, which divides the same direction by
    // the root of 1.34, its length squared.
    const Vector3 rod{-20, 10, 0};
    const Vector3 direction = Vector3{0.5, 0.3, 1}.Normalized();
    // Each kind puts another demand on the volume. The slices of "uneven" are 2, 3 and 1.5 mm
    // apart, and those of "rescaled" change sign and intercept from one to the next, so their
    // words need a common scale. The second set of "time points" is twice as bright at the same
    // places: mixed in, it would raise the sphere from 300 towards 600.
    for (const char* kind : {"plain", "uneven", "tilted up", "tilted down", "sagittal", "signed", "rescaled",
             "time points", "stations", "thin"}) {
        SCOPED_TRACE(kind);
        const Phantom phantom(kind);
        const auto volume = phantom.Build();
        for (const PlaneKind plane : kPlaneKinds) {
            const Picture picture(*volume, kSphere, plane);
            // The sphere's edge falls from 300 to 0 between 19.5 and 20.5 mm, so half the
            // brightness, 150, lies at a radius of 20. The rod is brighter still, but its axis
            // passes about 26.9 mm from the centre and it is 4.5 mm thick, so it starts just
            // beyond the reach of 22.
            const auto sphere = picture.Measure(kSphere, 22, 150);
            EXPECT_LT((sphere.middle - kSphere).Length(), 0.6) << int(plane);
            EXPECT_NEAR(sphere.width, 40, 0.8) << int(plane);
            EXPECT_NEAR(sphere.height, 40, 0.8) << int(plane);
            EXPECT_NEAR(picture.At(kSphere).value_or(-1), 300, 2) << int(plane);

            // Each point gets planes of its own. The rod keeps its full 800 up to 3.5 mm from its
            // axis, so a slanted rod that was shifted or sheared between slices would be missed at
            // some of these heights.
            for (const double along : {-8.0, 5.0, 17.0}) {
                const Vector3 point = rod + direction * along;
                EXPECT_NEAR(Picture(*volume, point, plane).At(point).value_or(-1), 800, 8) << along;
            }
        }
    }
}

TEST(ReconstructedPlanes, ReachFromTheFirstToTheLastSlice)
{
    const Phantom phantom("plain");
    const auto volume = phantom.Build();
    // Along the patient's z axis the plain stack goes from -30 to 44 mm in steps of 2. Both ends
    // still give a picture, and one step beyond the last slice there is nothing.
    const Extent extent = ExtentOf(*volume, {0, 0, 1});
    EXPECT_NEAR(extent.from, -30, 1e-3);
    EXPECT_NEAR(extent.to, 44, 1e-3);
    for (const double place : {-30.0, 44.0})
        EXPECT_TRUE(Picture(*volume, {0, 0, place}, PlaneKind::Axial).At({0, 0, place})) << place;
    EXPECT_FALSE(Picture(*volume, {0, 0, 46}, PlaneKind::Axial).At({0, 0, 46}));
}

// What nobody scanned stays black, and a slice that can't be read ends the work.
TEST(ReconstructedPlanes, InventNothing)
{
    Phantom phantom("plain");
    // Numbers 11 to 15 lay at -10 to -2 mm. What remains next to the gap are the slices at -12 and
    // 0, so -13 and 1 still lie between neighbours 2 mm apart and can be filled in.
    std::erase_if(phantom.images,
        [](const auto& image) { return image->GetInstanceNumber() > 10 && image->GetInstanceNumber() < 16; });
    const auto volume = phantom.Build(); // 12 mm are missing around -6 mm
    const Picture picture(*volume, {0, 0, 0}, PlaneKind::Coronal);
    EXPECT_TRUE(picture.At({0, 0, -13}));
    EXPECT_FALSE(picture.At({0, 0, -6}));
    EXPECT_TRUE(picture.At({0, 0, 1}));

    // A slice whose file is unchanged but incomplete. Its counterpart below fails only when its
    // frame is loaded; both have to stop the work.
    struct CutOffSlice : TestImageItem, ISourceFile
    {
        using TestImageItem::TestImageItem;
        bool IsIntact() const override { return true; }
        bool IsWhole() const override { return false; }
    };
    const PixelDescription& layout = phantom.images[3]->GetPixelDescription();
    const auto unreadable = std::make_shared<TestImageItem>(layout);
    unreadable->onLoadFrame = [](int, PixelBlockPtr&) { return TAcquisitionStatus::acqAccessFailure; };
    for (const std::shared_ptr<TestImageItem>& broken :
        {unreadable, std::shared_ptr<TestImageItem>(std::make_shared<CutOffSlice>(layout))}) {
        broken->SetFileName("slice-7.dcm");
        SliceStack stack = phantom.Stack();
        // The broken slice takes over the data set of the one it replaces, so that it differs in
        // nothing but its pixels. This has to come before the image in the stack is overwritten.
        broken->dataset = DatasetOf(stack[3].image.get());
        stack[3].image = broken;
        try {
            // Ten slices are enough: they end at -12 mm, before the gap, and include the broken
            // one at index 3.
            BuildVolume(stack, *phantom.images.front(), {0, 9, 10}, [](double) {}, {});
            FAIL() << "a volume without one of its slices";
        } catch (const Exception& error) {
            // The exception is caught by hand because its message matters too: it has to tell the
            // user which file is to blame.
            EXPECT_TRUE(error.Message().contains("slice-7.dcm")) << error.what();
        }
    }
}

// Another workstation may have corrected whose images they are a moment ago.
TEST(ReconstructedPlanes, ReadSlicesWhoseFilesWereWrittenAnew)
{
    const ScopedService<IDataItemFactory> factory(std::make_shared<TDicomDataFactory>());
    const Phantom phantom("plain");
    // Writes each file again under its own name with one value changed. The pixels have to be
    // loaded first, or they would be missing from the new file.
    const auto rewrite = [&](DicomTag tag, const char* value) {
        for (const auto& image : phantom.images) {
            TDicomObject object;
            object.LoadFromFile(image->GetFileName(), {.loadPixelData = true});
            object.Data().SetString(tag, value);
            object.SaveToFile(image->GetFileName());
        }
    };
    const auto before = phantom.Build();
    rewrite(tag::PatientName, "Corrected^Elsewhere");
    // Makes sure that the change of the files has been noticed; otherwise the next volume would
    // prove nothing about reading them anew.
    ASSERT_FALSE(dynamic_cast<const ISourceFile&>(*phantom.images[5]).IsIntact());
    const auto after = phantom.Build();
    EXPECT_TRUE(std::ranges::equal(before->slices[5]->Words(), after->slices[5]->Words()));
    // A new name leaves the pictures the same, but another instance UID means that the file now
    // holds a different image, which must not slip into the stack.
    rewrite(tag::SOPInstanceUID, "1.2.3.4.5");
    EXPECT_THROW(phantom.Build(), Exception) << "other pictures";
}

// Pixels that were not in memory before are not kept.
TEST(ReconstructedPlanes, LeaveTheSlicesAsTheyWere)
{
    const Phantom phantom("plain");
    // One slice is in memory beforehand. Afterwards it must still be there, and it must be the
    // only one.
    phantom.images[2]->LoadBuffer(0);
    phantom.Build();
    for (const auto& image : phantom.images)
        EXPECT_EQ(image->AcquireBuffer(0) != nullptr, image == phantom.images[2]);
}

TEST(SubVolumes, AreDescribedByTheirSlices)
{
    // Ten slices at 0 to 45 mm. The images may be null, as only the places are needed here.
    SliceStack stack;
    for (int i = 0; i < 10; ++i)
        stack.push_back({nullptr, i * 5.0});
    struct Case
    {
        const char* name;
        double from, to, density;
        int first, last, sliceCount;
        double distance;
    };
    // From and to are fractions of the stack. Its half is at 22.5 mm, so the first slice inside is
    // number 5 at 25 mm. The distance is the length divided by the gaps, one fewer than the
    // slices: 45 / 9 = 5, and 45 / 17 for 18 slices. One slice has no gap, and 0.12 to 0.2 lies
    // between the slices at 5 and 10 mm, so neither can be used.
    const Case kCases[] = {
        {"all of it", 0, 1, 0, 0, 9, 10, 5},
        {"twice as dense", 0, 1, 1, 0, 9, 18, 45.0 / 17},
        {"the second half", 0.5, 1, 0, 5, 9, 5, 5},
        {"a single slice", 1, 1, 0, 0, 0, 0, 0},
        {"between two slices", 0.12, 0.2, 0, 0, 0, 0, 0},
    };
    for (const Case& c : kCases) {
        const SubVolume part = DescribeSubVolume(stack, c.from, c.to, c.density);
        EXPECT_EQ(part.range.first, c.first) << c.name;
        EXPECT_EQ(part.range.last, c.last) << c.name;
        EXPECT_EQ(part.range.sliceCount, c.sliceCount) << c.name;
        EXPECT_EQ(part.IsUsable(), c.sliceCount > 0) << c.name;
        if (part.IsUsable()) {
            EXPECT_NEAR(part.OutputDistance(), c.distance, 1e-9) << c.name;
        }
    }
}

// On every plane the cross moves and turns the other two, and leaves its own picture alone.
TEST(CrossedPlanes, FollowTheirHandles)
{
    const Vector3 centre{10, 20, 30};
    const CrossPlanes start(centre);
    for (const PlaneKind on : kPlaneKinds) {
        const CrossPlanes::Axes& own = start.Of(on);
        const Vector3 grabbed = centre + own.row * 5;
        // Each drag starts from the same cross and the same grabbed point, so the moves don't add
        // up from one check to the next.
        const auto dragged = [&](CrossHandle handle, const Vector3& to) {
            return CrossDrag(start, on, handle, grabbed).To(to);
        };
        const Vector3 way = own.row * 3 + own.column * 4;
        // The cross follows by the way the mouse went, not to the mouse itself, which grabbed it 5
        // mm from the centre.
        EXPECT_LT((dragged(CrossHandle::Crossing, grabbed + way).GetCentre() - centre - way).Length(), 1e-9);
        for (const CrossHandle line : {CrossHandle::FirstLine, CrossHandle::SecondLine}) {
            // Each line is the trace of one of the other two planes, the first line of the first
            // and the second line of the second.
            const Vector3 normal = start.Of(OthersOf(on)[line == CrossHandle::SecondLine]).Normal();
            const Vector3 moved = dragged(line, grabbed + way).GetCentre() - centre;
            // Only the part of the way along that plane's normal counts. If the normal runs along
            // the row, a way of 3 along it and 4 across moves the centre by 3.
            EXPECT_LT((moved - normal * way.Dot(normal)).Length(), 1e-9) << "across itself";
        }

        // The ring was grabbed in the direction of the row and is dragged to halfway between row
        // and column, an eighth of a full turn. The mouse also comes closer to the centre, but
        // only the direction counts.
        const CrossPlanes turned = dragged(CrossHandle::Ring, centre + own.row + own.column);
        EXPECT_EQ(turned.GetCentre(), centre);
        EXPECT_EQ(turned.Of(on), own);
        for (const PlaneKind other : OthersOf(on)) {
            // The normals have length 1, so their product is the cosine of the angle by which the
            // plane was turned.
            const double angle = std::acos(turned.Of(other).Normal().Dot(start.Of(other).Normal()));
            EXPECT_NEAR(angle, std::numbers::pi / 4, 1e-9);
        }
    }
}
