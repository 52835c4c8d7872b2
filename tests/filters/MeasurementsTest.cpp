/*
 * Plays the user who measures on an image: clicks, drags and keys go to the measurements filter,
 * and the resulting graphics are read back from the setting of the view. ShowSlice prepares the
 * view, the viewport and a new setting, and has to come before any input. A tool is chosen with
 * Take, collects its points in a draft and adds a finished graphic to the values. Other tests send
 * the settings through ini files, or lay out graphics without input to see where labels go. Many
 * expected lengths rest on 40 screen pixels a millimetre in both directions.
 */
#include "filters/measurements/FindingForm.h"
#include "filters/measurements/GraphicPainter.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/Shutter.h"
#include "filters/measurements/SideMarker.h"
#include "filters/measurements/ViewScale.h"

#include "FakeView.h"
#include "foundation/ini/IniFile.h"
#include "foundation/ini/Serializer.h"
#include "foundation/services/Messages.h"
#include "frame/config/viewer/MeasureobjectsConfig.h"
#include "support/TestHeader.h"
#include "support/TestImageItem.h"

#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>
#include <QTimer>

#include <gtest/gtest.h>

namespace {

// A distance on a view that was calibrated to 0.2 mm a pixel.
const QByteArray kFile = "[Object#000]\r\n"
                         "Classname=TKVUDistance\r\n"
                         "isChild=0\r\n"
                         "Point#000.X=120.5\r\n"
                         "Point#000.Y=88\r\n"
                         "Point#000.isVarPoint=1\r\n"
                         "Point#001.X=240\r\n"
                         "Point#001.Y=91.25\r\n"
                         "Point#001.isVarPoint=1\r\n"
                         "[Object#001]\r\n"
                         "Classname=TKVULabel\r\n"
                         "isChild=1\r\n"
                         "Text=23.91 mm\r\n"
                         "CLCenter.X=295\r\n"
                         "CLCenter.Y=135.5\r\n"
                         "[General]\r\n"
                         "PixelSize=0.2\r\n";

// A text has no points, only the place of its label.
Graphic Text(const QString& text, QPointF place)
{
    return {.kind = FindGraphicKind(QStringLiteral("TKVULabel")), .label = place, .text = text};
}

class Measurements : public testing::Test
{
protected:
    Measurements() { m_filter->SetID(0); }

    std::shared_ptr<TMeasurementsFS> MakeSetting()
    {
        return std::dynamic_pointer_cast<TMeasurementsFS>(m_filter->CreateFilterSetting());
    }
    // Reads a setting as a view does: the section is chosen inside the pass and before the data is
    // read. The file object stays with the caller, who can then write to it and compare.
    static void Read(TMeasurementsFS& setting, TIniFile& file)
    {
        TDataSerializer serializer(file);
        const ReadPass pass(serializer.GetReader());
        serializer.SetSection(setting.GetSection());
        setting.ReadData(serializer.GetReader());
    }
    static void Write(TMeasurementsFS& setting, TIniFile& file)
    {
        TDataSerializer serializer(file);
        WritePass pass(serializer.GetWriter());
        serializer.SetSection(setting.GetSection());
        setting.WriteData(serializer.GetWriter());
        pass.Commit();
    }
    // Lists the objects as number and class. Cutting the seven characters of "Object#" turns
    // "Object#003" into "003"; sections without a class, such as General, are left out.
    static QStringList ClassNames(const TIniFile& file)
    {
        QStringList names;
        for (const QString& section : file.Sections())
            if (const auto name = file.Value(section, "Classname"))
                names << section.mid(7) + ' ' + *name;
        return names;
    }

    // A slice of 100 x 50 pixels, each 0.1 mm wide and 0.2 mm high, that fills the tile.
    void ShowSlice(Orientation orientation = {})
    {
        // Each call starts a new setting without graphics, so a test can call it again in a loop.
        // Earlier settings remain valid for those who hold them.
        m_image->dataset = m_header.get();
        m_view->item = m_image;
        m_view->transform = std::make_shared<TTransformInfo>(TTransformInfo::Placement{.imageSize = {100, 50},
            .viewSize = {400, 400},
            .orientation = orientation,
            .scale = 4,
            .pixelAspect = {1, 2}});
        m_viewPort.item = m_view;
        m_viewPort.resize(400, 400);
        m_view->viewPort = &m_viewPort;
        m_setting = std::dynamic_pointer_cast<TMeasurementsFS>(m_filter->StartSetting(*m_view));
    }
    static MouseInput Input(QPoint position, Qt::MouseButton button = {}, Qt::MouseButtons buttons = {})
    {
        return {position, button, buttons, {}};
    }
    // The move names no button of its own but has the left one held, and on release none is held
    // any more. A click is the same with both places equal.
    void Drag(QPoint from, QPoint to)
    {
        m_filter->MouseDown(m_viewPort, Input(from, Qt::LeftButton, Qt::LeftButton));
        m_filter->MouseMove(m_viewPort, Input(to, Qt::NoButton, Qt::LeftButton));
        m_filter->MouseUp(m_viewPort, Input(to, Qt::LeftButton));
    }
    void Click(QPoint at) { Drag(at, at); }
    void Press(Qt::Key key)
    {
        QKeyEvent event(QEvent::KeyPress, key, {});
        m_filter->KeyDown(m_viewPort, event);
    }
    std::vector<Graphic> Graphics() const { return m_setting->GetValues().graphics; }
    // The resolution is stored in the view and stays there after painting, so it also holds for
    // later input and layout.
    QImage Paint(int dpi)
    {
        TestBuffer buffer(400, 400, 4);
        buffer.GetImage().fill(Qt::gray);
        m_view->renderDPI = dpi;
        EXPECT_TRUE(m_filter->ApplyFilter(m_view.get(), &buffer, buffer, m_setting.get()));
        return buffer.GetImage().copy();
    }
    int CountDrawnPixels(int dpi)
    {
        const QImage picture = Paint(dpi);
        int count = 0;
        for (int y = 0; y < 400; ++y)
            for (int x = 0; x < 400; ++x)
                count += picture.pixelColor(x, y) != QColor(Qt::gray);
        return count;
    }

