#include "database/connection/FixedConnectionPool.h"

#include "database/connection/Schema.h"
#include "frame/config/folders/DatabaseName.h"
#include "frame/services/ServiceAccessors.h"

#include <QCoreApplication>

#include <condition_variable>
#include <mutex>
#include <thread>

namespace {

using Clock = TFixedConnectionPool::Clock;

constexpr int kPoolSize = 10;
constexpr std::chrono::seconds kTimeOut(10);
constexpr std::chrono::minutes kCleanUpInterval(5);

struct IdleConnection
{
    std::unique_ptr<TViewerDM2> connection;
    Clock::time_point lastUsed;
};

std::mutex s_accountMutex;
DatabaseAccount s_account;

DatabaseAccount Account()
{
    const std::lock_guard lock(s_accountMutex);
    return s_account;
}

QString NameOf(const QString& databaseName)
{
    return ParseDatabaseName(databaseName.isEmpty() ? GetApplication()->GetDatabaseFile() : databaseName)
        .Text();
}

std::unique_ptr<TViewerDM2> Open(const QString& name)
{
    auto connection = std::make_unique<TViewerDM2>(name, Account());
    EnsureSchemaOnce(IConnection(connection.get(), [](TViewerDM2*) {}));
    return connection;
}

}

struct TFixedConnectionPool::State
{
    State(int size, std::chrono::milliseconds timeOut, std::chrono::minutes interval)
        : size(size)
        , timeOut(timeOut)
        , interval(interval)
    {
    }

    void ReservePlace()
    {
        std::unique_lock lock(mutex);
        if (!freed.wait_for(lock, timeOut, [this] { return inUse < size; }))
            throw EConnPoolException(
                QStringLiteral("Connection pool timeout. Failed to obtain a connection"));
        ++inUse;
    }

    void GiveBack(std::unique_ptr<TViewerDM2> connection)
    {
        // When a server went away or a file can't be written any more, the idle connections to it are lost
        // too. Each waits for what the broken one holds, which therefore closes first.
        if (connection && connection->IsLost()) {
            const QString name = connection->GetDatabaseName();
            connection.reset();
            Remove(
                [&name](const IdleConnection& item) { return item.connection->GetDatabaseName() == name; });
        }
        {
            const std::lock_guard lock(mutex);
            --inUse;
            if (connection && !closed)
                idle.push_back({std::move(connection), Clock::now()});
        }
        freed.notify_one();
    }

    // An idle connection to that database. When there is none and all places are taken, the one that was idle
    // longest is given out to be closed.
    std::pair<std::unique_ptr<TViewerDM2>, std::unique_ptr<TViewerDM2>> TakeIdle(const QString& name)
    {
        const std::lock_guard lock(mutex);
        const auto found = std::ranges::find_if(
            idle, [&name](const IdleConnection& item) { return item.connection->GetDatabaseName() == name; });
        if (found != idle.end()) {
            auto connection = std::move(found->connection);
            idle.erase(found);
            return {std::move(connection), nullptr};
        }
        if (inUse + static_cast<int>(idle.size()) <= size)
            return {};
        auto oldest = std::move(idle.front().connection);
        idle.erase(idle.begin());
        return {nullptr, std::move(oldest)};
    }

    // Takes them out under the lock; they are closed when the caller lets the result go.
    template <class Condition> std::vector<IdleConnection> Remove(Condition condition)
    {
        const std::lock_guard lock(mutex);
        const auto removed = std::stable_partition(
            idle.begin(), idle.end(), [&condition](const IdleConnection& item) { return !condition(item); });
        std::vector<IdleConnection> result(
            std::make_move_iterator(removed), std::make_move_iterator(idle.end()));
        idle.erase(removed, idle.end());
        return result;
    }

    const int size;
    const std::chrono::milliseconds timeOut;
    const std::chrono::minutes interval;

    std::mutex mutex;
    std::condition_variable freed;
    std::vector<IdleConnection> idle; // in the order in which they came back
    int inUse = 0;                    // connections given out, and those being opened
    bool closed = false;
};

TFixedConnectionPool::TFixedConnectionPool(
    int poolSize, std::chrono::milliseconds timeOut, std::chrono::minutes interval)
    : m_state(std::make_shared<State>(poolSize, timeOut, interval))
    , m_cleaner([this](std::stop_token stop) {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any wake;
        while (!wake.wait_for(lock, stop, m_state->interval, [&stop] { return stop.stop_requested(); }))
            CleanUp(Clock::now());
    })
{
}

TFixedConnectionPool::~TFixedConnectionPool()
{
    m_cleaner.request_stop();
    m_cleaner.join();
    {
        const std::lock_guard lock(m_state->mutex);
        m_state->closed = true;
    }
    DropIdleConnections();
}

IConnection TFixedConnectionPool::GetConnection(const QString& databaseName)
{
    const QString name = NameOf(databaseName);
    m_state->ReservePlace();
    std::unique_ptr<TViewerDM2> connection;
    try {
        auto [idle, oldest] = m_state->TakeIdle(name);
        connection = std::move(idle);
        oldest.reset();
        // Outside the lock: a server that doesn't answer keeps only this caller waiting.
        if (connection)
            connection->EnterThread();
        else
            connection = Open(name);
    } catch (...) {
        m_state->GiveBack(nullptr);
        throw;
    }
    return IConnection(connection.release(), [state = m_state](TViewerDM2* used) {
        used->LeaveThread();
        state->GiveBack(std::unique_ptr<TViewerDM2>(used));
    });
}

void TFixedConnectionPool::DropIdleConnections(const QString& databaseName)
{
    const QString name = databaseName.isEmpty() ? QString() : ParseDatabaseName(databaseName).Text();
    m_state->Remove([&name](const IdleConnection& item) {
        return name.isEmpty() || item.connection->GetDatabaseName().compare(name, Qt::CaseInsensitive) == 0;
    });
}

void TFixedConnectionPool::CleanUp(Clock::time_point now)
{
    m_state->Remove([this, now](const IdleConnection& item) {
        return std::chrono::floor<std::chrono::minutes>(now - item.lastUsed) > m_state->interval;
    });
}

TFixedConnectionPool& GetConnectionPool()
{
    static std::unique_ptr<TFixedConnectionPool> pool;
    static std::once_flag made;
    std::call_once(made, [] {
        PrepareFirebird(); // first, so that the engine ends after the pool
        pool = std::make_unique<TFixedConnectionPool>(kPoolSize, kTimeOut, kCleanUpInterval);
        // Connections need the application; a static object would close them after its end.
        qAddPostRoutine([] { pool.reset(); });
    });
    return *pool;
}

void SetDatabaseAccount(const DatabaseAccount& account)
{
    const std::lock_guard lock(s_accountMutex);
    s_account = account;
}
