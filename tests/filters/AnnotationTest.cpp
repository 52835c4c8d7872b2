/*
 * Checks the texts that are laid over an image, from their configuration to their place on the
 * screen. Layouts read from ini text tell which header field stands on which line, and
 * GetFieldText turns such a field into words for the frame that a fake view shows. The ruler, the
 * orientation letters and the corner texts are then tested for content and for room. The drawing
 * functions record the rectangles of their texts in the sheet, which lets one drawing keep clear
 * of another.
 */
#include "filters/annotation/AnnotationFilter.h"
#include "filters/annotation/CornerTexts.h"
#include "filters/annotation/FieldText.h"
#include "filters/annotation/OrientationLetters.h"
#include "filters/annotation/Ruler.h"

#include "FakeView.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "foundation/ini/IniFile.h"
#include "support/TestHeader.h"
#include "support/TestImageItem.h"

#include <QLocale>

#include <gtest/gtest.h>

// Display.ini stays as it is when a newer program is installed.
TEST(AnnotationLayouts, OfModalitiesThatTheFileLacksAreTheStandardOnes)
{
    const TIniFile standard("[D]\nmodality=default\n1=1,1\n2=1,2\n[CT]\nmodality=CT\n3=3,3\n"
                            "[PT]\nmodality=PT\n1=4,1\n2=4,2\n3=4,3\n[MR]\nmodality=MR\n3=5,5\n");
    const AnnotationLayouts layouts(
        TIniFile("[D]\nmodality=default\n1=1,1\n2=9,9\n[CT]\nmodality=CT\n4=6,6\n[MR]\nmodality=MR\n"),
        standard);
    const auto tags = [&](const char* modality) {
        std::vector<DicomTag> result;
        for (const AnnotationItem* item : layouts.GetLines(modality))
            if (item)
                result.push_back(item->tag);
        return result;
    };
    EXPECT_EQ(tags("PT"), std::vector<DicomTag>({0x00040001, 0x00090009, 0x00040003}));
    EXPECT_EQ(tags("CT"), std::vector<DicomTag>({0x00010001, 0x00090009, 0x00060006}));
    EXPECT_EQ(tags("MR"), std::vector<DicomTag>({0x00010001, 0x00090009})) << "an empty layout is one, too";
    // This file has no section with a modality, and then PT doesn't get its standard first line
    // either.
    EXPECT_FALSE(AnnotationLayouts(TIniFile("[Config]\n1=5\n"), standard).GetLines("PT")[0]);
}

TEST(AnnotationLayouts, OwnLinesComeBeforeTheDefault)
{
    // Plain numbers are decimal and those with a $ hexadecimal: 16,16 and $0010,$0010 would be the
    // same tag. A comma or a semicolon may stand before the caption.
    const AnnotationLayouts layouts(
        TIniFile("[Config]\n1=5\n"
                 "[Rest]\nmodality=default\n1=16,16,Name:\n2=$0010,$0020;ID:;\n3= \n"
                 "24=40,49\n25=1,1\n"
                 "[CT]\nmodality=CT\n1=16,48\n2=abc,16,X\n[Again]\nmodality=CT\n1=16,64,Sex\n"),
        TIniFile());
    struct Case
    {
        const char* modality;
        int line;
        DicomTag tag; // 0xFFFFFFFF: nothing stands there
        const char* caption;
    };
    const Case cases[] = {{"MR", 1, tag::PatientName, "Name:"}, {"MR", 2, tag::PatientID, "ID:"},
        {"MR", 3, 0xFFFFFFFF, ""}, {"CT", 1, tag::PatientSex, "Sex"}, {"CT", 2, 0x00000010, "X"},
        {"CT", 24, tag::ZoomFactor, ""}, {"ct", 1, tag::PatientName, "Name:"}};
    for (const Case& c : cases) {
        const AnnotationItem* item = layouts.GetLines(c.modality)[c.line - 1];
        EXPECT_EQ(item ? item->tag : 0xFFFFFFFF, c.tag) << c.modality << c.line;
        EXPECT_EQ(item ? item->caption : "", c.caption) << c.modality << c.line;
    }
}

