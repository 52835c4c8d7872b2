#pragma once

#include <QString>

// A database as the configuration names it: a file, or a server in front of a path. Compare names after
// parsing.
struct DatabaseName
{
    QString host; // with its port, as in "pacs/3051"; empty when the engine inside the program opens the file
    QString path;

    bool IsEmbedded() const { return host.isEmpty(); }
    // The name as the database client takes it.
    QString Text() const { return IsEmbedded() ? path : host + QLatin1Char(':') + path; }
    bool operator==(const DatabaseName&) const = default;
};

// "localhost:" in front of a path means a file of this machine and is dropped. A server on this machine is
// named by its address or with its port.
DatabaseName ParseDatabaseName(const QString& text);
