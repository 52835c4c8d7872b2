/*
 * Loads DICOM objects from real, damaged and hand-written bytes and checks what the reader keeps,
 * which error it reports and whether pixels can still be fetched later. Real files are compared
 * with pydicom by their dumps; short hexadecimal streams go through Load, which gives raised and
 * recorded errors as one text, and Describe, which shows the resulting tree. The tests with files
 * work in temporary folders, where the source of a loaded object is overwritten, replaced or cut
 * off. Spaces in the hexadecimal texts only separate the fields, as QByteArray::fromHex skips
 * them.
 */
#include "foundation/dicom/DicomObject.h"

#include "foundation/dicom/DicomDump.h"
#include "support/TestFiles.h"

#include <QBuffer>
#include <QFileInfo>
#include <QTemporaryDir>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

namespace {

// Adds the lengths of the values at all depths; for an element without a sequence the inner loop
// doesn't run.
qint64 TotalSize(const TDataset& dataset)
{
    qint64 size = 0;
    for (const auto& element : dataset) {
        size += element->GetValueLength();
        for (int i = 0; element->GetSequence() && i < element->GetSequence()->GetCount(); ++i)
            size += TotalSize(element->GetSequence()->GetItem(i));
    }
    return size;
}

// Returns the message of a raised EDicomException, or else the error that the object recorded,
// which is empty after a clean read. The bytes are taken by value because QBuffer works on them in
// place. The buffer ends with this call while the object lives on.
QString Load(TDicomObject& object, QByteArray bytes, const DicomReadOptions& options)
{
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::ReadOnly);
    try {
        object.LoadFromStream(buffer, options);
    } catch (const EDicomException& error) {
        return error.Message();
    }
    return object.GetReadError();
}

// "tag representation value, ..." with the items of a sequence in brackets.
QString Describe(const TDataset& dataset)
{
    // An item stands in brackets behind its sequence, as in "00081140 SQ [00081150 UI 312e3200]".
    QStringList elements;
    for (const auto& element : dataset) {
        QString value = QString::fromLatin1(element->GetRawData().toHex());
        if (const TSequence* sequence = element->GetSequence())
            for (const auto& item : *sequence)
                value += '[' + Describe(*item) + ']';
        elements << QString::asprintf("%08x %s ", element->GetTag(), VRName(element->GetVR()).data()) + value;
    }
    return elements.join(", ");
}

// Nested sequences of undefined length, in implicit encoding.
QByteArray Nested(int depth)
{
    // A level opens with the tag (0008,1140) and an item, both of undefined length ffffffff, and
    // closes with the delimiters of item and sequence. All levels are opened before the first is
    // closed.
    const QByteArray start = QByteArray::fromHex("08004011ffffffff feff00e0ffffffff");
    const QByteArray end = QByteArray::fromHex("feff0de000000000 feffdde000000000");
    return start.repeated(depth) + end.repeated(depth);
}

}

TEST(DicomReader, ReadsRealFilesLikePydicom)
{
    const QStringList files = PydicomFiles() + SampleFiles();
    // Fetched before the loop, since one Python run serves all files.
    auto expected = DumpWithPydicom(files);
    QStringList refused;
    QStringList damaged;
    for (const QString& file : files) {
        TDicomObject object;
        try {
            object.LoadFromFile(file);
        } catch (const EDicomException&) {
            refused << QFileInfo(file).fileName();
            continue;
        }
        const QStringList dump = Dump(object);
        if (object.GetReadError().isEmpty()) {
            // A file read without an error must agree line by line, in both directions.
            EXPECT_EQ(dump.join('\n').toStdString(), expected[file].join('\n').toStdString())
                << file.toStdString();
            continue;
        }
        damaged << QFileInfo(file).fileName();
        // The reader stopped somewhere in a damaged file, so its lines need only be a part of what
        // pydicom found; none may be wrong.
        for (const QString& line : dump)
            EXPECT_TRUE(expected[file].contains(line)) << file.toStdString() << ": " << line.toStdString();
    }
    // Texts, a packed file, and one that begins with a stray byte.
    EXPECT_THAT(refused,
        testing::UnorderedElementsAre("README", "no_meta.dcm", "rtplan.dump", "rtstruct.dump", "test1.json",
            "test_PN.json", "zipMR.gz"));
    // The list is exact: a file that is newly damaged fails the test, and so does one of these two
    // if it suddenly counts as whole.
    EXPECT_THAT(damaged, testing::UnorderedElementsAre("MR_truncated.dcm", "rtplan_truncated.dcm"));
}

