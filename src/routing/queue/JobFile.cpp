#include "routing/queue/JobFile.h"

#include "frame/services/ServiceAccessors.h"

#include <QFile>
#include <QRegularExpression>

namespace {

bool HasJobFile(const TSendJob& job)
{
    static const QRegularExpression pattern(QStringLiteral("^FN_DICOMSend[A-Za-z0-9_.-]*\\.tmp$"));
    return pattern.match(job.fileName).hasMatch();
}

}

bool IsUID(const QString& text)
{
    return !text.isEmpty()
        && std::ranges::all_of(text, [](QChar c) { return c == u'.' || (c >= u'0' && c <= u'9'); });
}

QString JobFilePath(const TSendJob& job)
{
    if (!HasJobFile(job))
        throw EAbort(QStringLiteral("%1 is no file of the send queue.").arg(job.fileName));
    return GetApplication()->GetTempDir() + job.fileName;
}

void RemoveJobFile(const TSendJob& job)
{
    if (HasJobFile(job))
        QFile::remove(JobFilePath(job));
}
