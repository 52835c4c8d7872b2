/*
 * Keeps a film size as pixels and dots an inch, and turns it into lengths or text and back. The
 * constructor takes the measures from a table by ID. SetSize checks and limits new measures, also
 * those that FromText reads, and AllowMedium does the same for the media. The first medium in the
 * list is the usual one, so the order of the list matters.
 */
#include "print/parameters/FilmSize.h"

#include <QRegularExpression>

#include <algorithm>
#include <cmath>

namespace {

constexpr double kMostPixels = 10000;
constexpr int kMostDotsPerInch = 1200;

struct KnownSize
{
    const char* id;
    int width; // at 300 dots an inch
    int height;
};
// Metric sizes are rounded to whole pixels: 24 cm / 2.54 * 300 is 2834.6, so 2835.
constexpr KnownSize kKnownSizes[] = {
    {"8INX10IN", 2400, 3000},
    {"8_5INX11IN", 2550, 3300},
    {"10INX12IN", 3000, 3600},
    {"10INX14IN", 3000, 4200},
    {"11INX14IN", 3300, 4200},
    {"11INX17IN", 3300, 5100},
    {"14INX14IN", 4200, 4200},
    {"14INX17IN", 4200, 5100},
    {"24CMX24CM", 2835, 2835},
    {"24CMX30CM", 2835, 3543},
    {"A4", 2480, 3508},
    {"A3", 3508, 4961},
};

double UnitsPerInch(FilmUnit unit, int resolution)
{
    // In the order of FilmUnit. Pixel has no entry and must be handled before the index is used;
    // an inch has as many pixels as the resolution says.
    constexpr double kLengths[] = {25.4, 2.54, 1};
    return unit == FilmUnit::Pixel ? resolution : kLengths[static_cast<int>(unit)];
}

}

TFilmSizeID::TFilmSizeID(const QString& newID)
    : id(newID)
{
    // An unknown ID is kept, with the 2400 x 3000 pixels of the member defaults.
    const auto known = std::ranges::find_if(
        kKnownSizes, [&](const KnownSize& size) { return newID == QLatin1String(size.id); });
    if (known != std::end(kKnownSizes))
        std::tie(width, height) = std::pair(known->width, known->height);
}

double TFilmSizeID::GetWidth(FilmUnit unit) const
{
    // 2400 pixels at 300 dots an inch are 8 inches, or 203.2 mm.
    return width * UnitsPerInch(unit, resolution) / resolution;
}

double TFilmSizeID::GetHeight(FilmUnit unit) const
{
    return height * UnitsPerInch(unit, resolution) / resolution;
}

void TFilmSizeID::SetSize(double newHeight, double newWidth, int newResolution, FilmUnit unit)
{
    if (newResolution <= 0)
        return;
    const int dots = std::min(newResolution, kMostDotsPerInch);
    // Lengths are measured at the limited resolution: 10 inches at 2400 dots become 12000 pixels
    // at 1200 dots, cut to 10000. The cut comes before the cast, so a huge length can't overflow
    // the int.
    const auto toPixels = [&](double length) {
        return static_cast<int>(
            std::nearbyint(std::min(length / UnitsPerInch(unit, dots) * dots, kMostPixels)));
    };
    // Written as a negation so that NaN is refused, too. Lengths that round to zero pixels are
    // refused as well, and no member changes before both sides have passed.
    if (!(newHeight > 0 && newWidth > 0 && toPixels(newHeight) > 0 && toPixels(newWidth) > 0))
        return;
    height = toPixels(newHeight);
    width = toPixels(newWidth);
    resolution = dots;
}

void TFilmSizeID::AllowMedium(const QString& medium, bool isAllowed)
{
    // A new medium goes to the end, so the usual one stays first. Removing the last one leaves an
    // empty list.
    if (!isAllowed)
        media.removeAll(medium);
    else if (!media.contains(medium) && MediumTypes().contains(medium))
        media << medium;
}

void TFilmSizeID::SetUsualMedium(const QString& medium)
{
    // Place 0 is the usual one already, and -1 isn't allowed. The former first medium moves to the
    // place that becomes free.
    if (const qsizetype place = media.indexOf(medium); place > 0)
        media.swapItemsAt(0, place);
}

QString TFilmSizeID::ToText() const
{
    const QString size = QStringLiteral("%1x%2:%3").arg(width).arg(height).arg(resolution);
    return id + u'{' + (QStringList(size) + media).join(u',') + u'}';
}

std::optional<TFilmSizeID> TFilmSizeID::FromText(const QString& text)
{
    // The x is a small one, so the capital X in "8INX10IN" doesn't split the ID.
    static const QRegularExpression kSeparators(QStringLiteral("[,:x{}]"));
    QStringList parts;
    for (const QString& part : text.split(kSeparators))
        if (!part.trimmed().isEmpty())
            parts << part.trimmed();

    TFilmSizeID size;
    // A text that begins with a brace has no ID, and the default one stays.
    if (!parts.isEmpty() && !text.trimmed().startsWith(u'{'))
        size.id = parts.takeFirst();
    int numbers[3] = {}; // width, height, resolution
    for (int& number : numbers) {
        if (parts.isEmpty())
            break;
        bool isNumber = false;
        number = parts.takeFirst().toInt(&isNumber);
        if (!isNumber)
            return {};
    }
    // The text has the width first, SetSize wants the height first.
    size.SetSize(numbers[1], numbers[0], numbers[2], FilmUnit::Pixel);
    // A new size has all media, so they must go before those of the text are added.
    size.media.clear();
    for (const QString& medium : parts)
        size.AllowMedium(medium, true);
    return size;
}

const QStringList& TFilmSizeID::MediumTypes()
{
    static const QStringList kTypes = {QStringLiteral("PAPER"), QStringLiteral("CLEAR FILM"),
        QStringLiteral("BLUE FILM"), QStringLiteral("MAMMO CLEAR FILM"), QStringLiteral("MAMMO BLUE FILM")};
    return kTypes;
}

const QStringList& TFilmSizeID::AllIDs()
{
    static const QStringList kIDs = [] {
        QStringList ids;
        for (const KnownSize& size : kKnownSizes)
            ids << QString::fromLatin1(size.id);
        return ids;
    }();
    return kIDs;
}
