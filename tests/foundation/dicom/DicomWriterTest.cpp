/*
 * Checks writing of DICOM objects in several ways: reading files back and comparing their dumps,
 * asking pydicom and the validator dciodvfy for a second opinion, and comparing written bytes with
 * hex laid out by hand. The helpers at the top reduce an object to comparable text, frames or
 * bytes, and Write strips the output down to the data set so that short byte strings can describe
 * it. The later tests cover saving over a file that still supplies the pixel data, failed saves,
 * the meta group, padding and byte order, length forms and oversized values. Each test builds its
 * own objects and shares nothing with the others.
 */
#include "foundation/dicom/DicomObject.h"

#include "foundation/dicom/DicomDump.h"
#include "support/TestFiles.h"

#include <QBuffer>
#include <QDir>
#include <QFile>
#include <QProcess>
#include <QRegularExpression>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

namespace {

// Without what writing makes anew, and without representations, which the implicit encoding drops.
std::set<QString> Content(const QStringList& dump)
{
    // Matches lines of groups 0000 to 0003 and, in other groups, element 0000, the group length:
    // "00080000 " goes, "00080018 " stays.
    static const QRegularExpression fresh("^(000[0-3]|[0-9A-F]{4}0000 )");
    // Turns "00100010 PN Doe" into "00100010 Doe". It isn't tied to the start of the line, so
    // indented lines lose their representation too.
    static const QRegularExpression vr("(?<=[0-9A-F]{8}) [A-Z]{2}(?= )");
    // A set ignores the order of lines and how often one repeats.
    std::set<QString> lines;
    for (QString line : dump)
        if (!line.contains(fresh))
            lines.insert(line.remove(vr));
    return lines;
}

// Asks the object for each frame anew, so pixel data that isn't loaded comes from wherever the
// object now believes its source to be.
std::vector<QByteArray> Frames(const TDicomObject& object)
{
    std::vector<QByteArray> frames;
    for (std::size_t i = 0; i < object.GetFrames().size(); ++i)
        frames.push_back(object.ReadFrameBytes(int(i)));
    return frames;
}

// A file that can't be opened fails the test, but the caller goes on with empty bytes.
QByteArray FileBytes(const QString& name)
{
    QFile file(name);
    EXPECT_TRUE(file.open(QIODevice::ReadOnly));
    return file.readAll();
}

// The bytes of a data set alone.
QByteArray Write(TDicomObject& object, const char* transferSyntax, DicomWriteOptions options = {})
{
    // These two override whatever the caller passes. Without new group lengths, those already in
    // the object are still written, with corrected values.
    options.newMetaGroup = false;
    options.groupLengths = false;
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    object.SaveToStreamAs(buffer, transferSyntax, options);
    return buffer.data();
}

// Pixel data whose value is made of items, as a file holds it.
std::unique_ptr<TElement> ReadFragments(const QByteArray& items)
{
    // The header is (7FE0,0010) OB with the undefined length FFFFFFFF, so a sequence delimiter has
    // to follow the items. fromHex skips the blanks.
    QByteArray bytes = QByteArray::fromHex("e07f1000 4f42 0000 ffffffff" + items + "feffdde0 00000000");
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::ReadOnly);
    DicomReadOptions options;
    // The bytes have no meta group that could name their encoding.
    options.transferSyntax = syntax::ExplicitLittleEndian;
    TDicomObject object;
    object.LoadFromStream(buffer, options);
    // Taking the element out lets it outlive the object. The tests write it when the buffer is
    // gone as well, so its value must not depend on the stream any more.
    return object.Data().Take(0);
}

}