    // The spacing names the rows first. A column of 0.1 mm takes 4 screen pixels and a row of 0.2
    // mm takes 8, so 100 screen pixels are 2.5 mm either way.
    const std::unique_ptr<TDataset> m_header = MakeHeader({{tag::PixelSpacing, "0.2\\0.1"}});
    const std::shared_ptr<TestImageItem> m_image = std::make_shared<TestImageItem>(
        PixelDescription{.rows = 50, .columns = 100, .photometricInterpretation = "MONOCHROME2"});
    const std::shared_ptr<FakeView> m_view = std::make_shared<FakeView>();
    TestViewPort m_viewPort;
    std::shared_ptr<TMeasurementsFS> m_setting;
    const std::shared_ptr<TMeasurementsFilter> m_filter = std::make_shared<TMeasurementsFilter>();
};

}

TEST_F(Measurements, AreReadAndWrittenKeyForKey)
{
    TIniFile file(kFile);
    const auto setting = MakeSetting();
    Read(*setting, file);
    const MeasurementValues values = setting->GetValues();
    // The file has two objects, but the second is marked as a child and becomes the label of the
    // distance.
    ASSERT_EQ(values.graphics.size(), 1);
    EXPECT_EQ(values.graphics[0].points, (std::vector{QPointF(120.5, 88), QPointF(240, 91.25)}));
    EXPECT_EQ(values.graphics[0].label, QPointF(295, 135.5));
    EXPECT_EQ(values.calibration, 0.2);

    Write(*setting, file);
    // The first copy has been written over, so the keys are compared with the text parsed anew.
    const TIniFile original(kFile);
    for (const QString& section : original.Sections())
        EXPECT_EQ(file.Entries(section), original.Entries(section));
    EXPECT_EQ(file.Sections().size(), original.Sections().size());
}

TEST_F(Measurements, WhatAFileHoldsBesidesIsKept)
{
    // Only the angle of 003 and the text of 004 become graphics. Object 000 has a coordinate that
    // is no number, 001 an unknown class, 002 is the child of that one, and 006 stands behind the
    // missing 005, where reading ends.
    TIniFile file(
        "[Object#000]\nClassname=TKVUDistance\nPoint#000.X=1\nPoint#000.Y=2\nPoint#001.X=3\nPoint#001.Y="
        "oops\n"
        "[Object#001]\nClassname=TNew\nKey=Value\n"
        "[Object#002]\nClassname=TKVULabel\nisChild=1\nText=of the new one\nCLCenter.X=1\nCLCenter.Y=1\n"
        "[Object#003]\nClassname=TKVUAngle\nPoint#000.X=1\nPoint#000.Y=2\nPoint#001.X=3\nPoint#001.Y=4\n"
        "Point#002.X=5\nPoint#002.Y=6\nExtra=7\n"
        "[Object#004]\nClassname=TKVULabel\nText=free\nCLCenter.X=8\nCLCenter.Y=9\n"
        "[Object#006]\nClassname=TKVULabel\nText=behind a gap\nCLCenter.X=8\nCLCenter.Y=9\n"
        "[General]\nPixelSize=0.3\n");
    const auto setting = MakeSetting();
    Read(*setting, file);
    auto graphics = setting->GetValues().graphics;
    ASSERT_EQ(graphics.size(), 2);
    EXPECT_FALSE(graphics[0].label) << "the next section is a text of its own";
    EXPECT_EQ(graphics[1].text, "free");

    EditValues(*setting, nullptr, [](MeasurementValues& values) {
        values.graphics.pop_back();
        values.graphics.push_back(Text("new", {1, 1}));
    });
    // Known graphics come first: the angle, its label and the new text. What wasn't understood
    // follows in its old order, the child still behind its parent and the gap still before the
    // last object. The second write must not move or double anything.
    const QStringList kept{"000 TKVUAngle", "001 TKVULabel", "002 TKVULabel", "003 TKVUDistance", "004 TNew",
        "005 TKVULabel", "007 TKVULabel"};
    for (int i = 0; i < 2; ++i) {
        Write(*setting, file);
        EXPECT_EQ(ClassNames(file), kept);
    }
    // The unknown key moves with its angle from 003 to 000.
    EXPECT_EQ(file.Value("Object#000", "Extra"), "7");
    EXPECT_EQ(file.Value("Object#002", "Text"), "new");
    EXPECT_EQ(file.Value("Object#005", "Text"), "of the new one");

    const auto unread = MakeSetting(); // of a view that couldn't read its file
    const auto twin = MakeSetting();   // of another view that got the same graphics
    for (const auto& view : {unread, twin}) {
        EditValues(*view, nullptr, [](MeasurementValues& values) {
            values.graphics = {Text("mine", {2, 2})};
        });
        Write(*view, file);
        // The first setting adds its text and removes nothing, as it never read the other objects.
        // The twin has the same text, which is found in the file and not added again.
        EXPECT_EQ(ClassNames(file).size(), kept.size() + 1);
    }
    EXPECT_EQ(file.Value("General", "PixelSize"), "0.3");
    // Clearing takes away just what this setting wrote, and the seven objects of the others stay.
    EditValues(*unread, nullptr, [](MeasurementValues& values) { values.graphics.clear(); });
    Write(*unread, file);
    EXPECT_EQ(ClassNames(file).size(), kept.size());
}

