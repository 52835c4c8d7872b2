/*
 * Takes a series, one patient or all patients out of the data container. Each way asks MayGo about
 * the images concerned and then runs its removal through Close, which puts the current study back
 * and releases the cached buffers. Loading is refused or stopped before anything is removed, so
 * that late images don't fill the container again.
 */
#include "viewer/studies/CloseStudies.h"

#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "frame/services/ServiceAccessors.h"
#include "viewer/studies/UnsavedImages.h"

#include <QGuiApplication>

namespace {

template <class Node> std::vector<std::shared_ptr<TInstance>> ImagesOf(const Node& node)
{
    std::vector<std::shared_ptr<TInstance>> images;
    node.ForEachInstance([&](const std::shared_ptr<TInstance>& image) { images.push_back(image); });
    return images;
}

// False when it was corrected or deleted meanwhile.
bool IsStillStored(const TDicomIdfrs& study)
{
    const auto database = FindService<IDataBase>();
    try {
        return !database
            || database->StudyExists(
                {.patient = study.GetPatient(), .studyInstanceUID = study.GetStudyInstanceUID()});
    } catch (const Exception&) {
        return true; // without an answer the study counts as stored
    }
}

// The study that the user acquires images for stays open, be it empty.
void KeepCurrentStudy(IDataContainer2& container)
{
    const NodeKeys current{
        .patient = container.GetCurrentPatientKey(), .study = container.GetCurrentStudyKey()};
    // A negative key means that there is no current patient or study to keep.
    if (current.patient < 0 || current.study < 0)
        return;
    // The removal may have taken the current study along, so this has to come after it. A study
    // that the database no longer has isn't brought back under its old identifiers.
    if (const TDicomIdfrs study = IdentifiersOf(current); IsStillStored(study))
        container.GetOrAddStudy(study);
}

template <class Remove> void Close(Remove remove)
{
    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    // The cursor is restored when the removal throws, too.
    const auto end = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
    IDataContainer2& container = GetDataContainer2();
    remove(container);
    KeepCurrentStudy(container);
    GetBufferAllocator()->ReleaseCachedBuffers();
}

}

void CloseSeries(const std::shared_ptr<TSeries>& series, QWidget* parent)
{
    if (!series || !MayGo([&] { return ImagesOf(*series); }, parent))
        return;
    Close([&](IDataContainer2& container) {
        GetLoadActions().Refuse(series->GetKeys());
        container.RemoveSeries(series);
    });
}

void ClosePatient(int patientKey, QWidget* parent)
{
    const auto patient = GetDataContainer2().GetPatientsList().Find(patientKey);
    if (!patient || !MayGo([&] { return ImagesOf(*patient); }, parent))
        return;
    Close([&](IDataContainer2& container) {
        GetLoadActions().Refuse({.patient = patientKey});
        container.RemovePatient(patient->GetIdentifiers());
    });
}

void CloseAllPatients(QWidget* parent)
{
    if (!MayGo([] { return ImagesOf(GetDataContainer2().GetPatientsList()); }, parent))
        return;
    Close([](IDataContainer2& container) {
        // Clearing the list alone wouldn't be enough: a request holds its action and reads the
        // stopped flag there, as LayOutForRequest does.
        for (const auto& action : GetLoadActions().GetAll())
            action->SetStopped(true);
        GetLoadActions().Clear();
        container.GetDataLoader().CancelAll();
        for (const auto& patient : container.GetPatientsList().GetReadAccess())
            container.RemovePatient(patient->GetIdentifiers());
    });
}
