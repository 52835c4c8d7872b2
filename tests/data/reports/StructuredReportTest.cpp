/*
 * Writes structured reports with a pydicom script, reads them into an SRDocument and checks the
 * page made from it. Write takes the content as Python source, Read loads the file and passes its
 * data to ReadReport, and PageText reduces the HTML to plain text. Beyond good reports, the tests
 * feed in broken references, files cut short and random bytes: a gap has to show in isIncomplete,
 * and whatever loads has to give a page. Python with pydicom is needed to run them.
 */
#include "data/reports/StructuredReport.h"

#include "data/reports/ReportPage.h"
#include "foundation/dicom/DicomObject.h"
#include "support/TestFiles.h"

#include <QBuffer>
#include <QTextDocument>

#include <gtest/gtest.h>

#include <random>

namespace {

// Writes a report with every kind of value, and some that refer to others, in the given character set.
constexpr char kWriteReport[] = R"(
import sys
from pydicom.dataset import Dataset, FileMetaDataset
from pydicom.sequence import Sequence
from pydicom.uid import ExplicitVRLittleEndian, generate_uid

def code(value, meaning, scheme='DCM'):
    d = Dataset(); d.CodeValue = value; d.CodingSchemeDesignator = scheme; d.CodeMeaning = meaning
    return Sequence([d])
def item(relation, kind, name, children=(), **values):
    d = Dataset(); d.RelationshipType = relation
    if kind: d.ValueType = kind
    if name: d.ConceptNameCodeSequence = code('1', name)
    for key, value in values.items(): setattr(d, key, value)
    if children: d.ContentSequence = Sequence(children)
    return d
def part(**values):
    d = Dataset()
    for key, value in values.items(): setattr(d, key, value)
    return Sequence([d])
def container(name, *children): return item('CONTAINS', 'CONTAINER', name, children, ContinuityOfContent='SEPARATE')
def text(value, name='Finding', *children): return item('CONTAINS', 'TEXT', name, children, TextValue=value)

def write(file, charset, name, content, undefined=False):
    d = container('Report', *content); del d.RelationshipType
    d.SpecificCharacterSet = charset; d.PatientName = name; d.PatientSex = 'F'; d.PatientID = 'P<1>'
    d.SOPClassUID = '1.2.840.10008.5.1.4.1.1.88.33'; d.SOPInstanceUID = generate_uid()
    d.StudyInstanceUID = d.SeriesInstanceUID = generate_uid()
    d.Modality = 'SR'; d.CompletionFlag = '<b>COMPLETE'; d.VerificationFlag = 'UNVERIFIED'
    d.file_meta = FileMetaDataset(); d.file_meta.TransferSyntaxUID = ExplicitVRLittleEndian
    d.file_meta.MediaStorageSOPClassUID = d.SOPClassUID; d.file_meta.MediaStorageSOPInstanceUID = d.SOPInstanceUID
    d.is_little_endian = True; d.is_implicit_VR = False
    def mark(d):
        for e in d:
            if e.VR == 'SQ':
                e.is_undefined_length = undefined
                for i in e.value: i.is_undefined_length_sequence_item = undefined; mark(i)
    mark(d)
    d.save_as(file, write_like_original=False)
)";

// content is a comma-separated list of Python expressions built from the script's helpers; empty
// content leaves a report with a title alone. charset may name several sets, separated by commas.
// undefinedLengths writes the sequences with end marks in place of byte counts.
void Write(const QString& file, const QString& charset, const QString& name, const QString& content,
    bool undefinedLengths = false)
{
    // arg with two values replaces both marks in one pass, so a %1 or %2 within content stays as
    // it is. The other values travel as arguments and need no quoting for Python.
    RunPython(QString(kWriteReport)
            + QStringLiteral("write(sys.argv[1], sys.argv[2].split(','), sys.argv[3], [%1], %2)")
                  .arg(content, undefinedLengths ? QStringLiteral("True") : QStringLiteral("False")),
        {file, charset, name});
}

SRDocument Read(const QString& file)
{
    TDicomObject object;
    object.LoadFromFile(file);
    // A file cut short can still yield readable elements, so IsComplete() goes along.
    return ReadReport(object.Data(), object.IsComplete());
}