// Drawing it would take for ever.
TEST_F(Measurements, APlaceThatNoImageHasIsNotDrawn)
{
    // These are all valid numbers, so parsing alone doesn't stop them. 1e-310 is even greater than
    // 0, but dividing by it overflows to infinity.
    TIniFile file(
        "[Object#000]\nClassname=TKVUDensityCircle\nPoint#000.X=1\nPoint#000.Y=2\nPoint#001.X=1e15\n"
        "Point#001.Y=4\n"
        "[Object#001]\nClassname=TRectangularShutter\nShutter.Left=1\nShutter.Top=1\n"
        "Shutter.Right=1e15\nShutter.Bottom=9\n"
        "[General]\nPixelSize=1e-310\n");
    const auto setting = MakeSetting();
    Read(*setting, file);
    EXPECT_TRUE(setting->GetValues().graphics.empty());
    // Zero stands for a view that isn't calibrated.
    EXPECT_EQ(setting->GetValues().calibration, 0);
    Write(*setting, file);
    EXPECT_EQ(ClassNames(file), QStringList({"000 TKVUDensityCircle", "001 TRectangularShutter"})) << "kept";
}

TEST_F(Measurements, EveryTool)
{
    // The eight places are enough for the tools there are; a kind with more points needs more of
    // them. All lie well away from 395, 395, which is used below as a place that hits nothing.
    const QPoint clicks[] = {
        {100, 100}, {200, 180}, {150, 220}, {90, 250}, {60, 200}, {250, 60}, {300, 100}, {310, 200}};
    for (const GraphicKind& kind : GraphicKinds()) {
        SCOPED_TRACE(kind.className);
        ShowSlice();
        const int before = CountDrawnPixels(75);
        m_filter->Take(&kind);
        // An outline or polyline has no fixed number of points and is ended with the Return key. A
        // text has no points at all but still needs one click for its place.
        for (int i = 0; i < (kind.isOpenEnded ? 3 : std::max(kind.points, 1)); ++i)
            Click(clicks[i]);
        if (kind.isOpenEnded)
            Press(Qt::Key_Return);
        // Some tools ask for a text in a field on the viewport. It is deleted at once, so that the
        // next round doesn't find the old one.
        if (auto* editor = m_viewPort.findChild<QLineEdit*>()) {
            QTest::keyClicks(editor, "a text");
            QTest::keyClick(editor, Qt::Key_Return);
            delete editor;
        }
        ASSERT_EQ(Graphics().size(), 1);
        EXPECT_FALSE(m_filter->GetKind()) << "the next click selects";
        EXPECT_EQ(Graphics()[0].text.isEmpty(), !kind.labelOffset && !kind.hasOwnText);

        // From 75 to 300 dpi lines and letters grow with the resolution. If they kept their size,
        // the count would hardly change.
        const int onScreen = CountDrawnPixels(75);
        EXPECT_GT(onScreen, before);
        EXPECT_GT(CountDrawnPixels(300), 2 * onScreen);
        // Called for its effect on the view: the resolution is 75 again before the mouse is used.
        CountDrawnPixels(75);

        const Graphic placed = Graphics()[0];
        ASSERT_TRUE(m_filter->HasUseFor(m_viewPort, Input(clicks[0])));
        EXPECT_FALSE(m_filter->HasUseFor(m_viewPort, Input({395, 395})));
        // This also selects the graphic. A move of 20, 40 on the screen is 20 / 4 = 5 columns and
        // 40 / 8 = 5 rows.
        Drag(clicks[0], clicks[0] + QPoint(20, 40));
        const auto place = [](const Graphic& graphic) {
            return graphic.points.empty() ? *graphic.label : graphic.points[0];
        };
        EXPECT_EQ(place(Graphics()[0]) - place(placed), QPointF(5, 5));

        // Stored and read again, or cloned, the graphics must be equal in every field. The
        // selection belongs to one view and isn't cloned.
        TIniFile file;
        Write(*m_setting, file);
        const auto stored = MakeSetting();
        Read(*stored, file);
        EXPECT_EQ(stored->GetValues().graphics, Graphics());
        const auto copy = std::dynamic_pointer_cast<TMeasurementsFS>(m_setting->Clone()); // for the next view
        EXPECT_EQ(copy->GetValues().graphics, Graphics());
        EXPECT_FALSE(copy->GetValues().selected);

        // Neither of these two calls removes a shutter; only RemoveShutters does.
        DeleteSelectedGraphic(*m_view);
        DeleteAllGraphics(*m_view);
        EXPECT_EQ(HasShutter(*m_view), &kind == ShutterKind()) << "that has a command of its own";
        RemoveShutters(*m_view);
        EXPECT_TRUE(Graphics().empty()) << "it was selected by the drag";
    }
}