TEST(DicomReader, ReadsAllThatFollowsAFault)
{
    const auto read = [](const QString& file) {
        TDicomObject object;
        object.LoadFromFile(file);
        EXPECT_EQ(object.GetReadError(), "") << file.toStdString();
        QStringList dump = Dump(object);
        // The sequence (0008,1140) and the lines of its items are left out on both sides, so only
        // the elements around it have to agree.
        dump.removeIf([](const QString& line) { return line.startsWith("00081140"); });
        return dump.join('\n').toStdString();
    };
    const std::string original = read(PydicomFile("CT_small.dcm"));
    for (const QString& file : FaultySampleFiles())
        EXPECT_EQ(read(file), original) << file.toStdString();
}

// Whatever the bytes say: an error or an object, and never more memory than the file is long.
TEST(DicomReader, SurvivesDamagedFiles)
{
    // The fixed seed repeats the same damage in the next run, so a failure can be looked at again.
    std::mt19937 random(1);
    // Gives a number from 0 to limit - 1. The limit must be at least 1, as 0 - 1 would wrap round
    // to the largest size.
    const auto below = [&](std::size_t limit) {
        return std::uniform_int_distribution<std::size_t>(0, limit - 1)(random);
    };
    int whole = 0;
    int partial = 0;
    int refused = 0;
    for (const char* name : {"CT_small.dcm", "MR_small_implicit.dcm", "ExplVR_BigEnd.dcm",
             "SC_rgb_rle_2frame.dcm", "JPEG2000.dcm", "nested_priv_SQ.dcm", "UN_sequence.dcm", "test-SR.dcm",
             "rtplan.dcm", "dicomdirtests/DICOMDIR"}) {
        QFile file(PydicomFile(name));
        ASSERT_TRUE(file.open(QIODevice::ReadOnly));
        const QByteArray original = file.readAll();
        for (int round = 0; round < 300; ++round) {
            QByteArray bytes = original;
            // Most structure lies at the start.
            const std::size_t reach = round % 2 ? std::min<std::size_t>(bytes.size(), 3000) : bytes.size();
            // Changes one to four bytes. About a third of them become FF, which makes lengths huge
            // or, four in a row, undefined; chance alone would seldom do that.
            for (std::size_t changes = 1 + below(4); changes > 0; --changes)
                bytes[below(reach)] = below(3) ? char(below(256)) : '\xFF';
            // The new length may be 0, so empty input can occur too.
            if (round % 3 == 0)
                bytes.truncate(below(bytes.size()));

            QBuffer buffer(&bytes);
            buffer.open(QIODevice::ReadOnly);
            DicomReadOptions options;
            // Position, truncation, leniency and meta group follow the remainders by 2, 3, 5 and
            // 7. These repeat together only after 210 rounds, so 300 rounds meet every
            // combination.
            options.lenient = round % 5 != 0;
            options.anyMetaGroup = round % 7 == 0;
            TDicomObject object;
            try {
                object.LoadFromStream(buffer, options);
                ++(object.IsComplete() ? whole : partial);
            } catch (const Exception&) {
                ++refused;
            }
            // A length field can claim up to 4 GB; the sum shows that values aren't made larger
            // than the input. It is also checked after an exception, so a refused object must
            // still be fit to walk through.
            EXPECT_LE(TotalSize(object.Data()), bytes.size());
            // The frames may come back empty. What counts is that a false offset or length does no
            // harm; three frames are enough, as a damaged count can be large.
            for (std::size_t frame = 0; frame < std::min<std::size_t>(object.GetFrames().size(), 3); ++frame)
                object.ReadFrameBytes(int(frame));
            QBuffer copy;
            copy.open(QIODevice::WriteOnly);
            // Writing goes through the damaged values once more, in one of two encodings. An
            // Exception is as good an end as a saved object.
            try {
                object.SaveToStreamAs(
                    copy, round % 2 ? syntax::ExplicitBigEndian : syntax::ImplicitLittleEndian);
            } catch (const Exception&) {
            }
        }
    }
    // All three ends were reached.
    EXPECT_GT(whole, 100);
    EXPECT_GT(partial, 100);
    EXPECT_GT(refused, 100);
}

