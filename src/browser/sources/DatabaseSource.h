// The studies of the image database that the user looks at when it is made.
#pragma once

#include "browser/sources/DicomSource.h"
#include "browser/sources/SourceThreads.h"

class TDicomDBSource : public TDicomSource
{
public:
    TDicomDBSource();

    int GetRowLimit() const override; // the database has its own
    FindResult Find(
        const FindRequest& request, const std::function<void(FoundRow)>& add, std::stop_token stop) override;
    void Move(const MoveRequest& request, const std::function<void(const MoveCounts&)>& notify,
        std::stop_token stop) override;
    // Takes the images off the screen when the database has deleted them.
    DeleteResult Delete(const MoveRequest& request, const std::vector<MoveRequest>& rowsToAskFor) override;

private:
    const QString m_database;
    TSourceThreads m_marking; // of what was opened, which waits while another workstation corrects patients
};
