/*
 * Fetches one small file from an FTP server with libcurl and stores it locally. One session makes
 * two transfers: it lists the folder, and only if the file is named there does it get the file
 * itself. Both share the session's deadline. Failures travel as exceptions up to FetchByFtp, which
 * logs their text and passes them on.
 */
#include "acquisition/exposure/FtpDownload.h"

#include "foundation/files/CommitFile.h"
#include "foundation/files/TextFileWriter.h"
#include "platform/Exception.h"

#include <QDateTime>
#include <QDeadlineTimer>
#include <QSaveFile>
#include <QUrl>

#include <curl/curl.h>

#include <memory>

namespace {

constexpr std::chrono::seconds kPatience(10);
constexpr qsizetype kLargest = 1 << 20;

// Returning fewer bytes than were offered makes libcurl break off the transfer. The limit of 1 MiB
// holds for a folder's lines as well as for a file.
std::size_t Take(const char* data, std::size_t size, std::size_t count, void* target)
{
    QByteArray& content = *static_cast<QByteArray*>(target);
    const auto length = qsizetype(size * count);
    if (content.size() + length > kLargest)
        return 0;
    content.append(data, length);
    return size * count;
}

// Any result but 0 ends the transfer. libcurl also asks while no data arrives, so a silent server
// doesn't delay the stop for long.
int IsStopped(void* stop, curl_off_t, curl_off_t, curl_off_t, curl_off_t)
{
    return static_cast<const std::stop_token*>(stop)->stop_requested() ? 1 : 0;
}

// libcurl keeps pointers to m_error and to the caller's stop token, so the token must outlive the
// session.
class Session
{
public:
    Session(const FtpServer& server, const std::stop_token& stop)
        : m_stop(stop)
        , m_curl(curl_easy_init(), curl_easy_cleanup)
    {
        if (!m_curl)
            throw EAbort(QStringLiteral("Unable to start a session"));
        Set(CURLOPT_ERRORBUFFER, m_error);
        Set(CURLOPT_PROTOCOLS_STR, "ftp");
        Set(CURLOPT_PROXY, ""); // a proxy would learn the password
        // libcurl copies such strings, so the temporary bytes may vanish after the call.
        Set(CURLOPT_USERNAME, server.user.toUtf8().constData());
        Set(CURLOPT_PASSWORD, server.password.toUtf8().constData());
        if (!server.isPassive)
            Set(CURLOPT_FTPPORT, "-"); // the address by which this machine reaches the server
        // Generators only know the older commands.
        Set(CURLOPT_FTP_USE_EPSV, 0L);
        Set(CURLOPT_FTP_USE_EPRT, 0L);
        // In text mode line ends may be converted on the way, so this session doesn't suit binary
        // files.
        Set(CURLOPT_TRANSFERTEXT, 1L);
        Set(CURLOPT_WRITEFUNCTION, Take);
        // Without this, libcurl would never call IsStopped.
        Set(CURLOPT_NOPROGRESS, 0L);
        Set(CURLOPT_XFERINFOFUNCTION, IsStopped);
        Set(CURLOPT_XFERINFODATA, static_cast<const void*>(&m_stop));
        // Keeps libcurl from using signals for its timeouts, which don't go together with several
        // threads.
        Set(CURLOPT_NOSIGNAL, 1L);
    }

    // The content of a file, or the lines of a folder.
    QByteArray Get(const QUrl& url)
    {
        QByteArray content;
        Set(CURLOPT_WRITEDATA, static_cast<void*>(&content));
        Set(CURLOPT_URL, url.toEncoded().constData());
        // Only the time that is left: if the listing took 4 seconds, the file gets 6. At least 1
        // is passed, as 0 would mean no limit.
        Set(CURLOPT_TIMEOUT_MS, long(std::max<qint64>(m_end.remainingTime(), 1)));
        // Cleared so that a failure without a text of its own doesn't show the message of an
        // earlier transfer.
        m_error[0] = '\0';
        const CURLcode code = curl_easy_perform(m_curl.get());
        if (code != CURLE_OK)
            throw EAbort(QString::fromUtf8(m_error[0] != '\0' ? m_error : curl_easy_strerror(code)));
        return content;
    }

private:
    // curl_easy_setopt takes variable arguments and converts nothing, so the caller must pass the
    // exact type: 0L and not 0 for a number. Taking the value by copy turns arrays into pointers.
    template <class Value> void Set(CURLoption option, Value value)
    {
        curl_easy_setopt(m_curl.get(), option, value);
    }