TEST(DicomReader, HoldsStreamsToTheirRulesWhenAsked)
{
    struct Case
    {
        const char* strict; // the fault found
        const char* lenient;
        const char* bytes; // explicit little endian
    };
    // The first two streams differ in one byte: (0008,0060) takes 8 bytes of header and 2 of
    // value, so a group length of 0a is right and 0b is not. In the case of the size error a UL
    // has 2 bytes where its numbers need 4. (0009,1001) belongs to the block that (0009,0010)
    // reserves, so it is a fault without that element and none behind it.
    const Case cases[] = {
        {"", "", "08000000 554c0400 0a000000 08006000 4353 0200 4354 10002000 4c4f 0000"},
        {"Grouplength Error (at Group 0008)!", "",
            "08000000 554c0400 0b000000 08006000 4353 0200 4354 10002000 4c4f 0000"},
        {"Uneven Element Length!", "", "08006000 4353 0300 435420"},
        {"Attribute out of order!", "", "08006000 4353 0000 08005000 5348 0000"},
        {"Private Data Element Group has not been reserved!", "", "09000110 4c4f 0000"},
        {"", "", "09001000 4c4f 0000 09000110 4c4f 0000"},
        {"Data Size error!", "", "28001000 554c 0200 0300"},
        {"Sequence Error!", "",
            "08004011 5351 0000 ffffffff 10002000 4c4f 0000"}, // a sequence without its end
        {"Sequence Error!", "", "08004011 5351 0000 08000000 10002000 4c4f 0000"},
        {"Item Delimitation Error!", "", "08006000 4353 0000 feffdde0 00000000 10002000 4c4f 0000"},
        {"Unknown Value Representation!", "", "08006000 5858 0000"},
        {"Unknown Value Representation!", "Unknown Value Representation!",
            "08006000 5858 0000 0102"}, // no length leads on
        {"(0008,0060) Invalid Element Length!", "(0008,0060) Invalid Element Length!",
            "08006000 4353 0400 4354"},
        {"Unexpected End of File!", "Unexpected End of File!", "08006000 43"},
    };
    DicomReadOptions strict;
    strict.transferSyntax = syntax::ExplicitLittleEndian;
    // Copied after the syntax is set and before the switch below, so the two differ in leniency
    // alone.
    DicomReadOptions lenient = strict;
    strict.lenient = false;
    // One object serves all cases, so a load must also clear the data and the error of the one
    // before.
    TDicomObject object;
    for (const Case& c : cases) {
        EXPECT_EQ(Load(object, QByteArray::fromHex(c.bytes), strict), c.strict) << c.bytes;
        EXPECT_EQ(Load(object, QByteArray::fromHex(c.bytes), lenient), c.lenient) << c.bytes;
    }
    // The tag (0009,0010) comes twice in a row; the check of the order is off so that the repeated
    // reservation itself is reported.
    strict.checks.order = false;
    EXPECT_EQ(Load(object, QByteArray::fromHex("09001000 4c4f 0000 09001000 4c4f 0000"), strict),
        "Private Data Element Group has already been reserved!");

    // 64 levels are the limit. A level needs just 32 bytes here, so without a limit a small file
    // could exhaust the stack of a recursive reader.
    EXPECT_EQ(Load(object, Nested(64), {}), "");
    EXPECT_EQ(Load(object, Nested(65), {}), "Too many Recursion Levels");
}