// Each readable file is changed, dumped, written in each syntax that suits it and read back. The
// reduced dumps must agree at once; the full dumps are collected and compared with pydicom's at
// the end.
TEST(DicomWriter, KeepsRealObjectsInEveryEncoding)
{
    const QTemporaryDir folder;
    QStringList files;
    std::map<QString, QStringList> written;
    for (const QString& source : PydicomFiles() + SampleFiles()) {
        if (source.contains("/dicomdirtests/")) // many of one kind
            continue;
        TDicomObject object;
        try {
            object.LoadFromFile(source);
        } catch (const EDicomException&) {
            // A file that can't be read has nothing to write, so it is no failure here.
            continue;
        }
        // The links of a DICOMDIR are positions in its file.
        if (!object.IsComplete() || object.Data().Find(0x00041220))
            continue;
        // Letters beyond ASCII take the encoding of text through the round trip. The change has to
        // come before the content is noted, or each copy would differ from it.
        object.Data().SetString(tag::StudyDescription, "Füße");
        const auto content = Content(Dump(object));
        QStringList syntaxes = {
            syntax::ImplicitLittleEndian, syntax::ExplicitLittleEndian, syntax::ExplicitBigEndian};
        // Compressed frames are only valid under the syntax that names their compression.
        if (object.IsCompressed())
            syntaxes = {object.GetTransferSyntax()};
        for (const QString& syntax : syntaxes) {
            // The number is taken before the name is appended, so names run 0.dcm, 1.dcm and so
            // on. They must stay distinct because all files are still needed after the loop.
            files << folder.filePath(QString("%1.dcm").arg(files.size()));
            object.SaveToFileAs(files.last(), syntax);
            TDicomObject copy;
            copy.LoadFromFile(files.last());
            // Kept in full, with representations and group lengths, for the stricter comparison
            // with pydicom.
            written[files.last()] = Dump(copy);
            EXPECT_EQ(copy.GetReadError(), "");
            if (Content(written[files.last()]) != content) {
                ADD_FAILURE() << source.toStdString() << " as " << syntax.toStdString();
                for (const QString& line : Content(written[files.last()]))
                    if (!content.count(line))
                        std::cout << "  new     " << line.toStdString() << "\n";
                for (const QString& line : content)
                    if (!Content(written[files.last()]).count(line))
                        std::cout << "  lost    " << line.toStdString() << "\n";
            }
        }
    }
    const auto expected = DumpWithPydicom(files);
    for (const QString& file : files)
        EXPECT_EQ(written[file].join('\n').toStdString(), expected.at(file).join('\n').toStdString())
            << file.toStdString();
}

// The sample files have complaints of their own, so the messages about the source are collected
// first and only additional ones count as failures. Messages that disappear are fine.
TEST(DicomWriter, GivesTheValidatorNothingNewToReport)
{
    const auto validate = [](const QString& file) {
        QProcess validator;
        validator.start("dciodvfy", {file});
        EXPECT_TRUE(validator.waitForFinished());
        const QList<QByteArray> lines = validator.readAllStandardError().split('\n');
        // Empty output still splits into one empty piece, so more than one means that the
        // validator really wrote a line.
        EXPECT_GT(lines.size(), 1); // it names the kind of object at least
        return std::set<QByteArray>(lines.begin(), lines.end());
    };
    const QTemporaryDir folder;
    for (const char* name :
        {"CT_small.dcm", "MR_small_RLE.dcm", "rtplan.dcm", "test-SR.dcm", "waveform_ecg.dcm"}) {
        const auto known = validate(PydicomFile(name));
        TDicomObject object;
        object.LoadFromFile(PydicomFile(name));
        QStringList syntaxes = {
            syntax::ImplicitLittleEndian, syntax::ExplicitLittleEndian, syntax::ExplicitBigEndian};
        if (object.IsCompressed())
            syntaxes = {object.GetTransferSyntax()};
        for (const QString& syntax : syntaxes) {
            // It calls every group length outdated.
            const QString file = folder.filePath("written.dcm");
            // The first option adds no group lengths, the second also drops those that came with
            // the source.
            object.SaveToFileAs(file, syntax, {.groupLengths = false, .noGroupLengths = true});
            for (const QByteArray& line : validate(file))
                EXPECT_TRUE(known.contains(line))
                    << name << " " << syntax.toStdString() << ": " << line.constData();
        }
    }
}