    const std::stop_token& m_stop;
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> m_curl;
    // Starts when the session is made, not with each transfer.
    const QDeadlineTimer m_end{kPatience};
    char m_error[CURL_ERROR_SIZE] = {};
};

// Whether a line of the folder names the file. Servers of Unix and of Windows word their lines differently,
// but all end with the name.
bool ListsFile(const QByteArray& lines, const QString& name)
{
    // The blank before the name keeps "a.xml" from being found in "data.xml". Folders and links
    // are left out by the first letter or by "<DIR>".
    const auto isFile = [ending = ' ' + name.toUtf8()](QByteArray line) {
        line = line.trimmed();
        return line.endsWith(ending) && !line.startsWith('d') && !line.startsWith('l')
            && !line.contains("<DIR>");
    };
    return std::ranges::any_of(lines.split('\n'), isFile);
}

void Fetch(const FtpServer& server, QString remoteFile, const QString& localFile, const auto& log,
    const std::stop_token& stop)
{
    remoteFile.replace(u'\\', u'/');
    QUrl url(QStringLiteral("ftp://") + server.host);
    if (server.host.isEmpty() || url.host().isEmpty())
        throw EAbort(QStringLiteral("Host value not found"));
    if (server.user.isEmpty())
        throw EAbort(QStringLiteral("User name value not found"));
    if (server.password.isEmpty())
        throw EAbort(QStringLiteral("Password value not found"));
    // Without a slash lastIndexOf gives -1, so the name starts at 0 and the folder is empty.
    const qsizetype nameAt = remoteFile.lastIndexOf(u'/') + 1;
    const QString name = remoteFile.sliced(nameAt);
    if (name.isEmpty())
        throw EAbort(QStringLiteral("Unable to parse Input File Name"));

    // Both "data\last.xml" and "/data/last.xml" give the path "/data/". The slash at the end makes
    // libcurl list the folder instead of getting a file.
    url.setPath(u'/' + remoteFile.first(nameAt).remove(0, remoteFile.startsWith(u'/') ? 1 : 0));
    log(QStringLiteral("Start control file path ") + url.path());
    Session session(server, stop);
    const QByteArray lines = session.Get(url);
    if (lines.trimmed().isEmpty())
        throw EAbort(QStringLiteral("Directory List is empty"));
    if (!ListsFile(lines, name))
        throw EAbort(QStringLiteral("File not found"));

    log(QStringLiteral("Try to get ") + name);
    url.setPath(url.path() + name);
    const QByteArray content = session.Get(url);
    // QSaveFile writes beside the target, so a former local file stays whole until the commit.
    QSaveFile file(localFile);
    if (!file.open(QSaveFile::WriteOnly) || !WriteWhole(file, content) || !CommitFile(file))
        throw EAbort(QStringLiteral("%1: %2").arg(localFile, file.errorString()));
    log(name + QStringLiteral(" Downloaded."));
}

}

void FetchByFtp(const FtpServer& server, const QString& remoteFile, const QString& localFile,
    const QString& logFile, const std::stop_token& stop)
{
    // Runs once in the process, at the first call. The result is kept, so a failed start is raised
    // again, and logged, at every later call.
    static const CURLcode isReady = curl_global_init(CURL_GLOBAL_DEFAULT);
    const auto log = [&logFile](const QString& text) {
        const QString time =
            QDateTime::currentDateTime().toString(QStringLiteral("yyyyMMdd:hh:mm:ss.zzz : "));
        TTextFileWriter::AppendLine(logFile, text, time);
    };
    log(QStringLiteral("Parameter : Host= %1; User= %2; Mode=%3;")
            .arg(server.host, server.user, server.isPassive ? QStringLiteral("P") : QStringLiteral("A")));
    try {
        if (isReady != CURLE_OK)
            throw EAbort(QString::fromUtf8(curl_easy_strerror(isReady)));
        Fetch(server, remoteFile, localFile, log, stop);
    } catch (const Exception& error) {
        log(error.Message());
        throw;
    }
}
