/*
 * Fetches images in background threads and keeps a state for each requested row. TRetrieves::Start
 * lists a retrieve and starts its thread, where Run handles the rows in order and reports through
 * Set; at the end the thread has TRetrieves::End called in the main thread. Stop doesn't wait for
 * that: it cancels and ends the retrieve at once, and what the thread still reports is dropped.
 * Rows, progress and note are shared by both threads under m_mutex.
 */
#include "browser/retrieves/Retrieves.h"

#include "browser/BrowserTexts.h"
#include "browser/sources/RowTranslator.h"
#include "browser/sources/ViewerWish.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "platform/MainThread.h"

#include <QCoreApplication>
#include <QPointer>

namespace {

// All rows weigh the same, however many images they have, and failed or cancelled ones count as
// done. With one row finished and another at 50 remaining of 200, the share is 1.75 of 2, which
// gives 87. There must be at least one row.
int Percent(const std::vector<TRetrieve::Row>& rows)
{
    double share = 0;
    for (const TRetrieve::Row& row : rows)
        if (row.state != msPending)
            share += 1;
        else if (const int total = row.counts.GetTotal(); total > 0)
            share += 1 - double(row.counts.remaining) / total;
    return static_cast<int>(100 * share / double(rows.size()));
}

}

// The sizes come from m_requests, as the parameter has been moved from by then. The note's file
// appears only when Run first writes it.
TRetrieve::TRetrieve(
    std::shared_ptr<TDicomSource> source, std::vector<MoveRequest> requests, const QWidget* list)
    : m_source(std::move(source))
    , m_requests(std::move(requests))
    , m_list(list)
    , m_rows(m_requests.size())
    , m_rowStops(m_requests.size())
{
    if (IsLasting())
        m_progress.emplace();
    if (const auto node = m_source->GetAddress())
        m_note = std::make_unique<TRetrieveNote>(*node);
}

bool TRetrieve::IsLasting() const
{
    return !m_source->GetNode().isEmpty();
}

QString TRetrieve::GetPatients() const
{
    const TImageKeys first = ImageKeysOf(m_requests.front().keys);
    const QString patient = PatientToDisplayText(first.patient.value_or(PatientIdentity()));
    // Counts requests, not patients: with three requests the first patient is named and 2 is put
    // in for the rest.
    return m_requests.size() == 1 ? patient
                                  : patient + u' '
            + Text(text::AndMore).replace(QLatin1String("%d"), QString::number(m_requests.size() - 1));
}

std::vector<TRetrieve::Row> TRetrieve::GetRows() const
{
    // Callers get a copy and work on it without the lock.
    const std::lock_guard lock(m_mutex);
    return m_rows;
}

MoveCounts TRetrieve::GetCounts() const
{
    MoveCounts sum;
    for (const Row& row : GetRows())
        sum = sum + row.counts;
    return sum;
}

int TRetrieve::GetPercent() const
{
    return Percent(GetRows());
}

QString TRetrieve::GetProblem() const
{
    QStringList problems;
    for (const Row& row : GetRows())
        problems << row.problem;
    problems.removeAll(QString());
    problems.removeDuplicates();
    // The names are told, too: the user may have gone on to other patients.
    if (!problems.isEmpty() && IsLasting())
        problems.front().prepend(GetPatients() + QStringLiteral(": "));
    return problems.join(u'\n');
}

