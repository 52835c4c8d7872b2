/*
 * Writes picture files into a temporary folder, lets the registered codec factories make image
 * items of them, and compares the loaded pixels and the description with what went in. An item is
 * made first and decodes later: its buffer stays null until LoadBuffer, which is also where a
 * replaced, missing or damaged source shows. The same path is taken for frames that lie inside a
 * larger file and belong to an owner item. The remaining tests compare the display buffers of
 * DICOM files, read hand-built TIFF files, and expand old compressed files through a service that
 * the test supplies.
 */
#include "data/codecs/PictureFormats.h"

#include "data/codecs/Jpeg2000Codec.h"
#include "data/codecs/JpegCodec.h"
#include "data/codecs/LegacyCompressedFile.h"
#include "data/codecs/PrivateCompression.h"
#include "data/codecs/TestPictures.h"
#include "data/codecs/TiffReader.h"
#include "data/items/DicomDataFactory.h"
#include "data/items/FactoryLookup.h"
#include "foundation/services/PluginServices.h"
#include "support/ScopedService.h"
#include "support/TestBuffers.h"
#include "support/TestFiles.h"
#include "support/TestImageItem.h"
#include "support/TestLog.h"

#include <QFile>
#include <QRegularExpression>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// Registers the codec factories for the length of one test and takes them out again. The registry
// is reached through a shared instance, so what one test left there would be met by the next.
class CodecFactories : public testing::Test
{
protected:
    CodecFactories()
    {
        RegisterCodecFactories();
        // Asked for after the registration, so the list holds the codec factories in the order in
        // which the services return them. StandInTheirOrder depends on that order and on no other
        // factory being present.
        m_factories = TPluginServices::Instance().All<IDataItemFactory>();
    }
    ~CodecFactories() override
    {
        for (const auto& factory : m_factories)
            TPluginServices::Instance().Unregister(factory);
    }

    // Returns the full path. A file of the same name is overwritten, which the tests of replaced
    // and returning files rely on; the file is closed on return, so an item can read it at once.
    QString Write(const QString& name, const QByteArray& bytes)
    {
        QFile file(m_folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size());
        return file.fileName();
    }
    // The item of the only factory that can read the source.
    std::shared_ptr<IImageItem> Create(const ItemSource& source)
    {
        // Goes on after the first success, because a second factory that takes the same source is
        // an error too. The result stays null when none does.
        std::shared_ptr<IImageItem> item;
        for (const auto& factory : m_factories)
            if (const auto made = factory->CreateItem(source)) {
                EXPECT_EQ(item, nullptr) << "more than one factory takes it";
                item = Supports<IImageItem>(made);
            }
        return item;
    }

    std::vector<std::shared_ptr<IDataItemFactory>> m_factories;

private:
    QTemporaryDir m_folder;
};

// A TIFF file of one strip, unless the entries tell where several lie. Each entry is a tag with its 16-bit
// value, or with two of them, the second one in the high half.
QByteArray MakeTiff(
    const QByteArray& pixels, std::vector<std::pair<int, int>> entries, bool bigEndian = false)
{
    // Writes the lowest bytes of a value in the chosen order: 273 is 0x0111, in two bytes 11 01
    // for "II" and 01 11 for "MM".
    const auto number = [bigEndian](int value, int size) {
        QByteArray bytes;
        for (int i = 0; i < size; ++i)
            bytes.append(static_cast<char>(value >> 8 * (bigEndian ? size - 1 - i : i)));
        return bytes;
    };
    // A test that passes tag 273 places its strips itself, and then tag 279 is written only if the
    // test passes that as well. Otherwise the one strip starts at 8, right behind the file header.
    if (std::ranges::find(entries, 273, &std::pair<int, int>::first) == entries.end()) {
        entries.push_back({273, 8}); // the strip's place and size
        entries.push_back({279, static_cast<int>(pixels.size())});
    }
    // The directory follows the pixels, so its place is 8 plus their size: four bytes of pixels
    // put it at 12.
    QByteArray file = (bigEndian ? "MM" : "II") + number(42, 2)
        + number(8 + static_cast<int>(pixels.size()), 4) + pixels
        + number(static_cast<int>(entries.size()), 2);
    // An entry has 12 bytes: tag, type 3 for 16-bit values, count, and four bytes for the values.
    // With 14 << 16 | 8 the count becomes 2 and the values 8 and 14, the first one in front in
    // both byte orders. A second value of 0 can't be expressed, as it reads as a single value.
    for (const auto& [tag, value] : entries)
        file += number(tag, 2) + number(3, 2) + number(value >> 16 ? 2 : 1, 4) + number(value & 0xFFFF, 2)
            + number(value >> 16, 2);
    // A zero instead of the place of a next directory ends the file's list.
    return file + number(0, 4);
}

}

