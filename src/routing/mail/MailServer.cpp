/*
 * Hands one finished mail to an SMTP server through libcurl and tells apart a mail that was taken,
 * one that was refused, and a failure of another kind. GiveMail sets up a single transfer and
 * waits for it, while curl calls back for the text, the answers, the progress and its sockets. The
 * callbacks share a Connection, whose list of open sockets lets a stop or a withdrawn permission
 * cut the line at once.
 */
#include "routing/mail/MailServer.h"

#include "platform/Exception.h"

#include <QBuffer>

#include <curl/curl.h>

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <vector>

namespace {

constexpr long kConnectLimit = 30;
constexpr long kSilence = 600; // s: the server may look through a large mail before it answers

using Curl = std::unique_ptr<CURL, decltype(&curl_easy_cleanup)>;
using List = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

// Takes the server's answers line by line and keeps a refusal: the last answer is always a good-bye.
std::size_t TakeAnswer(char* line, std::size_t size, std::size_t count, void* refusal)
{
    const QByteArray answer = QByteArray(line, qsizetype(size * count)).trimmed();
    // SMTP answers begin with a three-digit code: 4xx refuses for now, 5xx for good. A line such
    // as "250 OK" leaves the kept refusal alone.
    if (answer.startsWith('4') || answer.startsWith('5'))
        *static_cast<QByteArray*>(refusal) = answer;
    return size * count;
}

struct Connection
{
    const std::stop_token& stop;
    std::vector<curl_socket_t> sockets = {}; // all that are open
};

int NoteSocket(void* connection, curl_socket_t socket, curlsocktype)
{
    static_cast<Connection*>(connection)->sockets.push_back(socket);
    return CURL_SOCKOPT_OK;
}

int CloseSocket(void* connection, curl_socket_t socket)
{
    // Forget the socket before closing it: the system may reuse its number, and Cut would then hit
    // a foreign connection.
    std::erase(static_cast<Connection*>(connection)->sockets, socket);
    return ::close(socket);
}

// After a stop curl would still take leave of the server and wait for its answer, unless the connection is
// cut.
void Cut(const Connection& connection)
{
    // Shut down but not closed: curl still holds the sockets and gives them back through
    // CloseSocket.
    for (const curl_socket_t socket : connection.sockets)
        ::shutdown(socket, SHUT_RDWR);
}

int IsStopped(void* data, curl_off_t, curl_off_t, curl_off_t, curl_off_t)
{
    const Connection& connection = *static_cast<const Connection*>(data);
    if (!connection.stop.stop_requested())
        return 0;
    Cut(connection);
    return 1;
}

struct Mail
{
    const std::function<bool()>& mayLeave;
    const Connection& connection;
    QBuffer head{};
    QFile rest{};
};

std::size_t ReadMail(char* target, std::size_t size, std::size_t count, void* source)
{
    Mail& mail = *static_cast<Mail*>(source);
    const bool isBegin = mail.head.pos() == 0;
    // One call never mixes both parts. With a head of 1000 bytes and room for 65536, the first
    // call gives 1000 and the next begins with the file; curl accepts short blocks.
    QIODevice& next = mail.head.atEnd() ? static_cast<QIODevice&>(mail.rest) : mail.head;
    const qint64 read = next.read(target, qint64(size * count));
    // Asked after the read but before curl gets the block, so the last block is still held back
    // when the answer is no.
    if ((isBegin || mail.rest.atEnd()) && !mail.mayLeave()) {
        Cut(mail.connection);
        return CURL_READFUNC_ABORT;
    }
    return read < 0 ? CURL_READFUNC_ABORT : std::size_t(read);
}

}

bool IsMailAddress(const QString& text)
{
    return text.count(u'@') == 1 && !text.startsWith(u'@') && !text.endsWith(u'@')
        && std::ranges::none_of(text, [](QChar c) {
               // GiveMail puts the address between < and >, and a line break would start a new
               // command.
               return c.isSpace() || c.category() == QChar::Other_Control || c == u'<' || c == u'>';
           });
}

