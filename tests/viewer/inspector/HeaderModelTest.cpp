/*
 * Compares the tree of DICOM elements shown to the user with what pydicom reads from the same
 * files, and checks how single elements are described and how the table reacts to the mouse. One
 * script makes an image with nested and private elements, another lists a file as lines of depth,
 * tag, representation and value. ListRows walks the model and writes its rows in that same form,
 * so the two can be compared as text.
 */
#include "viewer/inspector/HeaderInspector.h"

#include "data/items/DicomDataFactory.h"
#include "foundation/dicom/Dataset.h"
#include "support/TestFiles.h"

#include <QTest>

#include <gtest/gtest.h>

namespace {

// Every element of the file and of all items in it, as pydicom reads them.
const char kListElements[] = R"(
import pydicom, sys
NUMBERS = ('US', 'SS', 'UL', 'SL')
TEXTS = ('AE', 'AS', 'CS', 'DA', 'DS', 'IS', 'LO', 'LT', 'PN', 'SH', 'ST', 'TM', 'UI', 'UT')
def text(e):
    if e.VR not in NUMBERS + TEXTS: return '-'
    values = e.value if e.VM > 1 else [e.value] if e.VM and e.value is not None else []
    return '\\'.join(str(v if e.VR == 'PN' else getattr(v, 'original_string', v)).strip() for v in values)
def show(data, depth):
    for e in data:
        value = '-' if e.VR == 'SQ' else text(e)
        print(depth, '(%04X,%04X)' % (e.tag.group, e.tag.elem), e.VR, ' '.join(value.split()), sep='|')
        if e.VR == 'SQ':
            for item in e.value: show(item, depth + 1)
sys.stdout.reconfigure(encoding='utf-8')
ds = pydicom.dcmread(sys.argv[1])
show(ds.file_meta, 0)
show(ds, 0)
)";

// Nested sequences, private elements, and items with character sets of their own.
const char kMakeImage[] = R"(
import pydicom, sys
from pydicom.data import get_testdata_file
from pydicom.dataset import Dataset
from pydicom.sequence import Sequence
ds = pydicom.dcmread(get_testdata_file('CT_small.dcm'))
ds.SpecificCharacterSet = ['', 'ISO 2022 IR 87']
ds.PatientName = 'Yamada^Tarou=山田^太郎=やまだ^たろう'
block = ds.private_block(0x0011, 'ACME 1.0', create=True)
block.add_new(1, 'LO', 'private')
block.add_new(2, 'US', [1, 2, 3])
frames = []
for number in range(3):
    position, frame = Dataset(), Dataset()
    position.ImagePositionPatient = [0, 0, number]
    frame.PlanePositionSequence = Sequence([position])
    frame.SpecificCharacterSet = 'ISO_IR 144'
    frame.StudyDescription = 'Люкceмбypг %d' % number
    frames.append(frame)
ds.PerFrameFunctionalGroupsSequence = Sequence(frames)
ds.save_as(sys.argv[1])
)";

// Appends the rows below parent and, after each row, those below it, as the listing script does.
// Depth counts the sequences around an element.
void ListRows(THeaderModel& model, const QModelIndex& parent, int depth, QStringList& lines)
{
    // Children are read only on demand, so without this call rowCount would not count them.
    model.fetchMore(parent);
    for (int row = 0; row < model.rowCount(parent); ++row) {
        const auto text = [&](int column) {
            // Runs of white space become one blank, as the script does with split and join.
            return model.index(row, column, parent).data(Qt::EditRole).toString().simplified();
        };
        const QString vr = text(THeaderModel::Representation);
        // These are the NUMBERS and TEXTS of the script. Any other representation is written as a
        // dash on both sides, so the two lists have to change together.
        const bool isCompared = QStringList{"US", "SS", "UL", "SL", "AE", "AS", "CS", "DA", "DS", "IS", "LO",
            "LT", "PN", "SH", "ST", "TM", "UI", "UT"}
                                    .contains(vr);
        // Each value may be padded by itself, and the script strips them one by one too.
        QStringList values;
        for (const QString& value : text(THeaderModel::Value).split('\\'))
            values << value.trimmed();
        lines << QStringList{QString::number(depth), text(THeaderModel::Tag), vr,
            isCompared ? values.join('\\') : QStringLiteral("-")}
                     .join('|');
        // Children hang on the first column of a row, whichever column is looked at.
        ListRows(model, model.index(row, 0, parent), depth + 1, lines);
    }
}

std::shared_ptr<IDataItem> LoadItem(const QString& file)
{
    return TDicomDataFactory().CreateItem({.fileName = file});
}

}