TEST_F(CodecFactories, StandInTheirOrder)
{
    struct Expected
    {
        const char* name;
        const char* extension;
        bool isImageFactory;
    };
    const Expected expected[] = {{"CODEC BZIP", ".bzp", true}, {"CODEC JPEG 2000", ".j2k", true},
        {"CODEC JPEG Lossless", ".jpg", true}, {"CODEC TIFF", ".tif", false}};
    // The loop below indexes both lists with one counter, so a different count has to stop the
    // test here.
    ASSERT_EQ(m_factories.size(), std::size(expected));
    for (std::size_t i = 0; i < m_factories.size(); ++i) {
        EXPECT_EQ(m_factories[i]->GetServiceName(), expected[i].name);
        EXPECT_EQ(m_factories[i]->IsImageFactory(), expected[i].isImageFactory);
        EXPECT_TRUE(m_factories[i]->SupportsExtension(expected[i].extension));
        // Extensions are matched in lower case only, so a caller has to convert them first.
        EXPECT_FALSE(m_factories[i]->SupportsExtension(QString(expected[i].extension).toUpper()));
    }
}

TEST_F(CodecFactories, PictureFilesBecomeItems)
{
    const PixelDescription grey = DescribePicture(9, 7, 1, 12);
    const PixelDescription colour = DescribePicture(9, 7, 3, 8);
    const auto greyPixels = MakePixels(grey);
    const auto colourPixels = MakePixels(colour);
    // The layouts and pixels are references to the locals above, while each file is held by value.
    const struct
    {
        const char* name;
        QByteArray file;
        const PixelDescription& layout;
        const std::vector<std::uint8_t>& pixels;
        const char* transferSyntax;
    } cases[] = {
        {"a.jpg", CompressJPGLossless(greyPixels, grey, 1), grey, greyPixels, "1.2.840.10008.1.2.4.JPG"},
        {"b.jpg", CompressJPGLossless(colourPixels, colour, 1), colour, colourPixels,
            "1.2.840.10008.1.2.4.JPG"},
        {"c.jp2", CompressJPEG2KLossless(greyPixels, grey), grey, greyPixels, "1.2.840.10008.1.2.4.90"},
        {"d.tif",
            MakeTiff(QByteArray(reinterpret_cast<const char*>(colourPixels.data()), colourPixels.size()),
                {{256, 9}, {257, 7}, {258, 8}, {262, 2}, {277, 3}}),
            colour, colourPixels, "1.2.840.10008.1.2.4.???"},
    };
    for (const auto& c : cases) {
        // The patient's ID isn't in the picture file. It is handed over with the source and has to
        // turn up in the item.
        ItemSource source{.fileName = Write(c.name, c.file)};
        source.identity.patientID = "7";
        const auto item = Create(source);
        ASSERT_TRUE(item) << c.name;
        const PixelDescription& layout = item->GetPixelDescription();
        EXPECT_EQ(layout.photometricInterpretation, c.layout.photometricInterpretation) << c.name;
        EXPECT_EQ(layout.bitsStored, c.layout.bitsStored) << c.name;
        EXPECT_EQ(item->GetTransferSyntaxUID(), c.transferSyntax);
        EXPECT_EQ(item->GetPatientID(), "7");

        // Acquiring doesn't load: without LoadBuffer there is nothing to get, even though the
        // description is known already.
        EXPECT_EQ(item->AcquireBuffer(0), nullptr);
        item->LoadBuffer(0);
        ASSERT_TRUE(item->AcquireBuffer(0)) << c.name;
        EXPECT_TRUE(std::ranges::equal(item->AcquireBuffer(0)->Bytes(), c.pixels)) << c.name;
    }
    // A fitting extension isn't enough when the content is no picture. A file that doesn't exist
    // gives null as well, not an exception.
    EXPECT_EQ(Create({.fileName = Write("e.jpg", "no picture at all")}), nullptr);
    EXPECT_EQ(Create({.fileName = "missing.jpg"}), nullptr);
}