// Retrieves the rows, in the thread of the retrieve. The rest is left out when the source holds something
// else than is listed, and when the user has cancelled a row.
void TRetrieve::Run(const std::stop_token& stop)
{
    TMoveState rest = msFinished; // when a row ends the retrieve, the state of all rows that follow
    for (std::size_t i = 0; i < m_requests.size() && !stop.stop_requested(); ++i) {
        // Passes a stop of the whole retrieve on to the current row, so Move has just one token to
        // watch. The callback is gone before i changes.
        const std::stop_callback stopRow(stop, [&] { m_rowStops[i].request_stop(); });
        const TMoveState before = rest;
        Row row{.state = rest};
        // The note still includes row i, so a row that is cut off midway is requested again as a
        // whole.
        NoteRest(i);
        const auto notify = [&](const MoveCounts& counts) {
            // Kept here as well, since the final Set replaces the whole row and would lose the
            // counts.
            row.counts = counts;
            Set(i, {msPending, counts, {}});
        };
        try {
            // A row can be stopped before its turn comes. It is then skipped here and marked
            // below.
            if (rest == msFinished && !m_rowStops[i].stop_requested())
                m_source->Move(m_requests[i], notify, m_rowStops[i].get_token());
        } catch (const EMoveCancelled&) {
            row.state = rest = msCancelled;
        } catch (const EEmptyStudy& error) {
            row.problem = QString::fromUtf8(error.what()); // the user reads it, but nothing has failed
        } catch (const ESourceChanged& error) {
            m_hasSourceChanged = true;
            // The rows that follow fail as well but get no text, so the reason is told once.
            row.state = rest = msFailure;
            row.problem = QString::fromUtf8(error.what());
        } catch (const std::exception& error) {
            // Leaves rest alone: the next row is still tried.
            row.state = msFailure;
            row.problem = QString::fromUtf8(error.what());
        }
        // Only this row was stopped, through StopRows. It counts as cancelled even if Move got to
        // its end meanwhile, and rest goes back to its former value so that the following rows are
        // still retrieved.
        if (m_rowStops[i].stop_requested() && !stop.stop_requested()) {
            row = {msCancelled, row.counts, Text(text::RetrieveDeleted)};
            rest = before;
        }
        Set(i, row);
    }
}

void TRetrieve::NoteRest(std::size_t next)
{
    // End may reset the note in the main thread while this thread still runs. After that nothing
    // is written, so the file doesn't come back.
    const std::lock_guard lock(m_mutex);
    if (m_note)
        m_note->Write(std::span(m_requests).subspan(next));
}

bool TRetrieve::StopRows(const std::function<bool(const TImageKeys&)>& condition)
{
    bool isAny = false;
    const std::vector<Row> rows = GetRows();
    for (std::size_t i = 0; i < rows.size(); ++i)
        if (rows[i].state == msPending && condition(ImageKeysOf(m_requests[i].keys)))
            isAny |= m_rowStops[i].request_stop();
    return isAny;
}

void TRetrieve::Set(std::size_t row, const Row& news)
{
    const std::lock_guard lock(m_mutex);
    if (m_hasEnded)
        return; // the thread of an ended retrieve may still run
    m_rows[row] = news;
    // Percent is called directly, as GetPercent would lock m_mutex once more.
    if (m_progress)
        m_progress->SetPercent(Percent(m_rows));
}

void TRetrieve::Cancel()
{
    m_stop.request_stop();
    // Fetched before the lock below, since GetRows locks the mutex itself.
    const MoveCounts counts = GetCounts();
    const std::lock_guard lock(m_mutex);
    // Set under the same lock as the rows, so a late Set from the thread can't overwrite the texts
    // given here.
    m_hasEnded = true;
    for (Row& row : m_rows)
        if (row.state == msPending) {
            row.state = msCancelled;
            if (!IsLasting())
                continue;
            row.problem = counts.GetTotal() == 0 // some nodes tell no numbers before the end
                ? Text(text::RetrieveStoppedEarly).arg(m_source->GetNode())
                : Text(text::RetrieveStopped)
                      .arg(QString::number(counts.completed + counts.warning),
                          QString::number(counts.GetTotal()), m_source->GetNode());
        }
}

QString TRetrieve::GetProgressText() const
{
    const MoveCounts counts = GetCounts();
    if (counts.GetTotal() == 0)
        return Text(text::RetrieveWaits).arg(GetPatients(), m_source->GetNode());
    const QString came = QString::number(counts.completed + counts.warning);
    // When a first row has brought 50 of 50 and a second has no total yet, "50 of 50" would look
    // complete. Only the count is shown then.
    const bool isTotalKnown = std::ranges::none_of(
        GetRows(), [](const Row& row) { return row.state == msPending && row.counts.GetTotal() == 0; });
    if (!isTotalKnown)
        return Text(text::RetrieveCount).arg(GetPatients(), came, m_source->GetNode());
    return Text(text::RetrieveProgress)
        .arg(GetPatients(), came, QString::number(counts.GetTotal()), m_source->GetNode());
}

void TRetrieve::End()
{
    {
        const std::lock_guard lock(m_mutex);
        m_hasEnded = true;
        m_progress.reset();
        // Removes the note's file, so a retrieve that ended or was stopped isn't offered at the
        // next start.
        m_note.reset();
    }
    // Outside the block, so the mutex isn't held while the wish does its work.
    if (const auto& wish = m_requests.front().wish)
        m_isAsWished = wish->End();
}

