/*
 * Turns the short terms that a film printer reports into sentences for the user. A fixed table
 * covers most conditions, and the messages about supply magazines that are empty or low are put
 * together from a size, a medium and a level. Both end up in one hash, which the first call of the
 * lookup builds and later calls share. The lookup depends on nothing but the text of the term.
 */
#include "print/parameters/PrinterStatus.h"

#include <QHash>

namespace {

// The first text of each pair is the key and must stay exactly as printers send it, with
// abbreviations such as PAPR or AVAI, since the lookup compares character by character. The order
// of the rows has no effect, because they go into a hash. The A4 magazines are written out here,
// as A4 isn't among the sizes that AllTerms combines.
const std::pair<const char*, const char*> kTerms[] = {
    {"BAD RECEIVE MGZ",
        "There is a problem with the film receive magazine. Films from the printer cannot be transported "
        "into the magazine."},
    {"BAD SUPPLY MGZ",
        "There is a problem with a film supply magazine. Films from this magazine cannot be transported into "
        "the printer."},
    {"CALIBRATING",
        "Printer is performing self calibration, it is expected to be available for normal operation "
        "shortly."},
    {"CALIBRATION ERR",
        "An error in the printer calibration has been detected, quality of processed films may not be "
        "optimal."},
    {"CHECK CHEMISTRY",
        "A problem with the processor chemicals has been detected, quality of processed films may not be "
        "optimal."},
    {"CHECK SORTER", "There is an error in the film sorter."},
    {"CHEMICALS EMPTY",
        "There are no processing chemicals in the processor, films will not be printed and processed until "
        "the processor is back to normal."},
    {"CHEMICALS LOW",
        "The chemical level in the processor is low, if not corrected, it will probably shut down soon."},
    {"COVER OPEN", "One or more printer or processor covers, drawers, doors are open."},
    {"ELEC CONFIG ERR", "Printer configured improperly for this job."},
    {"ELEC DOWN", "Printer is not operating due to some unspecified electrical hardware problem."},
    {"ELEC SW ERROR", "Printer not operating for some unspecified software error."},
    {"EMPTY A4 PAPR", "The A4 paper supply magazine is empty."},
    {"EMPTY A4 TRANS", "The A4 transparency supply magazine is empty."},
    {"EXPOSURE FAILURE", "The exposure device has failed due to some unspecified reason."},
    {"FILM JAM", "A film transport error has occurred and a film is jammed in the printer or processor."},
    {"FILM TRANSP ERR",
        "There is a malfunction with the film transport, there may or may not be a film jam."},
    {"FINISHER EMPTY", "The finisher is empty."},
    {"FINISHER ERROR", "The finisher is not operating due to some unspecified reason."},
    {"FINISHER LOW", "The finisher is low on supplies."},
    {"LOW A4 PAPR", "The A4 paper supply magazine is low."},
    {"LOW A4 TRANS", "The A4 transparency supply magazine is low."},
    {"NO RECEIVE MGZ", "The film receive magazine not available."},
    {"NO RIBBON", "The ribbon cartridge needs to be replaced."},
    {"NO SUPPLY MGZ", "The film supply magazine specified for this job is not available."},
    {"CHECK PRINTER",
        "The printer is not ready at this time, operator intervention is required to make the printer "
        "available."},
    {"CHECK PROC",
        "The processor is not ready at this time, operator intervention is required to make the printer "
        "available."},
    {"PRINTER DOWN", "The printer is not operating due to some unspecified reason."},
    {"PRINTER BUSY",
        "Printer is not available at this time, but should become ready without user intervention. This is "
        "to handle non-initialization instances."},
    {"PRINT BUFF FULL",
        "The Printer’s buffer capacity is full. The printer is unable to accept new images in this state. "
        "The printer will correct this without user intervention. The SCU should retry later."},
    {"PRINTER INIT",
        "The printer is not ready at this time, it is expected to become available without intervention. For "
        "example, it may be in a normal warm-up state."},
    {"PRINTER OFFLINE", "The printer has been disabled by an operator or service person."},
    {"PROC DOWN", "The processor is not operating due to some unspecified reason."},
    {"PROC INIT",
        "The processor is not ready at this time, it is expected to become available without intervention. "
        "For example, it may be in a normal warm-up state."},
    {"PROC OVERFLOW FL", "Processor chemicals are approaching the overflow full mark."},
    {"PROC OVERFLOW HI", "Processor chemicals have reached the overflow full mark."},
    {"QUEUED", "Print Job in Queue"},
    {"RECEIVER FULL", "The Film receive magazine is full."},
    {"REQ MED NOT INST",
        "The requested film, paper, or other media supply magazine is not installed in the printer, but may "
        "be available with operator intervention."},
    {"REQ MED NOT AVAI",
        "The requested film, paper, or other media requested is not available on this printer."},
    {"RIBBON ERROR", "There is an unspecified problem with the print ribbon."},
    {"SUPPLY EMPTY", "The printer is out of film."},
    {"SUPPLY LOW", "The film supply is low."},
    {"UNKNOWN", "There is an unspecified problem."},
};

// Joins the fixed table with the combined magazine terms. A new size or medium needs one entry in
// its list here and then gets a term for both levels.
QHash<QString, QString> AllTerms()
{
    const std::pair<const char*, const char*> sizes[] = {{"8X10", "8x10 inch"}, {"10X12", "10x12 inch"},
        {"10X14", "10x14 inch"}, {"11X14", "11x14 inch"}, {"14X14", "14x14 inch"}, {"14X17", "14x17 inch"},
        {"24X24", "24x24 cm"}, {"24X30", "24x30 cm"}};
    // The blank before a medium belongs to its text, so that plain film, which has no suffix,
    // gives "LOW 8X10" without a blank at the end. With such a blank the key wouldn't match.
    const std::pair<const char*, const char*> media[] = {
        {"", "film"}, {" BLUE", "blue film"}, {" CLR", "clear film"}, {" PAPR", "paper"}};
    const std::pair<const char*, const char*> levels[] = {{"EMPTY", "empty"}, {"LOW", "low"}};

    QHash<QString, QString> terms;
    // The terms are plain ASCII, but the explanations are read as UTF-8: the one for PRINT BUFF
    // FULL has a typographic apostrophe, which Latin-1 would turn into three wrong characters.
    for (const auto& [term, explanation] : kTerms)
        terms.insert(QString::fromLatin1(term), QString::fromUtf8(explanation));
    // Two levels, eight sizes and four media give 64 terms. For example LOW, 10X14 and " CLR" make
    // the key "LOW 10X14 CLR" with the text "The 10x14 inch clear film supply magazine is low."
    // The level begins the key but ends the sentence.
    for (const auto& [level, levelName] : levels)
        for (const auto& [size, sizeName] : sizes)
            for (const auto& [medium, mediumName] : media)
                terms.insert(QStringLiteral("%1 %2%3").arg(level, size, medium),
                    QStringLiteral("The %1 %2 supply magazine is %3.").arg(sizeName, mediumName, levelName));
    return terms;
}

}

QString ExplainPrinterStatus(const QString& term)
{
    // Built on the first call and constant afterwards. C++ lets one thread initialize a local
    // static while others wait, so the lookup needs no lock.
    static const QHash<QString, QString> kAllTerms = AllTerms();
    // Upper and lower case and stray blanks count, so "film jam" isn't found. An undefined term
    // gives the bare word UNKNOWN, whereas the defined term UNKNOWN gives its sentence from the
    // table.
    return kAllTerms.value(term, QStringLiteral("UNKNOWN"));
}