TEST(DicomReader, FindsTheRepresentationOfValues)
{
    struct Case
    {
        const char* what;
        const char* syntax;
        const char* bytes;
        VR vr;
        const char* value; // of the last element
    };
    // The elements before the last one only set the scene. (0028,0103) with 1 makes the smallest
    // pixel value signed (SS), with 0 unsigned (US). The name in (301F,0010) decides whether
    // (301F,1060) is known or stays UN. Where a file says UN or gives no letters for a standard
    // tag, the representation belonging to that tag is used. In the last case the eight bytes are
    // one big-endian number and must be reversed as a whole, although the element is kept as UN.
    const Case cases[] = {
        {"the sign of the pixels", syntax::ImplicitLittleEndian,
            "28000301 02000000 0100 28000601 02000000 feff", VR::SS, "feff"},
        {"no sign", syntax::ImplicitLittleEndian, "28000301 02000000 0000 28000601 02000000 feff", VR::US,
            "feff"},
        {"an unknown private block", syntax::ImplicitLittleEndian,
            "1f301000 02000000 5858 1f306010 02000000 3132", VR::UN, "3132"},
        {"the veterinary block", syntax::ImplicitLittleEndian,
            "1f301000 18000000 5665746572696e6172792050726976617465205461677320 1f306010 02000000 3132",
            VR::LO, "3132"},
        {"its older name", syntax::ImplicitLittleEndian,
            "1f301000 14000000 4d6f6c76656b205072697661746520546167 7320 1f306010 02000000 3132", VR::LO,
            "3132"},
        {"a known element written as unknown", syntax::ExplicitLittleEndian,
            "28001000 554e 0000 02000000 0300", VR::US, "0300"},
        {"no letters", syntax::ExplicitLittleEndian, "10001000 0000 0200 4162", VR::PN, "4162"},
        {"a later representation", syntax::ExplicitLittleEndian, "08002001 5552 0000 02000000 6162", VR::UN,
            "6162"},
        {"its numbers turned round", syntax::ExplicitBigEndian,
            "7fe00001 4f56 0000 00000008 0102030405060708", VR::UN, "0807060504030201"},
    };
    for (const Case& c : cases) {
        TDicomObject object;
        DicomReadOptions options;
        options.transferSyntax = c.syntax;
        ASSERT_EQ(Load(object, QByteArray::fromHex(c.bytes), options), "") << c.what;
        const TElement& last = object.Data().GetElement(object.Data().GetCount() - 1);
        EXPECT_EQ(VRName(last.GetVR()), VRName(c.vr)) << c.what;
        EXPECT_EQ(last.GetRawData().toHex(), c.value) << c.what;
    }
}