// Many drag a line where others click at both its ends.
TEST_F(Measurements, TheFirstTwoPointsCanBeDragged)
{
    for (const char* name : {"TKVUDistance", "TKVUAngle", "TKVUArea", "TRectangularShutter"}) {
        SCOPED_TRACE(name);
        std::vector<std::vector<QPointF>> points;
        // The same points are set once by a drag and once by two clicks, each on a new setting,
        // and both ways must agree.
        for (const bool isDragged : {true, false}) {
            ShowSlice();
            m_filter->Take(FindGraphicKind(QLatin1String(name)));
            if (isDragged) {
                Drag({100, 100}, {200, 120});
            } else {
                Click({100, 100});
                Click({200, 120});
            }
            // The distance and the shutter are complete after two points and have given up the
            // tool, so another click would only select. The angle and the area still wait for
            // points.
            if (m_filter->GetKind())
                Click({150, 220});
            Press(Qt::Key_Return);
            ASSERT_EQ(Graphics().size(), 1);
            points.push_back(Graphics()[0].points);
        }
        EXPECT_EQ(points[0], points[1]);
    }

    ShowSlice();
    m_filter->Take(FindGraphicKind("TKVUAngle4"));
    Drag({100, 100}, {200, 100});
    Drag({100, 200}, {200, 300});
    ASSERT_EQ(Graphics().size(), 1) << "two lines, two drags";
    // The second line goes 100 screen pixels right and 100 down, which is 45 degrees in
    // millimetres. In image pixels it is 25 by 12.5 and would give about 27 degrees.
    EXPECT_EQ(Graphics()[0].text, "45\u00B0");

    m_filter->Take(FindGraphicKind("TKVUPalmarAngle"));
    for (const QPoint at : {QPoint(80, 100), {100, 80}, {120, 100}, {80, 200}, {100, 180}, {120, 200}})
        Click(at); // two circles, one below the other
    // The centres of the two circles are 100, 100 and 100, 200, so the line between them is
    // upright, and the dragged line is at 45 degrees to it.
    Drag({200, 100}, {300, 200});
    ASSERT_EQ(Graphics().size(), 2);
    EXPECT_EQ(Graphics()[1].text, "45\u00B0");

    m_filter->Take(FindGraphicKind("TKVUNorbergAngle"));
    Drag({100, 100}, {130, 100}); // looks for the place with the button down
    Click({200, 100});
    EXPECT_EQ(m_setting->GetValues().draft->points.size(), 3) << "two, and the one that follows the pointer";

    m_filter->Take(FindGraphicKind("TKVUAngle4"));
    Drag({100, 100}, {200, 100});
    // The press is never released because the mouse is lost. Nothing of it may reach the next
    // tool: the distance is 50 screen pixels, or 1.25 mm, long.
    m_filter->MouseDown(m_viewPort, Input({100, 200}, Qt::LeftButton, Qt::LeftButton));
    m_filter->MouseLost();
    m_filter->Take(FindGraphicKind("TKVUDistance"));
    Drag({300, 50}, {350, 50});
    EXPECT_EQ(Graphics().back().text, "1.25 mm") << "from where it was begun";
}

TEST_F(Measurements, ASideIsMarkedOnce)
{
    ShowSlice();
    const auto mark = [&](SideMarker marker, QPoint at) {
        m_filter->Take(SideMarkerKind(), SideMarkerDetails(marker));
        Click(at);
    };
    mark(SideMarker::Left, {200, 200});
    mark(SideMarker::Right, {100, 200});
    // The second mark for the left replaces the first and comes last in the list. It is set in the
    // corner of the image, where it would stick out if it weren't moved inwards.
    mark(SideMarker::Left, {399, 399});
    ASSERT_EQ(Graphics().size(), 2);
    EXPECT_TRUE(IsSameSideMarker(Graphics()[0], {.details = SideMarkerDetails(SideMarker::Right)}));
    const QRectF marker = LayOut(MakeGraphicContext(*m_view, 0), Graphics()[1]).label;
    EXPECT_TRUE(QRectF(0, 0, 401, 401).contains(marker)) << "it lies inside the image";
}

