#include "database/connection/SqlQuery.h"

#include <QSqlError>
#include <QSqlRecord>

#include <thread>

namespace {

[[noreturn]] void RaiseError(TViewerDM2& connection, const QSqlError& error)
{
    const QString text = error.databaseText().isEmpty() ? error.text() : error.databaseText();
    const EDataBaseError raised(text, error.nativeErrorCode().toInt());
    if (raised.IsConnectionLost())
        connection.SetLost();
    throw raised;
}

// Whether the first word of the statement is one of them.
bool StartsWith(const QString& statement, std::initializer_list<const char*> words)
{
    const QStringView text = QStringView(statement).trimmed();
    return std::ranges::any_of(words, [text](const char* word) {
        const QLatin1String start(word);
        return text.startsWith(start, Qt::CaseInsensitive)
            && (text.size() == start.size() || !text.at(start.size()).isLetterOrNumber());
    });
}

}

TSqlQuery::TSqlQuery(IConnection connection, const QString& statement)
    : m_connection(std::move(connection))
    , m_statement(statement)
    , m_changesData(!StartsWith(statement, {"SELECT", "WITH"}))
{
}

TSqlQuery& TSqlQuery::Bind(const char* name, const QString& value)
{
    return BindValue(name, value.isNull() ? QStringLiteral("") : value); // a null text would be no value
}

TSqlQuery& TSqlQuery::Bind(const char* name, const QDateTime& value)
{
    return BindValue(name, value.isValid() ? QVariant(value) : QVariant());
}

TSqlQuery& TSqlQuery::Bind(const char* name, QDate value)
{
    // In UTC every day has a midnight. The driver takes the fields as they are.
    return Bind(name, value.isValid() ? QDateTime(value, QTime(0, 0), Qt::UTC) : QDateTime());
}

TSqlQuery& TSqlQuery::BindValue(const QString& name, const QVariant& value)
{
    m_values[u':' + name] = value;
    return *this;
}

int TSqlQuery::Exec()
{
    m_isOnFirstRow = false;
    if (!m_changesData || m_connection->GetTransaction() != 0)
        return Run();

    // Somebody else may change the same rows at this moment: then the statement runs again, on what he made
    // of them.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
    for (;;) {
        try {
            return RunAndCommit();
        } catch (const EDataBaseError& error) {
            if (!error.IsConflict() || std::chrono::steady_clock::now() > end)
                throw;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
}

// The driver would commit by itself, but not tell when that fails.
int TSqlQuery::RunAndCommit()
{
    TSqlTransaction transaction(m_connection);
    const int changed = Run();
    m_isOnFirstRow = m_query.isSelect() && m_query.next();
    transaction.Commit();
    return changed;
}

int TSqlQuery::Run()
{
    // A prepared statement belongs to its transaction. Without one, a new one sees what others did meanwhile.
    if (m_transaction == 0 || m_transaction != m_connection->GetTransaction())
        Prepare();
    for (const auto& [name, value] : m_values)
        m_query.bindValue(name, value);
    if (!m_query.exec())
        Raise();
    // The driver complains when it is asked for the rows of other statements.
    return StartsWith(m_statement, {"INSERT", "UPDATE", "DELETE", "MERGE"}) ? m_query.numRowsAffected() : 0;
}

void TSqlQuery::Prepare()
{
    m_query = QSqlQuery(m_connection->GetSQLConnection());
    m_query.setForwardOnly(true);
    if (!m_query.prepare(m_statement))
        Raise();
    m_transaction = m_connection->GetTransaction();
}

bool TSqlQuery::Next()
{
    if (std::exchange(m_isOnFirstRow, false) || m_query.next())
        return true;
    if (m_query.lastError().isValid())
        Raise();
    return false;
}

bool TSqlQuery::ExecFirst()
{
    Exec();
    return Next();
}

int TSqlQuery::GetColumnCount() const
{
    return m_query.record().count();
}

QString TSqlQuery::GetColumnName(int column) const
{
    return m_query.record().fieldName(column);
}

QString TSqlQuery::GetText(int column) const
{
    const QVariant value = m_query.value(column);
    return value.typeId() == QMetaType::QByteArray ? QString::fromUtf8(value.toByteArray())
                                                   : value.toString();
}

void TSqlQuery::Raise() const
{
    RaiseError(*m_connection, m_query.lastError());
}

TSqlTransaction::TSqlTransaction(IConnection connection)
    : m_connection(std::move(connection))
{
    QSqlDatabase database = m_connection->GetSQLConnection();
    if (!database.transaction())
        RaiseError(*m_connection, database.lastError());
    m_connection->BeginTransaction();
}

TSqlTransaction::~TSqlTransaction()
{
    // After a commit, this only makes the driver forget the transaction.
    QSqlDatabase(m_connection->GetSQLConnection()).rollback();
    m_connection->EndTransaction();
}

void TSqlTransaction::Commit()
{
    // By a statement: when the driver's own commit fails, the transaction stays open and can't be rolled back
    // any more.
    QSqlQuery commit(m_connection->GetSQLConnection());
    if (!commit.exec(QStringLiteral("COMMIT")))
        RaiseError(*m_connection, commit.lastError());
}

QString DbUpper(const QString& text)
{
    QString upper = text;
    for (QChar& character : upper)
        character = character.toUpper();
    return upper;
}

QString CutText(const QString& text, int characters)
{
    const QString cut = text.left(characters);
    return !cut.isEmpty() && cut.back().isHighSurrogate() ? cut.chopped(1) : cut;
}
