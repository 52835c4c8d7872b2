// The exceptions of the house. All carry a text that can be shown to the user.
#pragma once

#include <QString>

#include <exception>

class Exception : public std::exception
{
public:
    explicit Exception(const QString& message)
        : m_message(message)
        , m_utf8(message.toUtf8())
    {
    }

    const QString& Message() const { return m_message; }
    const char* what() const noexcept override { return m_utf8.constData(); }

private:
    QString m_message;
    QByteArray m_utf8;
};

// Ends an operation silently: it reaches the log, never a message box.
class EAbort : public Exception
{
    using Exception::Exception;
};

class EConvertError : public Exception
{
    using Exception::Exception;
};

class EListError : public Exception
{
    using Exception::Exception;
};

class EStreamError : public Exception
{
    using Exception::Exception;
};

class EInOutError : public Exception
{
    using Exception::Exception;
};