TEST_F(Measurements, AnOutlineEndsWhereItBegan)
{
    ShowSlice();
    const auto begin = [&] {
        m_filter->Take(FindGraphicKind("TKVUArea"));
        for (const QPoint at : {QPoint(100, 100), QPoint(200, 100), QPoint(200, 200)})
            Click(at);
    };
    const auto count = [&] { return Graphics().empty() ? 0 : Graphics().back().points.size(); };
    begin();
    // The side from 200, 200 to here would cut the first side near 167, 100, so the point is
    // refused. The click at 101, 101 is close enough to the first point to close the outline and
    // adds none: four points remain.
    Click({150, 50}); // would cross the first side
    Click({100, 200});
    Click({101, 101});
    EXPECT_EQ(count(), 4);
    begin();
    // The draft isn't among the graphics yet. The first menu click finishes it with its three
    // points.
    EXPECT_TRUE(m_filter->TakesMenuClick(m_viewPort));
    EXPECT_EQ(count(), 3);
    EXPECT_FALSE(m_filter->TakesMenuClick(m_viewPort)) << "the next one is for the menu";

    m_filter->Take(FindGraphicKind("TKVUPolylineLength"));
    Click({300, 300});
    // Ended after one click, the line has no length, yet it is kept and must still be drawable.
    Press(Qt::Key_Return);
    EXPECT_EQ(count(), 1);
    EXPECT_GT(CountDrawnPixels(75), 0);
}

TEST_F(Measurements, AnArrowNeedsNoText)
{
    ShowSlice();
    m_filter->Take(FindGraphicKind("TKVUArrow"));
    Click({100, 100});
    Click({200, 100});
    auto* editor = m_viewPort.findChild<QLineEdit*>();
    ASSERT_TRUE(editor);
    QTest::keyClick(editor, Qt::Key_Return);
    TIniFile file;
    // The second write works on a file that already holds the arrow, and must not add a label for
    // the empty text either.
    for (int i = 0; i < 2; ++i) {
        Write(*m_setting, file);
        EXPECT_EQ(ClassNames(file), QStringList("000 TKVUArrow"));
    }
    EXPECT_EQ(file.Value("Object#000", "ShowLabel"), "0");
}

TEST(Finding, HasATypeBeforeItIsAccepted)
{
    // AskFinding blocks until its dialog is closed. The timer is therefore set first and fires in
    // the event loop of the dialog.
    QTimer::singleShot(0, [] {
        QWidget* const dialog = QApplication::activeModalWidget();
        ASSERT_TRUE(dialog);
        const auto choices = dialog->findChildren<QComboBox*>();
        QPushButton* const ok = dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok);
        // A malignity alone isn't a finding. The button needs the first or the second choice, and
        // goes back to disabled when the first is taken away.
        choices[2]->setCurrentIndex(3);
        EXPECT_FALSE(ok->isEnabled());
        choices[0]->setCurrentIndex(1);
        EXPECT_TRUE(ok->isEnabled());
        choices[0]->setCurrentIndex(0);
        EXPECT_FALSE(ok->isEnabled());
        choices[1]->setCurrentIndex(2);
        ok->click();
        dialog->close(); // when it wasn't accepted
    });
    EXPECT_EQ(AskFinding(nullptr), (QStringList{"Mass=NONE", "Micro=MS", "Malignity=R4"}));
}

TEST_F(Measurements, LengthsAreThoseInThePatient)
{
    for (int orientation = 0; orientation < 8; ++orientation) {
        ShowSlice(Orientation(orientation));
        m_filter->Take(FindGraphicKind("TKVUDistance"));
        // A click at a whole position means the middle of that screen pixel. The points are chosen
        // to fall there: 30.125 * 4 = 120.5 and 20.0625 * 8 = 160.5, so taking off a half leaves
        // whole numbers and rounding loses nothing.
        for (const QPointF point : {QPointF(30.125, 20.0625), QPointF(60.125, 30.0625)})
            Click((m_view->transform->ImageToScreen(point) - QPointF(0.5, 0.5)).toPoint());
        ASSERT_EQ(Graphics().size(), 1);
        EXPECT_EQ(Graphics()[0].text, "3.61 mm") << orientation; // hypot(30 * 0.1, 10 * 0.2)
    }
}