TEST(Annotations, TellTheFactsOfTheShownFrame)
{
    // Dates follow the default locale, which belongs to the whole process. It is fixed for the
    // expected "1/2/1970" and put back at the end for the tests that follow.
    const QLocale before;
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));
    const auto header = MakeHeader({{tag::PatientName, "ROE^JANE"}, {tag::PatientBirthDate, "19700102"},
        {tag::StudyTime, "late"}, {tag::PixelSpacing, "0.5\\0.25"}, {tag::KVP, "120.00"},
        {tag::SliceLocation, "top"}, {tag::StudyDescription, "Head \r\n and neck "}, {tag::PatientID, " "}});
    // The type is given because -7 needs a signed one.
    header->Add(TElement::CreateFromInteger(tag::SmallestImagePixelValue, -7, VR::SS)); // smallest value
    // Both rounds add to the same sequence, one item for each frame. The view shows frame 1,
    // counted from 0, so "2.50" must win over the first item and over the "top" of the main
    // header.
    for (const char* location : {"1.5", "2.50"})
        header->MakeSequence(tag::PerFrameFunctionalGroupsSequence)
            .Add()
            .MakeSequence(tag::PlanePositionSequence)
            .Add()
            .SetString(tag::SliceLocation, location);

    PixelDescription description;
    description.rows = 256;
    description.columns = 512;
    const auto image = std::make_shared<TestImageItem>(description, 40);
    image->dataset = header.get();
    const auto view = std::make_shared<FakeView>();
    view->item = image;
    view->frame = 1;
    view->transform = std::make_shared<TTransformInfo>(TTransformInfo::Placement{.scale = 1.236});
    const auto window = std::make_shared<TWindowLevelFilter>();
    window->SetID(0);
    const auto setting = std::make_shared<TWindowLevelFS>(window);
    EditValues(*setting, nullptr, [](WindowLevelValues& values) {
        values.window = 1;
        values.level = 0.5;
    });
    view->Settings().PutSetting(setting);

    // Fields without a value give no text at all, not even their caption; a blank ID counts as
    // empty. What can't be read as a time, such as "late", is shown as it stands. Numbers lose
    // their trailing zeros, line breaks inside a text become single spaces, and the zoom of 1.236
    // is rounded to 1.24. Frame 1 of 40 reads "2/40".
    const std::pair<AnnotationItem, const char*> cases[] = {
        {{tag::PatientName, "Name:"}, "Name: Roe, Jane"},
        {{tag::PatientName}, "Roe, Jane"},
        {{tag::PatientID, "ID:"}, ""},
        {{tag::PatientSex, "Sex:"}, ""},
        {{tag::PatientBirthDate}, "1/2/1970"},
        {{tag::StudyTime}, "late"},
        {{tag::StudyDescription}, "Head and neck"},
        {{tag::PixelSpacing}, "0.5\\0.25"},
        {{tag::KVP, "kV:"}, "kV: 120"},
        {{tag::SliceLocation}, "2.5"},
        {{tag::SmallestImagePixelValue}, "-7"},
        {{tag::InstanceNumber, "Img:"}, "Img: 2/40"},
        {{tag::Columns, "Size:"}, "Size: 512 x 256"},
        {{tag::ZoomFactor, "Zoom:"}, "Zoom: 1.24"},
        {{tag::WindowWidth}, "W: 1 C: 0.5"},
    };
    for (const auto& [item, text] : cases)
        EXPECT_EQ(GetFieldText(item, *view), text);
    header->MakeSequence(tag::VOILUTSequence).Add();
    // Width and level have no effect while a table is chosen, so they must not be shown.
    EditValues(*setting, nullptr, [](WindowLevelValues& values) { values.voiLut = 0; });
    EXPECT_EQ(GetFieldText({tag::WindowWidth}, *view), "") << "a table is used in its place";
    QLocale::setDefault(before);
}

TEST(Annotations, TellTheSideWhereverItStands)
{
    const auto image = std::make_shared<TestImageItem>(PixelDescription(), 2);
    const auto view = std::make_shared<FakeView>();
    view->item = image;
    view->frame = 1;
    // The image gets a bare pointer. A header made within the call lives until the end of that
    // expression, which is long enough for the text to be read.
    const auto side = [&](TDataset& header) {
        image->dataset = &header;
        return GetFieldText({tag::ImageLaterality}, *view);
    };
    EXPECT_EQ(side(*MakeHeader({{tag::ImageLaterality, "L"}, {tag::Laterality, "R"}})), "L");
    EXPECT_EQ(side(*MakeHeader({{tag::ImageLaterality, ""}, {tag::Laterality, "R"}})), "R")
        << "of the series";
    // Neither of the two plain tags is set here, so the side has to be found in the group that the
    // frames share.
    TDataset tomosynthesis;
    tomosynthesis.MakeSequence(tag::SharedFunctionalGroupsSequence)
        .Add()
        .MakeSequence(tag::FrameAnatomySequence)
        .Add()
        .SetString(tag::FrameLaterality, "R");
    EXPECT_EQ(side(tomosynthesis), "R");
}

