#include "browser/retrieves/OpenCorrections.h"

#include "browser/BrowserTexts.h"
#include "data/container/DataContainer.h"
#include "data/items/FollowFile.h"
#include "data/items/UnsavedScans.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/correct/Corrections.h"
#include "database/correct/FileExchange.h"
#include "database/correct/HeaderCorrection.h"
#include "database/correct/StudyOwner.h"
#include "database/store/ImageRows.h"
#include "database/store/ShownImage.h"
#include "database/store/StoreChanges.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"
#include "foundation/identity/Namesakes.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/OfflineCache.h"
#include "frame/config/folders/Paths.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/FullPath.h"
#include "interfaces/MadePicture.h"
#include "interfaces/SourceFile.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"
#include "platform/MainThread.h"
#include "viewer/index/PicIndex.h"
#include "viewer/index/PicIndexForm.h"
#include "viewer/studies/ImageImport.h"
#include "viewer/views/ViewItem.h"

#include <QFileInfo>

#include <ranges>

namespace {

// Answers the file of the item when it was written anew since the item was made.
std::optional<QString> FindRewritten(IDataItem& item)
{
    FollowFile(item);
    const QString file = item.GetFileName();
    const auto* source = dynamic_cast<const ISourceFile*>(&item);
    if (source && !source->IsIntact())
        return QFileInfo::exists(file) ? std::optional(file) : std::nullopt;
    // Images on a share are read from a copy in the cache, which is compared instead.
    const auto path = item.GetFullPath();
    if (!path || !file.startsWith(GetApplication()->GetOfflineCacheDir()))
        return {};
    QString stored = path->GetFullImagePath();
    if (stored.startsWith(GetApplication()->GetOfflineCacheDir())) { // there was a copy already
        const ImageFile image = DatabaseOf(item).FileOf(path->GetFileName(), item.GetSOPInstanceUID());
        const auto original = GetPaths().FindFullPath(image, false);
        stored = original->IsResolved() ? original->GetFullImagePath() : ExpectedPath(image);
    }
    if (QFileInfo::exists(stored)) {
        QString copy = TOfflineCache::FindCopy(stored);
        if (copy.isEmpty())
            copy = GetOfflineCache().AddFile(stored);
        const bool isNew = !copy.isEmpty() && copy != file
            && HoldsImage(copy, item.GetSOPInstanceUID()); // all databases use the same names
        return isNew ? std::optional(copy) : std::nullopt;
    }
    const auto moved = GetPaths().FindMoved(stored, item.GetSOPInstanceUID());
    const QString now = moved->GetFullImagePath();
    if (now.isEmpty() || now.startsWith(GetApplication()->GetOfflineCacheDir())) // the share is gone
        return {};
    item.SetFileName(now);
    item.SetFullPath(moved);
    return now;
}

TDBPatient PatientIn(const IDataItem& item, const TDataset& data)
{
    TDBPatient patient;
    patient.patientName = item.GetPatientName();
    patient.patientID = item.GetPatientID();
    patient.birthDate = DateOfDicomText(data.GetString(tag::PatientBirthDate));
    patient.sex = (data.GetString(tag::PatientSex) + u' ').front();
    return patient;
}

// Corrects an image that isn't stored yet. Its file is this workstation's own, and nobody else corrects it.
std::shared_ptr<IDataItem> CorrectUnsaved(IDataItem& item, const TDBPatient& patient, IDataLoader& loader)
{
    FollowFile(item);
    if (!DatasetOf(&item) || !QFileInfo(item.GetFileName()).isFile())
        return nullptr;
    WritePatient(patient, item.GetFileName());
    auto now = loader.CreateDataItem(item.GetFileName());
    if (auto* source = dynamic_cast<ISourceFile*>(now.get()))
        source->Keep();
    return now;
}

// Of two examinations in one study, the images of one are corrected one by one, as they arrive. Whether the
// image still waits for that, when another one of its series was corrected.
bool IsStillToBeCorrected(IDataItem& item, IDataItem& corrected)
{
    const TDataset* data = DatasetOf(&item);
    const TDataset* now = DatasetOf(&corrected);
    if (GetPatientKey(item) == GetPatientKey(corrected) || !data || !now
        || HaveSameBegin(*data, *now) == false)
        return false;
    const auto row = TImageRows(GetConnection(DatabaseOf(item).file), *data).FindImage();
    return row && row->isSameImage;
}

bool HasOtherPatient(const CorrectedImage& image)
{
    return GetPatientKey(*image.now) != image.image->GetKeys().patient;
}

// Whether the former patient still has the study, as his worklist entry was used for somebody else: then what
// was made here stays his.
bool KeepsStudy(IDataItem& former, const TDataset& corrected)
{
    const TDataset* data = DatasetOf(&former);
    return data && AreTwoPersons(corrected, *data)
        && TImageRows(GetConnection(DatabaseOf(former).file), *data).FindStudy();
}

// Most studies weren't corrected: a look at each image would take too long. But one study may hold two
// examinations, of which only one was.
bool IsCorrected(const StudyOnDisplay& study)
{
    std::set<int> series;
    const auto isRewritten = [&](const std::shared_ptr<TInstance>& image) {
        return series.insert(image->GetKeys().series).second && FindRewritten(*image->GetDataItem());
    };
    if (std::ranges::any_of(study.stored, isRewritten))
        return true;
    series.clear();
    return std::ranges::any_of(study.stored | std::views::reverse, isRewritten);
}

// The date of birth that the study's row has got from an image that came later.
QDate FindStoredBirthDate(IDataItem& item)
{
    const IConnection connection = GetConnection(DatabaseOf(item).file);
    const TDataset* data = DatasetOf(&item);
    const auto row = data ? TImageRows(connection, *data).FindStudy() : std::nullopt;
    if (!row)
        return {};
    TDBStudy study;
    study.LoadByID(*row, connection);
    TDBPatient patient;
    patient.LoadByID(study.patientDBID, connection);
    return patient.birthDate;
}

// An animal without an ID stands among all those of its name that have no date of birth, until an image tells
// it.
std::vector<CorrectedImage> FollowBirthDate(const StudyOnDisplay& study)
{
    IDataItem& first = *study.stored.front()->GetDataItem();
    const PatientIdentity patient{.id = first.GetPatientID(), .name = first.GetPatientName()};
    if (!patient.id.trimmed().isEmpty()
        || study.stored.front()->GetKeys().patient != RememberPatient({patient, {}}, -1))
        return {};
    const int key = GetIDService().GetStudyKey(first.GetStudyInstanceUID());
    if (FindBirthDate(patient, key).isEmpty()) {
        const QDate birthDate = FindStoredBirthDate(first);
        if (!birthDate.isValid())
            return {};
        ReconsiderPatient(key);
        ExpectPatient({patient, DateToDicomDate(birthDate)}, key);
    }
    std::vector<CorrectedImage> images;
    for (const auto* const list : {&study.stored, &study.unsaved})
        for (const auto& image : *list)
            images.push_back({image, image->GetDataItem()});
    return images;
}

// As long as a study has no images in the database, its row tells whose the images are that were made for it.
std::vector<CorrectedImage> FollowRow(const StudyOnDisplay& study, IDataLoader& loader)
{
    std::vector<CorrectedImage> corrected;
    for (const auto& image : study.unsaved) {
        IDataItem& item = *image->GetDataItem();
        const QString file = DatabaseOfScan(item.GetFileName());
        const TDataset* data = DatasetOf(&item);
        if (file.isEmpty() || !data)
            continue;
        const auto moved = FindMovedStudy(*data, FindDatabase(file), GetConnection(file));
        if (!moved || moved->newer != Correction::First)
            continue;
        ReconsiderPatient(image->GetKeys().study);
        if (auto now = CorrectUnsaved(item, moved->patient, loader))
            corrected.push_back({image, std::move(now)});
    }
    return corrected;
}

std::vector<CorrectedImage> FindCorrections(
    const StudyOnDisplay& study, IDataLoader& loader, const std::stop_token& stop)
{
    if (study.stored.empty())
        return FollowRow(study, loader);
    if (!IsCorrected(study))
        return FollowBirthDate(study);
    // Waits for a correction that is under way.
    TFileExchange::UndoBeforeReading(DatabaseOf(*study.stored.front()->GetDataItem()).file);
    std::vector<CorrectedImage> corrected;
    std::vector<std::shared_ptr<TInstance>> others;
    QDateTime last;
    for (const auto& image : study.stored) {
        if (stop.stop_requested())
            return {};
        const auto file = FindRewritten(*image->GetDataItem());
        const CorrectedImage found{image, file ? loader.CreateDataItem(*file) : nullptr};
        if (!found.now || !HasOtherPatient(found))
            others.push_back(image);
        if (!found.now)
            continue;
        corrected.push_back(found);
        last = std::max(last, QFileInfo(*file).lastModified());
    }
    if (corrected.empty())
        return corrected;
    std::ranges::stable_partition(corrected, HasOtherPatient);
    IDataItem& first = *corrected.front().now;
    // As long as more go on coming, the screen stays as it is.
    constexpr qint64 kLongestPause = 5; // seconds
    if (last.secsTo(QDateTime::currentDateTime()) < kLongestPause
        && std::ranges::any_of(
            others, [&](const auto& image) { return IsStillToBeCorrected(*image->GetDataItem(), first); }))
        return {};
    const TDataset* data = DatasetOf(&first);
    ReconsiderPatient(GetIDService().GetStudyKey(first.GetStudyInstanceUID()));
    if (!data || !HasOtherPatient(corrected.front()))
        return corrected;
    if (KeepsStudy(*corrected.front().image->GetDataItem(), *data)) {
        for (CorrectedImage& image : corrected)
            image.isParted = true;
        return corrected;
    }
    for (const auto& image : study.unsaved)
        if (auto now = CorrectUnsaved(*image->GetDataItem(), PatientIn(first, *data), loader))
            corrected.push_back({image, std::move(now)});
    return corrected;
}

bool IsDeleted(IDataItem& item)
{
    FollowFile(item);
    const auto path = item.GetFullPath();
    const TDataset* data = DatasetOf(&item);
    return data && !QFileInfo::exists(path ? path->GetFullImagePath() : item.GetFileName())
        && !TImageRows(GetConnection(DatabaseOf(item).file), *data).FindImage();
}

template <class Action> void ForEachWindow(Action action)
{
    const auto windows = FindService<IViewerWindows>();
    for (int i = 0; windows && i < windows->GetCount(); ++i)
        action(*windows->GetWindow(i));
}

// Planes through the series of an area aren't among its images.
void NameMadePictures()
{
    ForEachWindow([](IViewerWindow& window) {
        for (int i = 0; i < window.GetSeriesGrid().GetSeriesAreaCount(); ++i) {
            const ISeriesArea& area = *window.GetSeriesGrid().GetSeriesArea(i);
            const auto connection = area.GetConnection();
            const auto series = connection ? connection->GetSeries() : nullptr;
            if (!series || series->GetCount() == 0)
                continue;
            for (const auto& view : area.GetViews())
                if (const auto picture = Supports<IMadePicture>(view->GetDataItem())) {
                    const ViewLock lock(*view);
                    picture->TakeNames(*series->Get(0)->GetDataItem());
                }
        }
    });
}

// Windows that list the thumbnails of the former patient follow his images.
void TurnTo(int patient, int former)
{
    const bool isGone = !GetDataContainer2().GetPatientsList().ContainsKey(former);
    const auto active = GetGUIManager()->GetActiveViewItem();
    const auto image = active ? active->GetDataItem() : nullptr; // it may have been closed just now
    const bool isActive = image && GetPatientKey(*image) == patient;
    ForEachWindow([&](const IViewerWindow& window) {
        TPicIndex* const index = FindPicIndex(window);
        if (index && index->GetPatientKey() == former && (isGone || isActive))
            index->SetPatient(patient);
    });
}

}