// Not when the user has stopped it himself.
bool TRetrieve::IsFailureUnseen() const
{
    const auto hasFailed = [](const Row& row) { return row.state == msFailure; };
    const bool isListSeen = m_list && m_list->isVisible() && m_list->isActiveWindow();
    return IsLasting() && !isListSeen && !m_stop.stop_requested()
        && std::ranges::any_of(GetRows(), hasFailed);
}

TRetrieves& TRetrieves::Instance()
{
    // The application object owns the instance. QPointer becomes null when it is deleted with its
    // parent.
    static QPointer<TRetrieves> instance;
    if (!instance)
        instance = new TRetrieves(QCoreApplication::instance());
    return *instance;
}

RetrievePtr TRetrieves::Start(const std::shared_ptr<TDicomSource>& source,
    const std::vector<MoveRequest>& requests, const QWidget* list)
{
    const auto isOfSource = [&](const RetrievePtr& other) { return other->m_source == source; };
    // Sources are compared by pointer. At the limit nothing is started, and the caller gets null.
    if (std::ranges::count_if(m_running, isOfSource) >= kMostOfSource)
        return nullptr;
    const auto retrieve = std::make_shared<TRetrieve>(source, requests, list);
    // Has to be listed before its end can be reported, because End ignores retrieves that aren't
    // in the list.
    m_running.push_back(retrieve);
    // The captured pointer keeps the retrieve alive for its thread, even after Stop has taken it
    // off the list.
    const auto end = [retrieve] { RunInMainThread([retrieve] { Instance().End(retrieve); }); };
    if (!m_threads)
        m_threads.emplace();
    try {
        retrieve->m_stop =
            m_threads->Start(QStringLiteral("retrieve"), [retrieve, end](const std::stop_token& stop) {
                retrieve->Run(stop);
                end();
            });
    } catch (const std::system_error& error) { // there are too many threads
        // Each row gets the same text, which GetProblem reduces to one.
        for (std::size_t i = 0; i < requests.size(); ++i)
            retrieve->Set(i, {msFailure, {}, QString::fromUtf8(error.what())});
        end();
    }
    Q_EMIT Started();
    return retrieve;
}

void TRetrieves::End(const RetrievePtr& retrieve)
{
    if (std::erase(m_running, retrieve) == 0)
        return; // the retrieve was stopped, and is listed no more
    retrieve->End();
    const QString problem = retrieve->GetProblem();
    if (!problem.isEmpty())
        LogWarning(QStringLiteral("Retrieve"), QString(problem).replace(u'\n', u' '));
    // Asked before Ended is sent, as its receivers may change which windows are visible.
    const bool isUnseen = retrieve->IsFailureUnseen();
    Q_EMIT Ended(retrieve);
    if (isUnseen) // a part of a study looks whole
        ShowMessage(problem, MessageKind::Warning);
}

void TRetrieves::Stop(const RetrievePtr& retrieve)
{
    // Comes first: it gives the pending rows their texts, which End reads, and its stop request
    // keeps End from showing a message to the user who stopped the retrieve himself.
    retrieve->Cancel();
    End(retrieve);
}

bool TRetrieves::StopRows(const std::function<bool(const TImageKeys&)>& condition)
{
    bool isAny = false;
    // No short cut with ||, since every retrieve has to be asked even after one has said yes.
    for (const RetrievePtr& retrieve : GetLasting())
        isAny |= retrieve->StopRows(condition);
    return isAny;
}

void TRetrieves::StopAll()
{
    // Goes through a copy, because Stop erases from m_running.
    for (const RetrievePtr& retrieve : std::vector(m_running))
        Stop(retrieve);
    m_threads.reset();
}

std::vector<RetrievePtr> TRetrieves::GetLasting() const
{
    std::vector<RetrievePtr> lasting;
    std::ranges::copy_if(m_running, std::back_inserter(lasting), &TRetrieve::IsLasting);
    return lasting;
}

bool TRetrieves::MayStopAll() const
{
    // Retrieves that aren't lasting don't hold up the end of the program. This only asks; StopAll
    // does the stopping.
    QStringList lines;
    for (const RetrievePtr& retrieve : GetLasting())
        lines << retrieve->GetProgressText();
    return lines.isEmpty()
        || AskYesNo(Text(text::ImagesStillComing) + QStringLiteral("\n\n") + lines.join(u'\n')
            + QStringLiteral("\n\n") + Text(text::EndAllTheSame));
}
