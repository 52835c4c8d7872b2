/*
 * Collects files with the UIDs needed to offer them to a node, and passes the list to a
 * TStoreSender. Folders, classes and syntaxes are kept once each, and items refer to them by
 * index. A hash from path to index keeps a file from being listed twice.
 */
#include "network/services/StoreImages.h"

#include "foundation/dicom/DicomObject.h"
#include "network/services/StoreSender.h"

#include <QFileInfo>

namespace {

QString NeededUID(const TDicomObject& object, DicomTag tag, const char* name)
{
    const QString uid = object.Data().GetString(tag);
    if (uid.isEmpty())
        throw EAbort(QStringLiteral("%1 not found in Dicom Object!").arg(QLatin1String(name)));
    return uid;
}

int IndexOrAdd(QStringList& list, const QString& text)
{
    if (const qsizetype index = list.indexOf(text); index >= 0)
        return int(index);
    list += text;
    return int(list.size() - 1);
}

}

QString MediumFileName(int folder, int index)
{
    // Folder 35 gives 2\3. Folder 256 gives 0\0 again, but names stay distinct because the index
    // is part of them.
    return QString::asprintf("%X\\%X\\I%07X", folder / 16 % 16, folder % 16, unsigned(index));
}

void TStoreImages::AddFile(const QString& fileName, const QString& sopClassUID, const QString& sopInstanceUID,
    const QString& transferSyntaxUID)
{
    const QFileInfo file(fileName);
    const QString path = file.absoluteFilePath();
    const auto listed = m_paths.constFind(path);
    // A listed path is skipped if no instance UID is given or it is the same one. With another UID
    // the file holds a new image, and its item is replaced below.
    if (listed != m_paths.constEnd()
        && (sopInstanceUID.isEmpty() || m_items[*listed].sopInstanceUID == sopInstanceUID.trimmed()))
        return;
    try {
        if (!file.isFile())
            throw EAbort(QStringLiteral("File %1 not found.").arg(path));
        QString sopClass = sopClassUID.trimmed();
        QString sopInstance = sopInstanceUID.trimmed();
        QString transferSyntax = transferSyntaxUID.trimmed();
        // If one UID is missing, all three are read from the file, and those that were given are
        // dropped.
        if (sopClass.isEmpty() || sopInstance.isEmpty() || transferSyntax.isEmpty()) {
            TDicomObject object;
            object.LoadFromFile(path);
            sopClass = NeededUID(object, tag::SOPClassUID, "SOP Class UID");
            sopInstance = NeededUID(object, tag::SOPInstanceUID, "SOP Instance UID");
            transferSyntax = object.GetTransferSyntax();
        }
        TStoreItem item{IndexOrAdd(m_folders, file.absolutePath() + u'/'), IndexOrAdd(m_sopClasses, sopClass),
            sopInstance, IndexOrAdd(m_transferSyntaxes, transferSyntax), file.fileName()};
        // The item keeps its index, so the entry in m_paths stays right.
        if (listed != m_paths.constEnd()) {
            m_items[*listed] = std::move(item);
            return;
        }
        // The count before the item is added is the index it will get, so this has to come first.
        m_paths.insert(path, GetCount());
        m_items.push_back(std::move(item));
    } catch (const Exception& error) {
        m_lastError = error.Message();
        ++m_errorCount;
        throw;
    }
}

bool TStoreImages::Contains(const QString& fileName) const
{
    return m_paths.contains(QFileInfo(fileName).absoluteFilePath());
}

QString TStoreImages::GetFilePath(int index) const
{
    if (index < 0 || index >= GetCount())
        return {};
    return m_folders[m_items[index].folderIndex] + m_items[index].fileName;
}

QString TStoreImages::GetMediumFileName(int index) const
{
    if (index < 0 || index >= GetCount())
        return {};
    return MediumFileName(m_items[index].folderIndex, index);
}

void TStoreImages::SendAll(const StoreProgress& progress, std::stop_token stop)
{
    if (!m_items.empty())
        TStoreSender(*this, std::move(stop)).Send(progress);
}
