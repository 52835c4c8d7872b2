/*
 * Keeps the film printers in step with an ini file that other programs may write, too. The
 * settings exist three times: live in the printers and the two fixed presets, in m_stored as this
 * program last read or wrote them, and in the file. What differs between the first two is saved,
 * and what is in m_stored but gone from the file counts as deleted elsewhere. Adding and changing
 * alter the memory first and undo it when saving fails; deleting writes the file first. Printers
 * are loaded before StartPrinters gives them their threads.
 */
#include "print/film/DicomPrinters.h"

#include "foundation/files/FileUtilities.h"
#include "foundation/ini/Serializer.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "platform/DataFolder.h"
#include "print/PrintTexts.h"
#include "print/film/PrinterFile.h"

#include <QDir>
#include <QFileInfo>

#include <algorithm>

namespace {
const QString kLogSource = QStringLiteral("Printers");
}

TDICOMPrinterList::TDICOMPrinterList()
{
    // What most films are printed with.
    constexpr std::pair<PrintList, QLatin1String> kUsual[] = {
        {PrintList::DisplayFormats, QLatin1String("STANDARD\\1,1")},
        {PrintList::FilmSizes, QLatin1String("14INX17IN")},
        {PrintList::MagnificationTypes, QLatin1String("CUBIC")},
        {PrintList::Priorities, QLatin1String("MED")}};
    // Both presets enter m_stored although the file may not have them yet. So they count as
    // unchanged, and saving a printer doesn't write them along with it.
    for (TPrintParam* params : {&m_defaults, &m_paper}) {
        for (const auto& [list, value] : kUsual)
            params->Choose(list, value);
        params->numberOfCopies = params->maxNumberOfCopies = 1;
        m_stored.emplace(params->name, *params);
    }
}

void TDICOMPrinterList::Initialize()
{
    if (std::exchange(m_isLoaded, true))
        return; // called once for each interface that it is registered under
    // A file that can't be read is only logged. The flag is already set, so a later call doesn't
    // try again; printers read before the error stay in the list.
    try {
        LoadPrinters();
    } catch (const Exception& error) {
        LogError(kLogSource, error.Message());
    }
}

bool TDICOMPrinterList::MayEnd()
{
    // A film that another program sends doesn't count, as it goes on without this one. The user is
    // asked only when this program is sending.
    const bool isSending = std::ranges::any_of(m_printers, [](const PrinterPtr& printer) {
        return std::ranges::any_of(printer->GetJobs(), [](const PrintJobPtr& job) {
            return job->GetRecord().state == PrintJobState::Sending;
        }) && !printer->IsQueueElsewhere();
    });
    return !isSending || AskOkCancel(Text(text::FilmIsBeingSent));
}

void TDICOMPrinterList::LoadPrinters()
{
    const QString path = DataPath(kPrintDefIni);
    if (!QFileInfo::exists(path))
        return;
    TDataSerializer serializer(path);
    IDataReader& file = serializer.GetReader();
    const ReadPass pass(file);
    for (const QString& section : file.ReadSections()) {
        const QString name = CleanPrinterName(section);
        TPrintParam* fixed = FindFixed(name);
        if (!fixed && !IsNameFreeHere(name)) {
            LogWarning(kLogSource,
                QStringLiteral("The printer \"%1\" is left out: another one has its name, or no folder can "
                               "have it.")
                    .arg(section));
            continue;
        }
        TPrintParam params(fixed ? fixed->name : name);
        // The section may be spelled differently from the cleaned name. When the file has both
        // spellings the clean one is read, and the other then finds its name taken and is left
        // out.
        params.LoadFromIni(file, file.SectionExists(name) ? name : section);
        m_stored.insert_or_assign(params.name, params);
        if (fixed)
            *fixed = params;
        else
            m_printers.push_back(std::make_shared<TDicomPrinter>(params));
    }
}

void TDICOMPrinterList::SavePrinters()
{
    while (!TrySave()) { }
}

