// The ini file of a serialiser as its open passes see it.
#pragma once

#include "foundation/ini/IniFile.h"

// Reading passes see at once what is written. When the last writing pass ends, the same changes are made in
// the file as it is then; so the file is locked for a moment only, and other writers lose nothing.
class TIniPasses
{
public:
    using Change = std::function<void(TIniFile&)>;

    void BeginRead();
    void EndRead();
    void BeginWrite();
    void EndWrite();
    void CancelWrite();
    bool IsWriting() const { return m_writes > 0; }

    // Raises unless a pass is open.
    const TIniFile& Ini() const;
    void Apply(Change change);

    // Raises when no section is chosen.
    const QString& CheckSection() const;

    TIniFile* content = nullptr; // used in place of the file
    QString datafile;
    QString section;
    bool refusesNews = false; // raises when others have changed the file since the first writing pass began

private:
    TIniFile LoadContent() const;
    void DropWritten();
    void CloseWhenDone();
    void Store(const std::vector<Change>& changes, const TIniFile& known);

    std::optional<TIniFile> m_ini;    // while a pass is open
    std::optional<TIniFile> m_stored; // the content without what the open writing passes have written
    std::vector<Change> m_changes;
    int m_reads = 0;
    int m_writes = 0;
    bool m_cancelled = false;
};
