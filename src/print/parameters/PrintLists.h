// What printers can be asked for.
#pragma once

#include "foundation/texts/TextNumbers.h"

#include <QString>
#include <QStringList>

#include <vector>

// The lists of what printers can do, in the order in which presets keep the choices. The last three are no
// choices of the user.
enum class PrintList
{
    DisplayFormats,
    FilmOrientations,
    FilmSizes,
    FilmDestinations,
    MagnificationTypes,
    BorderDensities,
    EmptyImageDensities,
    Priorities,
    Polarities,
    Trimmings,
    TransferSyntaxes,
    MetaSOPClasses,
    OptionalSOPClasses
};
inline constexpr int kPrintLists = 13;
inline constexpr int kPrintChoices = 10;

struct PrintTerm
{
    QString value;
    QString name = value; // as the user reads it
};

// A row of the table that drives the file, the dialogs, the presets and the print window.
struct PrintListRow
{
    PrintList list;
    QString key;        // of the allowed values
    QString currentKey; // of the one that is chosen
    text::Number caption;
    std::vector<PrintTerm> terms; // what a new printer allows
    // The key that says whether the printer takes numbers, too. Empty when none does.
    QString numericKey = {};

    QStringList Values() const;
};

const std::vector<PrintListRow>& PrintListRows();
const PrintListRow& RowOf(PrintList list);

inline constexpr char kGrayscalePrintClass[] = "1.2.840.10008.5.1.1.9";
inline constexpr char kColorPrintClass[] = "1.2.840.10008.5.1.1.18";
inline constexpr char kPresentationLutClass[] = "1.2.840.10008.5.1.1.23";
inline constexpr char kAnnotationBoxClass[] = "1.2.840.10008.5.1.1.15";
inline constexpr char kPrintJobClass[] = "1.2.840.10008.5.1.1.14";
inline constexpr char kPrintQueueClass[] = "1.2.840.10008.5.1.1.26";
