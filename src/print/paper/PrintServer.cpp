/*
 * Talks to CUPS: lists printers, reads their paper, sends PDFs and manages the jobs in a queue.
 * Requests about jobs are built by NewRequest and mostly go through Ask, which raises when the
 * server refuses; Print sends its own request, since a file goes with it. Page counts are noted by
 * Print and read by GetJobs through one store that all connections of the program share. Errors
 * are taken from the last CUPS call, so they have to be raised before another call replaces them.
 */
#include "print/paper/PrintServer.h"

#include "platform/Exception.h"

#include <QFile>

#include <cups/cups.h>

#include <mutex>

namespace {

struct Priority
{
    QLatin1String name;
    int number;
};
constexpr Priority kPriorities[] = {
    {QLatin1String("LOW"), 1}, {QLatin1String("MED"), 50}, {QLatin1String("HIGH"), 99}};

// The way back from kPriorities, with a place for numbers that other programs have set: 1 gives
// LOW, 50 and 98 give MED, 99 gives HIGH.
QString PriorityName(int number)
{
    return QString::fromLatin1(number < 2 ? "LOW" : number == 99 ? "HIGH" : "MED");
}

// Stopped, cancelled and aborted jobs have no case of their own and count as FAILURE.
QString StatusName(int state)
{
    switch (state) {
    case IPP_JSTATE_PENDING:
    case IPP_JSTATE_HELD:
        return QStringLiteral("PENDING");
    case IPP_JSTATE_PROCESSING:
        return QStringLiteral("PRINTING");
    case IPP_JSTATE_COMPLETED:
        return QStringLiteral("DONE");
    default:
        return QStringLiteral("FAILURE");
    }
}

// Remembers how many pages the jobs of this program have: the server doesn't know that while they wait.
class OwnPages
{
public:
    void Remember(int job, int pages)
    {
        // Print and GetJobs may run in different threads with a connection each, but they meet in
        // this one map.
        const std::lock_guard lock(m_mutex);
        m_pages[job] = pages;
    }
    int Of(int job) const
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_pages.find(job);
        // A job that this program didn't send has no entry and gets 0 pages.
        return found == m_pages.end() ? 0 : found->second;
    }

private:
    mutable std::mutex m_mutex;
    std::map<int, int> m_pages;
};
OwnPages& GetOwnPages()
{
    static OwnPages pages;
    return pages;
}

// Owns the option array that CUPS allocates. A copy would free the same array twice, so copying is
// forbidden.
class JobOptions
{
public:
    JobOptions() = default;
    ~JobOptions() { cupsFreeOptions(count, options); }
    JobOptions(const JobOptions&) = delete;
    JobOptions& operator=(const JobOptions&) = delete;

    void Add(const QString& name, const QString& value)
    {
        // CUPS may move the array when it grows, so both the count and the pointer are taken anew.
        // An option of the same name is replaced, so the last Add wins.
        count = cupsAddOption(qUtf8Printable(name), qUtf8Printable(value), count, &options);
    }

    int count = 0;
    cups_option_t* options = nullptr;
};

// The name by which printers know the paper.
QString MediaName(const QPageSize& paper)
{
    // CUPS measures paper in hundredths of a millimetre: A4 becomes 21000 by 29700, for which the
    // standard name is iso_a4_210x297mm. A size without such a name falls back to Qt's key.
    const QSizeF size = paper.size(QPageSize::Millimeter) * 100;
    const pwg_media_t* media = pwgMediaForSize(qRound(size.width()), qRound(size.height()));
    return media ? QString::fromUtf8(media->pwg) : paper.key();
}

// The paper that the printer usually has. If the user has chosen one for it, that stands among the options.
QByteArray UsualMedia(http_t* http, cups_dest_t& printer, cups_dinfo_t* info)
{
    if (const char* own = cupsGetOption(CUPS_MEDIA, printer.num_options, printer.options))
        return own;
    // The attribute belongs to info, but the returned QByteArray holds its own copy of the text.
    // Without a default the result is empty, which GetUsualSetup treats as a failure.
    ipp_attribute_t* usual = cupsFindDestDefault(http, &printer, info, CUPS_MEDIA);
    return usual ? ippGetString(usual, 0, nullptr) : nullptr;
}

// Builds a request that names its object, a printer or a job, by target and path. Assembling the
// URI also encodes characters such as spaces in a printer's name. The caller gets the request as
// its own, and the CUPS call that sends it frees it.
ipp_t* NewRequest(ipp_op_t operation, const char* target, const QByteArray& path)
{
    char uri[HTTP_MAX_URI];
    httpAssembleURI(
        HTTP_URI_CODING_ALL, uri, sizeof uri, "ipp", nullptr, "localhost", ippPort(), path.constData());
    ipp_t* request = ippNewRequest(operation);
    ippAddString(request, IPP_TAG_OPERATION, IPP_TAG_URI, target, nullptr, uri);
    ippAddString(request, IPP_TAG_OPERATION, IPP_TAG_NAME, "requesting-user-name", nullptr, cupsUser());
    return request;
}

}

