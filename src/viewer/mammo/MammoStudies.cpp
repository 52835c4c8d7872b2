/*
 * Picks the series to hang for each view from the two newest studies of a patient that have
 * mammograms. Each study is reduced to one series per view, with competing series compared by the
 * rank of their first images. The studies are then sorted by date and cut to two.
 */
#include "viewer/mammo/MammoStudies.h"

#include "data/container/PatientTree.h"
#include "foundation/dicom/Dataset.h"
#include "interfaces/DataItem.h"
#include "viewer/protocols/HangableStudies.h"

namespace {

// A spot, a magnification or a view that an implant is pushed aside for shows the breast only in part.
bool IsStandardView(const TDataset* header)
{
    const TSequence* codes = header ? header->GetSequence(tag::ViewCodeSequence) : nullptr;
    // The modifiers are nested in the first view code; without codes there are none, and the view
    // counts as standard.
    const TSequence* modifiers = codes && codes->GetCount() > 0
        ? codes->GetItem(0).GetSequence(tag::ViewModifierCodeSequence)
        : nullptr;
    return !modifiers || modifiers->GetCount() == 0;
}

// Of several images of one view, the one with the greatest rank is shown.
auto Rank(IImageItem& image)
{
    const TDataset* header = DatasetOf(&image);
    const auto text = [&](DicomTag tag) { return header ? header->GetString(tag).trimmed() : QString(); };
    const QString acquired = text(tag::AcquisitionDate) + text(tag::AcquisitionTime);
    // Compared from left to right, so a later criterion counts only when those before it are
    // equal; true beats false. Dates and times are compared as text, the content ones only if both
    // acquisition texts are empty.
    return std::tuple(image.GetStudyDate(), IsStandardView(header),
        text(tag::PresentationIntentType) != QLatin1String("FOR PROCESSING"),
        acquired.isEmpty() ? text(tag::ContentDate) + text(tag::ContentTime) : acquired,
        image.GetInstanceNumber());
}

MammoStudies::Views ViewsOf(const TStudy& study)
{
    MammoStudies::Views views;
    for (const auto& series : study.GetReadAccess()) {
        const auto image = FirstImage(*series);
        const int view = image ? image->GetMammoView() : 0;
        // With equal ranks the series found first stays.
        if (view > 0 && (!views[view] || ComesBefore(*image, *FirstImage(*views[view]))))
            views[view] = series;
    }
    return views;
}

}

bool ComesBefore(IImageItem& image, IImageItem& other)
{
    return Rank(image) > Rank(other);
}

MammoStudies CollectMammograms(const TPatient& patient)
{
    struct Study
    {
        QDateTime date;
        MammoStudies::Views views;
    };
    std::vector<Study> studies;
    for (const auto& study : patient.GetReadAccess())
        if (const auto views = ViewsOf(*study); std::ranges::any_of(views, [](const auto& s) { return !!s; }))
            studies.push_back({study->GetDateTime(), views});
    std::ranges::stable_sort(studies, std::greater(), &Study::date);
    // Pads with empty studies, so both indices below exist even for a patient without mammograms.
    studies.resize(2);
    return {studies[0].views, studies[1].views};
}