// Texts don't turn and grow with the image.
TEST_F(Measurements, LabelsCanBeReadHoweverTheImageLies)
{
    const QRectF tile(0, 0, 400, 400);
    // The texts about the patient lie in two corners of the tile, and a label has to keep clear of
    // them in every orientation.
    const std::vector<QRectF> patient{{15, 15, 90, 14}, {15, 29, 60, 14}, {325, 372, 60, 14}};
    const Graphic distance{.kind = FindGraphicKind("TKVUDistance"),
        .points = {{10, 20}, {90, 30}},
        .label = QPointF(99, 49),
        .text = "123.45 mm"};
    for (int orientation = 0; orientation < 8; ++orientation)
        for (const auto& [pan, scale, isSeen] :
            {std::tuple(QPointF(), 4.0, true), {{}, 40, true}, {{40, 0}, 8, true}, {{-45, 24}, 40, false}}) {
            SCOPED_TRACE(
                testing::Message() << orientation << " with pan " << pan.x() << " and scale " << scale);
            GraphicContext context;
            context.transform =
                std::make_shared<TTransformInfo>(TTransformInfo::Placement{.imageSize = {100, 50},
                    .viewSize = tile.size().toSize(),
                    .orientation = Orientation(orientation),
                    .pan = pan,
                    .scale = scale});
            context.findTexts = [&] { return patient; };
            const QRectF label = LayOut(context, distance).label;
            EXPECT_TRUE(
                std::ranges::none_of(patient, [&](const QRectF& text) { return text.intersects(label); }));
            // Together these two lines allow no half: a label lies wholly inside the tile, or
            // wholly outside when its graphic was moved away.
            EXPECT_EQ(tile.contains(label), isSeen);
            EXPECT_EQ(tile.intersects(label), isSeen) << "nothing is left of what lies elsewhere";
            // The hit test has to find the label where the layout moved it, not at the place that
            // is stored.
            const auto hit = HitTest(context, distance, label.center());
            EXPECT_TRUE(hit && hit->part == GraphicHit::Label);
        }
}

TEST_F(Measurements, ResultsLieBesideEachOther)
{
    ShowSlice();
    // The lines are one row or 8 screen pixels apart, so their results compete for the same room.
    for (const double y : {20, 21, 22, 23})
        AddGraphic(*m_view, {.kind = FindGraphicKind("TKVUDistance"), .points = {{10, y}, {60, y}}});
    GraphicContext context = MakeGraphicContext(*m_view, 0);
    for (const Graphic& graphic : Graphics()) {
        const QRectF label = LayOut(context, graphic).label;
        EXPECT_TRUE(std::ranges::none_of(
            context.labels, [&](const QRectF& other) { return other.intersects(label); }));
        Click(label.center().toPoint());
        // The context has one label for each graphic already handled, so their number is also the
        // index of the present one.
        EXPECT_EQ(m_setting->GetValues().selected, context.labels.size()) << "it is hit where it is seen";
        // The place is taken only after the checks, or the graphic would have to make way for its
        // own label.
        TakePlaces(context, LayOut(context, graphic));
    }
}

// "398 mm" would be read as "8 mm".
TEST_F(Measurements, PointsOfOthersHideNoDigit)
{
    ShowSlice();
    const GraphicKind* kind = FindGraphicKind("TKVUDistance");
    const Graphic distance{.kind = kind, .points = {{10, 5}, {90, 5}}, .label = QPointF(50, 25)};
    // This line runs from 192 to 208 on the screen at the height of 200, straight through the
    // label of the first one, whose middle is at 200, 200.
    const Graphic other{.kind = kind, .points = {{48, 25}, {52, 25}}, .label = QPointF(50, 45)};
    // The last graphic is selected, so the crossing line shows its points. The label is laid out
    // without other graphics both times, so the two cut-outs match; four pixels are taken off to
    // leave out the frame.
    const auto paint = [&](const std::vector<Graphic>& graphics) {
        EditValues(*m_setting, nullptr, [&](MeasurementValues& values) {
            values.graphics = graphics;
            values.selected = graphics.size() - 1;
        });
        const QRectF label = LayOut(MakeGraphicContext(*m_view, 0), distance).label;
        return Paint(75).copy(label.toRect().adjusted(4, 4, -4, -4));
    };
    const QImage alone = paint({distance});
    const QImage crossed = paint({distance, other});
    int letters = 0;
    for (int y = 0; y < alone.height(); ++y)
        for (int x = 0; x < alone.width(); ++x)
            if (alone.pixelColor(x, y) == MeasureobjectsConfig().FontColor) {
                // Only pixels that belong to letters are compared. Between them the other graphic
                // may be seen.
                ++letters;
                EXPECT_EQ(crossed.pixelColor(x, y), alone.pixelColor(x, y)) << x << ", " << y;
            }
    // Proves that there were letters to compare.
    EXPECT_GT(letters, 20);
}

