// SQL of the program: statements and transactions.
#pragma once

#include "database/connection/DataBaseError.h"
#include "database/connection/ViewerDM2.h"

#include <QDateTime>
#include <QSqlQuery>
#include <QVariant>

#include <map>

// One statement on a connection, which it keeps. Values are always bound, never written into the text. Errors
// raise EDataBaseError.
//
//     TSqlQuery query(connection, "SELECT id, tag00100010 FROM dicpat WHERE id > :id");
//     query.Bind("id", 5).Exec();
//     while (query.Next())
//         names << query.GetText(1);
//
// Don't order by "id" what an index finds: the engine then walks through the whole table in that order. Nor
// write "id IN (SELECT ...)": it runs the inner query again for every row of the table.
//
// Outside a TSqlTransaction, a statement that changes something is committed when Exec returns.
class TSqlQuery
{
public:
    TSqlQuery(IConnection connection, const QString& statement);

    TSqlQuery& Bind(const char* name, const QString& value);
    TSqlQuery& Bind(const char* name, const char* value) { return Bind(name, QString::fromUtf8(value)); }
    TSqlQuery& Bind(const char* name, int value) { return BindValue(name, value); }
    TSqlQuery& Bind(const char* name, qint64 value) { return BindValue(name, value); }
    // An invalid date gives NULL.
    TSqlQuery& Bind(const char* name, const QDateTime& value);
    TSqlQuery& Bind(const char* name, QDate value);
    // An invalid variant gives NULL. So does a value that is never bound.
    TSqlQuery& BindValue(const QString& name, const QVariant& value);

    // Runs the statement and answers how many rows it changed; 0 for others. May be repeated with new values.
    int Exec();

    // The next row of the answer; false after the last.
    bool Next();
    // Exec, and the first row.
    bool ExecFirst();

    int GetColumnCount() const;
    QString GetColumnName(int column) const;
    bool IsNull(int column) const { return m_query.isNull(column); }
    QVariant GetValue(int column) const { return m_query.value(column); }
    QString GetText(int column) const; // text blobs too
    int GetInt(int column) const { return m_query.value(column).toInt(); }
    qint64 GetInt64(int column) const { return m_query.value(column).toLongLong(); }
    QDateTime GetDateTime(int column) const { return m_query.value(column).toDateTime(); }

private:
    void Prepare();
    int Run();
    int RunAndCommit();
    [[noreturn]] void Raise() const;

    IConnection m_connection; // declared before the query, which must be destroyed first
    QString m_statement;
    bool m_changesData;
    std::map<QString, QVariant> m_values;
    QSqlQuery m_query;
    int m_transaction = 0;       // number of the one in which the query was prepared
    bool m_isOnFirstRow = false; // Exec has fetched it already
};

// A transaction of the connection: what isn't committed is rolled back at the end of the scope.
class TSqlTransaction
{
public:
    explicit TSqlTransaction(IConnection connection);
    ~TSqlTransaction();
    TSqlTransaction(const TSqlTransaction&) = delete;
    TSqlTransaction& operator=(const TSqlTransaction&) = delete;

    // When it raises, nothing was changed.
    void Commit();

private:
    IConnection m_connection;
};

// Upper case as the database server makes it, character by character: "ß" stays "ß". For values that SQL
// compares with UPPER(column).
QString DbUpper(const QString& text);

// The text shortened to what a column of that many characters takes.
QString CutText(const QString& text, int characters);
