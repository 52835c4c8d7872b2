/*
 * Keeps the protocols of a folder in memory and in step with their files. The constructor reads
 * them all; saving writes the file first, reads it back into the list and then signals the change,
 * while deleting renames the file before the entry goes. The list stays in the order of the file
 * names, which decides between protocols with equal criteria. Pointers and references handed out
 * point into this list, so a later save or delete can invalidate them.
 */
#include "viewer/protocols/HangingProtocolManagerV3.h"

#include "foundation/services/Log.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "platform/Wildcards.h"
#include "viewer/protocols/ProtocolFile.h"

#include <QDir>

namespace {

QString MakeFileName(QString text)
{
    for (QChar& character : text)
        if (character == u'*')
            character = u'~';
        else if (character == u'?')
            character = u'$';
        else if (QStringLiteral("\"/:<>\\|").contains(character) || character < u' ')
            character = u'_';
    return text;
}

QStringList FindFiles(const QString& folder)
{
    QStringList files = QDir(folder).entryList(QDir::Files | QDir::Hidden, QDir::Name);
    files.removeIf([](const QString& name) { return !MatchesMask(u"*.ini", name); });
    return files;
}

}

THangingProtocolManagerV3::THangingProtocolManagerV3(const QString& folder)
    : m_folder(folder)
{
    for (const QString& name : FindFiles(m_folder)) {
        try {
            m_protocols.push_back(ReadProtocolFile(PathOf(name)));
        } catch (const std::exception& error) { // the other protocols are read nevertheless
            LogWarning(QStringLiteral("THangingProtocolManagerV3"), QString::fromUtf8(error.what()));
        }
    }
}

const THangingProtocol* THangingProtocolManagerV3::Find(const QString& fileName) const
{
    const auto found = std::ranges::find(m_protocols, fileName, &THangingProtocol::fileName);
    return found == m_protocols.end() ? nullptr : &*found;
}

const THangingProtocol* THangingProtocolManagerV3::FindSameCriteria(const THangingProtocol& protocol) const
{
    // Several protocols may have these criteria; the first by file name is taken.
    const auto found = std::ranges::find_if(
        m_protocols, [&](const THangingProtocol& other) { return other.SameStudyCriteria(protocol); });
    return found == m_protocols.end() ? nullptr : &*found;
}

QString THangingProtocolManagerV3::FreeFileName(const QString& name) const
{
    QString fileName = MakeFileName(name + QStringLiteral(".ini"));
    // Tries "Chest.ini", "Chest(1).ini", "Chest(2).ini" and so on. The folder is asked, not the
    // list, so a file that couldn't be read at the start isn't overwritten either.
    for (int i = 1; QFileInfo::exists(PathOf(fileName)); ++i)
        fileName = MakeFileName(QStringLiteral("%1(%2).ini").arg(name).arg(i));
    return fileName;
}

const THangingProtocol& THangingProtocolManagerV3::SaveProtocol(THangingProtocol protocol)
{
    if (!QDir().mkpath(m_folder))
        throw EInOutError(QStringLiteral("The folder can't be created. (%1)").arg(m_folder));
    // A new protocol has no file name yet and isn't found. The same goes for one deleted
    // meanwhile, which is saved under a free name.
    auto known = std::ranges::find(m_protocols, protocol.fileName, &THangingProtocol::fileName);
    const bool isNew = known == m_protocols.end();
    if (isNew)
        protocol.fileName = FreeFileName(protocol.name);
    const QString path = PathOf(protocol.fileName);
    // The entry in the list is still the former state here, which tells the writer what has
    // changed. It is replaced only after writing, so a failure leaves it alone.
    WriteProtocolFile(path, isNew ? nullptr : &*known, protocol);

    if (isNew) // sorted as after a restart, so that the same protocol wins then
        known = m_protocols.emplace(
            std::ranges::upper_bound(m_protocols, protocol.fileName, {}, &THangingProtocol::fileName));
    *known = ReadProtocolFile(path); // with what others have changed in the file
    const THangingProtocol& saved = *known;
    Q_EMIT ProtocolsChanged();
    return saved;
}

void THangingProtocolManagerV3::DeleteProtocol(const QString& fileName)
{
    const QString path = PathOf(fileName);
    const QString deleted = path + QStringLiteral(".deleted");
    if (QFileInfo::exists(path)) {
        // Renaming doesn't replace an existing file, so an earlier deleted one of this name has to
        // go first; just the latest is kept.
        QFile::remove(deleted);
        if (!QFile::rename(path, deleted))
            throw EInOutError(QStringLiteral("The file can't be renamed. (%1)").arg(path));
    }
    // Reached only when the file was renamed or had already gone, so after a failure the protocol
    // stays in the list.
    std::erase_if(m_protocols, [&](const THangingProtocol& p) { return p.fileName == fileName; });
    Q_EMIT ProtocolsChanged();
}

THangingProtocolManagerV3& GetHangingProtocolManager()
{
    // Made at the first call, which is when the files are read.
    static THangingProtocolManagerV3 manager(DataPath(kHangingProtocolFolder));
    return manager;
}
