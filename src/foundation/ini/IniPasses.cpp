/*
 * Keeps one copy of the ini content in memory for nested and overlapping passes, counted by
 * m_reads and m_writes. The first pass loads it and the last one to end drops it. Apply changes
 * the copy and records the change; the outermost EndWrite puts the copy back to its state before
 * writing and has Store replay the records on the current content. Each Begin needs its own End
 * or, for writing, CancelWrite.
 */
#include "foundation/ini/IniPasses.h"

#include "foundation/ini/Serializer.h"
#include "platform/DataFolder.h"

#include <QFileInfo>

#include <utility>

void TIniPasses::BeginRead()
{
    if (!content && datafile.isEmpty())
        throw Exception(QStringLiteral("Serializer.Datafile is empty."));
    if (!m_ini) {
        if (!content && !QFileInfo(ResolvePath(datafile)).isFile())
            throw Exception(QStringLiteral("IniFile not found. (%1)").arg(datafile));
        m_ini = LoadContent();
    }
    ++m_reads;
}

void TIniPasses::EndRead()
{
    if (m_reads == 0)
        throw Exception(QStringLiteral("EndRead without BeginRead"));
    --m_reads;
    CloseWhenDone();
}

void TIniPasses::BeginWrite()
{
    if (!content && datafile.isEmpty())
        throw Exception(QStringLiteral("Invalid File path. (%1)").arg(datafile));
    if (!m_ini)
        m_ini = LoadContent();
    // Counted after loading, so a load that throws leaves no pass open. Only the outermost pass
    // takes the snapshot; an inner one would include what is already written.
    if (m_writes++ == 0)
        m_stored = m_ini;
}

void TIniPasses::EndWrite()
{
    if (m_writes == 0)
        throw Exception(QStringLiteral("EndWrite underrun"));
    if (--m_writes > 0)
        return;

    // All that is needed is taken out first: DropWritten empties m_stored, and the next pass must
    // start afresh even when an exception follows.
    const std::vector<Change> changes = std::exchange(m_changes, {});
    const TIniFile known = *m_stored;
    const bool cancelled = std::exchange(m_cancelled, false);
    DropWritten();
    if (cancelled)
        throw Exception(
            QStringLiteral("Nothing was saved, since some of the settings could not be written."));
    if (!changes.empty())
        Store(changes, known);
}

void TIniPasses::CancelWrite()
{
    // An inner cancel can't undo its own changes alone, so it spoils the whole nest: with two
    // passes open the count goes from 2 to 1, and the outer EndWrite then raises and stores
    // nothing.
    m_cancelled = --m_writes > 0;
    if (m_cancelled)
        return;
    m_changes.clear();
    DropWritten();
}

const TIniFile& TIniPasses::Ini() const
{
    if (!m_ini)
        throw Exception(QStringLiteral("The file is not open. (%1)").arg(datafile));
    return *m_ini;
}

void TIniPasses::Apply(Change change)
{
    if (!IsWriting())
        throw Exception(QStringLiteral("The file is not open for writing. (%1)").arg(datafile));
    change(*m_ini);
    m_changes.push_back(std::move(change));
}

const QString& TIniPasses::CheckSection() const
{
    if (section.isEmpty())
        throw Exception(QStringLiteral("Serializer.Section is not assigned."));
    return section;
}

TIniFile TIniPasses::LoadContent() const
{
    return content ? *content : TIniFile::Load(ResolvePath(datafile));
}

void TIniPasses::DropWritten()
{
    m_ini = std::exchange(m_stored, std::nullopt);
    CloseWhenDone();
}

void TIniPasses::CloseWhenDone()
{
    if (m_reads == 0 && m_writes == 0)
        m_ini.reset();
}

void TIniPasses::Store(const std::vector<Change>& changes, const TIniFile& known)
{
    const auto makeChanges = [&](TIniFile& fresh) {
        if (refusesNews && fresh.Content() != known.Content())
            throw EIniFileChanged(QStringLiteral("Another program has changed the file. (%1)").arg(datafile));
        for (const Change& change : changes)
            change(fresh);
    };
    if (content)
        makeChanges(*content);
    TIniFile stored = content ? *content : UpdateIniFile(ResolvePath(datafile), makeChanges);
    // The copy is still there only when readers are open; they go on with the content as stored.
    if (m_ini)
        m_ini = std::move(stored);
}