// As the user sees it, in one line.
QString PageText(const SRDocument& document)
{
    QTextDocument page;
    // simplified() turns line breaks and runs of blanks into one blank, which lets the expected
    // texts run across paragraphs.
    page.setHtml(RenderHTML(document));
    return page.toPlainText().simplified();
}

class StructuredReport : public testing::Test
{
protected:
    QTemporaryDir m_folder;
    // Has to come after m_folder, as members are initialised in the order of their declaration.
    const QString m_file = m_folder.filePath("report.dcm");
};

}

TEST_F(StructuredReport, ShowsEveryKindOfValue)
{
    struct Case
    {
        const char* item;
        const char* text;
    };
    // The order matters: the checks below count on Language and Finding standing first and on
    // Outline at index 10. For dates and times just the label is compared. In a CONTINUOUS
    // container text and codes run together without names, as in "The nodule has grown", while
    // numbers keep theirs, as in "Largest current: 560 mA".
    const Case cases[] = {
        {"item('HAS CONCEPT MOD', 'CODE', 'Language', ConceptCodeSequence=code('en', 'English', 'RFC5646'))",
            "Concept Modifier: Language = English (en, RFC5646)"},
        {"text('3 < 4 &\\r\\n\"5\"')", "Finding: 3 < 4 & \"5\""},
        {"item('CONTAINS', 'CODE', 'Site', ConceptCodeSequence=code('T-1', 'Head', 'SRT'))",
            "Site: Head (T-1, SRT)"},
        {"item('CONTAINS', 'NUM', 'Length', MeasuredValueSequence=part(NumericValue='12.5', "
         "MeasurementUnitsCodeSequence=code('mm', 'millimeter', 'UCUM')))",
            "Length: 12.5 mm"},
        {"item('CONTAINS', 'NUM', 'Failed', MeasuredValueSequence=Sequence())", "Failed: empty"},
        {"item('CONTAINS', 'DATETIME', 'Begun', DateTime='20240302120500+0100')", "Begun: "},
        {"item('CONTAINS', 'DATE', 'Day', Date='20240302')", "Day: "},
        {"item('CONTAINS', 'TIME', 'Hour', Time='1205')", "Hour: "},
        {"item('CONTAINS', 'UIDREF', 'Device', UID='1.2.3')", "Device: 1.2.3"},
        {"item('CONTAINS', 'PNAME', 'Reader', PersonName='ROE^JANE')", "Reader: Roe, Jane"},
        {"item('CONTAINS', 'SCOORD', 'Outline', [item('SELECTED FROM', 'IMAGE', None, "
         "ReferencedSOPSequence=part(ReferencedSOPClassUID='1.2.840.10008.5.1.4.1.1.2', "
         "ReferencedSOPInstanceUID='1.5'))], GraphicType='POLYLINE', GraphicData=[1.5, 2, 3, 4])",
            "Outline: Polyline Selected from: Image = CT image"},
        {"item('CONTAINS', 'TCOORD', 'Beats', TemporalRangeType='SEGMENT', ReferencedSamplePositions=[1, 9])",
            "Beats: Segment"},
        {"item('CONTAINS', 'COMPOSITE', 'Dose', ReferencedSOPSequence=part("
         "ReferencedSOPClassUID='1.2.840.10008.5.1.4.1.1.481.2', ReferencedSOPInstanceUID='1.6'))",
            "Dose: RT Dose Storage SOP Class"},
        {"item('CONTAINS', 'WAVEFORM', 'ECG', ReferencedSOPSequence=part("
         "ReferencedSOPClassUID='1.2.840.10008.5.1.4.1.1.9.1.1', ReferencedSOPInstanceUID='1.7'))",
            "ECG: 12-lead ECG Waveform Storage SOP Class"},
        {"container('Chapter', text('deep'))", "Chapter Finding: deep"},
        {"text('because', 'Reason', item('INFERRED FROM', None, None, ReferencedContentItemIdentifier=[1, 2]))",
            "Reason: because Inferred from: Content Item by-reference"},
        {"item('CONTAINS', 'CODE', 'Sites', ConceptCodeSequence=Sequence([*code('T-1', 'Head', 'SRT'), *code('T-2', 'Neck', "
         "'SRT')]))",
            "Sites: Head (T-1, SRT), Neck (T-2, SRT)"},
        {"item('CONTAINS', 'IMAGE', 'Never stored')", "Never stored: empty"},
        {"item('CONTAINS', 'CODE', 'Not chosen', ConceptCodeSequence=Sequence())", "Not chosen: empty"},
        {"item('CONTAINS', 'CONTAINER', 'Source', [item('HAS OBS CONTEXT', 'TEXT', 'Tracking', TextValue='7'), "
         "item('CONTAINS', 'NUM', 'Largest current', MeasuredValueSequence=part(NumericValue='560', "
         "MeasurementUnitsCodeSequence=code('mA', 'mA', 'UCUM')))], ContinuityOfContent='CONTINUOUS')",
            "Largest current: 560 mA"},
        {"item('CONTAINS', 'CONTAINER', 'Totals', [text('none', 'Remark'), "
         "*[item('CONTAINS', 'NUM', name, MeasuredValueSequence=part(NumericValue=value, "
         "MeasurementUnitsCodeSequence=code(unit, unit, 'UCUM'))) for name, value, unit in "
         "(('Dose Area', '126.596', 'dGy.cm2'), ('Dose', '30.573', 'mGy'))]], ContinuityOfContent='CONTINUOUS')",
            "Dose Area: 126.596 dGy.cm2 Dose: 30.573 mGy"},
        {"item('CONTAINS', 'CONTAINER', 'Story', [text('The nodule has'), item('CONTAINS', 'CODE', 'Size', "
         "ConceptCodeSequence=code('1', 'grown'))], ContinuityOfContent='CONTINUOUS')",
            "The nodule has grown"},
    };
    QStringList items;
    for (const Case& c : cases)
        items << QString::fromUtf8(c.item);
    Write(m_file, "ISO_IR 100", "ROE^JANE", items.join(", "));
    const SRDocument document = Read(m_file);
    EXPECT_FALSE(document.isIncomplete);
    const QString text = PageText(document);
    for (const Case& c : cases)
        EXPECT_TRUE(text.contains(QString::fromUtf8(c.text))) << c.text << " in " << text.toStdString();
    // The script puts markup characters into patient ID and completion flag. Unescaped, "<b>"
    // would be taken as a tag and be missing from the plain text.
    EXPECT_TRUE(text.contains("Roe, Jane (female, #P<1>)")) << "escaped everywhere";
    EXPECT_TRUE(text.contains("<b>COMPLETE"));
    const QString page = RenderHTML(document);
    // The reference [1, 2] names the root's second child, the Finding with "3 < 4". Counting the
    // root first and Language second, that is item 3.
    EXPECT_TRUE(page.contains("<a name=\"content_item_3\">")) << "where the link leads";
    EXPECT_TRUE(page.contains("href=\"#content_item_3\""));
    // Children count from 0, so 10 is Outline; its four numbers make the two points (1.5, 2) and
    // (3, 4). ASSERT stops the test before points[0] is read from an empty list.
    ASSERT_EQ(document.root.children[10].points.size(), 2);
    EXPECT_EQ(document.root.children[10].points[0], QPointF(1.5, 2));
}

