// The program with which the user's desktop opens a file.
#pragma once

#include <QString>
#include <QStringList>

// Program and arguments, the file among them. Empty when no program is set for its kind of file.
QStringList DefaultProgramFor(const QString& fileName);

// Files that would run instead of being shown: programs, scripts, starters of the desktop.
bool IsExecutableContent(const QString& fileName);
