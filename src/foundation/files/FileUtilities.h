// Files, folders and versions.
#pragma once

#include <QDateTime>
#include <QFile>
#include <QString>

#include <optional>

QString GetMyDocumentsDir();

// Whether there is a file of that name. A folder is none.
bool IsExistingFile(const QString& path);
// Whether both names lead to one file. False when one leads nowhere.
bool IsSameFile(const QString& one, const QString& other);
// A name for the open file itself, whatever takes its place in the folder meanwhile.
QString PathOfOpenFile(const QFile& file);
std::int64_t GetFileSize64(const QString& fileName); // 0 without such a file

// Fails when the names lie on different disks, where QFile::rename would begin to copy.
[[nodiscard]] bool RenameFile(const QString& from, const QString& to);
// Replaces the target only by a whole copy; false, and the target stays as it was, when that fails.
[[nodiscard]] bool CopyFileOver(const QString& source, const QString& target);
void CopyWholeFile(const QString& source, const QString& target); // the same; raises EInOutError

// The text as the name of a file or folder: "_" stands for characters that some system doesn't allow in one.
QString SanitizeFileName(const QString& text);
// The same for a text from outside: not too long, and no name that leads to another folder.
QString SafeFileName(const QString& text);

// Writes a text for other programs: in Windows-1252 or, when that lacks a character, in UTF-8 with a byte
// order mark. Replaces the file in one step. Raises EInOutError.
void WriteTextFile(const QString& path, const QStringList& lines);

// When the file was last changed. A missing file gives the present moment, one whose time can't be read
// nothing.
std::optional<QDateTime> GetFileDateTime(const QString& fileName);
// Raises EInOutError when the time can't be set.
void SetFileDateTime(const QString& fileName, const QDateTime& time);

// "980 KB", "3.2 MB", "1.50 GB"
QString FormatFileSize(std::int64_t bytes);

// "YT" and the program's version, for the objects that it makes.
QString GetDicomSoftwareVersion();

// Versions are numbers between blanks, points, commas, colons or semicolons; equal ones are enough.
bool IsVersionAtLeast(const QString& version, const QString& least);
