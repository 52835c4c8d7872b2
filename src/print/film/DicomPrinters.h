// The film printers of the house.
#pragma once

#include "foundation/log/LogChannels.h"
#include "interfaces/UnfinishedWork.h"
#include "print/film/DicomPrinter.h"

using PrinterPtr = std::shared_ptr<TDicomPrinter>;

// All film printers and the file that keeps them. Only the main thread uses it.
class TDICOMPrinterList : public IUnfinishedWork
{
public:
    static constexpr char IID[] = "{6C0E0C5B-6B0F-4B6E-9E0E-6F6F1B1C7A41}";

    TDICOMPrinterList();

    QString GetServiceName() const override { return QStringLiteral("DICOM Printers"); }
    void Initialize() override; // loads the printers
    bool MayEnd() override;

    // From PrintDef.ini. Raises when it can't be read.
    void LoadPrinters();
    // Writes what has changed since, and leaves everything else in the file as it is: presets that another
    // program has added come here, too, and a printer that it has deleted stays deleted. Raises when the file
    // can't be written; it then stays as it was.
    void SavePrinters();

    const std::vector<PrinterPtr>& GetPrinters() const { return m_printers; }
    PrinterPtr FindPrinter(const QString& name) const; // null when there is none
    QStringList GetPrinterNames() const;

    // Whether a new printer can have this name, which becomes that of a section and of a folder, too.
    bool IsNameFree(const QString& name) const;
    // Starts the threads of all printers. Jobs that wait are printed from then on.
    void StartPrinters();
    void StopPrinters();
    // What the program and its printers say to each other, in a channel for each printer. It is kept only
    // while somebody looks.
    const std::shared_ptr<TLogChannels>& GetProtocol() const { return m_protocol->channels; }
    void RecordProtocol(bool records) { m_protocol->isRecording = records; }

    // Takes over what another program has changed. To be called before the user sees it. Raises when the
    // other program has deleted the printer.
    void LoadChanges(TDicomPrinter& printer);
    void LoadChanges(); // of all printers; deleted ones stay as they are

    // The change is in the file afterwards; or this raises, and nothing has changed.
    void AddPrinter(const TPrintParam& params);
    void ChangePrinter(TDicomPrinter& printer, const TPrintParam& params);
    void ChangePaper(const TPrintParam& params);
    void DeletePrinter(const QString& name); // with all its jobs

    // What new printers begin with.
    const TPrintParam& GetDefaults() const { return m_defaults; }
    // What is chosen for the printers of the operating system.
    TPrintParam& GetPaper() { return m_paper; }

private:
    struct Protocol
    {
        std::shared_ptr<TLogChannels> channels = std::make_shared<TLogChannels>();
        std::atomic<bool> isRecording = false;
    };

    bool TrySave();
    std::vector<TPrintParam> FindChanged() const;
    bool WasDeleted(const QString& name, const IDataReader& file);
    void Start(TDicomPrinter& printer);
    void EndDeletions() const;
    bool IsNameFreeHere(const QString& name) const; // without a look at the file
    TPrintParam* FindFixed(const QString& section);
    template <class Undo> void SaveOr(Undo undo);

    std::vector<PrinterPtr> m_printers;
    std::shared_ptr<Protocol> m_protocol = std::make_shared<Protocol>();
    bool m_isLoaded = false;
    bool m_isStarted = false;
    TPrintParam m_defaults{QStringLiteral("Default Parameters")};
    TPrintParam m_paper{QStringLiteral("Windows Parameters")};
    std::map<QString, TPrintParam> m_stored; // by name, as the file has them
};

std::shared_ptr<TDICOMPrinterList> GetDicomPrinters();