TEST(HeaderModel, ShowsWhatPydicomReadsAndFindsPlacesAgain)
{
    const QTemporaryDir folder;
    const QString made = folder.filePath("made.dcm");
    RunPython(kMakeImage, {made});
    THeaderModel model(nullptr);
    for (const QString& file : {made, PydicomFile("reportsi.dcm"), PydicomFile("MR_small.dcm")}) {
        SCOPED_TRACE(file.toStdString());
        model.SetItem(LoadItem(file));
        QStringList lines;
        ListRows(model, {}, 0, lines);
        const QStringList expected =
            QString::fromUtf8(RunPython(kListElements, {file})).split('\n', Qt::SkipEmptyParts);
        // Without this, a script that printed next to nothing would let the loop below pass.
        EXPECT_GT(expected.size(), 20);
        // The model may have more rows than pydicom lists, but each line of the listing has to be
        // among them.
        for (const QString& line : expected)
            EXPECT_TRUE(lines.contains(line)) << line.toStdString();
    }

    // Each step names the item within the sequence above and the tag in it. The 2 therefore picks
    // the third frame, whose position was written as 0, 0, 2.
    const THeaderModel::Path path{{0, tag::PerFrameFunctionalGroupsSequence}, {2, tag::PlanePositionSequence},
        {0, tag::ImagePositionPatient}};
    // The last file of the loop is still loaded, and it has no such sequence.
    EXPECT_FALSE(model.Find(path).isValid());
    // Loading the image anew makes new rows, so the path has to lead to the place without any
    // index kept from before.
    model.SetItem(LoadItem(made));
    const QModelIndex position = model.Find(path);
    EXPECT_EQ(position.siblingAtColumn(THeaderModel::Value).data().toString(), "0.0\\0.0\\2.0");
    EXPECT_EQ(model.PathOf(position)[1].item, 2);
    model.SetItem(nullptr);
    EXPECT_EQ(model.rowCount(), 0);
}

TEST(HeaderModel, DescribesPrivateAndOddElements)
{
    TDataset data;
    const auto put = [&](DicomTag tag, const QByteArray& value, VR vr) -> const TElement& {
        return data.Put(TElement::CreateFromData(tag, value, vr));
    };
    // An odd group number makes an element private. Within the group, 0000 is its length, 0010 to
    // 00FF reserve blocks, and 1001 is an element in the block reserved by 10.
    EXPECT_EQ(DescribeElement(put(0x00090000, QByteArray(4, '\0'), VR::UL)), "PRV Private Tag Group Length");
    EXPECT_EQ(DescribeElement(put(0x00090010, "ACME", VR::LO)), "PRV Private Allocator 10");
    EXPECT_EQ(DescribeElement(put(0x00091001, "x", VR::LO)), "PRV Private Tag");
    // The length is given because the value starts with a zero byte, which would end a plain
    // string.
    EXPECT_EQ(
        ElementValueText(put(tag::FileMetaInformationVersion, QByteArray("\0\1", 2), VR::OB)), "$00, $01");
    // Both numbers of a tag are stored with the low byte first: 18 00 63 10 is 0018,1063. The
    // floats below are stored alike, and 0.1 is shown without the digits that single precision
    // adds.
    EXPECT_EQ(ElementValueText(put(tag::FrameIncrementPointer, QByteArray::fromHex("18006310"), VR::AT)),
        "(0018,1063)");
    EXPECT_EQ(ElementValueText(put(0x00181442, QByteArray::fromHex("cdcccc3d0000003f"), VR::FL)), "0.1\\0.5");
}

TEST(HeaderInspector, ADoubleClickAnywhereOnASequenceFoldsItOrUnfoldsIt)
{
    THeaderInspector table(nullptr);
    table.resize(900, 600);
    table.SetItem(LoadItem(PydicomFile("reportsi.dcm")));
    table.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&table));
    QModelIndex sequence = table.model()->index(0, 0);
    // Walks down the visible rows to the first one with children.
    while (sequence.isValid() && !table.model()->hasChildren(sequence))
        sequence = table.indexBelow(sequence);
    ASSERT_TRUE(sequence.isValid());
    // The click goes to a place on the screen, so the row has to be in view.
    table.scrollTo(sequence);
    for (int column = 0; column < THeaderModel::ColumnCount; ++column) {
        const QPoint cell = table.visualRect(sequence.siblingAtColumn(column)).center();
        // The event is sent to the window, while the cell is known in coordinates of the viewport,
        // which lies below the header.
        QTest::mouseDClick(table.windowHandle(), Qt::LeftButton, {}, table.viewport()->mapTo(&table, cell));
        // The sequence starts folded and each column gets one double click, so it is open after
        // columns 0, 2 and so on, and folded after the others.
        EXPECT_EQ(table.isExpanded(sequence), column % 2 == 0) << column;
    }
}
