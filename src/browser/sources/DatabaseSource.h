// The studies of the image database that is on display when the source is made.
#pragma once

#include "browser/sources/DicomSource.h"
#include "browser/sources/SourceThreads.h"

class TDicomDBSource : public TDicomSource
{
public:
    TDicomDBSource();

    int GetRowLimit() const override; // none: the database limits its answers itself
    FindResult Find(
        const FindRequest& request, const std::function<void(FoundRow)>& add, std::stop_token stop) override;
    void Move(const MoveRequest& request, const std::function<void(const MoveCounts&)>& notify,
        std::stop_token stop) override;
    void Settle(std::vector<MoveRequest>& rows) const override;
    // Takes the images off the screen when the database has deleted them.
    DeleteResult Delete(const MoveRequest& request, const std::vector<MoveRequest>& rowsToAskFor) override;

private:
    const QString m_database;
    // Mark studies as seen, which has to wait while another workstation corrects patients.
    TSourceThreads m_marking;
};
