// The film printers of the house.
#pragma once

#include "interfaces/RegisteredInterface.h"
#include "print/parameters/PrintParam.h"

#include <mutex>

// A film printer. Its parameters are asked for and changed from any thread.
class TDicomPrinter
{
public:
    explicit TDicomPrinter(TPrintParam params);

    const QString& GetName() const { return m_name; }
    TPrintParam GetParams() const;
    void SetParams(TPrintParam params); // keeps the name

private:
    const QString m_name;
    mutable std::mutex m_mutex;
    TPrintParam m_params;
};

using PrinterPtr = std::shared_ptr<TDicomPrinter>;

// All film printers and the file that keeps them. Main thread only.
class TDICOMPrinterList : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{6C0E0C5B-6B0F-4B6E-9E0E-6F6F1B1C7A41}";

    TDICOMPrinterList();

    QString GetServiceName() const override { return QStringLiteral("DICOM Printers"); }
    void Initialize() override; // loads them

    // From PrintDef.ini. Raises when it can't be read.
    void LoadPrinters();
    // Writes what has changed since, and leaves everything else in the file as it is. Raises when it can't be
    // written; the file then stays as it was.
    void SavePrinters();

    const std::vector<PrinterPtr>& GetPrinters() const { return m_printers; }
    PrinterPtr FindPrinter(const QString& name) const; // null when there is none
    QStringList GetPrinterNames() const;

    // Whether a new printer can have it: names are those of sections and of folders, too.
    bool IsNameFree(const QString& name) const;
    // The change is in the file afterwards; or this raises, and nothing has changed.
    void AddPrinter(const TPrintParam& params);
    void ChangePrinter(TDicomPrinter& printer, const TPrintParam& params);
    void ChangePaper(const TPrintParam& params);

    // What new printers begin with.
    const TPrintParam& GetDefaults() const { return m_defaults; }
    // What is chosen for the printers of the operating system.
    TPrintParam& GetPaper() { return m_paper; }

private:
    TPrintParam* FindFixed(const QString& section);
    template <class Undo> void SaveOr(Undo undo);

    std::vector<PrinterPtr> m_printers;
    TPrintParam m_defaults{QStringLiteral("Default Parameters")};
    TPrintParam m_paper{QStringLiteral("Windows Parameters")};
    std::map<QString, TPrintParam> m_stored; // by name, as the file has them
};

std::shared_ptr<TDICOMPrinterList> GetDicomPrinters();

// Without the characters that no folder can have in its name.
QString CleanPrinterName(const QString& text);
