// The tables of an image database. This list makes new databases, completes older ones, and tells the image
// store which values of an image it keeps.
#pragma once

#include "database/connection/ViewerDM2.h"
#include "foundation/dicom/Tag.h"

#include <vector>

enum class ColumnType
{
    Text,
    Uid,    // a text that must never be shortened
    Number, // a text that holds a whole number, else NULL: queries sort by its value
    Time,   // a text: HHMMSS
    Date,   // a time stamp
    Integer,
    BigInteger,
    LongText
};

struct SchemaColumn
{
    const char* name;
    ColumnType type;
    int size = 0;          // characters of a text
    const char* rule = ""; // default and NOT NULL

    // The attribute that the column holds, when it is named after one.
    std::optional<DicomTag> Tag() const;
};

// Every table also has the column "id", which numbers its rows.
struct SchemaTable
{
    const char* name;
    std::vector<SchemaColumn> columns;
};

const std::vector<SchemaTable>& ImageDatabaseSchema();
const SchemaTable& FindSchemaTable(const QString& name);

// Columns of attributes are named "tag" and the eight hexadecimal digits of the tag, in any case.
std::optional<DicomTag> ParseTagColumnName(const QString& text);

// Of a disc, for example.
bool IsReadOnly(const IConnection& connection);

// A table that other versions don't need may be missing: an account may not create tables, and a backup may
// be put back while the program runs. Named in small letters.
bool HasTable(const IConnection& connection, const char* name);
// The tables there are with notes about studies, whose "dicstudid" these name.
std::vector<QString> FindStudyNotes(const IConnection& connection);

// Adds the tables, columns and indexes that the database lacks. Leaves a read-only database as it is.
void EnsureSchema(const IConnection& connection);
// The same, at the first connection of the process to that database.
void EnsureSchemaOnce(const IConnection& connection);

// The engine chooses its indexes by how many rows they told apart when this was last done. Needed as a
// database grows.
void UpdateStatistics(const IConnection& connection);
// The same in the course of other work: a fault only stands in the log, as searches are slower and nothing
// else.
void TryToUpdateStatistics(const QString& databaseFile);

// Makes a new database with all tables. The file appears when it is complete; one that is there is left
// alone.
void CreateImageDatabase(const QString& path);
