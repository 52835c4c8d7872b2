#pragma once

#include "database/store/DeletedFiles.h"

// Two rows of one study become one. They are there when the first images came before the patient's ID was
// typed in at the console, for example. A series that both have part of becomes one too, and the files that
// come to it get the names that they have there.
class TStudyJoin
{
public:
    explicit TStudyJoin(ImageDatabase database);
    // Without End, the files are called as before.
    ~TStudyJoin();
    TStudyJoin(const TStudyJoin&) = delete;
    TStudyJoin& operator=(const TStudyJoin&) = delete;

    // In the transaction that the caller commits; may be called again when that fails. The first row goes.
    void Run(const IConnection& connection, int study, int target);
    // When it is committed. Nothing to do where nothing was joined.
    void End();
    // Nobody knows whether it is committed: the files keep both names.
    void Leave() { m_newFiles.clear(); }

private:
    struct Series
    {
        int id;
        QString stem;
    };
    void JoinSeries(const IConnection& connection, const Series& series, const Series& target);
    void MoveImages(
        const IConnection& connection, const std::vector<FoundImage>& images, const Series& target);
    void RemoveNewFiles();

    const ImageDatabase m_database;
    QStringList m_newFiles;
    bool m_hasOldFiles = false;
};