// The pixel data stays in the file while that very file is replaced. After each save the object
// must find its frames in the new file, and the next round reads from what the last one wrote.
TEST(DicomWriter, ReplacesItsOwnSource)
{
    const QTemporaryDir folder;
    for (const char* name : {"MR_small.dcm", "SC_rgb_rle_2frame.dcm", "JPEG2000.dcm"}) {
        const QString file = folder.filePath(name);
        ASSERT_TRUE(QFile::copy(PydicomFile(name), file));
        TDicomObject object;
        object.LoadFromFile(file);
        const auto frames = Frames(object);
        // Without frames the comparisons below would hold for nothing.
        ASSERT_FALSE(frames.empty() || frames[0].isEmpty());

        // Big endian comes before the last syntax, so its pixels also serve as a source and have
        // to be turned back.
        const QStringList syntaxes = object.IsCompressed()
            ? QStringList(object.GetTransferSyntax())
            : QStringList{
                syntax::ImplicitLittleEndian, syntax::ExplicitBigEndian, syntax::ExplicitLittleEndian};
        for (const QString& syntax : syntaxes) {
            // The longer name moves the pixel data, so a position remembered from the old file
            // would yield wrong frames.
            object.Data().SetString(tag::PatientName, "A much longer name than before^" + syntax);
            object.SaveToFileAs(file, syntax);
            EXPECT_EQ(Frames(object), frames) << name;
            TDicomObject copy;
            copy.LoadFromFile(file);
            EXPECT_EQ(Frames(copy), frames) << name;
            EXPECT_EQ(copy.Data().GetString(tag::PatientName), object.Data().GetString(tag::PatientName));
        }
        // Shows that the frames came from the file each time and not from a copy in memory.
        EXPECT_FALSE(object.Data().Find(tag::PixelData)->IsLoaded());
    }
}

// The target is overwritten only by a save that succeeds. First the source of the pixel data
// fails, then the object itself is incomplete.
TEST(DicomWriter, LeavesTheOldFileWhenItFails)
{
    const QTemporaryDir folder;
    const QString source = folder.filePath("source.dcm");
    const QString target = folder.filePath("target.dcm");
    ASSERT_TRUE(QFile::copy(PydicomFile("MR_small.dcm"), source));
    ASSERT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), target));
    const QByteArray before = FileBytes(target);

    // The pixel data is gone, or no longer where it was.
    TDicomObject object;
    object.LoadFromFile(source);
    ASSERT_TRUE(QFile::remove(source));
    EXPECT_THROW(object.SaveToFile(target), EStreamError);
    // Now a file of the right name exists but holds another image. Its bytes must not pass for the
    // missing pixels.
    ASSERT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), source));
    EXPECT_THROW(object.SaveToFile(target), EStreamError);
    // Reading a frame reports the same trouble with an empty result where saving throws.
    EXPECT_EQ(object.ReadFrameBytes(0), QByteArray());
    EXPECT_EQ(FileBytes(target), before);

    // What could not be read of the source would be lost.
    const QString damaged = folder.filePath("damaged.dcm");
    for (const char* name : {"no_meta.dcm", "rtplan_truncated.dcm"}) {
        // QFile::copy doesn't overwrite, so the file of the previous round has to go first.
        QFile::remove(damaged);
        ASSERT_TRUE(QFile::copy(PydicomFile(name), damaged));
        // Whether loading throws or not, the object must know afterwards that it is incomplete.
        try {
            object.LoadFromFile(damaged);
        } catch (const EDicomException&) {
        }
        EXPECT_FALSE(object.IsComplete()) << name;
        EXPECT_THROW(object.SaveToFile(damaged), EDicomException) << name;
        EXPECT_EQ(FileBytes(damaged), FileBytes(PydicomFile(name))) << name;
    }
    // The object is still incomplete, but this target isn't its source, so nothing unread can be
    // lost and the save is allowed.
    object.SaveToFile(target);
    EXPECT_NE(FileBytes(target), before);
    // Just source, target and damaged: the failed saves left no partial file behind.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).size(), 3);
}

TEST(DicomWriter, BeginsFilesWithTheirMetaGroup)
{
    TDicomObject object;
    object.Data().SetString(tag::SOPInstanceUID, "1.2.3");
    object.Data().SetString(tag::PatientName, "Doe");
    QBuffer buffer;
    buffer.open(QIODevice::ReadWrite);
    object.SaveToStream(buffer);
    // A preamble of 128 zeros and the four letters make 132 bytes.
    EXPECT_EQ(buffer.data().first(132), QByteArray(128, '\0') + "DICM");

    buffer.seek(0);
    DicomReadOptions strict;
    // A strict reader makes no allowances for what the writer got wrong.
    strict.lenient = false;
    TDicomObject copy;
    copy.LoadFromStream(buffer, strict);
    EXPECT_EQ(copy.GetReadError(), "");
    QStringList values;
    for (const auto& element : copy.Data())
        values << QString::asprintf("%08X ", element->GetTag())
                + (IsTextVR(element->GetVR()) ? element->GetAsString()
                                              : QString(element->GetRawData().toHex()));
    // Group lengths count the bytes behind their own element, here in hex with the low byte first.
    // Group 0002 has 14 + 8 + 14 + 26 + 42 + 24 = 128, or 80. In the implicit encoding a header
    // takes 8 bytes, so group 0008 has 8 + 6 = 14, or 0e, and group 0010 has 8 + 4 = 12, or 0c.
    // Both include the padding.
    EXPECT_EQ(values.join('\n').toStdString(),
        "00020000 80000000\n00020001 0001\n00020002 \n00020003 1.2.3\n00020010 1.2.840.10008.1.2\n"
        "00020012 1.3.6.1.4.1.77417.20030101.5.0.0.0\n00020013 KESTRIVO_DICOM_5\n"
        "00080000 0e000000\n00080018 1.2.3\n00100000 0c000000\n00100010 Doe ");
}

