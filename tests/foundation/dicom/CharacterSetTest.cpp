/*
 * Checks how texts turn into the bytes of a DICOM character set and back, with pydicom as a second
 * reader and writer. The names in the table are encoded here, go through a single Python run, and
 * come back both as text and as the bytes that pydicom would write. Fixed bytes cover what pydicom
 * can't confirm, and further tests cover what is refused. The last test follows one dataset
 * through several changes of its set, so its steps depend on their order.
 */
#include "foundation/dicom/CharacterSet.h"
#include "foundation/dicom/Dataset.h"
#include "support/TestFiles.h"

#include <gtest/gtest.h>

namespace {

struct Case
{
    const char* set;
    const char* text;
};

// A backslash separates the values of the set. One that begins with a backslash has an empty first
// value: the text starts in the default repertoire and reaches the other sets by escape sequences.
const Case kCases[] = {
    {"ISO_IR 100", "Müller^Jürgen"},
    {"ISO_IR 101", "Dvořák^Antonín"},
    {"ISO_IR 126", "Διονυσιος"},
    {"ISO_IR 127", "قباني^لنزار"},
    {"ISO_IR 138", "שרון^דבורה"},
    {"ISO_IR 144", "Люкceмбypг"},
    {"ISO_IR 148", "Çavuşoğlu^Şükrü"},
    {"ISO_IR 166", "นามสกุล"},
    {"ISO_IR 13", "ﾔﾏﾀﾞ^ﾀﾛｳ"},
    {"ISO_IR 192", "Wang^XiaoDong=王^小东"},
    {"GB18030", "Wang^XiaoDong=王^小东"},
    {"GBK", "王^小东"},
    {"\\ISO 2022 IR 87", "Yamada^Tarou=山田^太郎=やまだ^たろう"},
    {"ISO 2022 IR 13\\ISO 2022 IR 87", "ﾔﾏﾀﾞ^ﾀﾛｳ=山田^太郎=やまだ^たろう"},
    {"\\ISO 2022 IR 149", "Hong^Gildong=洪^吉洞=홍^길동"},
    {"ISO 2022 IR 100\\ISO 2022 IR 144", "Müller^Люкceмбypг"},
};

// Of each line "set|hex bytes": what pydicom reads, and the bytes that it would write.
const char kPydicom[] = R"(
import sys, pydicom.charset as c
for line in sys.argv[1:]:
    name, data = line.split('|')
    encodings = c.convert_encodings(name.split('\\'))
    text = c.decode_bytes(bytes.fromhex(data), encodings, {'^', '=', '\\'})
    parts = [b'^'.join(c.encode_string(p, encodings) for p in g.split('^')) for g in text.split('=')]
    print(text.encode().hex(), b'='.join(parts).hex())
)";

}

TEST(CharacterSet, ReadsAndWritesLikePydicom)
{
    QStringList lines;
    for (const Case& c : kCases) {
        const auto bytes = EncodeDicomText(QString(c.text), c.set);
        ASSERT_TRUE(bytes) << c.set;
        // Neither a set's name nor hexadecimal digits contain '|', so the script can split the
        // line there.
        lines << QString("%1|%2").arg(c.set, bytes->toHex().constData());
    }
    const QList<QByteArray> answers = RunPython(kPydicom, lines).split('\n');
    // The output ends with a line feed, which leaves one empty part behind the last answer: 16
    // cases make 17 parts. A script that stops early fails here, before the loop reads beyond the
    // list.
    ASSERT_EQ(answers.size(), qsizetype(std::size(kCases)) + 1);
    for (std::size_t i = 0; i < std::size(kCases); ++i) {
        const QList<QByteArray> answer = answers[i].split(' ');
        EXPECT_EQ(QByteArray::fromHex(answer[0]), kCases[i].text) << kCases[i].set;
        // The bytes written by pydicom are decoded, not compared with ours, so both writers may
        // place their escapes differently as long as the text is the same.
        EXPECT_EQ(DecodeDicomText(QByteArray::fromHex(answer[1]), kCases[i].set), kCases[i].text)
            << kCases[i].set;
    }
}