std::vector<StudyOnDisplay> FindStudiesOnDisplay()
{
    constexpr DataItemOptions kFromOutside = {DataItemOption::OpenedFile, DataItemOption::FromMedium};
    std::vector<StudyOnDisplay> studies;
    for (const auto& patient : GetDataContainer2().GetPatientsList().GetReadAccess())
        for (const auto& node : patient->GetReadAccess()) {
            StudyOnDisplay study;
            node->ForEachInstance([&](const std::shared_ptr<TInstance>& image) {
                const IDataItem& item = *image->GetDataItem();
                if (!(item.GetOptions() & kFromOutside))
                    (item.GetLoaded() ? study.stored : study.unsaved).push_back(image);
            });
            if (!study.stored.empty() || !study.unsaved.empty())
                studies.push_back(std::move(study));
        }
    return studies;
}

std::vector<CorrectedImage> FindCorrections(
    const std::vector<StudyOnDisplay>& studies, const std::stop_token& stop)
{
    std::vector<CorrectedImage> corrected;
    const auto container =
        RequireService<IDataContainer2>("IDataContainer2"); // held, as the program may end meanwhile
    for (const StudyOnDisplay& study : studies)
        try {
            std::ranges::move(
                FindCorrections(study, container->GetDataLoader(), stop), std::back_inserter(corrected));
        } catch (const std::exception& error) { // the next look may do better
            LogMessage(
                {}, QStringLiteral("Database"), QString::fromUtf8(error.what()), LogLevel::Information);
        }
    return corrected;
}

