// Which values of an image are shown in which brightness.
#pragma once

#include "filters/framework/ValueSetting.h"
#include "foundation/frames/GreyTable.h"

struct ChosenCurve
{
    int lutNumber = 0; // among the curves of the LUT container
    ToneCurve curve{};
    int choice = 0; // grows with every choice that is made in the program

    friend bool operator==(const ChosenCurve&, const ChosenCurve&) = default;
};

struct WindowLevelValues : ChosenCurve
{
    static constexpr char kSettingName[] = "TWindowLevelFS";

    double window = 0;       // width in units of the modality; 0 until one was chosen
    double level = 0;        // centre
    bool isForRange = false; // shows a range of values from black to white, whatever ends the image asks for
    int headerFrame = -1;    // frame whose header the window was last taken from
    // The values that the image has, or usual ones until they are known; a drag over a wide range changes
    // more.
    double rangeLow = -1000;
    double rangeHigh = 3000;
    bool isRangeKnown = false;
    double dynamic = 0; // bends the curve
    int voiLut = -1;    // the table of the image that is used in place of window and curve
    bool inverse = false;
    int colourShift = 0; // above or below 0: in rainbow colours

    friend bool operator==(const WindowLevelValues&, const WindowLevelValues&) = default;
};

class TWindowLevelFS : public TValueSetting<WindowLevelValues>, public IDataReadWrite
{
public:
    using TValueSetting::TValueSetting;

    void Reset(IViewItem& view) override;

    void ReadData(IDataReader& reader) override;
    void WriteData(IDataWriter& writer) override;
};

// Takes the window of a frame's header. Without one no window is chosen.
void ShowHeaderWindow(WindowLevelValues& values, const IImageItem& image, int frame);

// Whether the window goes over into black and white slowly.
bool HasSoftEnds(const IImageItem& image, int frame, const WindowLevelValues& values);

// Takes the range of a frame's values when its pixels are known.
void TakeRange(WindowLevelValues& values, const IImageItem& image, int frame);

// Shows all stored values of the range. Both ends are 0 while they aren't known: then no window is chosen.
void ShowRange(WindowLevelValues& values, PixelRange range, const Rescale& rescale);

// The start values of everything that bends or colours the grey levels.
void UseNoCurve(WindowLevelValues& values);

// One of the curves that the user can choose from. An unknown number leaves the curve.
void ChooseCurve(ChosenCurve& values, int number);