TEST(DicomWriter, LaysOutValues)
{
    struct Case
    {
        const char* what;
        const char* syntax;
        // Called when the case has its turn, so each object gets an element of its own to keep.
        std::function<std::unique_ptr<TElement>()> make;
        const char* bytes;
    };
    const auto text = [](DicomTag tag, const char* value) {
        // Captured by value, because the function returned here outlives the parameters.
        return [=] { return TElement::CreateFromString(tag, value); };
    };
    const auto data = [](DicomTag tag, VR vr, QByteArray bytes) {
        return [=] { return TElement::CreateFromData(tag, bytes, vr); };
    };
    const auto sequence = [](DicomTag tag, int items) {
        return [=] {
            auto element = TElement::CreateFromSequence(tag, std::make_unique<TSequence>());
            // Each item holds one number: 8 bytes of header and 2 of value give the item length
            // 0a, and 8 more for the item's header give the sequence length 12.
            for (int i = 0; i < items; ++i)
                element->GetSequence()->Add().SetInt(tag::Rows, 3);
            return element;
        };
    };
    // Little endian turns the tag (0008,0018) into 08001800. Big endian turns values by their
    // unit: US "ab" becomes 6261, AT "abcd" becomes 62616463 as two numbers, while UN and OB stay
    // as they are. Implicit encoding has no room for a representation, so the private sequence,
    // even when empty, needs the undefined length to be recognised.
    const Case cases[] = {
        {"a UID gets a zero", syntax::ExplicitLittleEndian, text(tag::SOPInstanceUID, "1.2.3"),
            "08001800 5549 0600 312e322e3300"},
        {"a text gets a blank", syntax::ExplicitLittleEndian, text(tag::PatientName, "Doe"),
            "10001000 504e 0400 446f6520"},
        {"a useless blank goes", syntax::ExplicitLittleEndian, text(tag::PatientName, "Do "),
            "10001000 504e 0200 446f"},
        {"bytes get a zero", syntax::ExplicitLittleEndian, data(0x00091001, VR::OB, "abc"),
            "09000110 4f42 0000 04000000 61626300"},
        {"numbers are turned round", syntax::ExplicitBigEndian, data(tag::Rows, VR::US, "ab"),
            "00280010 5553 0002 6261"},
        {"tags are two numbers", syntax::ExplicitBigEndian, data(0x00280009, VR::AT, "abcd"),
            "00280009 4154 0004 62616463"},
        {"unknown values stay", syntax::ExplicitBigEndian, data(0x00091001, VR::UN, "abcd"),
            "00091001 554e 0000 00000004 61626364"},
        {"an empty sequence", syntax::ExplicitLittleEndian, sequence(0x00081140, 0),
            "08004011 5351 0000 00000000"},
        {"an item", syntax::ImplicitLittleEndian, sequence(0x00081140, 1),
            "08004011 12000000 feff00e0 0a000000 28001000 02000000 0300"},
        {"a sequence that only its form shows", syntax::ImplicitLittleEndian, sequence(0x00091001, 0),
            "09000110 ffffffff feffdde0 00000000"},
        {"fragments", syntax::ExplicitLittleEndian,
            [] { return ReadFragments("feff00e0 00000000 feff00e0 02000000 6162 feff00e0 02000000 6364"); },
            "e07f1000 4f42 0000 ffffffff feff00e0 00000000 feff00e0 02000000 6162 feff00e0 02000000 6364"
            "feffdde0 00000000"},
        {"a fragment of odd length gets nothing that its header doesn't count", syntax::ExplicitLittleEndian,
            [] { return ReadFragments("feff00e0 00000000 feff00e0 01000000 61"); },
            "e07f1000 4f42 0000 ffffffff feff00e0 00000000 feff00e0 01000000 61 feffdde0 00000000"},
        {"pixels in place of their fragments", syntax::ExplicitLittleEndian,
            [] {
                auto element = ReadFragments("feff00e0 00000000 feff00e0 02000000 6162");
                // A plain value replaces the fragments, so the element gets a defined length and
                // loses items and delimiter.
                element->SetRawData("ab");
                return element;
            },
            "e07f1000 4f42 0000 02000000 6162"},
        {"fragments between numbers turned round", syntax::ExplicitBigEndian,
            [] { return ReadFragments("feff00e0 04000000 00000000 feff00e0 02000000 6162"); },
            "7fe00010 4f42 0000 ffffffff fffee000 00000004 00000000 fffee000 00000002 6162 fffee0dd "
            "00000000"},
    };
    for (const Case& c : cases) {
        TDicomObject object;
        const TElement& element = object.Data().Add(c.make());
        // Padding and turning bytes must happen on the way out and leave the element in memory as
        // it was.
        const QByteArray before = element.GetRawData();
        EXPECT_EQ(Write(object, c.syntax).toHex(), QByteArray::fromHex(c.bytes).toHex()) << c.what;
        EXPECT_EQ(element.GetRawData(), before) << c.what;
    }
}

