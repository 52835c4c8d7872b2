// A source whose answers a test decides.
#pragma once

#include "browser/rows/StudyRows.h"
#include "support/WaitFor.h"

#include <condition_variable>
#include <mutex>

// Find() and Move() pass through Wait(), so after Hang() a test can look at what has happened
// before a call ends; Delete() doesn't wait. The mutex guards only m_hangs and the list of moved
// items. The other fields are read without a lock and must be set before the call that reads them
// starts.
class FakeSource : public TDicomSource
{
public:
    ~FakeSource() override { Release(); }

    FindResult Find(
        const FindRequest& request, const std::function<void(FoundRow)>& add, std::stop_token) override
    {
        for (int i = 0; i < rowCount + addedCount; ++i) {
            // The first rowCount rows are out before this wait, so a test sees them alone until
            // Release().
            if (i == rowCount && areAddedLate)
                Wait();
            FoundRow row;
            // One value for each column, in the order of the request. With 3 rows and 1 added, the
            // names are P003, P002, P001 and then P004, while the IDs run 0, 1, 2, 3, so sorting
            // by name differs from the order of arrival.
            for (const TQueryItem& column : request.columns)
                row.values.push_back(column.tag == tag::PatientName
                        ? QString("P%1").arg(i < rowCount ? rowCount - i : i + 1, 3, 10, QChar('0'))
                        : column.tag == tag::PatientID || column.tag == tag::SeriesNumber ? QString::number(i)
                        : column.tag == tag::StudyInstanceUID && hasOneStudy              ? QString("1")
                        : column.tag == tag::StudyInstanceUID
                            || (column.tag == tag::SeriesInstanceUID && hasSeriesUIDs)
                        ? QString("1.%1.%2").arg(request.depth).arg(i)
                        : QString());
            add(std::move(row));
        }
        // A problem is thrown only after the rows were given and the wait is over.
        Wait();
        if (!problem.isEmpty())
            throw Exception(problem);
        return findResult;
    }
    void Move(const MoveRequest& request, const std::function<void(const MoveCounts&)>& notify,
        std::stop_token) override
    {
        {
            const std::lock_guard lock(m_mutex); // several retrieves run at once
            moved << ValueOf(request.keys, tag::PatientName) + ValueOf(request.keys, tag::SeriesInstanceUID);
        }
        // Told before the wait, so the counts are known while the retrieve hangs.
        notify(counts);
        Wait();
        // When several of these are set, the first one in this order wins.
        if (isChanged)
            throw ESourceChanged("Another disc");
        if (isCancelled)
            throw EMoveCancelled("Files are missing");
        if (isEmpty)
            throw EEmptyStudy("Scan some images");
        if (!problem.isEmpty())
            throw Exception(problem);
    }
    DeleteResult Delete(const MoveRequest& request, const std::vector<MoveRequest>&) override
    {
        deleted << ValueOf(request.keys, tag::PatientName) + ValueOf(request.keys, tag::SeriesInstanceUID);
        if (onDelete)
            onDelete();
        return deleteResult;
    }

    QString GetNode() const override { return node; }

    // As a node that fell silent: calls don't return before the release.
    void Hang()
    {
        const std::lock_guard lock(m_mutex);
        m_hangs = true;
    }
    void Release()
    {
        const std::lock_guard lock(m_mutex);
        m_hangs = false;
        m_released.notify_all();
    }

    QString node;
    int rowCount = 3;
    int addedCount = 0; // since those came
    bool areAddedLate = false;
    bool hasSeriesUIDs = true;
    bool hasOneStudy = false; // which all patients share
    FindResult findResult = FindResult::All;
    QString problem;
    bool isChanged = false;
    bool isCancelled = false;
    bool isEmpty = false;
    MoveCounts counts;
    DeleteResult deleteResult = DeleteResult::Deleted;
    std::function<void()> onDelete; // while the source asks the user
    QStringList moved;
    QStringList deleted;

private:
    // Returns at once unless Hang() was called. The stop token isn't looked at, so a stop request
    // alone doesn't end the wait.
    void Wait()
    {
        std::unique_lock lock(m_mutex);
        m_released.wait(lock, [this] { return !m_hangs; });
    }

    std::mutex m_mutex;
    std::condition_variable m_released;
    bool m_hangs = false;
};

inline BrowserLayout DatabaseLayout()
{
    BrowserLayout layout;
    layout.headers = DatabaseColumns();
    return layout;
}
