/*
 * Hands a new mail to xdg-email as a process of its own and looks after the folders that hold the
 * pictures. MakeMailFolder and RemoveOldMailFolders share a name prefix, by which old folders are
 * found again. A process that can't start raises an error to the caller; a later failure is logged
 * and shown by the finished handler.
 */
#include "export/mail/MailProgram.h"

#include "export/ExportTexts.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "platform/Exception.h"
#include "platform/TempFile.h"

#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#include <QProcess>
#include <QTemporaryDir>
#include <QUrl>

namespace {

const QString kFolderName = QStringLiteral("EMAIL_TMP_");

// The user can still attach the pictures himself.
QString DescribeFailure(const QString& reason, const QStringList& files)
{
    return Text(text::MailNotOpened).arg(reason) + u'\n'
        + Text(text::PicturesLieIn).arg(QFileInfo(files.value(0)).path());
}

// A mailto address needs CR LF as its line break, so "a\nb" becomes "a%0D%0Ab". Encoding also
// hides an & in the text, which would otherwise begin a new field.
QString Encode(QString text)
{
    return QString::fromLatin1(QUrl::toPercentEncoding(text.replace(u'\n', QStringLiteral("\r\n"))));
}

}

QString MakeMailFolder()
{
    QTemporaryDir folder(GetTempPath() + kFolderName + QStringLiteral("XXXXXX"));
    if (!folder.isValid())
        throw Exception(folder.errorString());
    // Otherwise the folder would vanish when the local object is destroyed on return.
    folder.setAutoRemove(false);
    return folder.path();
}

void RemoveOldMailFolders()
{
    const QDateTime limit = QDateTime::currentDateTime().addDays(-1);
    // The age counts from the last change: at noon, a folder changed yesterday at eleven goes, and
    // one changed yesterday at one stays.
    for (const QFileInfo& folder : QDir(GetTempPath()).entryInfoList({kFolderName + u'*'}, QDir::Dirs))
        if (folder.lastModified() < limit)
            QDir(folder.filePath()).removeRecursively();
}

void OpenMail(const QString& subject, const QString& body, const QStringList& files)
{
    // The texts are encoded: else they would lose what stands behind a backslash.
    QString mail = QStringLiteral("mailto:?subject=") + Encode(subject);
    if (!body.trimmed().isEmpty())
        mail += QStringLiteral("&body=") + Encode(body);
    QStringList arguments{QStringLiteral("--utf8"), mail};
    for (const QString& file : files)
        arguments << QStringLiteral("--attach") << file;

    // The process may run as long as the mail program, so it belongs to no window.
    auto* program = new QProcess;
    program->setProcessChannelMode(QProcess::ForwardedChannels);
    // The handler runs after OpenMail has returned, so it captures the file list by value.
    QObject::connect(program, &QProcess::finished, program, [=](int code, QProcess::ExitStatus status) {
        program->deleteLater();
        if (code == 0 && status == QProcess::NormalExit)
            return;
        constexpr int kNoProgram = 3;
        const QString reason = code == kNoProgram ? Text(text::NoMailProgram)
                                                  : QStringLiteral("xdg-email, exit code %1").arg(code);
        LogError(QStringLiteral("E-mail"), reason);
        ShowMessage(DescribeFailure(reason, files), MessageKind::Error);
    });
    program->start(QStringLiteral("xdg-email"), arguments);
    // A process that never started sends no finished signal, so the object is deleted here, after
    // its error text has been read.
    if (!program->waitForStarted()) {
        const QString reason = program->errorString();
        delete program;
        throw Exception(DescribeFailure(reason, files));
    }
}
