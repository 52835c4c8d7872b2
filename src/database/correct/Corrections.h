// What the image database knows of patients and studies is put right, together with the stored files.
#pragma once

#include "database/correct/HeaderCorrection.h"
#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"
#include "database/store/FoundImages.h"

#include <list>
#include <stop_token>

class TStudyJoin;

enum class StoredFiles
{
    Correct,
    Leave // only the rows change
};

// Raised when the correction was stopped.
class ECorrectionStopped : public EAbort
{
    using EAbort::EAbort;
};

// A piece of work: for a thread of its own, as there may be thousands of files. Each function changes rows
// and files, or raises with a text for the user and changes nothing.
struct TCorrection
{
    ImageDatabase database = GetCurrentDatabase();
    StoredFiles files = StoredFiles::Correct;
    std::stop_token stop = {};
    std::function<void(int percent)> onProgress = {};
    std::function<void()> onSaving = {}; // now it can't be stopped any more

    // The row must still be as it was before; only what differs is written into the files. Where the studies
    // are given that the user knows, sorted, there must be no others: the next unknown patient has the same
    // name.
    void ChangePatient(const TDBPatient& before, const TDBPatient& now,
        const std::optional<std::vector<int>>& studies = {}) const;
    void ChangeStudy(const TDBStudy& before, const TDBStudy& now) const;
    // A patient who is left without studies is deleted. When the target has a part of the same study, the two
    // become one.
    void MoveStudy(const TDBStudy& study, const TDBPatient& target) const;
    // Moves the study to the patient whom one of its images names, which was corrected elsewhere. Raises when
    // the study also has its patient's own examination (HasOwnExamination).
    void MoveStudy(const TDBStudy& study, const TDataset& image) const;
    // Adds a study to a patient, who may be new, too. Both records get their ids.
    void AddStudy(TDBPatient& patient, TDBStudy& study) const;

private:
    struct Task;
    void Run(const Task& task) const;
    void Run(const Task& task, std::list<TStudyJoin>& joins) const;
    void Move(const TDBStudy& study, const AttributeValues& changes,
        const std::function<int(const IConnection&)>& findTarget,
        const std::function<void(const IConnection&)>& check = {}) const;
    void EndIfStopped() const;
    void BeginToSave() const;
};

// Corrects a file that isn't stored, such as a picture on its way to a node.
void CorrectFile(const QString& fileName, const AttributeValues& changes);
// The same with what the row says of the patient.
void WritePatient(const TDBPatient& patient, const QString& fileName);

// Raises a text for the user when the row is gone.
TDBPatient LoadPatient(int id, const IConnection& connection);
// The rows of what the keys name; a study is looked up under its patient. Both raise EAbort without one.
TDBPatient FindPatient(const TImageKeys& keys);
TDBStudy FindStudy(const TImageKeys& keys);
// The same for a study that was opened a while ago: another workstation may have corrected whose it is since.
// Nothing when it isn't stored, or it isn't clear for whom.
std::optional<TDBStudy> FindOpenedStudy(const TImageKeys& keys, const IConnection& connection);
// A patient of that name and ID, whatever the case of letters, other than the one with the row.
bool IsPatientTaken(const QString& name, const QString& patientID, int exceptID);
// The name of the only other person who has the ID, however often it is spelt. Nothing when several share one,
// such as "0".
std::optional<QString> FindOwnerOfID(const QString& patientID, int exceptID);

// How many of the images are only on discs: there they keep what was wrong.
int CountOnDiscs(const TSqlFilter& images, const ImageDatabase& database);
// The stations that got images of these studies under the patient's name, and won't get them again by
// themselves when they are corrected now.
QStringList FindReceivers(const TSqlFilter& studies, const ImageDatabase& database);
// Whether a change reaches the stored files at all: an address doesn't.
bool ChangesFiles(const TDBPatient& before, const TDBPatient& now);
bool ChangesFiles(const TDBStudy& before, const TDBStudy& now);