// False when another program has written the file meanwhile: the presets are to be joined with its own.
bool TDICOMPrinterList::TrySave()
{
    // From here on, a write by another program makes Commit raise EIniFileChanged. The file is
    // therefore read after this, and what is decided from it holds until the commit.
    TDataSerializer serializer(DataPath(kPrintDefIni));
    serializer.RefuseNews();
    IDataReader& file = serializer.GetReader();
    WritePass pass(serializer.GetWriter());
    const ReadPass reading(file);
    std::vector<TPrintParam> changed = FindChanged();
    std::erase_if(changed, [&](const TPrintParam& params) { return WasDeleted(params.name, file); });
    for (const TPrintParam& params : changed) {
        // A printer without an entry in m_stored is new here. If the file has one of that name all
        // the same, another program was faster, and its settings must not be overwritten.
        const auto stored = m_stored.find(params.name);
        if (stored == m_stored.end() && HasPrinter(file, params.name))
            throw Exception(Text(text::PrinterNameTaken).arg(params.name));
        // The stored values are handed over only when there is a section to compare with. A preset
        // that was never written, or a printer read from a section with another spelling, has
        // none.
        const bool isThere = stored != m_stored.end() && file.SectionExists(params.name);
        params.SaveToIni(serializer.GetWriter(), isThere ? &stored->second : nullptr);
    }
    try {
        pass.Commit();
    } catch (const EIniFileChanged&) {
        return false;
    }
    // Only after the commit do m_stored and the live settings change, so a refused attempt can
    // start again from the same state. LoadPresets comes first, which makes both equal to the
    // file, with the presets of other programs.
    for (TPrintParam& params : changed) {
        params.LoadPresets(file, params.name);
        m_stored.insert_or_assign(params.name, params);
        if (TPrintParam* fixed = FindFixed(params.name))
            *fixed = params;
        else
            FindPrinter(params.name)->SetParams(params);
    }
    return true;
}

std::vector<TPrintParam> TDICOMPrinterList::FindChanged() const
{
    std::vector<TPrintParam> changed;
    for (const PrinterPtr& printer : m_printers)
        changed.push_back(printer->GetParams());
    changed.push_back(m_defaults);
    changed.push_back(m_paper);
    std::erase_if(changed, [this](const TPrintParam& params) {
        const auto stored = m_stored.find(params.name);
        return stored != m_stored.end() && stored->second == params;
    });
    return changed;
}

// Another program has deleted it since it was loaded or stored here.
bool TDICOMPrinterList::WasDeleted(const QString& name, const IDataReader& file)
{
    // Being in m_stored tells a deleted printer from one that was never saved. The fixed presets
    // may be missing from the file without having been deleted.
    return m_stored.contains(name) && !FindFixed(name) && !HasPrinter(file, name);
}

PrinterPtr TDICOMPrinterList::FindPrinter(const QString& name) const
{
    const auto found = std::ranges::find(m_printers, name, &TDicomPrinter::GetName);
    return found == m_printers.end() ? nullptr : *found;
}

QStringList TDICOMPrinterList::GetPrinterNames() const
{
    QStringList names;
    for (const PrinterPtr& printer : m_printers)
        names << printer->GetName();
    return names;
}

bool TDICOMPrinterList::IsNameFree(const QString& name) const
{
    // Another program may have added a printer since. Who adds one to an unreadable file hears of that then.
    return IsNameFreeHere(name) && !IsPrinterStored(name).value_or(false);
}

bool TDICOMPrinterList::IsNameFreeHere(const QString& name) const
{
    const auto isTaken = [&](const QString& taken) { return taken.compare(name, Qt::CaseInsensitive) == 0; };
    // A name that cleaning would alter is refused, not altered. Upper and lower case count as the
    // same: with "Film1" in the list, "FILM1" is taken. The two presets are sections of the same
    // file, so their names are taken as well.
    return !name.isEmpty() && CleanPrinterName(name) == name && SafeFileName(name) == name
        && !isTaken(m_defaults.name) && !isTaken(m_paper.name)
        && std::ranges::none_of(m_printers, isTaken, &TDicomPrinter::GetName);
}

void TDICOMPrinterList::StartPrinters()
{
    m_isStarted = true;
    for (const PrinterPtr& printer : m_printers)
        Start(*printer);
    EndDeletions();
}

// A program that was killed while it deleted a printer has left the jobs.
void TDICOMPrinterList::EndDeletions() const
{
    const QDir folder(DataPath(kSpoolFolder));
    for (const QString& name : folder.entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        // This printer is never started; it serves only to list and drop the jobs in its folder.
        // When the file can't tell whether the name is stored, the jobs are kept.
        TDicomPrinter former{TPrintParam(name)};
        former.FindJobs();
        // Looked up after its jobs, so that none is of a printer that is added just now.
        if (!IsPrinterStored(name).value_or(true))
            former.DropJobs();
    }
}