TEST(DicomReader, KeepsWhatItCantReadAndGoesOn)
{
    struct Case
    {
        const char* what;
        const char* bytes; // explicit little endian; an element of another group follows
        const char* read;
    };
    // The lengths tell the cases apart. The item in a sequence of 20 bytes (14) has 12 (0c): a
    // header of 8 and a value of 4. A value that claims 40 (28) or 6 bytes is cut to the 4 there
    // are and becomes UN. One that claims 2 leaves 2 bytes over, too few for another header, so
    // the whole sequence is kept as raw UN bytes. An item that claims 32 (20) is held to the end
    // of its sequence.
    const Case cases[] = {
        {"unknown, with items in explicit encoding",
            "08004011 554e 0000 14000000 feff00e0 0c000000 08005011 5549 0400 312e3200",
            "00081140 SQ [00081150 UI 312e3200]"},
        {"the same of undefined length",
            "08004011 554e 0000 ffffffff feff00e0 0c000000 08005011 5549 0400 312e3200 feffdde0 00000000",
            "00081140 SQ [00081150 UI 312e3200]"},
        {"unknown, with anything in it", "08004011 554e 0000 08000000 6761726261676521",
            "00081140 UN 6761726261676521"},
        {"a representation that nobody knows", "08004011 5858 0400 61626364", "00081140 UN 61626364"},
        {"the same with a long length", "08004011 5858 0000 04000000 61626364", "00081140 UN 61626364"},
        {"question marks for a representation", "08003010 3f3f 0400 61626364", "00081030 LO 61626364"},
        {"delimiters with a length",
            "08004011 5351 0000 ffffffff feff00e0 ffffffff 08005011 5549 0000 feff0de0 08000000"
            "feffdde0 04000000",
            "00081140 SQ [00081150 UI ]"},
        {"items that lack their delimiters",
            "08004011 5351 0000 ffffffff feff00e0 ffffffff 08005011 5549 0000"
            "feff00e0 ffffffff 08005511 5549 0000 feffdde0 00000000",
            "00081140 SQ [00081150 UI ][00081155 UI ]"},
        {"an element that reaches far beyond its item",
            "08004011 5351 0000 14000000 feff00e0 0c000000 08005011 5549 2800 312e3200",
            "00081140 SQ [00081150 UN 312e3200]"},
        {"one that reaches a little beyond it",
            "08004011 5351 0000 14000000 feff00e0 0c000000 08005011 5549 0600 312e3200",
            "00081140 SQ [00081150 UN 312e3200]"},
        {"one that ends too early",
            "08004011 5351 0000 14000000 feff00e0 0c000000 08005011 5549 0200 312e3200",
            "00081140 UN feff00e00c0000000800501155490200312e3200"},
        {"an item that reaches beyond its sequence",
            "08004011 5351 0000 14000000 feff00e0 20000000 08005011 5549 0400 312e3200",
            "00081140 SQ [00081150 UI 312e3200]"},
    };
    DicomReadOptions options;
    options.transferSyntax = syntax::ExplicitLittleEndian;
    for (const Case& c : cases) {
        TDicomObject object;
        // The appended (0010,0020) is the probe: it is found at the top level only if the reader
        // left the faulty element at the right byte.
        EXPECT_EQ(Load(object, QByteArray::fromHex(c.bytes) + QByteArray::fromHex("10002000 4c4f 0200 3720"),
                      options),
            "")
            << c.what;
        EXPECT_EQ(Describe(object.Data()).toStdString(), std::string(c.read) + ", 00100020 LO 3720")
            << c.what;
    }

    // With both delimiters missing nobody can tell where the item ends: the object counts as damaged.
    TDicomObject object;
    EXPECT_NE(
        Load(object, QByteArray::fromHex("08004011 5351 0000 ffffffff feff00e0 ffffffff 10002000 4c4f 0000"),
            options),
        "");
}

