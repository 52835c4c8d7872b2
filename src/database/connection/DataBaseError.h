#pragma once

#include "platform/Exception.h"

// An error of the database engine or server, with its text.
class EDataBaseError : public Exception
{
public:
    explicit EDataBaseError(const QString& message, int sqlCode = 0)
        : Exception(message)
        , m_sqlCode(sqlCode)
    {
    }

    // A value that must be unique is there already.
    bool IsDuplicate() const { return m_sqlCode == -803; }
    // Another transaction changed the same rows: doing it again helps.
    bool IsConflict() const { return m_sqlCode == -913 || m_sqlCode == -901; }
    bool IsConnectionLost() const { return m_sqlCode == -902; }

private:
    int m_sqlCode;
};

// Somebody else changes images of the database, and doesn't come to an end. Trying again later helps.
class EStoreBusy : public EDataBaseError
{
public:
    EStoreBusy();
};
