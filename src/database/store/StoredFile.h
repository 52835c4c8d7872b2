#pragma once

#include <QFile>

enum class FileOwner
{
    User,
    Program // a temporary file that nobody writes to any more
};

// A copy of a file on its way into the picture folder. It is deleted unless it is kept.
class TStoredFile
{
public:
    // Copies the file into the folder under a name that nobody looks for. The program's own gets a second
    // name there instead, where that comes to the same. Raises EDBStore.
    TStoredFile(const QString& source, const QString& folder, FileOwner owner);
    ~TStoredFile();
    TStoredFile(const TStoredFile&) = delete;
    TStoredFile& operator=(const TStoredFile&) = delete;

    // Gives the copy its name below the folder; false when a file of that name is there.
    bool MoveTo(const QString& name);
    // The same, in place of a file that may be there.
    void Replace(const QString& name);
    // Lets the disk begin, so that Flush has less to wait for.
    void BeginFlush();
    // Waits until the disk has the copy under its name.
    void Flush();
    void Keep() { m_keep = true; }

    const QString& GetPath() const { return m_path; }
    qint64 GetSize() const { return m_file.size(); }

    // Removes the copies that killed programs left in the folder.
    static void RemoveLeftovers(const QString& folder);

private:
    QString m_folder;
    QString m_path;
    QFile m_file;
    bool m_keep = false;
};