std::vector<StudyOnDisplay> FindDeleted(const std::vector<StudyOnDisplay>& studies)
{
    std::vector<StudyOnDisplay> deleted;
    std::ranges::copy_if(studies, std::back_inserter(deleted), [](const StudyOnDisplay& study) {
        return !study.stored.empty() && IsDeleted(*study.stored.front()->GetDataItem())
            && IsDeleted(*study.stored.back()->GetDataItem());
    });
    return deleted;
}

void ShowCorrections(const std::vector<CorrectedImage>& images)
{
    const auto import = FindService<IImageImport>();
    // An import works on unsaved images, so the next look corrects them.
    if (images.empty() || (import && import->IsBusy()))
        return;
    std::map<int, int> patients; // the key of each former patient with that of the new one
    bool isNews = false;         // a date of birth that became known changes no name
    for (const CorrectedImage& image : images)
        if (HasOtherPatient(image)) {
            patients[image.image->GetKeys().patient] = GetPatientKey(*image.now);
            isNews |= image.now != image.image->GetDataItem();
        }
    TakeCorrections(GetDataContainer2(), images);
    NameMadePictures();
    if (const auto windows = FindService<IViewerWindows>()) {
        windows->ResetAllWindowBuffers();
        windows->InvalidateAllWindows();
    }
    TellImagesChanged(); // lists and the windows of reports follow
    for (const auto& [former, now] : patients) {
        const TIDService& ids = GetIDService();
        TurnTo(now, former);
        if (!isNews)
            continue;
        const QString news =
            Text(text::CorrectedElsewhere)
                .arg(PatientToDisplayText(ids.GetPatient(now)), PatientToDisplayText(ids.GetPatient(former)));
        // Shown later, so that nobody here waits for the user.
        RunInMainThread([news] { ShowMessage(news, MessageKind::Warning); });
    }
}