TEST_F(StructuredReport, ReadsTheTextsOfAllLanguages)
{
    struct Case
    {
        const char* charset;
        const char* name;
        const char* text;
    };
    // One set alone, then a first set with a second one to switch to by escape sequences, then
    // UTF-8 with several scripts in one text.
    const Case cases[] = {{"ISO_IR 126", "Διονυσιος", "Κάταγμα"},
        {"ISO_IR 100,ISO 2022 IR 87", "Yamada^Tarou=山田^太郎", "骨折"},
        {"ISO_IR 192", "Müller^Ümit", "骨折 ≤ 3 mm², Κάταγμα"}};
    for (const Case& c : cases) {
        const QString text = QString::fromUtf8(c.text);
        Write(m_file, c.charset, QString::fromUtf8(c.name), QStringLiteral("text('%1')").arg(text));
        const QString page = PageText(Read(m_file));
        EXPECT_TRUE(page.contains(text)) << page.toStdString();
        // Looks for the family name of the last group: "Yamada^Tarou=山田^太郎" gives 山田. A name
        // without separators is taken whole.
        EXPECT_TRUE(page.contains(QString::fromUtf8(c.name).section('=', -1).section('^', 0, 0)))
            << page.toStdString();
    }
}

TEST_F(StructuredReport, SaysThatSomethingIsMissing)
{
    // [1, 2] in the first case is the referring item itself, [1, 1] in the second its own parent,
    // and [1, 7, 1] leads nowhere. The rest are an unknown value type and coordinates that are no
    // number or out of range.
    const char* const damaged[] = {
        "text('x'), item('CONTAINS', None, None, ReferencedContentItemIdentifier=[1, 2])", // itself
        "text('x', 'y', item('INFERRED FROM', None, None, ReferencedContentItemIdentifier=[1, 1]))",
        "item('CONTAINS', None, None, ReferencedContentItemIdentifier=[1, 7, 1])",
        "item('CONTAINS', 'HOLOGRAM', 'New')",
        "item('CONTAINS', 'SCOORD', 'No number', GraphicType='POLYLINE', GraphicData=[float('nan'), 2, 3, 4])",
        "item('CONTAINS', 'SCOORD', 'Far away', GraphicType='POLYLINE', GraphicData=[1, 2, 1e15, 4])",
    };
    for (const char* content : damaged) {
        Write(m_file, "ISO_IR 100", "A", QString::fromUtf8(content));
        EXPECT_TRUE(Read(m_file).isIncomplete) << content;
    }

    Write(m_file, "ISO_IR 100", "A", {});
    EXPECT_FALSE(Read(m_file).isIncomplete) << "nothing but a title";

    // Cut off at any place.
    for (const bool undefinedLengths : {false, true}) {
        Write(m_file, "ISO_IR 100", "A", "container('B', text('c')), text('d')", undefinedLengths);
        QFile file(m_file);
        ASSERT_TRUE(file.open(QFile::ReadOnly));
        const QByteArray whole = file.readAll();
        EXPECT_FALSE(Read(m_file).isIncomplete);
        // The same UID stands in the file meta information near the start; searching from byte 300
        // passes that one and finds the SOP class in the data set.
        const auto begin = whole.indexOf("1.2.840.10008.5.1.4.1.1.88.33", 300);
        ASSERT_GT(begin, 0);
        // The bytes are the tag (0040,A730) of the content sequence in little endian. The length 4
        // is needed because the second byte is zero and would end the string.
        const auto content =
            whole.indexOf(QByteArray("\x40\x00\x30\xA7", 4), begin); // cut here it is a report without any
        // The UID has 29 characters and one byte of padding, so the first cut falls right behind
        // its value. From there each length up to one byte short of the whole is tried.
        for (auto size = begin + 30; size < whole.size(); ++size) {
            if (size == content)
                continue;
            QBuffer part;
            part.setData(whole.first(size));
            part.open(QBuffer::ReadOnly);
            TDicomObject object;
            // Must not throw: a file cut short still loads, and the loss has to show in
            // isIncomplete.
            object.LoadFromStream(part);
            EXPECT_TRUE(ReadReport(object.Data(), object.IsComplete()).isIncomplete)
                << size << " of " << whole.size() << (undefinedLengths ? " without lengths" : "");
        }
    }
}