TEST(DicomReader, AWholeImageIsWholeWhateverFollowsIt)
{
    // The syntax has 19 characters; the null byte fills it up to the even length of 20 (14).
    const QByteArray meta = QByteArray::fromHex("02001000 5549 1400") + "1.2.840.10008.1.2.1" + '\0';
    // Two frames of one row and two columns with 8 bits: 2 bytes a frame, 4 for the whole film.
    const QByteArray film = meta
        + QByteArray::fromHex("28000800 4953 0200 3220 28001000 5553 0200 0100"
                              "28001100 5553 0200 0200 28000001 5553 0200 0800");
    const QByteArray native = film + QByteArray::fromHex("e07f1000 4f42 0000 04000000 01020304");
    // An empty offset table and the first of the two frames. The sequence is left open, so the
    // cases can add the second frame or leave it out.
    const QByteArray jpeg = film
        + QByteArray::fromHex("e07f1000 4f42 0000 ffffffff feff00e0 00000000"
                              "feff00e0 04000000 ffd8ffd9");
    // The padding byte behind the end mark FFD9 belongs to the 6 bytes of the fragment. Without it
    // the frame counts as cut off, though the JPEG data is all there.
    const QByteArray frame = QByteArray::fromHex("feff00e0 06000000 ffd801ffd900");
    const struct
    {
        const char* what;
        QByteArray bytes;
        bool isWhole;
    } cases[] = {
        {"a stray byte", native + '\n', true},
        {"the end of a network message", native + "\r\n--boundary--\r\n", true},
        {"a cut-off element", native + QByteArray::fromHex("fcfffcff 4f42 0000 80000000 00"), true},
        {"a missing pixel", native.chopped(1), false},
        {"no delimiter", jpeg + frame, true},
        {"half a delimiter", jpeg + frame + QByteArray::fromHex("feffdde0"), true},
        {"a missing frame", jpeg, false},
        {"a cut-off frame", jpeg + frame.chopped(1), false},
        {"a frame whose second half is missing", jpeg + QByteArray::fromHex("feff00e0 04000000 ffd80102"),
            false},
    };
    DicomReadOptions anyMetaGroup;
    anyMetaGroup.anyMetaGroup = true;
    for (const auto& c : cases) {
        TDicomObject object;
        // The error must be empty exactly when both frames are there: what follows the image isn't
        // reported, but a lost byte of it is.
        EXPECT_EQ(Load(object, c.bytes, anyMetaGroup).isEmpty(), c.isWhole) << c.what;
        if (c.isWhole) {
            EXPECT_EQ(object.GetFrames().size(), 2u) << c.what;
        }
    }
}

// A file is only known by its name while its image is on the screen.
TEST(DicomReader, NeverShowsThePixelsOfAnotherFile)
{
    const QTemporaryDir folder;
    const QString shown = folder.filePath("shown.dcm");
    const QString other = folder.filePath("other.dcm");
    // Runs a shell command inside the folder; 0 means that it succeeded.
    const auto run = [&](const char* command) {
        return std::system(qPrintable(QStringLiteral("cd '%1' && %2").arg(folder.path(), command)));
    };
    // No single property of a file settles the matter. "cp -p" keeps the old time, and dd changes
    // one byte without changing the length; both must be noticed. chmod touches the file but not
    // its content, and the last case puts an equal copy in its place; neither may cost the image.
    const struct
    {
        const char* what;
        const char* command;
        bool isSame;
    } cases[] = {
        {"another patient's image is written over it", "cat other.dcm > shown.dcm", false},
        {"with its time too", "cp -p other.dcm shown.dcm", false},
        {"or takes its place", "mv other.dcm shown.dcm", false},
        {"the image itself is written to",
            "printf x | dd of=shown.dcm bs=1 seek=20000 conv=notrunc status=none", false},
        {"the file gets other rights", "chmod 600 shown.dcm", true},
        {"a copy takes its place", "cp shown.dcm copy && mv copy shown.dcm", true},
    };
    // The commands spoil the files, so both are written anew for each case.
    for (const auto& c : cases) {
        TDicomObject source;
        source.LoadFromFile(PydicomFile("CT_small.dcm"));
        for (const QString& file : {shown, other}) {
            // The names are equally long, so the two files have the same size. Their pixels are
            // the same too: reading on at the old offset would return matching bytes, and only the
            // empty result below shows that the change was noticed.
            source.Data().SetString(tag::PatientName, file == shown ? "A^A" : "B^B");
            source.SaveToFile(file);
        }
        // Both files get the same old time, so it can't tell them apart, while a later write to
        // one of them does change its time.
        ASSERT_EQ(run("touch -d 2020-01-01 shown.dcm other.dcm"), 0);
        TDicomObject object;
        object.LoadFromFile(shown);
        const QByteArray pixels = source.ReadFrameBytes(0);
        // Shows that the frame could be read before the command, so an empty result afterwards
        // comes from the change.
        ASSERT_EQ(object.ReadFrameBytes(0), pixels);
        ASSERT_EQ(run(c.command), 0);
        EXPECT_EQ(object.ReadFrameBytes(0), c.isSame ? pixels : QByteArray()) << c.what;
        if (!c.isSame) {
            // A frame comes back empty, but the raw value and saving raise an exception: otherwise
            // a copy could be written without its pixels or with those of another patient.
            EXPECT_THROW(object.Data().Find(tag::PixelData)->GetRawData(), Exception) << c.what;
            EXPECT_THROW(object.SaveToFile(folder.filePath("copy")), Exception) << c.what;
        }
    }
    // What the program itself saves goes on with its new file.
    TDicomObject object;
    object.LoadFromFile(shown);
    const QByteArray pixels = object.ReadFrameBytes(0);
    // "A^A" takes 4 bytes with its padding and "Longer^Name" 12, so the pixels lie 8 bytes further
    // on in the saved file. The old offset would give a shifted image.
    object.Data().SetString(tag::PatientName, "Longer^Name");
    object.SaveToFile(shown);
    EXPECT_EQ(object.ReadFrameBytes(0), pixels);
}