TEST(Ruler, HasRoundStepsThatFit)
{
    struct Case
    {
        QSizeF picture;
        double pixelSize; // millimetres
        const char* text;
        double pixels;
    };
    // The length on the label divided by the pixel size gives the pixels: 4 cm are 40 mm, and 40 /
    // 0.5 = 80; 3 dm at 4 mm make 75. The first three cases mark the smallest picture with a
    // ruler, 300 x 200: one pixel less on either side leaves none. A pixel size of 0 means that no
    // length is known.
    const Case cases[] = {
        {{300, 200}, 1, "5cm/LE", 50},
        {{299, 200}, 1, "", 0},
        {{300, 199}, 1, "", 0},
        {{300, 200}, 0, "", 0},
        {{1200, 800}, 0.5, "4cm/LE", 80},
        {{1200, 800}, 4, "3dm/LE", 75},
        {{1200, 800}, 40, "3m/LE", 75},
        {{1200, 800}, 0.03, "2mm/LE", 2 / 0.03},
        {{1200, 800}, 0.000007, "500nm/LE", 0.0005 / 0.000007},
    };
    for (const Case& c : cases) {
        const RulerStep step = ChooseRulerStep(c.picture, c.pixelSize);
        EXPECT_EQ(step.text, c.text) << c.pixelSize;
        EXPECT_NEAR(step.pixels, c.pixels, 1e-6) << c.pixelSize;
    }
}

// In small tiles these reach up to the first step below the middle.
TEST(Ruler, TellsItsStepWhereNoOtherTextStands)
{
    QImage picture(430, 230, QImage::Format_RGB32);
    QPainter painter(&picture);
    std::vector<QRectF> written;
    const Sheet sheet{
        .painter = painter, .style = DrawingStyle(), .size = picture.size(), .places = &written};
    const std::vector<QRectF> others = {{15, 150, 100, 80}, {15, 105, 12, 20}};
    // Drawn first with nothing in its way, the text lands on the first rectangle. Without this
    // proof the second call could pass merely because the rectangles lie elsewhere.
    DrawRulers(sheet, 1, {});
    DrawRulers(sheet, 1, others);
    ASSERT_EQ(written.size(), 2);
    EXPECT_TRUE(written[0].intersects(others[0]));
    for (const QRectF& other : others)
        EXPECT_FALSE(written[1].intersects(other));
}

// Letters of left, top, right and bottom.
TEST(OrientationLetters, FollowThePicture)
{
    // The first vector points to the right of the picture, the second down. In DICOM x grows to
    // the patient's left, y to the back and z to the head. The axial picture thus has L on its
    // right and P below, and the opposite letters R and A on the other sides.
    const PatientAxes axial{{1, 0, 0}, {0, 1, 0}};
    const PatientAxes sagittal{{0, 1, 0}, {0, 0, -1}};
    const auto radiograph = [](const char* sides) {
        return ReadPatientAxes(*MakeHeader({{tag::PatientOrientation, sides}}), 0);
    };
    const double diagonal = 0.707107; // 45 degrees, as headers hold it
    struct Case
    {
        const char* name;
        PatientAxes axes;
        int orientation;
        const char* letters;
    };
    // Turned right, the old left side R comes to the top and the old bottom P to the left. At 30
    // degrees the nearer axis gives the only letter; at 45 both are named. A direction with three
    // similar parts, as 0.6, 0.6 and 0.529, gets none. Radiographs name their right and bottom
    // sides in the header, and the others are derived: FL below means HR on top. Four empty
    // letters joined by blanks leave three blanks.
    const Case cases[] = {
        {"as taken", axial, 0, "R A L P"},
        {"turned right", axial, 1, "P R A L"},
        {"upside down", axial, 2, "L P R A"},
        {"turned left", axial, 3, "A L P R"},
        {"top and bottom exchanged", axial, 4, "R P L A"},
        {"left and right exchanged", axial, 6, "L A R P"},
        {"sagittal", sagittal, 0, "A H P F"},
        {"30 degrees between two axes", {{0.866, 0.5, 0}, {0, 0, -1}}, 0, "R H L F"},
        {"right between two", {{diagonal, diagonal, 0}, {0, 0, -1}}, 0, "RA H LP F"},
        {"near to none", {{0.6, 0.6, 0.529}, {0, 0, -1}}, 0, " H  F"},
        {"a radiograph", radiograph("L\\F"), 0, "R H L F"},
        {"a radiograph, left and right exchanged", radiograph("L\\F"), 6, "L H R F"},
        {"an oblique mammogram", radiograph("P\\FL"), 0, "A HR P FL"},
        {"a radiograph of unknown sides", radiograph("X\\"), 0, "   "},
    };
    for (const Case& c : cases) {
        const SideLetters letters = LettersOfSides(c.axes, Orientation(c.orientation));
        EXPECT_EQ(
            (QStringList{letters.left, letters.top, letters.right, letters.bottom}.join(' ')), c.letters)
            << c.name;
    }
}