TEST(CharacterSet, KnowsEscapesThatPydicomLacks)
{
    const QString name = "Zhang^XiaoDong=张^小东";
    // The '^' ends the reach of an escape, so ESC $ ) A stands again before the second part of the
    // name.
    const QByteArray bytes = "Zhang^XiaoDong=\x1B$)A\xD5\xC5^\x1B$)A\xD0\xA1\xB6\xAB";
    EXPECT_EQ(EncodeDicomText(name, "\\ISO 2022 IR 58"), bytes);
    EXPECT_EQ(DecodeDicomText(bytes, "\\ISO 2022 IR 58"), name);

    // Without the blank first set, as some writers name it.
    const QByteArray japanese = "Yamada^Tarou=\x1B$B;3ED\x1B(B^\x1B$BB@O:\x1B(B";
    // ESC $ B starts the two-byte characters and ESC ( B goes back to ASCII, before the '^' and at
    // the end of the text.
    EXPECT_EQ(DecodeDicomText(japanese, "ISO 2022 IR 87"), "Yamada^Tarou=山田^太郎");
    EXPECT_EQ(EncodeDicomText(u"Yamada^Tarou=山田^太郎", "ISO 2022 IR 87"), japanese);
}

TEST(CharacterSet, RefusesWhatItLacks)
{
    // A character that none of the named sets holds makes the whole result empty; nothing is
    // replaced by a question mark.
    EXPECT_FALSE(EncodeDicomText(u"Müller", ""));
    EXPECT_FALSE(EncodeDicomText(u"Дюк", "ISO_IR 100"));
    EXPECT_FALSE(EncodeDicomText(u"山田", "ISO_IR 13"));
    EXPECT_FALSE(EncodeDicomText(u"ő", "\\ISO 2022 IR 149\\ISO 2022 IR 100"));
    // Reading is more generous than writing: with no set named, the byte FC becomes "ü", though
    // the same text was refused above.
    EXPECT_EQ(DecodeDicomText("M\xFCller", ""), "Müller"); // old files without a named set
    // FC can't begin a character in UTF-8, so the replacement character takes its place and the
    // letters after it survive.
    EXPECT_EQ(DecodeDicomText("M\xFCller", "ISO_IR 192"), "M\uFFFDller");
}

TEST(CharacterSet, TextsFollowTheirDataset)
{
    TDataset dataset;
    dataset.SetString(tag::SpecificCharacterSet, "ISO_IR 100");
    dataset.SetString(tag::PatientName, "Müller");
    dataset.MakeSequence(tag::ReferencedImageSequence).Add().SetString(tag::StudyDescription, "Schädel");
    // One byte for "ü" shows that the value is held in Latin-1; in UTF-8 it would take two.
    EXPECT_EQ(dataset.Find(tag::PatientName)->GetRawData(), "M\xFCller");

    // An element that moves to an object with another set takes that set.
    TDataset utf8;
    utf8.SetString(tag::SpecificCharacterSet, "ISO_IR 192");
    utf8.Put(dataset.Find(tag::PatientName)->Clone());
    utf8.Put(dataset.Find(tag::ReferencedImageSequence)->Clone());
    EXPECT_EQ(utf8.Find(tag::PatientName)->GetRawData(), "Müller");
    EXPECT_EQ(
        utf8.GetSequence(tag::ReferencedImageSequence)->GetItem(0).Find(tag::StudyDescription)->GetRawData(),
        "Schädel");

    // A text beyond the set turns the whole object to UTF-8, the texts of its items included.
    dataset.GetSequence(tag::ReferencedImageSequence)->GetItem(0).SetString(tag::SeriesDescription, "голова");
    EXPECT_EQ(dataset.GetString(tag::SpecificCharacterSet), "ISO_IR 192");
    EXPECT_EQ(dataset.Find(tag::PatientName)->GetRawData(), "Müller");
    // The reference is used again after the next change of the set, so that change must leave the
    // item in its place.
    const TDataset& item = dataset.GetSequence(tag::ReferencedImageSequence)->GetItem(0);
    EXPECT_EQ(item.GetString(tag::StudyDescription), "Schädel");
    EXPECT_EQ(item.GetString(tag::SeriesDescription), "голова");

    // Naming a set that can't hold the texts there are changes nothing.
    dataset.SetString(tag::SpecificCharacterSet, "ISO_IR 100");
    EXPECT_EQ(dataset.GetString(tag::SpecificCharacterSet), "ISO_IR 192");
    EXPECT_EQ(item.GetString(tag::SeriesDescription), "голова");

    // Emptied element by element, the texts stay readable.
    const auto set = dataset.Take(0);
    // Take(0) removed the character set itself: (0008,0005) is the lowest tag in this dataset.
    EXPECT_EQ(dataset.GetString(tag::PatientName), "Müller");
}