void TDICOMPrinterList::StopPrinters()
{
    m_isStarted = false;
    for (const PrinterPtr& printer : m_printers)
        printer->Stop();
}

void TDICOMPrinterList::Start(TDicomPrinter& printer)
{
    // The callback holds the protocol itself and not this list, because the thread of the printer
    // may call it. The flag is atomic since the main thread switches it meanwhile.
    printer.Start([protocol = m_protocol](const QString& name, const QString& line) {
        if (protocol->isRecording)
            protocol->channels->AddLine(name, line);
    });
}

void TDICOMPrinterList::AddPrinter(const TPrintParam& params)
{
    const auto printer = std::make_shared<TDicomPrinter>(params);
    printer->FindJobs(); // while the name is free, jobs found are those of a deleted printer
    if (!IsNameFree(params.name))
        throw Exception(Text(text::PrinterNameTaken).arg(params.name));
    // Saving finds a new printer only through the list, so it has to be in there first. The old
    // jobs go once the name is secured in the file, and before the thread starts, which would
    // print them.
    m_printers.push_back(printer);
    SaveOr([&] { m_printers.pop_back(); });
    printer->DropJobs();
    if (m_isStarted)
        Start(*printer);
}

void TDICOMPrinterList::LoadChanges(TDicomPrinter& printer)
{
    const QString path = DataPath(kPrintDefIni);
    const auto stored = m_stored.find(printer.GetName());
    if (stored == m_stored.end() || !QFileInfo::exists(path))
        return;
    TDataSerializer serializer(path);
    IDataReader& file = serializer.GetReader();
    const ReadPass pass(file);
    if (WasDeleted(printer.GetName(), file))
        throw Exception(Text(text::PrinterDeleted).arg(printer.GetName()));
    // The printer can still be in the file under another spelling of its section. Then there is
    // nothing to compare, and the settings stay.
    if (!file.SectionExists(printer.GetName()))
        return;
    TPrintParam params = printer.GetParams();
    params.LoadChanges(file, stored->second);
    printer.SetParams(params);
}

void TDICOMPrinterList::LoadChanges()
{
    for (const PrinterPtr& printer : m_printers) {
        try {
            LoadChanges(*printer);
        } catch (const Exception&) { // printing there, or changing the printer, will tell the user
        }
    }
}

void TDICOMPrinterList::ChangePrinter(TDicomPrinter& printer, const TPrintParam& params)
{
    const TPrintParam before = printer.GetParams();
    printer.SetParams(params);
    SaveOr([&] { printer.SetParams(before); });
    // TrySave silently leaves out a printer that was deleted elsewhere, so m_stored still has the
    // old values and the comparison fails. It must be made with GetParams(), as saving may have
    // added presets to what was passed in.
    if (m_stored.at(printer.GetName()) == printer.GetParams())
        return;
    // What another program has deleted isn't stored.
    printer.SetParams(before);
    throw Exception(Text(text::PrinterDeleted).arg(printer.GetName()));
}

void TDICOMPrinterList::ChangePaper(const TPrintParam& params)
{
    const TPrintParam before = std::exchange(m_paper, params);
    SaveOr([&] { m_paper = before; });
}

void TDICOMPrinterList::DeletePrinter(const QString& name)
{
    const PrinterPtr printer = FindPrinter(name);
    if (!printer)
        return;
    TDataSerializer serializer(DataPath(kPrintDefIni));
    IDataWriter& file = serializer.GetWriter();
    WritePass pass(file);
    for (const QString& section : serializer.GetReader().ReadSections())
        if (IsSectionOf(section, name))
            file.EraseSection(section);
    // If this raises, nothing has changed here. Once it is through, a program that ends before
    // RemoveQueue leaves only jobs behind, which EndDeletions clears at the next start.
    pass.Commit();
    m_stored.erase(name);
    std::erase(m_printers, printer);
    printer->RemoveQueue();
    m_protocol->channels->Clear(name);
}

TPrintParam* TDICOMPrinterList::FindFixed(const QString& section)
{
    for (TPrintParam* params : {&m_defaults, &m_paper})
        if (params->name.compare(section, Qt::CaseInsensitive) == 0)
            return params;
    return nullptr;
}

template <class Undo> void TDICOMPrinterList::SaveOr(Undo undo)
{
    try {
        SavePrinters();
    } catch (...) {
        undo();
        throw;
    }
}

std::shared_ptr<TDICOMPrinterList> GetDicomPrinters()
{
    return RequireService<TDICOMPrinterList>("TDICOMPrinterList");
}
