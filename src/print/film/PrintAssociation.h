// The conversation with a film printer.
#pragma once

#include "network/messages/DIMSEServices.h"
#include "print/film/PrintJobFile.h"
#include "print/parameters/PrintParam.h"
#include "print/parameters/PrinterStatus.h"

// What an association depends on: with other values another one is opened.
struct PrinterLink
{
    DicomNode node;
    QStringList sopClasses = {};
    QStringList transferSyntaxes = {};
    bool groupLengths = true;
    bool definedSequenceLengths = true;
    bool definedItemLengths = true;

    bool operator==(const PrinterLink&) const = default;
};
PrinterLink LinkOf(const TPrintParam& params, const QString& ownAETitle);

// How the printer gets on with a job that it has taken.
struct PrintJobProgress
{
    PrintJobState state = PrintJobState::Pending;
    QString info;
};

struct SentPrintJob
{
    QString id = {};
    QString uid = {};     // empty when the printer won't tell how the job goes on
    QString warning = {}; // what the printer has done otherwise than it was asked to
};

// An open connection to a film printer. One thread uses it, and waits in its functions until the printer
// answers; a stop ends the waiting. They raise EAbort with a text for the user when the printer refuses or
// doesn't answer.
class TPrintAssociation
{
public:
    using TraceEvent = std::function<void(const QString& line)>;

    TPrintAssociation(const PrinterLink& link, std::stop_token stop, TraceEvent onTrace);
    ~TPrintAssociation();

    const PrinterLink& GetLink() const { return m_link; }
    bool IsBroken() const { return m_isBroken; } // a new association is needed

    PrinterStatus QueryStatus();
    SentPrintJob Print(const QString& fileName, const PrintJobContent& job);
    // Whether the last job may come out though its end wasn't seen.
    bool HasAskedToPrint() const { return m_hasAskedToPrint; }

    // Takes what the printer tells by itself for a while.
    void Listen(std::chrono::milliseconds time);
    // What it has told so far, by the UID of the job.
    std::map<QString, PrintJobProgress>& Progress() { return m_progress; }

private:
    // What a request works on, and the context that it needs.
    struct Target
    {
        const char* sopClass;
        QString instance = {};
        QString context = {}; // the class that it is negotiated for; empty for that of the job
    };
    struct Answer
    {
        std::uint16_t status = 0;
        QString comment;
        QString instance;
        std::unique_ptr<TDicomObject> data;    // null when none came
        std::vector<DicomTag> attributes = {}; // that a refusal or warning is about, if the printer tells

        bool IsGood() const;
    };

    Answer Ask(CommandField field, const Target& target, TDataset* data = nullptr,
        const std::function<void(TDimseMessage&)>& complete = {});
    Answer ReceiveAnswer(int requestID, const QString& title);
    // As Ask, but a refusal raises, and a warning is kept.
    Answer Demand(CommandField field, const Target& target, TDataset* data = nullptr,
        const std::function<void(TDimseMessage&)>& complete = {});
    static QString ExplainRefusal(const Answer& answer, const TDataset& sent);
    void SendDataSet(const PresentationContext& context, TDataset& data);
    std::unique_ptr<TDicomObject> ReceiveData(std::uint8_t contextID);
    void TakeEvent(const TDimseMessage& event, std::uint8_t contextID);
    void Trace(const QString& title) const;
    [[noreturn]] void Break(const QString& text);

    bool IsAccepted(const char* sopClass) const
    {
        return m_services.Parameters().FindAcceptedContext(sopClass);
    }
    void ChooseContext(const PrintJobContent& job);
    QString CreateLookUpTable();
    void PrintFilm(
        const QString& fileName, const TFilmBox& film, const QString& session, const QString& table);
    void SendAnnotations(const TFilmBox& film, const TDataset& printed);
    void SendImage(const QString& fileName, const TImageBox& image, const TDataset& place);

    const PrinterLink m_link;
    const TraceEvent m_onTrace;
    TDIMSEServices m_services;
    QString m_context;      // grey or colour, for all of a job
    QStringList m_warnings; // of the job
    std::map<QString, PrintJobProgress> m_progress;
    bool m_hasAskedToPrint = false;
    bool m_isBroken = false;
};