TEST_F(CodecFactories, RefusalsAreLoggedOnlyWhenNobodyTakesTheFile)
{
    const ScopedService<IDataItemFactory> dicom(std::make_shared<TDicomDataFactory>());
    const auto log = std::make_shared<TestLog>();
    const ScopedService<ILogMessage> service(log);
    const std::vector<std::pair<int, int>> grey = {{256, 2}, {257, 2}, {258, 8}, {262, 1}};
    const std::vector<std::pair<int, int>> palette = {{256, 2}, {257, 2}, {258, 8}, {262, 3}};
    // Starts as a Huffman-coded lossless stream. Changing the frame marker from C3 to CB declares
    // arithmetic coding. The replacement can't hit coded data, because JPEG puts a zero byte
    // behind an FF there.
    QByteArray arithmetic =
        CompressJPGLossless(MakePixels(DescribePicture(9, 7, 1, 8)), DescribePicture(9, 7, 1, 8), 1);
    arithmetic.replace("\xFF\xC3", "\xFF\xCB");
    // ReadJPEGHeaderInfo gives no header for progressive streams, yet this file is expected to
    // become an item and to leave no error in the log.
    const QByteArray photo =
        RunPython("import sys; from PIL import Image\n"
                  "Image.new('RGB', (9, 7)).save(sys.stdout.buffer, 'JPEG', progressive=True)",
            {});
    QFile ct(PydicomFile("rtplan.dcm"));
    ASSERT_TRUE(ct.open(QFile::ReadOnly));
    const struct
    {
        const char* name;
        QByteArray file;
        const char* logged; // a part of the last error
    } cases[] = {
        {"a.tif", MakeTiff("1234", grey), ""},
        {"b.tif", MakeTiff("1234", palette), "'b.tif' TIFF Palette-color Images are not supported!"},
        {"photo.jpg", photo, ""},
        {"c.jpg", arithmetic, "'c.jpg' Unsupported JPEG process: SOF type 0xcb"},
        {"d.dcm", ct.readAll(), "'d.dcm' is not a DICOM Object!"},
    };
    for (const auto& c : cases) {
        // Without this a message of the previous case would count for the next one.
        log->errors.clear();
        const auto item =
            FactoryLookup().CreateItem({.fileName = Write(c.name, c.file)}, FactoryLookup::Scope::All);
        // An empty text stands for a file that is taken: it has to give an item and no error. The
        // other rows have to give null.
        EXPECT_EQ(item == nullptr, *c.logged != 0) << c.name;
        // Compares the whole text of the last error, so earlier entries of the same case aren't
        // looked at.
        EXPECT_EQ(log->errors.isEmpty() ? "" : log->errors.last().toStdString(), c.logged);
    }
}

TEST_F(CodecFactories, AFileThatWasReplacedGivesNoPixels)
{
    const PixelDescription layout = DescribePicture(9, 7, 1, 12);
    // 7 x 18 are 126 samples against the 63 of 9 x 7, so neither the shape nor the amount of data
    // fits what the item was told at first.
    const PixelDescription other = DescribePicture(7, 18, 1, 12);
    const struct
    {
        const char* name;
        QByteArray before;
        QByteArray after;
    } cases[] = {
        {"a.jpg", CompressJPGLossless(MakePixels(layout), layout, 1),
            CompressJPGLossless(MakePixels(other), other, 1)},
        {"b.jp2", CompressJPEG2KLossless(MakePixels(layout), layout),
            CompressJPEG2KLossless(MakePixels(other), other)},
    };
    for (const auto& c : cases) {
        const auto item = Create({.fileName = Write(c.name, c.before)});
        ASSERT_TRUE(item) << c.name;
        // The item exists already and keeps the first description. LoadBuffer then meets the new
        // file, and must not hand out pixels of another shape.
        Write(c.name, c.after);
        item->LoadBuffer(0);
        EXPECT_EQ(item->AcquireBuffer(0), nullptr) << c.name;
    }
}

