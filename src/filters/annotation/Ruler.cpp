/*
 * Draws two rulers whose ticks stand a round distance apart in the patient. ChooseRulerStep finds
 * that distance and its text, and DrawRulers places the ticks from the middle of the picture
 * outwards. The text is written once, beside the ruler at the side, at the first tick where it
 * meets none of the given texts.
 */
#include "filters/annotation/Ruler.h"

#include "interfaces/Geometry.h"

namespace {

constexpr QSizeF kLeastPicture(300, 200); // a smaller one has no room for rulers
constexpr double kMargin = 20;            // part of the length that has no ticks
constexpr QColor kTextColour(150, 150, 150);

constexpr double kNanometres = 1e6; // in a millimetre

struct Unit
{
    double nanometres;
    const char* name;
};
// Must stay in falling order: StepText takes the first unit that isn't larger than the step.
constexpr Unit kUnits[] = {
    {1e12, "km"}, {1e9, "m"}, {1e8, "dm"}, {1e7, "cm"}, {1e6, "mm"}, {1e3, "\u00B5m"}, {1, "nm"}};

// Needs at least 1 nanometre, or no unit is found; ChooseRulerStep gives up before it gets there.
// 5e7 becomes "5cm/LE".
QString StepText(double nanometres)
{
    const Unit& unit =
        *std::ranges::find_if(kUnits, [&](const Unit& u) { return nanometres >= u.nanometres; });
    return QStringLiteral("%1%2/LE")
        .arg(RoundHalfUp(nanometres / unit.nanometres))
        .arg(QString::fromUtf8(unit.name));
}

// Ticks on both sides of the middle that fit into a length.
int TicksBesideMiddle(double length, double step)
{
    // A length of 480 with a step of 98 rounds to 5 and gives 2 on each side. A very short length
    // gives 0, which leaves the middle tick alone.
    return (RoundHalfUp(length / step) - 1) / 2;
}

}

RulerStep ChooseRulerStep(QSizeF picture, double pixelSize)
{
    if (pixelSize <= 0 || picture.width() < kLeastPicture.width()
        || picture.height() < kLeastPicture.height())
        return {};

    const double length = std::min(picture.width(), picture.height());
    // The number of steps grows with the picture, about one for every 98 pixels. For 512 by 600
    // pixels of 0.5 mm it is 6, so a step may be 492 * 0.5 / 6 = 41 mm long.
    const double steps = std::round((length + 58) / 98);
    const double longest = (length - kMargin) * pixelSize * kNanometres / steps;
    if (longest < 2)
        return {};
    const double power = std::pow(10, std::floor(std::log10(longest)));
    // Keeps the first digit, at most 5: 41 mm become 4 cm, or 80 pixels, and 82 mm would become 5
    // cm. The lower bound catches a logarithm rounded up at a power of ten.
    const double step = std::clamp(std::floor(longest / power), 1.0, 5.0) * power;
    return {step / kNanometres / pixelSize, StepText(step)};
}

void DrawRulers(const Sheet& sheet, double pixelSize, const std::vector<QRectF>& texts)
{
    const DrawingStyle& style = sheet.style;
    const double scale = style.GetScale(); // a print has the ticks of the screen
    const RulerStep chosen = ChooseRulerStep(sheet.size / scale, pixelSize * scale);
    const double step = style.Length(chosen.pixels);
    if (step <= 0)
        return;

    const double width = sheet.size.width();
    const double height = sheet.size.height();
    const double top = std::round(sheet.RulerPlace());
    const double side = sheet.isRulerLeft ? top : width - 1 - top;
    const double inwards = sheet.isRulerLeft ? 1 : -1;
    // Counted from the middle, with 0 in the middle itself, and rounded to whole pixels.
    const auto place = [&](double length, int tick) { return std::round(length / 2 + tick * step); };

    std::vector<QLineF> lines;
    const int across = TicksBesideMiddle(width - style.Length(kMargin), step);
    lines.emplace_back(place(width, -across), top, place(width, across), top);
    for (int tick = -across; tick <= across; ++tick)
        lines.emplace_back(place(width, tick), top, place(width, tick), top + sheet.TickLength());
    const int down = TicksBesideMiddle(height - style.Length(kMargin), step);
    lines.emplace_back(side, place(height, -down), side, place(height, down));
    for (int tick = -down; tick <= down; ++tick)
        lines.emplace_back(
            side, place(height, tick), side + inwards * sheet.TickLength(), place(height, tick));
    for (const auto& [colour, pixels] :
        {std::pair(Qt::black, 3), std::pair(Qt::white, 1)}) { // seen on any grey
        sheet.painter.setPen(style.Pen(colour, pixels));
        sheet.painter.drawLines(lines.data(), static_cast<int>(lines.size()));
    }

    // Has to come before PlaceOf, which measures in the painter's font.
    sheet.painter.setFont(style.Font(TextRole::Ruler));
    const Qt::Alignment alignment = (sheet.isRulerLeft ? Qt::AlignLeft : Qt::AlignRight) | Qt::AlignVCenter;
    const double textWidth = width - 2 * sheet.PlaceBehindRuler();
    const double textHeight = 2 * style.Length(10);
    // Starts just below the middle and goes up. If every place is covered, the ruler stays without
    // its text.
    for (int tick = 1; tick >= -down; --tick) { // in a small tile texts may cover the first place
        const QRectF line(
            sheet.PlaceBehindRuler(), place(height, tick) - textHeight / 2, textWidth, textHeight);
        const QRectF text = sheet.PlaceOf(line, alignment, chosen.text);
        if (std::ranges::none_of(texts, [&](const QRectF& other) { return other.intersects(text); }))
            return sheet.Write(style, line, alignment, chosen.text, kTextColour);
    }
}