// Everything in a small tile would lie over the image.
TEST(CornerTexts, LeaveTheMiddleFree)
{
    CornerTexts texts;
    texts.fill("Somebody with quite a long name");
    for (const QSize size : {QSize(160, 110), QSize(300, 200), QSize(1200, 900)}) {
        QImage picture(size, QImage::Format_RGB32);
        picture.fill(Qt::black);
        QPainter painter(&picture);
        DrawCornerTexts({.painter = painter, .style = DrawingStyle(), .size = size}, texts,
            CornerPlaces::FourCorners, Qt::white);
        // The painter has to let go of the picture before its pixels are copied and compared.
        painter.end();

        const auto hasText = [&](QRect part) {
            const QImage copy = picture.copy(part);
            QImage empty = copy;
            empty.fill(Qt::black);
            return copy != empty;
        };
        const int w = size.width();
        const int h = size.height();
        EXPECT_FALSE(hasText({0, h / 3, w, h / 3})) << w;
        EXPECT_FALSE(hasText({w / 2 - 5, 0, 10, h})) << w;
        for (const QRect corner : {QRect(0, 0, w / 2, h / 3), QRect(w / 2, 0, w / 2, h / 3),
                 QRect(0, 2 * h / 3, w / 2, h / 3), QRect(w / 2, 2 * h / 3, w / 2, h / 3)})
            EXPECT_TRUE(hasText(corner)) << w;

        // Drawing the same texts again records their rectangles. Once these are painted black,
        // with a margin of one pixel, nothing may remain: a leftover would be text outside its
        // recorded place, which a ruler could then cross.
        std::vector<QRectF> places; // what others keep clear of
        QPainter eraser(&picture);
        DrawCornerTexts({.painter = eraser, .style = DrawingStyle(), .size = size, .places = &places}, texts,
            CornerPlaces::FourCorners, Qt::white);
        for (const QRectF& place : places)
            eraser.fillRect(place.adjusted(-1, -1, 1, 1), Qt::black);
        eraser.end();
        EXPECT_FALSE(hasText(picture.rect())) << w;
    }
}

// Four mammograms on a landscape page. The date of the study stands in the middle of the column.
TEST(CornerTexts, OfAPrintedBreastAreComplete)
{
    CornerTexts texts;
    const std::vector<int> lines = {0, 1, 2, 3, 7, 8, 9, 10, 11, 12, 13, 14, 15, 20, 22, 23};
    for (const int line : lines)
        texts[line] = QString::number(line);
    // One pixel is enough, since the recorded places are judged and not the picture.
    QImage picture(1, 1, QImage::Format_RGB32);
    QPainter painter(&picture);
    for (const int height : {345, 1000}) {
        std::vector<QRectF> places;
        Sheet sheet{
            .painter = painter, .style = DrawingStyle(), .size = QSizeF(570, height), .places = &places};
        DrawCornerTexts(sheet, texts, CornerPlaces::RulerSide, Qt::white);
        // A text that found no room would be missing from the places, so the counts must agree
        // even on the low page of 345. The sorted lower edges show that the lines keep their order
        // down the column.
        EXPECT_EQ(places.size(), lines.size()) << height;
        EXPECT_TRUE(std::ranges::is_sorted(places, {}, &QRectF::bottom)) << height;

        DrawOrientationLetters(sheet, {"A", "R", "P", "L"});
        std::vector<QRectF> step;
        // The ruler records into a list of its own, so that its text can be counted apart, while
        // the places collected before are handed over as areas to avoid.
        sheet.places = &step;
        DrawRulers(sheet, 0.7, places);
        EXPECT_EQ(step.size(), 1) << height << ": nobody knows how long the steps of the ruler are";
    }
}
