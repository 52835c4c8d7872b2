// The studies of the image database that the user looks at when it is made.
#pragma once

#include "browser/sources/DicomSource.h"

class TStudyTree;

class TDicomDBSource : public TDicomSource
{
public:
    // What is retrieved to the viewer comes to the function, in the main thread, once for each row. Nothing
    // comes any more of a retrieve that was cancelled.
    using TakeStudies = std::function<void(const TStudyTree&)>;
    explicit TDicomDBSource(TakeStudies takeStudies);

    int GetRowLimit() const override; // the database has its own
    FindResult Find(
        const FindRequest& request, const std::function<void(FoundRow)>& add, std::stop_token stop) override;
    void Move(const MoveRequest& request, const std::function<void(const MoveCounts&)>& notify,
        std::stop_token stop) override;
    // Takes the images off the screen when the database has deleted them.
    DeleteResult Delete(const MoveRequest& request, const std::vector<MoveRequest>& rowsToAskFor) override;

private:
    const QString m_database;
    const TakeStudies m_takeStudies;
};