TEST(DicomReader, MeetsUnusualMetaGroups)
{
    // The transfer syntax twice, and the class behind it.
    const QByteArray disordered = QByteArray::fromHex("02001000 5549 1200") + "1.2.840.10008.1.2"
        + QByteArray(1, 0) + QByteArray::fromHex("02001000 5549 1400") + "1.2.840.10008.1.2.1"
        + QByteArray(1, 0) + QByteArray::fromHex("02000200 5549 0400") + "1.2" + QByteArray(1, 0);
    const QByteArray implicitBody = QByteArray::fromHex("08006000 02000000 4354");
    const QByteArray explicitBody = QByteArray::fromHex("08006000 4353 0200 4354");

    DicomReadOptions anyOrder;
    anyOrder.anyMetaGroup = true;
    TDicomObject object;
    // The body is in implicit encoding, as the first of the two syntaxes says; the second one
    // mustn't replace it.
    EXPECT_EQ(Load(object, disordered + implicitBody, anyOrder), "");
    EXPECT_EQ(object.Data().GetString(tag::Modality), "CT");
    // The syntax, the class and the modality: the repeated element is held once.
    EXPECT_EQ(object.Data().GetCount(), 3);

    // Held to its order it is no meta group, and the syntax is found by trying.
    EXPECT_EQ(Load(object, disordered + explicitBody, {}), "");
    EXPECT_EQ(object.GetTransferSyntax(), syntax::ExplicitLittleEndian);
    EXPECT_EQ(object.Data().GetString(tag::Modality), "CT");
    const QByteArray fragments = QByteArray::fromHex("E07F1000 4F42 0000 FFFFFFFF FEFF00E0 00000000"
                                                     "FEFF00E0 02000000 FF4F FEFFDDE0 00000000");
    // Here, too, the syntax stands before (0002,0002), out of order. The elements alone would also
    // fit plain explicit encoding, so the test asks that the compressed syntax comes out, which
    // the fragments need.
    const QByteArray compressed = QByteArray::fromHex("02001000 5549 1600") + "1.2.840.10008.1.2.4.90"
        + QByteArray::fromHex("02000200 5549 0400") + "1.2" + QByteArray(1, 0) + explicitBody + fragments;
    EXPECT_EQ(Load(object, compressed, {}), "");
    EXPECT_EQ(object.GetTransferSyntax(), "1.2.840.10008.1.2.4.90");

    // A damaged body raises only when asked.
    const QByteArray meta =
        QByteArray::fromHex("02001000 5549 1200") + "1.2.840.10008.1.2" + QByteArray(1, 0);
    anyOrder.raiseErrors = true;
    // Without its last byte the modality has one byte of the two that its length claims.
    QByteArray cutOff = meta + implicitBody.chopped(1);
    QBuffer buffer(&cutOff);
    buffer.open(QIODevice::ReadOnly);
    EXPECT_THROW(object.LoadFromStream(buffer, anyOrder), EDicomException);
    // The failed attempt has moved the buffer. The second load gets no options and so records the
    // fault instead of raising it.
    buffer.seek(0);
    object.LoadFromStream(buffer);
    EXPECT_FALSE(object.IsComplete());
}