TEST_F(Measurements, ALabelIsDraggedFromWhereItIsSeen)
{
    ShowSlice();
    // Column 120 lies outside the image of 100 columns, at 480 on a tile of 400, so the label is
    // shown further inwards than it is stored.
    const Graphic distance{
        .kind = FindGraphicKind("TKVUDistance"), .points = {{10, 20}, {90, 20}}, .label = QPointF(120, 25)};
    EditValues(*m_setting, nullptr, [&](MeasurementValues& values) { values.graphics = {distance}; });
    const QPoint seen = LayOut(MakeGraphicContext(*m_view, 0), distance).label.center().toPoint();
    Click(seen);
    EXPECT_EQ(Graphics()[0], distance) << "looking at it changes nothing";
    Drag(seen, seen - QPoint(100, 0));
    // The drag starts from the visible place; from the stored one the label would jump. One pixel
    // is left for rounding the mouse position.
    const QPointF dragged = m_view->transform->ImageToScreen(*Graphics()[0].label);
    EXPECT_LE(QLineF(dragged, seen - QPoint(100, 0)).length(), 1);
}

TEST_F(Measurements, AMirroredAngleIsTheSame)
{
    const auto measure = [&](const Graphic& angle) {
        return angle.kind->draw(MakeGraphicContext(*m_view, 0), angle).text.toStdString();
    };
    for (int orientation = 0; orientation < 8; ++orientation) {
        SCOPED_TRACE(orientation);
        // Seen from the mirrored side the same angle would read 360 - 270 = 90 degrees. The result
        // must therefore come from the image and not from the screen.
        Graphic angle{
            .kind = FindGraphicKind("TKVUAngle"), .points = {{30, 20}, {60, 20}, {30, 10}}}; // right and up
        ShowSlice(Orientation(orientation));
        EXPECT_EQ(measure(angle), "270\u00B0");
        ShowSlice();
        // Here the points are turned instead of the view, as for an image whose pixels were
        // themselves turned. The size is that before the turn.
        TurnGraphic(angle, Orientation(orientation), {100, 50});
        EXPECT_EQ(measure(angle), "270\u00B0") << "on a turned copy of the image";
    }
}

TEST_F(Measurements, WhatIsBegunStaysWhereItWas)
{
    // Gives the text of a single graphic, otherwise their number, so that a failure shows which of
    // the two was wrong.
    const auto text = [](const std::vector<Graphic>& graphics) {
        return graphics.size() == 1 ? graphics[0].text : QString::number(graphics.size());
    };
    const GraphicKind* const distance = FindGraphicKind("TKVUDistance");
    ShowSlice();
    m_filter->Take(distance);
    Click({100, 100});

    const auto next = std::make_shared<FakeView>(); // the user turns the wheel
    next->item = m_image;
    next->transform = m_view->transform;
    const auto setting = std::dynamic_pointer_cast<TMeasurementsFS>(m_filter->StartSetting(*next));
    // The viewport is the same, but it shows another view now. The next click drops the line begun
    // on the first view instead of joining points of two images.
    m_viewPort.item = next;
    Click({100, 100});
    EXPECT_FALSE(m_setting->GetValues().draft);
    EXPECT_TRUE(setting->GetValues().graphics.empty());
    m_filter->DblClick(m_viewPort, Input({100, 100}, Qt::LeftButton)); // hits nothing, and sets no point
    Click({100, 100});
    EXPECT_TRUE(setting->GetValues().graphics.empty());
    // Up to here no click has finished a line, as all were at the same place. The length is 100
    // screen pixels / 40 = 2.5 mm.
    Click({200, 100});
    EXPECT_EQ(text(setting->GetValues().graphics), "2.5 mm");
    EXPECT_TRUE(Graphics().empty());

    m_filter->Take(distance);
    Click({10, 10});
    // Escape gives up the tool and the draft but leaves the finished distance.
    Press(Qt::Key_Escape);
    EXPECT_FALSE(m_filter->GetKind());
    EXPECT_FALSE(setting->GetValues().draft);
    EXPECT_EQ(setting->GetValues().graphics.size(), 1);
}

TEST_F(Measurements, ThePointerMayCrossAnotherImage)
{
    ShowSlice();
    TestViewPort nextTile;
    const auto next = std::make_shared<FakeView>();
    next->item = m_image;
    next->transform = m_view->transform;
    next->viewPort = &nextTile;
    nextTile.item = next;
    const auto setting = std::dynamic_pointer_cast<TMeasurementsFS>(m_filter->StartSetting(*next));

    m_filter->Take(FindGraphicKind("TKVUDistance"));
    Click({100, 100});
    // Moving alone, over another tile or while the viewport shows another view for a moment,
    // doesn't end what was begun. The line is completed as soon as its own view is back.
    m_filter->MouseMove(nextTile, Input({5, 100}));
    m_viewPort.item = next; // the user turns the wheel, and back
    m_filter->MouseMove(m_viewPort, Input({150, 100}));
    m_viewPort.item = m_view;
    Click({200, 100});
    ASSERT_EQ(Graphics().size(), 1);
    EXPECT_EQ(Graphics()[0].text, "2.5 mm");

    m_filter->Take(FindGraphicKind("TKVUDistance"));
    Click({100, 100});
    m_filter->MouseMove(nextTile, Input({5, 100}));
    // A press in the other tile, however, begins a line there and drops the first one.
    m_filter->MouseDown(nextTile, Input({5, 100}, Qt::LeftButton, Qt::LeftButton));
    EXPECT_FALSE(m_setting->GetValues().draft) << "he measures there now";
    EXPECT_TRUE(setting->GetValues().draft);
}