TEST_F(CodecFactories, FramesAreDecodedForTheirOwner)
{
    // 12 bits that the header calls signed.
    PixelDescription expected = DescribePicture(31, 20, 1, 12);
    expected.isSigned = true;
    const auto pixels = MakePixels(DescribePicture(31, 20, 1, 12));
    // The JPEG and JPEG 2000 streams are written with 16 bits while the owner's header says 12, so
    // the precision in the stream differs from the header's.
    PixelDescription words = expected;
    words.bitsStored = 16;
    TestImageItem owner(expected);

    const QByteArray streams[] = {CompressBzipFrame(pixels, true), CompressJPGLossless(pixels, words, 1),
        CompressJPEG2KLossless(pixels, words)};
    const QByteArray before(5, 'x');
    for (const QByteArray& stream : streams) {
        // The stream is stored in two pieces with five foreign bytes before, between and behind
        // them. The first piece lies at 5 with 20 bytes, and the second starts at 5 + 20 + 5 = 30.
        // An item that joined them wrongly would feed the x's to the decoder.
        const QString file =
            Write("frames.dcm", before + stream.first(20) + before + stream.mid(20) + before);
        const std::vector<ByteRange> ranges = {{5, 20}, {30, static_cast<std::uint64_t>(stream.size() - 20)}};
        const auto item = Create({.fileName = file, .ranges = ranges, .owner = &owner});
        ASSERT_TRUE(item);
        item->LoadBuffer(0);
        ASSERT_TRUE(item->AcquireBuffer(0));
        EXPECT_TRUE(std::ranges::equal(item->AcquireBuffer(0)->Bytes(), pixels));
        EXPECT_TRUE(item->GetPixelDescription().isSigned);

        // Another size than the header's, and a stream that is cut off, give no pixels.
        PixelDescription narrower = expected;
        --narrower.columns;
        const QByteArray half = stream.first(stream.size() / 2);
        // These sources carry the stream and the expected layout directly instead of ranges and an
        // owner. Creating the item still succeeds; the mismatch has to show in LoadBuffer, as a
        // missing buffer and a status other than loaded.
        for (const ItemSource& bad : {ItemSource{.fileName = file, .bytes = stream, .expected = &narrower},
                 ItemSource{.fileName = file, .bytes = half, .expected = &expected}}) {
            const auto failing = Create(bad);
            ASSERT_TRUE(failing);
            failing->LoadBuffer(0);
            EXPECT_EQ(failing->AcquireBuffer(0), nullptr);
            EXPECT_NE(failing->GetAcquisitionStatus(0), TAcquisitionStatus::acqLoaded);
        }
    }
    // A few bytes that claim to fill the memory.
    const PixelDescription endless = DescribePicture(30000, 50000, 1, 16);
    const auto item = Create({.fileName = "a.dcm", .bytes = streams[0], .expected = &endless});
    ASSERT_TRUE(item);
    item->LoadBuffer(0);
    EXPECT_EQ(item->AcquireBuffer(0), nullptr);

    EXPECT_EQ(Create({.fileName = Write("whole.bzp", streams[0]), .owner = &owner}), nullptr)
        << "there are no such files";
}

TEST_F(CodecFactories, CompressedImagesAreShownLikeOthers)
{
    const ScopedService<IBufferAllocator> allocator(std::make_shared<TestBufferAllocator>());
    // Returns a copy of the display memory, since the item and its buffer end with the call.
    // Without a buffer the result is empty, and the test has failed already.
    const auto show = [](const QString& file) {
        const auto item = Supports<IImageItem>(TDicomDataFactory().CreateItem({.fileName = file}));
        item->LoadBuffer(0);
        const auto buffer = item->GetImageBuffer(0);
        EXPECT_TRUE(buffer) << file.toStdString();
        const auto memory = buffer ? buffer->GetMemory() : std::span<std::uint8_t>();
        return std::vector<std::uint8_t>(memory.begin(), memory.end());
    };

    // One picture of plain colours, with all the labels and marks that writers use.
    const auto colours = show(PydicomFile("SC_rgb_jpeg_gdcm.dcm"));
    for (const char* name :
        {"SC_rgb_dcmtk_+eb+cr.dcm", "SC_rgb_dcmtk_+eb+cy+n1.dcm", "SC_rgb_dcmtk_+eb+cy+np.dcm",
            "SC_rgb_dcmtk_+eb+cy+s4.dcm", "SC_rgb_jpeg_lossy_gdcm.dcm", "SC_rgb_gdcm_KY.dcm"}) {
        const auto shown = show(PydicomFile(name));
        ASSERT_EQ(shown.size(), colours.size()) << name;
        std::size_t difference = 0;
        for (std::size_t i = 0; i < shown.size(); ++i)
            difference += std::abs(shown[i] - colours[i]);
        // Allows an average difference of less than 3 per byte, as some of these files are lossy:
        // 3000 bytes may differ by less than 9000 in sum.
        EXPECT_LT(difference, shown.size() * 3) << name;
    }
    for (const char* name : {"MR1_JPLL", "MR1_J2KR", "RG3_JPLL", "US1_J2KR"}) {
        const QString file = SampleFile(QString("compression/%1.dcm").arg(name));
        if (!file.isEmpty()) {
            // Each sample has an uncompressed twin: MR1_JPLL.dcm is compared with MR1_UNC.dcm.
            // Samples that aren't there are passed over.
            EXPECT_EQ(show(file), show(QString(file).replace(QRegularExpression("_\\w+\\.dcm"), "_UNC.dcm")))
                << name;
        }
    }
}