TEST(DicomReader, LocatesFramesBeyondFourGigabytes)
{
    const QTemporaryDir folder;
    QFile file(folder.filePath("film.dcm"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    // The offset table is empty, so the frames can only be found by going from fragment to
    // fragment: two fragments for two frames.
    file.write(QByteArray::fromHex("02001000 5549 1600") + "1.2.840.10008.1.2.4.50"
        + QByteArray::fromHex("28000800 4953 0200 3220 e07f1000 4f42 0000 ffffffff feff00e0 00000000"));
    // Two fragments of 3 GB that take no room on the disc, each with a mark at its end.
    constexpr qint64 kLength = 0xC0000000;
    for (const char* mark : {"ab", "cd"}) {
        file.write(QByteArray::fromHex("feff00e0 000000c0"));
        // Seeking beyond the end and writing there leaves a hole, which takes no room on file
        // systems that support it. The mark fills the last two of the announced bytes.
        ASSERT_TRUE(file.seek(file.pos() + kLength - 2));
        file.write(mark);
    }
    file.write(QByteArray::fromHex("feffdde0 00000000"));
    file.close();

    TDicomObject object;
    object.LoadFromFile(file.fileName());
    EXPECT_EQ(object.GetReadError(), "");
    ASSERT_EQ(object.GetFrames().size(), 2u);
    // The second fragment starts at about 3 GB and ends at about 6 GB, beyond what 32 bits can
    // count. The test looks up its mark by offset and length, as reading the frame would fetch 3
    // GB into memory.
    const ByteRange last = object.GetFrames()[1].ranges[0];
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    ASSERT_TRUE(file.seek(last.offset + last.length - 2));
    EXPECT_EQ(file.read(2), "cd");
}

TEST(DicomReader, DeflatedObjectsCanBeSavedAndKeepWhatIsLeftOfThem)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("deflated.dcm");
    ASSERT_TRUE(QFile::copy(PydicomFile("image_dfl.dcm"), path));
    QFile file(path);
    // QFile::copy takes over the permissions of the original, which may be read-only, and the test
    // writes to this path twice.
    file.setPermissions(QFile::ReadOwner | QFile::WriteOwner);

    TDicomObject object;
    object.LoadFromFile(path);
    // Taken before saving, as the file that the object came from is about to be replaced.
    const QByteArray pixels = object.Data().Find(tag::PixelData)->GetRawData();
    object.SaveToFile(path); // over its own source, as a plain object
    object.LoadFromFile(path);
    EXPECT_TRUE(object.IsComplete());
    EXPECT_EQ(object.Data().Find(tag::PixelData)->GetRawData(), pixels);

    QFile whole(PydicomFile("image_dfl.dcm"));
    // Opening for writing empties the file, so it then holds just the first three quarters of the
    // compressed original.
    ASSERT_TRUE(whole.open(QFile::ReadOnly) && file.open(QFile::WriteOnly));
    file.write(whole.read(whole.size() * 3 / 4));
    file.close();
    object.LoadFromFile(path);
    EXPECT_FALSE(object.IsComplete());
    // What could be unpacked before the cut stays readable, such as this element near the start.
    EXPECT_FALSE(object.Data().GetString(tag::SOPInstanceUID).isEmpty());
    // Saving would replace the remains of the file by an object that lacks its end, so it has to
    // be refused.
    EXPECT_THROW(object.SaveToFile(path), Exception);
}