TPrintServer::TPrintServer(const std::stop_token& stop)
    : m_connection(stop)
{
}

PaperPrinters TPrintServer::GetPrinters()
{
    cups_dest_t* printers = nullptr;
    const int count = cupsGetDests2(m_connection.Get(), &printers);
    PaperPrinters found;
    for (int i = 0; i < count; ++i) {
        // An instance is a further set of saved options for the same printer, which would appear
        // twice in the list.
        if (printers[i].instance)
            continue;
        found.names << QString::fromUtf8(printers[i].name);
        if (printers[i].is_default)
            found.usual = found.names.last();
    }
    cupsFreeDests(count, printers);
    // Without any printer this stays empty, as value(0) answers an empty text for an empty list.
    if (found.usual.isEmpty())
        found.usual = found.names.value(0);
    // "Not found" is also how the server says that it has no printers, so that gives an empty list
    // instead of an error. Status values up to IPP_STATUS_OK_EVENTS_COMPLETE are successes.
    if (count == 0 && cupsLastError() > IPP_STATUS_OK_EVENTS_COMPLETE
        && cupsLastError() != IPP_STATUS_ERROR_NOT_FOUND)
        RaiseError(QStringLiteral("The printers can't be listed"));
    return found;
}

TPaperSetup TPrintServer::GetUsualSetup(const QString& printer)
{
    http_t* http = m_connection.Get();
    const std::shared_ptr<cups_dest_t> found(cupsGetNamedDest(http, qUtf8Printable(printer), nullptr),
        [](cups_dest_t* dest) { cupsFreeDests(1, dest); });
    // RaiseError doesn't return, so found can be dereferenced from here on.
    if (!found)
        RaiseError(QStringLiteral("The printer %1 can't be asked").arg(printer));
    const std::shared_ptr<cups_dinfo_t> info(cupsCopyDestInfo(http, found.get()), cupsFreeDestInfo);
    const QByteArray media = info ? UsualMedia(http, *found, info.get()) : QByteArray();
    cups_size_t paper{};
    // The order matters: without info the media is empty, and the test ends before info is handed
    // to CUPS.
    if (media.isEmpty()
        || !cupsGetDestMediaByName(http, found.get(), info.get(), media.constData(), 0, &paper))
        RaiseError(QStringLiteral("The printer %1 doesn't tell its paper").arg(printer));

    // Sizes and margins come in hundredths of a millimetre: a width of 21000 is 210 mm, a margin
    // of 423 is 4.23 mm.
    const QMarginsF margins = QMarginsF(paper.left, paper.top, paper.right, paper.bottom) / 100;
    const QPageSize size(
        QSizeF(paper.width, paper.length) / 100, QPageSize::Millimeter, {}, QPageSize::FuzzyMatch);
    return {.printer = printer,
        .layout = QPageLayout(size, QPageLayout::Portrait, margins, QPageLayout::Millimeter)};
}

int TPrintServer::Print(const QString& pdfFile, const QString& title, int pages, const TPaperSetup& setup)
{
    JobOptions options;
    // The user's options go first, so that the copies and the paper of the set-up replace options
    // of the same name.
    for (const auto& [name, value] : setup.options)
        options.Add(name, value);
    options.Add(QStringLiteral("copies"), QString::number(setup.copies));
    options.Add(QStringLiteral("media"), MediaName(setup.layout.pageSize()));

    // The job and its pages go in one request, so that no empty job is left when it breaks off.
    const QByteArray path = "/printers/" + setup.printer.toUtf8();
    ipp_t* request = NewRequest(IPP_OP_PRINT_JOB, "printer-uri", path);
    ippAddString(request, IPP_TAG_OPERATION, IPP_TAG_NAME, "job-name", nullptr, qUtf8Printable(title));
    ippAddString(request, IPP_TAG_OPERATION, IPP_TAG_MIMETYPE, "document-format", nullptr, CUPS_FORMAT_PDF);
    // Each call encodes just the options that belong to its group. With one group left out, the
    // options of the other would be dropped silently.
    for (const ipp_tag_t group : {IPP_TAG_OPERATION, IPP_TAG_JOB})
        cupsEncodeOptions2(request, options.count, options.options, group);
    // The call frees the request whether it succeeds or not, so request must not be used
    // afterwards.
    const std::shared_ptr<ipp_t> answer(cupsDoFileRequest(m_connection.Get(), request, path.constData(),
                                            QFile::encodeName(pdfFile).constData()),
        ippDelete);
    // A missing answer or attribute reads as 0 here, and real jobs are numbered from 1, so one
    // test covers every failure.
    const int job = ippGetInteger(ippFindAttribute(answer.get(), "job-id", IPP_TAG_INTEGER), 0);
    if (job == 0)
        RaiseError(QStringLiteral("The pages can't be printed on %1").arg(setup.printer));
    // GetJobs later finds the page count under this number.
    GetOwnPages().Remember(job, pages);
    return job;
}