TEST_F(CodecFactories, TiffFilesOfManyWriters)
{
    const QByteArray four = QByteArray::fromHex("01020304");
    // Rows of packed pixels start on a new byte. At 4 bits and a width of 3, the bytes 01 02 hold
    // 0, 1, 0 and a filler 2 that has to be dropped. In the strip case FFFF fills the gap between
    // the strips at 8 and 14 and must not reach the picture.
    const struct
    {
        const char* name;
        QByteArray file;
        QByteArray pixels; // empty: can't be read
        // An empty text means that no item is made at all. A row with a text but without pixels
        // gives an item that fails only when it is loaded, such as 60000 x 60000 pixels from four
        // bytes.
        const char* photometric;
    } cases[] = {
        {"white is zero", MakeTiff(four, {{256, 2}, {257, 2}, {258, 8}, {262, 0}}), four, "MONOCHROME1"},
        {"16 bits", MakeTiff(four, {{256, 2}, {257, 1}, {258, 16}, {262, 1}}), four, "MONOCHROME2"},
        {"16 bits, high byte first", MakeTiff(four, {{256, 2}, {257, 1}, {258, 16}, {262, 1}}, true),
            QByteArray::fromHex("02010403"), "MONOCHROME2"},
        {"4 bits, odd width", MakeTiff(four, {{256, 3}, {257, 2}, {258, 4}, {262, 1}}),
            QByteArray::fromHex("000100000300"), "MONOCHROME2"},
        {"strips of two rows, without their sizes",
            MakeTiff(QByteArray::fromHex("01020304FFFF0506"),
                {{256, 2}, {257, 3}, {258, 8}, {262, 1}, {273, 14 << 16 | 8}, {278, 2}}),
            QByteArray::fromHex("010203040506"), "MONOCHROME2"},
        {"12 bits", MakeTiff(four, {{256, 2}, {257, 1}, {258, 12}, {262, 1}}), {}, ""},
        {"palette", MakeTiff(four, {{256, 2}, {257, 2}, {258, 8}, {262, 3}}), {}, ""},
        {"compressed", MakeTiff(four, {{256, 2}, {257, 2}, {258, 8}, {262, 1}, {259, 32773}}), {}, ""},
        {"colour without its samples", MakeTiff(four, {{256, 1}, {257, 1}, {258, 8}, {262, 2}}), {}, ""},
        {"fewer bytes than pixels", MakeTiff(four, {{256, 5}, {257, 1}, {258, 8}, {262, 1}}), {},
            "MONOCHROME2"},
        {"a width of 60000", MakeTiff(four, {{256, 60000}, {257, 60000}, {258, 8}, {262, 1}}), {},
            "MONOCHROME2"},
    };
    for (const auto& c : cases) {
        const QString file = Write("a.tif", c.file);
        const auto item = Create({.fileName = file});
        ASSERT_EQ(item != nullptr, *c.photometric != 0) << c.name;
        if (!item)
            continue;
        EXPECT_EQ(item->GetPixelDescription().photometricInterpretation, c.photometric) << c.name;
        // The same upper limit is expected for 4, 8 and 16 bits, before anything is loaded.
        EXPECT_EQ(item->GetPixelRange(0).maximum, 65535);
        item->LoadBuffer(0);
        const ConstPixelBlockPtr pixels = item->AcquireBuffer(0);
        ASSERT_EQ(pixels != nullptr, !c.pixels.isEmpty()) << c.name;
        if (pixels) {
            EXPECT_TRUE(std::ranges::equal(pixels->Bytes(), BytesOf(c.pixels))) << c.name;
        }
    }

    // A file that has gone stays away, and may come back.
    const QString file = Write("b.tif", cases[0].file);
    const auto item = Create({.fileName = file});
    ASSERT_TRUE(QFile::remove(file));
    // A missing file leaves the status at unloaded, so a second LoadBuffer on the same item works
    // once the file is back.
    item->LoadBuffer(0);
    EXPECT_EQ(item->GetAcquisitionStatus(0), TAcquisitionStatus::acqUnloaded);
    EXPECT_FALSE(QFile::exists(file));
    Write("b.tif", cases[0].file);
    item->LoadBuffer(0);
    EXPECT_EQ(item->GetAcquisitionStatus(0), TAcquisitionStatus::acqLoaded);

    // The file itself is in order, one pixel of three samples. The refusal comes as an EAbort, not
    // as an empty result.
    EXPECT_THROW(
        ReadTiffImage(Write("c.tif", MakeTiff(four, {{256, 1}, {257, 1}, {258, 8}, {262, 2}, {277, 3}}))),
        EAbort)
        << "a colour picture for a reader of grey ones";
}