// Whatever the bytes say: a page, and no crash.
TEST_F(StructuredReport, SurvivesRandomBytes)
{
    Write(m_file, "ISO_IR 100", "A", "container('B', text('c')), text('d', 'e', text('f'))");
    QFile file(m_file);
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    const QByteArray whole = file.readAll();
    // A fixed seed makes the run repeatable, so a failure can be looked at again.
    std::mt19937 random(44);
    for (int i = 0; i < 2000; ++i) {
        QByteArray bytes = whole;
        // Each round changes up to four bytes of a fresh copy. Going from position 400 leaves the
        // start of the file as written.
        for (int k = 0; k < 4; ++k)
            bytes[std::uniform_int_distribution<qsizetype>(400, bytes.size() - 1)(random)] =
                static_cast<char>(random());
        QBuffer buffer(&bytes);
        buffer.open(QBuffer::ReadOnly);
        TDicomObject object;
        // Loading may refuse the bytes with EDicomException, and the round then ends without a
        // check. An exception of another type, or one from reading or rendering, fails the test.
        try {
            object.LoadFromStream(buffer);
        } catch (const EDicomException&) {
            continue;
        }
        EXPECT_TRUE(RenderHTML(ReadReport(object.Data(), object.IsComplete())).endsWith("</html>\n"));
    }
}