// One object is written four times, so no write may change the length forms that it remembers from
// reading.
TEST(DicomWriter, KeepsOrChoosesTheFormOfLengths)
{
    // A sequence with an item, both of undefined length, behind a wrong group length.
    const QByteArray undefined = QByteArray::fromHex("08000000554c040063000000 0800401153510000ffffffff "
                                                     "feff00e0ffffffff 2800100055530200 0300 feff0de000000000"
                                                     "feffdde000000000");
    // The number takes 10 bytes (0a), with the item header 18 (12), with the sequence header of 12
    // bytes 30 (1e), which is the group length.
    const QByteArray defined = QByteArray::fromHex(
        "08000000554c04001e000000 0800401153510000 12000000 feff00e0 0a000000 2800100055530200 0300");
    QBuffer buffer;
    buffer.setData(undefined);
    buffer.open(QIODevice::ReadOnly);
    TDicomObject object;
    object.LoadFromStream(buffer);

    QByteArray corrected = undefined;
    // Byte 8 is the low byte of the group length, behind 4 bytes of tag, 2 of representation and 2
    // of length. The element takes 12 of the 58 bytes, which leaves 46, or 2e, in place of 63.
    corrected[8] = char(undefined.size() - 12);
    EXPECT_EQ(
        Write(object, syntax::ExplicitLittleEndian, {.keepLengthForms = true}).toHex(), corrected.toHex());
    EXPECT_EQ(Write(object, syntax::ExplicitLittleEndian,
                  {.undefinedSequenceLengths = true, .undefinedItemLengths = true})
                  .toHex(),
        corrected.toHex());
    EXPECT_EQ(Write(object, syntax::ExplicitLittleEndian).toHex(), defined.toHex());
    // The group length is the first element and takes 12 bytes; the rest must not change without
    // it.
    EXPECT_EQ(Write(object, syntax::ExplicitLittleEndian, {.noGroupLengths = true}).toHex(),
        defined.sliced(12).toHex());
}

TEST(DicomWriter, ValuesBeyondTheirLengthFieldSurvive)
{
    // 20000 times 5 bytes and 2 more make 100002, while explicit encodings give DS a length field
    // of 16 bits, which ends at 65535. The length is even, so no padding blurs the comparison.
    const QByteArray contour = QByteArray("12.5\\").repeated(20000) + "12";
    for (const char* syntax : {syntax::ExplicitLittleEndian, syntax::ExplicitBigEndian}) {
        TDicomObject object;
        object.Data().Add(TElement::CreateFromData(0x30060050, contour));
        object.Data().SetInt(0x30060046, 5);
        QBuffer buffer;
        buffer.open(QIODevice::ReadWrite);
        object.SaveToStreamAs(buffer, syntax);
        buffer.seek(0);
        TDicomObject copy;
        copy.LoadFromStream(buffer);
        EXPECT_EQ(copy.Data().GetInt(0x30060046), 5);
        EXPECT_EQ(copy.Data().Find(0x30060050)->GetRawData(), contour);
        // However the length was accommodated, the reader must arrive at the proper representation
        // again.
        EXPECT_EQ(copy.Data().Find(0x30060050)->GetVR(), VR::DS);
    }
}