namespace {

// Stands for a module that knows the first format.
class TestExpander : public ILegacyExpander
{
public:
    QString GetServiceName() const override { return QStringLiteral("Test expander"); }
    LegacyFormat GetFormat() const override { return LegacyFormat::First; }
    // Copies what follows the eight bytes of the mark. For a source below 12 bytes it throws after
    // writing, so the target is left behind with part of the content, and the caller has to
    // discard it.
    void Expand(const QString& source, const QString& target) override
    {
        QFile from(source);
        QFile to(target);
        if (!from.open(QIODevice::ReadOnly) || !to.open(QIODevice::WriteOnly))
            throw Exception("can't expand");
        to.write(from.readAll().mid(8));
        if (from.size() < 12)
            throw Exception("cut off");
    }
};

}

TEST_F(CodecFactories, OldCompressedFilesAreExpandedByWhoKnowsThem)
{
    // The eight bytes of the mark alone don't make a compressed file, and neither does a mark with
    // an unknown number.
    EXPECT_FALSE(TLegacyCompressedFile::IsCompressedFile(Write("short", "KORVU001")));
    EXPECT_FALSE(TLegacyCompressedFile::IsCompressedFile(Write("other", "KORVU003 content")));
    const QString first = Write("first", "KORVU001content");
    const QString cutOff = Write("cutoff", "KORVU001co");
    const QString second = Write("second", "KORVU002content");
    // Returns the object and not just the name, because the expanded file lives only as long as
    // the object does.
    const auto expand = [](const QString& name) {
        EXPECT_TRUE(TLegacyCompressedFile::IsCompressedFile(name));
        auto file = std::make_unique<TLegacyCompressedFile>(name);
        file->Decompress();
        return file;
    };
    // Decompress doesn't throw when no service can help; the empty name is the only sign.
    EXPECT_EQ(expand(first)->GetResultFileName(), "") << "nobody knows the format";

    const ScopedService<ILegacyExpander> expander(std::make_shared<TestExpander>());
    // The expander is registered now but answers for the first format, so the second one still has
    // no result.
    EXPECT_EQ(expand(second)->GetResultFileName(), "");
    EXPECT_EQ(expand(cutOff)->GetResultFileName(), "") << "half a file is no result";
    auto file = expand(first);
    // The name is copied before the reset, since the object can't be asked afterwards. The reset
    // has to remove the expanded file and leave the source alone.
    const QString result = file->GetResultFileName();
    QFile expanded(result);
    ASSERT_TRUE(expanded.open(QIODevice::ReadOnly));
    EXPECT_EQ(expanded.readAll(), "content");
    file.reset();
    EXPECT_FALSE(QFile::exists(result));
    EXPECT_TRUE(QFile::exists(first));
}