MailResult GiveMail(const QByteArray& head, const QString& file, const MailAddresses& addresses,
    const MailServer& server, const std::function<bool()>& mayLeave, const std::stop_token& stop)
{
    static const CURLcode isReady = curl_global_init(CURL_GLOBAL_DEFAULT);
    // Stands before the curl handle and so outlives it: cleaning up may still close sockets
    // through CloseSocket.
    Connection connection{stop};
    const Curl curl(isReady == CURLE_OK ? curl_easy_init() : nullptr, curl_easy_cleanup);
    Mail mail{mayLeave, connection};
    mail.head.setData(head);
    mail.rest.setFileName(file);
    if (!curl || !mail.head.open(QBuffer::ReadOnly) || !mail.rest.open(QFile::ReadOnly))
        throw EInOutError(QStringLiteral("Can't read the file %1: %2").arg(file, mail.rest.errorString()));

    // Curl reads the value as a variadic argument, so its type has to fit exactly: hence 1L and
    // curl_off_t below.
    const auto set = [&curl](CURLoption option, auto value) { curl_easy_setopt(curl.get(), option, value); };
    // Curl copies these strings, so the temporary bytes may go. An empty text leaves curl's
    // default in place.
    const auto setText = [&](CURLoption option, const QString& text) {
        if (!text.isEmpty())
            set(option, text.toUtf8().constData());
    };
    const List recipients(
        curl_slist_append(nullptr, ('<' + addresses.to.toUtf8() + '>').constData()), curl_slist_free_all);
    char error[CURL_ERROR_SIZE] = {};
    set(CURLOPT_ERRORBUFFER, error);
    set(CURLOPT_PROTOCOLS_STR, "smtp,smtps");
    setText(CURLOPT_URL,
        QStringLiteral("%1://%2:%3").arg(server.useSSL ? u"smtps" : u"smtp", server.host).arg(server.port));
    // CURLUSESSL_ALL makes the transfer fail when the server offers no encryption, instead of
    // going on readable.
    if (server.useSSL || server.useStartTLS)
        set(CURLOPT_USE_SSL, long(CURLUSESSL_ALL));
    setText(CURLOPT_CAINFO, server.rootCertificate);
    setText(CURLOPT_USERNAME, server.userName);
    setText(CURLOPT_PASSWORD, server.password);
    setText(CURLOPT_MAIL_FROM, u'<' + addresses.from + u'>');
    set(CURLOPT_MAIL_RCPT, recipients.get());
    set(CURLOPT_UPLOAD, 1L);
    set(CURLOPT_INFILESIZE_LARGE, curl_off_t(head.size() + mail.rest.size()));
    set(CURLOPT_READFUNCTION, ReadMail);
    set(CURLOPT_READDATA, static_cast<void*>(&mail));
    QByteArray refusal;
    set(CURLOPT_HEADERFUNCTION, TakeAnswer);
    set(CURLOPT_HEADERDATA, static_cast<void*>(&refusal));
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFOFUNCTION, IsStopped);
    set(CURLOPT_XFERINFODATA, static_cast<void*>(&connection));
    set(CURLOPT_SOCKOPTFUNCTION, NoteSocket);
    set(CURLOPT_SOCKOPTDATA, static_cast<void*>(&connection));
    set(CURLOPT_CLOSESOCKETFUNCTION, CloseSocket);
    set(CURLOPT_CLOSESOCKETDATA, static_cast<void*>(&connection));
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_CONNECTTIMEOUT, kConnectLimit);
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, kSilence);
    set(CURLOPT_SERVER_RESPONSE_TIMEOUT, kSilence);

    const CURLcode code = curl_easy_perform(curl.get());
    long answer = 0;
    curl_easy_getinfo(curl.get(), CURLINFO_RESPONSE_CODE, &answer);
    if (code == CURLE_OK)
        return {.isTaken = true, .isAnswered = true};
    constexpr long kFailure = 400;
    constexpr long kClosing = 421;
    // A 550 is taken to concern this mail, so others may still be tried. A 421 closes the service,
    // a denied login concerns the account, and 0 means that no server has answered: these leave
    // isAnswered false.
    const bool isAboutMail = answer >= kFailure && answer != kClosing && code != CURLE_LOGIN_DENIED;
    return {.isAnswered = isAboutMail,
        .error =
            QString::fromUtf8(answer >= kFailure ? refusal.constData()
                                                 : (error[0] != '\0' ? error : curl_easy_strerror(code)))};
}