std::vector<TJOBINFO> TPrintServer::GetJobs(const QString& printer)
{
    static constexpr const char* kAsked[] = {
        "job-id", "job-name", "job-state", "job-priority", "job-printer-state-message", "time-at-creation"};
    ipp_t* request = NewRequest(IPP_OP_GET_JOBS, "printer-uri", "/printers/" + printer.toUtf8());
    ippAddStrings(request, IPP_TAG_OPERATION, IPP_TAG_KEYWORD, "requested-attributes", std::size(kAsked),
        nullptr, kAsked);
    const auto answer = Ask(request, QStringLiteral("The jobs of %1 can't be listed").arg(printer));

    std::vector<TJOBINFO> jobs;
    bool isNew = true; // between two jobs stands a value without a name
    for (auto* value = ippFirstAttribute(answer.get()); value; value = ippNextAttribute(answer.get())) {
        const QLatin1String name(ippGetName(value));
        // Attributes of the operation group come before the jobs and have to be passed over as
        // well. Both they and the nameless separators make the next job attribute start a new
        // entry.
        if (ippGetGroupTag(value) != IPP_TAG_JOB || name.isEmpty()) {
            isNew = true;
            continue;
        }
        // The first attribute after a gap adds a job and clears the flag, and the following ones
        // fill that same job. So id, name, separator, id gives two entries, the second with an id
        // only. It also ensures that jobs isn't empty when back() is called.
        if (std::exchange(isNew, false))
            jobs.emplace_back();
        TJOBINFO& job = jobs.back();
        if (name == QLatin1String("job-id")) {
            job.id = ippGetInteger(value, 0);
            job.totalPages = GetOwnPages().Of(job.id);
        } else if (name == QLatin1String("job-name"))
            job.document = QString::fromUtf8(ippGetString(value, 0, nullptr));
        else if (name == QLatin1String("job-state"))
            job.status = StatusName(ippGetInteger(value, 0));
        else if (name == QLatin1String("job-priority"))
            job.priority = PriorityName(ippGetInteger(value, 0));
        else if (name == QLatin1String("job-printer-state-message"))
            job.statusText = QString::fromUtf8(ippGetString(value, 0, nullptr));
        else if (name == QLatin1String("time-at-creation"))
            job.submitted = QDateTime::fromSecsSinceEpoch(ippGetInteger(value, 0));
    }
    return jobs;
}

void TPrintServer::CancelJob(int id)
{
    Ask(NewRequest(IPP_OP_CANCEL_JOB, "job-uri", "/jobs/" + QByteArray::number(id)),
        QStringLiteral("The print job can't be cancelled"));
}

void TPrintServer::SetJobPriority(int id, const QString& priority)
{
    const auto found = std::ranges::find(kPriorities, priority, &Priority::name);
    // A name outside the table, also one in lower case, changes nothing and sends nothing.
    if (found == std::end(kPriorities))
        return;
    ipp_t* request = NewRequest(IPP_OP_SET_JOB_ATTRIBUTES, "job-uri", "/jobs/" + QByteArray::number(id));
    ippAddInteger(request, IPP_TAG_JOB, IPP_TAG_INTEGER, "job-priority", found->number);
    Ask(request, QStringLiteral("The print job can't get another priority"));
}

std::shared_ptr<_ipp_s> TPrintServer::Ask(_ipp_s* request, const QString& purpose)
{
    std::shared_ptr<_ipp_s> answer(cupsDoRequest(m_connection.Get(), request, "/"), ippDelete);
    // An answer can arrive and still carry a refusal, so its status is tested as well. The request
    // has been freed by then in either case.
    if (!answer || cupsLastError() > IPP_STATUS_OK_EVENTS_COMPLETE)
        RaiseError(purpose);
    return answer;
}

void TPrintServer::RaiseError(const QString& purpose) const
{
    // CUPS keeps its last error for each thread, so this has to run in the thread that made the
    // failed call.
    throw Exception(QStringLiteral("%1: %2").arg(purpose, QString::fromUtf8(cupsLastErrorString())));
}