TEST_F(Measurements, TheUserKnowsALengthBetter)
{
    ShowSlice();
    m_filter->Take(FindGraphicKind("TKVUDistance"));
    Click({100, 100});
    Click({200, 100});
    const auto calibrate = [&](const char* length) {
        // The double click opens a dialog and blocks, so the answer is prepared before it. The
        // text of the first graphic shows what came of the number.
        QTimer::singleShot(0, [length] {
            QWidget* const dialog = QApplication::activeModalWidget();
            ASSERT_TRUE(dialog);
            auto* const field = dialog->findChild<QLineEdit*>();
            field->setText(length);
            QTest::keyClick(field, Qt::Key_Return);
            dialog->close(); // when it refused the number
        });
        m_filter->DblClick(m_viewPort, Input({150, 100}, Qt::LeftButton));
        return Graphics()[0].text;
    };
    {
        const TMessageAnswers user;
        // This is where the last click set the end point, so the second half of a double click
        // there must not open the question for a length.
        m_filter->DblClick(m_viewPort, Input({200, 100}, Qt::LeftButton));
        EXPECT_EQ(user.Texts().size(), 0) << "it only ended the line";
        Click({150, 100});
        // One known length can't give both the width and the height of an oblong pixel, so a
        // message appears instead of the dialog.
        m_filter->DblClick(m_viewPort, Input({150, 100}, Qt::LeftButton));
        EXPECT_EQ(user.Texts().size(), 1) << "the pixels aren't square";
    }
    m_header->SetString(tag::PixelSpacing, "0.1\\0.1");
    // The comma is taken as a decimal point. The two refused entries below leave this value as it
    // is.
    EXPECT_EQ(calibrate("12,5"), "12.5 mm");
    EXPECT_EQ(calibrate("-1"), "12.5 mm");
    EXPECT_EQ(calibrate("wide"), "12.5 mm");
    // Zero takes the calibration away. The line spans 25 columns of 0.1 mm.
    EXPECT_EQ(calibrate("0"), "2.5 mm") << "as the image says";
    m_header->SetString(tag::PixelSpacing, "");
    m_header->SetString(tag::ImagerPixelSpacing, "0.15\\0.15");
    m_header->SetString(tag::EstimatedRadiographicMagnificationFactor, "1.5");
    // 25 columns of 0.15 mm are 3.75 mm. The magnification of 1.5 would make 2.5 mm of it but
    // isn't applied to the number.
    EXPECT_TRUE(calibrate("0").startsWith("3.75 mm ")) << "it says that this is the length at the detector";
    EXPECT_EQ(calibrate("2.5"), "2.5 mm");

    const auto film = std::make_shared<TestImageItem>(m_image->GetPixelDescription(), 2);
    film->dataset = m_header.get();
    m_view->item = film;
    // The circle is in the second frame and its lines of text are placeholders. A calibration
    // changes the area alone; the other values don't depend on the size of a pixel, so they can
    // stay without looking at the frame.
    EditValues(*m_setting, nullptr, [](MeasurementValues& values) {
        values.graphics.push_back({.kind = FindGraphicKind("TKVUDensityCircle"),
            .points = {{20, 20}, {30, 20}},
            .text = "area\nmean\nsmallest\nlargest\ndeviation",
            .frame = 1});
    });
    calibrate("12,5");
    const QStringList values = Graphics()[1].text.split('\n');
    EXPECT_NE(values[0], "area");
    EXPECT_EQ(values.mid(1).join(' '), "mean smallest largest deviation") << "the frame isn't decoded";
}

TEST(ScaledSize, KeepsItsProportionToTheImage)
{
    struct Case
    {
        QSize image;
        double zoom;
        int dpi;
        double size;
        int scaled;
    };
    // At 512 x 512, zoom 1 and 125 dpi the size is unchanged, and halves go to the even number:
    // 2.5 gives 2 and 3.5 gives 4. The last case fits 10 * 0.5 * 300 / 125 * 3 = 36, where 3 is
    // the mean of 1024 / 512 and 2048 / 512.
    const Case cases[] = {
        {{512, 512}, 1, 125, 2.5, 2}, {{512, 512}, 1, 125, 3.5, 4}, {{1024, 2048}, 0.5, 300, 10, 36}};
    FakeView view;
    // Without an image and a transform there is nothing to scale by, and the call throws.
    EXPECT_THROW(ScaledSize(&view, 75, 1), Exception);
    for (const Case& c : cases) {
        view.item = std::make_shared<TestImageItem>(PixelDescription{.rows = c.image.height(),
            .columns = c.image.width(),
            .photometricInterpretation = "MONOCHROME2"});
        view.transform = std::make_shared<TTransformInfo>(TTransformInfo::Placement{.scale = c.zoom});
        EXPECT_EQ(ScaledSize(&view, c.dpi, c.size), c.scaled) << c.size;
    }
}
