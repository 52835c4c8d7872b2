/*
 * Shows a report in its own window and hands other documents to the user's program as a temporary
 * copy. OpenDocument tells the kinds apart and reads the content, OpenCopy writes and opens the
 * file.
 */
#include "viewer/studies/OpenDocument.h"

#include "data/items/DicomKinds.h"
#include "data/items/Documents.h"
#include "data/items/FollowFile.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/files/AppWatchAndDeleteFileAfter.h"
#include "foundation/files/SaveFile.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataItem.h"
#include "platform/TempFile.h"
#include "viewer/studies/ReportForm.h"

#include <QFile>

namespace {

void OpenCopy(const QByteArray& content, const DocumentKind& kind)
{
    const QString fileName = GetTempFileName(QStringLiteral("Document*") + QLatin1String(kind.extension));
    // Removes the copy when saving throws or no program takes it. Once one has, the guard is
    // dismissed, because the file must outlive this function.
    auto removeCopy = qScopeGuard([&] { QFile::remove(fileName); });
    SaveFile(fileName, content);
    if (kind.isReadOnly)
        QFile::setPermissions(fileName, QFile::ReadOwner);
    if (TAppWatchAndDeleteFileAfter::Open(fileName))
        removeCopy.dismiss();
    else
        ShowMessage(Text(text::NoProgramForDocument).arg(QLatin1String(kind.mimeType)), MessageKind::Warning);
}

}

bool OpenDocument(IDataItem& item, QWidget* owner)
{
    const TDataset* data = DatasetOf(&item);
    if (!data || !IsDocument(*data))
        return false;
    if (IsReport(*data)) {
        ShowReport(item, owner);
        return true;
    }
    const DocumentKind* kind = FindDocumentKind(*data);
    // True says that the item is a document, not that anything was opened. Empty content ends the
    // same way.
    if (!kind)
        return true;
    FollowFile(item);
    const QByteArray content = ReadDocument(item.GetFileName(), data->GetString(tag::SOPInstanceUID));
    if (!content.isEmpty())
        OpenCopy(content, *kind);
    return true;
}
