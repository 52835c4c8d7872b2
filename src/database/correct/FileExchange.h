// Corrected files take the places of stored ones together with the rows that tell of them, or not at all.
#pragma once

#include "database/connection/SqlQuery.h"

#include <QFile>

#include <functional>
#include <set>

// Where the originals of corrected files are kept.
QString OriginalsFolder();

// Waits until the disk has the names of the files in these folders. Not all file servers can tell.
void FlushNames(const std::set<QString>& folders);

// One correction. What isn't committed at the end of the scope is undone.
//
// When its program is killed, two records are left. The database has the list of the files from before the
// first one is replaced: whoever stores, deletes or corrects images next, on any workstation, puts the
// originals back first. A list beside the kept originals lets the program remove its other files when it
// starts again.
class TFileExchange
{
public:
    TFileExchange(const QString& databaseFile, const QString& backupFolder);
    ~TFileExchange();
    TFileExchange(const TFileExchange&) = delete;
    TFileExchange& operator=(const TFileExchange&) = delete;

    using Writer = std::function<void(const QString& original, const QString& target)>;
    // Keeps the original in the backup folder, and has the corrected file written from there, beside the
    // stored one, which stays in its place. A file that was added before and has changed since begins anew.
    void Add(const QString& storedFile, const Writer& write);
    // It was added and is still the same.
    bool Has(const QString& storedFile) const;
    // The others stay as they are: their images were deleted or moved meanwhile.
    void KeepOnly(const std::function<bool(const QString& storedFile)>& isWanted);
    // Waits until the disk has all that was written.
    void Flush() const;

    // Whether the last try was committed, though the connection broke before the server could tell. If not,
    // the files are as before. To be asked first in the function of WithStoreAccess, which may be called
    // again.
    bool WasCommitted(const IConnection& connection);
    // With sole access: replaces the files, changes the rows and commits. When it raises, files and rows are
    // as before.
    void Commit(const IConnection& connection, const std::function<void()>& changeRows);

    // Puts the originals back where a program was killed, or lost the database, before it could commit. Needs
    // sole access to the images of the database, and raises nothing.
    static void UndoInterrupted(const IConnection& connection, const QString& databaseFile);
    // The same before images are read. When somebody is still at it, waits a while.
    static void UndoBeforeReading(const QString& databaseFile);
    // Undoes or tidies up what killed programs of this workstation have left.
    static void Recover(const QString& backupFolder);

private:
    struct State
    {
        quint64 device = 0;
        quint64 number = 0; // of the file on its device
        qint64 size = 0;
        qint64 seconds = 0; // when it was last written to
        qint64 nanoseconds = 0;
        bool operator==(const State&) const = default;
    };
    struct File
    {
        QString folder; // of the stored file
        QString name;   // of its backup; the names of the corrected and the original file begin so
        State state = {};
        QByteArray mark = {}; // of the corrected file, by MarkOf

        QString Corrected() const; // where the corrected file lies until it replaces the stored one
        QString Original() const;  // where the former file lies from then on
    };
    using Files = std::map<QString, File>; // by the path of the stored file
    static State StateOf(const QString& path);
    static State Keep(const QString& storedFile, const QString& backup);
    // Tells a corrected file from others, whatever a share does to times. Empty when it can't be read.
    static QByteArray MarkOf(const QString& path);

    explicit TFileExchange(const QString& listFile); // takes over the list of a killed program
    bool Lock();
    static QByteArray EntryOf(const QString& storedFile, const File& file);
    static Files ParseEntries(const QByteArrayList& parts);
    QByteArray HeadOfList() const;
    void ReadList();
    void NoteInList(const QString& storedFile, const File& file);
    void Forget(const File& file) const;

    std::set<QString> GetFolders() const;
    void Announce(const IConnection& connection) const;
    void Replace(const IConnection& connection);
    bool IsCommitted(const IConnection& connection) const;
    bool PutBack();
    static bool PutBack(const QString& storedFile, const File& file);
    static void Undo(const QString& identifier, const Files& files, const IConnection& connection,
        const QString& databaseFile);
    static bool IsReplacedByOther(const QString& storedFile, const File& file);
    void Settle();
    void End();

    QString m_databaseFile;
    QString m_backupFolder;
    QString m_identifier;
    QFile m_list; // locked as long as its program lives
    Files m_files;
    bool m_isReplaced = false;
    bool m_isCommitted = false;
};
