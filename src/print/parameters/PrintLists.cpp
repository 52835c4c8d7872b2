/*
 * Builds the table that says, for each list of print settings, its keys in the file, its caption
 * and the terms that a new printer allows. It is made once, on the first request, and then shared
 * by reference and not changed. RowOf uses the number of a PrintList as the index, so the rows
 * must stand in the order of that enum.
 */
#include "print/parameters/PrintLists.h"

#include "foundation/dicom/TransferSyntax.h"
#include "print/PrintTexts.h"
#include "print/parameters/FilmSize.h"

namespace {

std::vector<PrintTerm> Terms(const QStringList& values)
{
    std::vector<PrintTerm> terms;
    // Without a name of its own, a term shows its value to the user.
    for (const QString& value : values)
        terms.push_back({value});
    return terms;
}

// Splits at each single blank, so a term can't contain one, and a doubled blank would make an
// empty term.
std::vector<PrintTerm> Terms(const char* values)
{
    return Terms(QString::fromLatin1(values).split(u' '));
}

// Here the two parts differ: the UID is the value that Values() returns, and the name is what the
// user reads.
std::vector<PrintTerm> Classes(std::initializer_list<std::pair<const char*, const char*>> classes)
{
    std::vector<PrintTerm> terms;
    for (const auto& [uid, name] : classes)
        terms.push_back({QString::fromLatin1(uid), QString::fromLatin1(name)});
    return terms;
}

// A row without a current key is a list from which nothing is chosen. A numeric key at the end
// marks the densities, which may also be given as numbers.
std::vector<PrintListRow> MakeRows()
{
    using enum PrintList;
    // Where a list of terms is broken over several literals, the blank before a closing quote is
    // needed, or the last term would grow together with the first of the next piece. The doubled
    // backslash is a single one in the value. The first term of a list matters, too, because
    // TPrintParam takes it as the choice of a new printer.
    return {
        {DisplayFormats, "DisplayFormatIDs", "CurrentDisplayFormatID", text::PrintFormat,
            Terms("ROW\\2,1 ROW\\2,3 ROW\\3,2 ROW\\4,2 ROW\\4,3 ROW\\5,3 ROW\\5,4 COL\\2,1 COL\\2,3 COL\\3,2 "
                  "COL\\4,2 COL\\4,3 COL\\5,3 COL\\5,4 STANDARD\\1,1 STANDARD\\1,2 STANDARD\\1,3 "
                  "STANDARD\\2,2 STANDARD\\2,3 STANDARD\\2,4 STANDARD\\3,1 STANDARD\\3,2 STANDARD\\3,3 "
                  "STANDARD\\3,4 STANDARD\\3,5 STANDARD\\4,3 STANDARD\\4,4 STANDARD\\4,5 STANDARD\\4,6 "
                  "STANDARD\\5,3 STANDARD\\5,4 STANDARD\\5,5 STANDARD\\5,6 STANDARD\\5,7")},
        {FilmOrientations, "FilmOrientations", "CurrentFilmOrientation", text::FilmOrientation,
            Terms("PORTRAIT LANDSCAPE")},
        {FilmSizes, "FilmSizeIDs", "CurrentFilmSizeID", text::FilmSizes, Terms(TFilmSizeID::AllIDs())},
        {FilmDestinations, "FilmDestinations", "CurrentFilmDestination", text::FilmDestination,
            Terms("BIN_1 BIN_2 BIN_3 BIN_4 BIN_5 BIN_6 BIN_7 BIN_8 BIN_9 MAGAZINE PROCESSOR")},
        {MagnificationTypes, "MagnificationTypes", "CurrentMagnificationType", text::Magnification,
            Terms("REPLICATE BILINEAR CUBIC NONE")},
        {BorderDensities, "BorderDensities", "CurrentBorderDensity", text::BorderDensity,
            Terms("BLACK WHITE"), "BorderDensityNumeric"},
        {EmptyImageDensities, "EmptyImageDensities", "CurrentEmptyImageDensity", text::EmptyImageDensity,
            Terms("BLACK WHITE"), "EmptyImageDensityNumeric"},
        {Priorities, "Priorities", "CurrentPriority", text::Priority, Terms("LOW MED HIGH")},
        {Polarities, "Polarities", "CurrentPolarity", text::Polarity, Terms("NORMAL REVERSE")},
        {Trimmings, "Trimmings", "CurrentTrimming", text::Trim, Terms("YES NO")},
        {TransferSyntaxes, "TransferSyntaxes", {}, text::PrintTransferSyntaxes,
            Classes({{syntax::ImplicitLittleEndian, "Implicit VR Little Endian"},
                {syntax::ExplicitLittleEndian, "Explicit VR Little Endian"},
                {syntax::ExplicitBigEndian, "Explicit VR Big Endian"}})},
        {MetaSOPClasses, "METASOPClasses", {}, text::PrintManagement,
            Classes({{kGrayscalePrintClass, "Basic Grayscale Print Management"},
                {kColorPrintClass, "Basic Color Print Management"}})},
        {OptionalSOPClasses, "OptionalSOPClasses", {}, text::OptionalServices,
            Classes(
                {{kPresentationLutClass, "Presentation LUT"}, {kAnnotationBoxClass, "Basic Annotation Box"},
                    {kPrintJobClass, "Print Job Management"}, {kPrintQueueClass, "Print Queue Management"}})},
    };
}

}

// Keeps the order of the terms, on which the first choice of a new printer depends.
QStringList PrintListRow::Values() const
{
    QStringList values;
    for (const PrintTerm& term : terms)
        values << term.value;
    return values;
}

const std::vector<PrintListRow>& PrintListRows()
{
    // Made at the first call, and once even if several threads ask together. References to its
    // rows stay valid while the program runs.
    static const std::vector<PrintListRow> kRows = MakeRows();
    return kRows;
}

// There is no search and no check: FilmSizes is 2 and gives the third row. A new list therefore
// needs its enum value and its row at the same place, or the keys of another list would be used.
const PrintListRow& RowOf(PrintList list)
{
    return PrintListRows()[static_cast<int>(list)];
}
