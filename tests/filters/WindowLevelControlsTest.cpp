// The controls by which a window is chosen.

#include "filters/curves/CurveBox.h"
#include "filters/curves/LutContainer.h"
#include "filters/windowlevel/ValueBox.h"
#include "filters/windowlevel/WindowLevelBar.h"
#include "filters/windowlevel/WindowLevelPresets.h"
#include "support/ConfigFiles.h"

#include <QCoreApplication>
#include <QMouseEvent>

#include <gtest/gtest.h>

namespace {

void Send(QWidget& widget, QEvent::Type type, QPoint position)
{
    // Qt reports the buttons that are down after the event, hence none at a release.
    const auto buttons = type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton;
    QMouseEvent event(type, position, widget.mapToGlobal(position), Qt::LeftButton, buttons, Qt::NoModifier);
    QCoreApplication::sendEvent(&widget, &event);
}

// With equal places this is a click.
void Drag(QWidget& widget, QPoint from, QPoint to)
{
    Send(widget, QEvent::MouseButtonPress, from);
    Send(widget, QEvent::MouseMove, to);
    Send(widget, QEvent::MouseButtonRelease, to);
}

}

TEST(WindowLevelBar, ChangesWhatIsDragged)
{
    // A pixel a unit; the slider lies between the pixels 66 and 166.
    const TWindowLevelBar::Values start{.low = -100, .high = 200, .window = {100, 100}};
    // Above and below the slider's track 16 pixels are left, so a value v lies at the pixel 216 -
    // v. The window from 50 to 150 thus has its upper end at 66. Pulling that to 56 gives 50 to
    // 160, which is 110 wide around 105. Pulling it beyond the lower end leaves a width of 1 above
    // 50. The whole slider stops with its centre at the end of the range, at 200.
    const struct
    {
        const char* name;
        int from;
        int to;
        GreyWindow expected;
    } cases[] = {
        {"the slider", 120, 100, {100, 120}},
        {"its upper end", 66, 56, {110, 105}},
        {"its lower end", 166, 176, {110, 95}},
        {"an end as far as the other one", 66, 300, {1, 50.5}},
        {"the slider out of the range", 120, -300, {100, 200}},
        {"an arrow", 3, 3, {100, 102}},
        {"below the slider", 250, 250, {100, 50}},
    };
    for (const auto& c : cases) {
        // A new bar for each case, since a drag changes the values it holds.
        TWindowLevelBar bar(nullptr);
        bar.resize(44, 332);
        GreyWindow shown;
        QObject::connect(
            &bar, &TWindowLevelBar::WindowChanged, [&](const GreyWindow& window) { shown = window; });
        bar.SetValues(start);
        Drag(bar, {30, c.from}, {30, c.to});
        EXPECT_DOUBLE_EQ(shown.width, c.expected.width) << c.name;
        EXPECT_DOUBLE_EQ(shown.centre, c.expected.centre) << c.name;
    }
}

TEST(WindowLevelBar, HasSmallStepsInSmallRanges)
{
    TWindowLevelBar bar(nullptr);
    bar.resize(44, 332);
    GreyWindow shown;
    QObject::connect(
        &bar, &TWindowLevelBar::WindowChanged, [&](const GreyWindow& window) { shown = window; });
    bar.SetValues({.low = 0, .high = 1, .window = {0.5, 0.5}, .leastWidth = 0.001});
    // The arrow moved the centre by 2 in a range of 300; here the step has to follow the range and
    // is 0.01.
    Drag(bar, {30, 3}, {30, 3});
    EXPECT_DOUBLE_EQ(shown.centre, 0.51);
}

TEST(ValueBox, TakesPointAndCommaBeforeTheDecimals)
{
    for (const QLocale::Language language : {QLocale::English, QLocale::German}) {
        for (const char* text : {"0.5", "0,5"}) {
            ValueBox box(0, nullptr);
            box.setLocale(language);
            // Setting the text alone doesn't change the value; interpretText makes the box read it
            // as if the user had finished typing.
            box.findChild<QLineEdit*>()->setText(text);
            box.interpretText();
            EXPECT_EQ(box.value(), 0.5) << text << " in language " << language;
        }
    }
}

