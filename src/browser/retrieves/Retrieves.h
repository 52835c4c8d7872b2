// What is on its way from other nodes, discs and databases to this workstation.
#pragma once

#include "browser/retrieves/RetrieveNotes.h"
#include "browser/sources/SourceThreads.h"
#include "frame/gui/Progress.h"

#include <QPointer>
#include <QWidget>

#include <mutex>
#include <optional>

enum TMoveState
{
    msNone,
    msPending,
    msFinished,
    msFailure,
    msCancelled
};

// Rows that the user has asked for together. They come one after the other, in a thread.
class TRetrieve
{
public:
    struct Row
    {
        TMoveState state = msPending;
        MoveCounts counts{};
        QString problem{};
    };

    TRetrieve(std::shared_ptr<TDicomSource> source, std::vector<MoveRequest> requests, const QWidget* list);

    MoveTarget GetTarget() const { return m_requests.front().target; }
    // Its images come to the image database, where nobody could see that a part is missing. So it belongs to
    // the workstation, and goes on whatever becomes of the list in which it was asked for.
    bool IsLasting() const;
    // "Doe, John (P1002) and 2 more"
    QString GetPatients() const;
    std::vector<Row> GetRows() const;
    MoveCounts GetCounts() const; // of all rows
    int GetPercent() const;
    QString GetProgressText() const;
    QString GetProblem() const; // what went wrong
    // Whether the source held something else than was listed. Known when the retrieve has ended.
    bool HasSourceChanged() const { return m_hasSourceChanged; }
    // False when the user has asked to see it and doesn't want to any more.
    bool IsAsWished() const { return m_isAsWished; }

private:
    friend class TRetrieves;

    void Run(const std::stop_token& stop);
    void NoteRest(std::size_t next);
    bool StopRows(const std::function<bool(const TImageKeys&)>& condition);
    void Set(std::size_t row, const Row& news);
    void Cancel();
    void End();
    bool IsFailureUnseen() const;

    const std::shared_ptr<TDicomSource> m_source;
    const std::vector<MoveRequest> m_requests;
    const QPointer<const QWidget> m_list;
    mutable std::mutex m_mutex;
    std::vector<Row> m_rows;
    bool m_hasEnded = false;
    std::atomic<bool> m_hasSourceChanged = false;
    bool m_isAsWished = true;
    std::optional<TProgress> m_progress;
    std::stop_source m_stop = std::stop_source(std::nostopstate);
    std::vector<std::stop_source> m_rowStops; // of rows whose images the user has deleted
    std::unique_ptr<TRetrieveNote> m_note;    // only a lasting retrieve has one
};

using RetrievePtr = std::shared_ptr<TRetrieve>;

// The retrieves that run. Main thread only.
class TRetrieves : public QObject
{
    Q_OBJECT
public:
    static constexpr int kMostOfSource = 5; // at a time: a node that hangs holds up no other

    // The only object of the program.
    static TRetrieves& Instance();

    // Null when the source is busy with as many as may run. When images for the database fail, the user gets
    // a message, unless he works in the list, which tells him.
    RetrievePtr Start(const std::shared_ptr<TDicomSource>& source, const std::vector<MoveRequest>& requests,
        const QWidget* list = nullptr);
    // Ends a retrieve. Images that have come stay.
    void Stop(const RetrievePtr& retrieve);
    // Ends only the rows for which the condition holds, as their images are being deleted. False without any.
    bool StopRows(const std::function<bool(const TImageKeys&)>& condition);
    void StopAll();
    std::vector<RetrievePtr> GetLasting() const;
    // Asks the user whether the program may end while images are on their way.
    bool MayStopAll() const;

Q_SIGNALS:
    void Started();
    void Ended(const RetrievePtr& retrieve);

private:
    using QObject::QObject;
    void End(const RetrievePtr& retrieve);

    std::vector<RetrievePtr> m_running;
    std::optional<TSourceThreads> m_threads;
};
