#include "routing/mail/GnuPG.h"

#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "platform/Exception.h"
#include "routing/RoutingTexts.h"
#include "routing/mail/MailServer.h"

#include <QDir>
#include <QProcess>
#include <QRegularExpression>

#include <csignal>
#include <sys/prctl.h>

namespace {

QString ProgramIn(const QString& folder)
{
    const QString program = QDir(folder).filePath(QStringLiteral("gpg"));
    return folder.isEmpty() || !QFileInfo(program).isExecutable() ? QStringLiteral("gpg") : program;
}

// Names the key so that gpg finds no other one: by a part of a name it would take keys of strangers, too.
QString RecipientOf(const QString& key)
{
    static const QRegularExpression number(
        QStringLiteral("^(0x)?([0-9A-F]{8}|[0-9A-F]{16}|[0-9A-F]{40}|[0-9A-F]{64})!?$"),
        QRegularExpression::CaseInsensitiveOption);
    const QString packed = QString(key).remove(u' '); // fingerprints are written in groups
    if (number.match(packed).hasMatch())
        return packed;
    if (!IsMailAddress(key))
        throw EAbort(
            Text(text::CannotEncrypt)
                .arg(key, QStringLiteral("this is neither an e-mail address nor the number of a key")));
    return u'<' + key + u'>';
}

}

// No key has to be signed by the user: who has entered it in the list of stations trusts it.
void EncryptForKey(const QString& source, const QString& target, const QString& key,
    const GnuPGSettings& settings, const std::stop_token& stop)
{
    constexpr int kPoll = 100;
    // Keys are only taken from the folder here: on the internet strangers offer some under any name.
    QStringList arguments = {QStringLiteral("--no-auto-key-locate"), QStringLiteral("--disable-dirmngr"),
        QStringLiteral("--batch"), QStringLiteral("--no-tty"), QStringLiteral("--yes"),
        QStringLiteral("--armor"), QStringLiteral("--trust-model=always"),
        QStringLiteral("--recipient=") + RecipientOf(key), QStringLiteral("--output"), target};
    if (!settings.keys.isEmpty())
        arguments << QStringLiteral("--homedir") << settings.keys;
    if (!settings.passphrase.isEmpty())
        arguments << QStringLiteral("--pinentry-mode=loopback") << QStringLiteral("--passphrase-fd=0")
                  << QStringLiteral("--sign");
    arguments << QStringLiteral("--encrypt") << source;

    QProcess gpg;
    gpg.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGTERM); });
    gpg.start(ProgramIn(settings.program), arguments);
    if (!gpg.waitForStarted())
        throw EAbort(Text(text::CannotEncrypt).arg(key, gpg.errorString()));
    gpg.write(settings.passphrase.toUtf8() + '\n');
    gpg.closeWriteChannel();
    while (!gpg.waitForFinished(kPoll) && gpg.state() != QProcess::NotRunning)
        if (stop.stop_requested()) {
            gpg.kill();
            gpg.waitForFinished();
            throw EAbort(QStringLiteral("The encryption was stopped."));
        }
    if (gpg.exitStatus() == QProcess::NormalExit && gpg.exitCode() == 0)
        return;
    const QString told = QString::fromLocal8Bit(gpg.readAllStandardError()).trimmed();
    LogError(QStringLiteral("E-mail"), told);
    throw EAbort(Text(text::CannotEncrypt).arg(key, told.section(QStringLiteral(": "), -1)));
}