TEST(CurveBox, KeepsThePivotsInOrder)
{
    TCurveBox box(nullptr);
    box.resize(114, 114); // 100 pixels between the margins
    ToneCurve curve;
    QObject::connect(&box, &TCurveBox::CurveChanged, [&](const ToneCurve& changed) { curve = changed; });
    // From curve coordinates between 0 and 1 to pixels. The y axis is turned round, as the curve
    // grows upwards.
    const auto screen = [](double x, double y) { return QPoint(7 + 100 * x, 107 - 100 * y); };

    box.SetCurve({}, true);
    Drag(box, screen(0.4, 0.4), screen(0.5, 0.9));
    EXPECT_EQ(curve, ToneCurve()) << "the straight line can't be changed";
    box.SetCurve({}, false);
    // The pivot stops at its left neighbour, x = 0.2, and at the upper edge, y = 1.
    Drag(box, screen(0.4, 0.4), screen(0.1, 1.5));
    EXPECT_EQ(curve.GetPivot(1), QPointF(0.2, 1));
    Drag(box, screen(0.2, 0.2), screen(0.2, 1));
    // Pivots 0 and 1 now lie in the same place. Were the earlier one taken, it couldn't move to
    // the right past the other, and both would be stuck.
    Drag(box, screen(0.2, 1), screen(0.3, 0.5));
    EXPECT_EQ(curve.GetPivot(1), QPointF(0.3, 0.5)) << "of two in one place the later one";
}

TEST(WindowLevelPresets, AreReadWhateverTheirNumbers)
{
    const ConfigFiles files;
    // The numbers have a gap, one width is negative and one has a decimal comma. The damaged
    // preset is left out without stopping those after it.
    files.Write("presets.ini",
        "[Other]\r\nKey=1\r\n[WindowLevelPresets]\r\n"
        "Preset#000.Caption=Lung\r\nPreset#000.Window=1500\r\nPreset#000.Center=-600\r\n"
        "Preset#001.Caption=Damaged\r\nPreset#001.Window=-99999\r\nPreset#001.Center=0\r\n"
        "Preset#007.Caption=Part\r\nPreset#007.Window=0,5\r\nPreset#007.Center=0.25\r\nPreset#007.Key="
        "F5\r\n");
    TWindowLevelPresets presets;
    presets.LoadFromFile(files.Path("presets.ini"));
    EXPECT_EQ(
        presets.Presets.Get(), (std::vector<TPresetItem>{{"Lung", {1500, -600}}, {"Part", {0.5, 0.25}}}));

    // Without the first preset the other one is written as number 000 instead of 007, and its
    // unknown key has to move along.
    presets.Presets = std::vector<TPresetItem>{{"Part", {0.5, 0.25}}};
    presets.SaveToFile(files.Path("presets.ini"));
    EXPECT_TRUE(files.Section("presets.ini", "WindowLevelPresets").contains("Preset#000.Key=F5"))
        << "what nobody here knows goes with its preset";

    // An empty list must remove the old entries from the file but leave other sections alone.
    presets.Presets = {};
    presets.SaveToFile(files.Path("presets.ini"));
    TWindowLevelPresets again;
    again.LoadFromFile(files.Path("presets.ini"));
    EXPECT_TRUE(again.Presets.Get().empty());
    EXPECT_EQ(files.Section("presets.ini", "Other"), QStringList("Key=1"));
}

TEST(LutContainer, ReadsNumbersWithPointOrComma)
{
    const ConfigFiles files(qEnvironmentVariable("KORVU_DATA"));
    // The file counts pivots from 1, so 3.2 is pivot 1 of curve 3. The x of 3.1 is no number and
    // leaves that pivot at its default. Curve 9 lies beyond the eight that are kept.
    files.Write("Config/GlobalData.ini",
        "[LUTS]\r\nPivot#3.2.X=0,25\r\nPivot#3.2.Y=0.5\r\nPivot#3.1.X=x\r\nPivot#9.1.X=1\r\n");
    TLutContainer curves;
    curves.Load();
    EXPECT_EQ(curves.GetLutPivots(3).GetPivot(1), QPointF(0.25, 0.5));
    EXPECT_EQ(curves.GetLutPivots(3).GetPivot(0), ToneCurve().GetPivot(0));

    curves.SetLutPivots(0, curves.GetLutPivots(3));
    // Curve 0 can't be replaced and stays straight.
    EXPECT_TRUE(curves.GetLutPivots(0).IsStraight());
    curves.Save();
    const QStringList stored = files.Section("Config/GlobalData.ini", "LUTS");
    // Eight curves with four pivots of two coordinates each make 64 lines; the 65th is the entry
    // of curve 9.
    EXPECT_EQ(stored.size(), 65) << "64 of eight curves, and what nobody here knows";
    EXPECT_TRUE(stored.contains("Pivot#3.2.X=0.25"));
    EXPECT_TRUE(stored.contains("Pivot#9.1.X=1"));

    TLutContainer other;
    other.Load();
    ToneCurve bright;
    bright.SetPivot(0, {0.25, 0.75});
    other.SetLutPivots(5, bright);
    other.Save();
    // This container was loaded before the other one saved and still has the old curve 5. Saving
    // curve 6 mustn't write that back.
    curves.SetLutPivots(6, bright);
    curves.Save();
    other.Load();
    EXPECT_EQ(other.GetLutPivots(5), bright) << "saved by another program meanwhile";
    EXPECT_EQ(other.GetLutPivots(6), bright);
}
