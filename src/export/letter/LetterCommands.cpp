/*
 * Makes the commands that put data of the active image, the comment of its series and pictures of
 * the selected images into the letter. They all share one TLetter, which lives as long as a
 * command still holds it. The commands for single values come from a table and differ only in tag,
 * caption and way of showing. Pictures take a longer way: they are saved as files in a temporary
 * folder during an export run, and the letter then gets the folder together with their names.
 */
#include "export/letter/LetterCommands.h"

#include "data/container/MeantImages.h"
#include "export/ExportProgress.h"
#include "export/ExportRun.h"
#include "export/ExportTexts.h"
#include "export/letter/Letter.h"
#include "export/pictures/ExportViews.h"
#include "export/pictures/SavePicture.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ExportProfiles.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/gui/PatientViews.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataBase.h"
#include "interfaces/DataItem.h"
#include "interfaces/Viewer.h"
#include "platform/TempFile.h"
#include "viewer/exchange/MakePicture.h"
#include "viewer/views/ViewItemCloner.h"

#include <QTemporaryDir>

namespace {

QString ValueOf(const CommandContext& context, DicomTag tag)
{
    // No dataset and no such value both give an empty text, by which isPossible turns the command
    // off.
    const TDataset* data = DatasetOf(context.view->GetDataItem().get());
    return data ? data->GetString(tag) : QString();
}

void AddSeriesComment(const CommandContext& context, TLetter& letter)
{
    const IDataItem& item = *context.view->GetDataItem();
    const QString comment = GetDataBase()->GetSeriesComment(
        {.patient = PatientIdentity{item.GetPatientID(), item.GetPatientName()},
            .studyInstanceUID = item.GetStudyInstanceUID(),
            .seriesInstanceUID = item.GetSeriesInstanceUID()});
    // The command has no isPossible that would look the comment up, so a missing one shows only
    // now, and the user is told.
    if (comment.isEmpty())
        return ShowMessage(Text(text::SeriesHasNoComment));
    letter.AddText(comment);
}

// Pictures show the whole image, no larger than the settings want it.
BitmapExportOptions GetOptions(const IViewItem& view)
{
    BitmapExportOptions options = ExportProfiles().WordImageExport.options;
    // The size that the profile's own options give is the starting point; width and height are
    // then replaced by the reduced ones.
    const QSize whole = GetPictureSize(view, options);
    const int longest = std::max(whole.width(), whole.height());
    const int limit = GUIConfig().MaxWordExportImageSize;
    // With a limit of 1000 an image of 4000 x 3000 gets the scale 0.25 and becomes 1000 x 750. A
    // limit of 0 means none, and smaller images are never enlarged.
    const double scale = limit > 0 && limit < longest ? double(limit) / longest : 1;
    // A very narrow image could round to nothing: 3000 x 1 with a limit of 1000 would have a
    // height of 0.
    options.width = std::max(qRound(whole.width() * scale), 1);
    options.height = std::max(qRound(whole.height() * scale), 1);
    return options;
}

void AddImages(TLetter& letter, IDataItem& active, QWidget* parent)
{
    constexpr int kMostPictures = 50;
    constexpr int kQuality = 95;
    PatientViews chosen = KeepViewsOfPatient(GetViewsOf(FindMeantImages(ImageScope::Selected)), active);
    // Views without an image go first, so that they neither count towards the limit nor appear in
    // the questions.
    std::erase_if(chosen.views, [](const auto& view) { return !view->GetImageItem(); });
    // The order keeps the user from being asked about nothing, and a refusal ends all before any
    // file is made.
    if (chosen.views.empty() || !ConfirmWithoutOthers(chosen) || !ConfirmFirst(chosen, kMostPictures))
        return;
    ExportedViews copies; // the windows may close meanwhile
    for (const auto& view : chosen.views)
        copies.push_back(TViewItemCloner::CloneViewItem(view));

    // The X's are replaced to make a new name. The folder is removed with its last owner: that is
    // the letter's job if there is one, otherwise this function, so a cancelled run leaves no
    // pictures behind.
    const auto folder = std::make_shared<QTemporaryDir>(GetTempPath() + QStringLiteral("Letter_XXXXXX"));
    QStringList pictures;
    TExportRun run;
    // Files are called 1.jpg, 2.jpg and so on in the order of the views, which is also their order
    // in the letter.
    const auto make = [&] {
        for (std::size_t i = 0; i < copies.size(); ++i) {
            const QString name = QStringLiteral("%1.jpg").arg(i + 1);
            const auto save = [&] {
                SaveJpeg(MakePicture(copies[i], GetOptions(*copies[i])), folder->filePath(name), kQuality);
                // Comes after the saving, so that a picture that failed isn't named. If the second
                // of three fails and the run goes on, the letter gets 1.jpg and 3.jpg.
                pictures << name;
            };
            if (!run.Do(name, save))
                return;
        }
    };
    // The steps work on variables of this function, and the list is read right after, so RunExport
    // must not return before they have ended.
    RunExport(run, int(copies.size()), make, parent);
    // After a cancel none go into the letter, not even those that were finished.
    if (!run.WasCancelled())
        letter.AddPictures(folder, pictures);
}

}

std::vector<Command> LetterCommands()
{
    struct Row
    {
        std::string_view guid;
        const char* name;
        text::Number caption;
        DicomTag tag;
        QString (*show)(const QString& value) = nullptr; // without it the value is shown as it is stored
    };
    // The function in the last column turns the stored form into a readable one: a birth date
    // stored as 19700131 goes through DicomDateToDisplayText, while a patient ID has no function
    // and is inserted unchanged.
    static constexpr Row kRows[] = {
        {"{3CD63883-A159-4854-943A-EA76C89A6AB4}", "actWordInsertPatientname", text::PatientName,
            tag::PatientName, NormalizeDicomPersonName},
        {"{411A7E31-4640-4BC5-917B-6253383B9DC6}", "actWordInsertPatientId", text::PatientID, tag::PatientID},
        {"{CE45DC64-37C1-41C7-9FAA-B35EED717C3A}", "actWordInsertDateOfBirth", text::Birthdate,
            tag::PatientBirthDate, DicomDateToDisplayText},
        {"{0FC15FCC-9323-4B02-A0BA-C0EE9177253D}", "actWordInsertStudyDescription", text::StudyDescription,
            tag::StudyDescription},
        {"{3F30A2C2-997A-40A0-827A-B46FB2458E43}", "actWordInsertSeriesDescription", text::SeriesDescription,
            tag::SeriesDescription},
    };
    // Jobs of all commands go through this one object and so keep their order in the letter.
    const auto letter = std::make_shared<TLetter>();
    std::vector<Command> commands;
    // The functions below capture by value, which copies the row and the pointer to the letter, so
    // they stay valid after this function has returned.
    for (const Row& row : kRows)
        commands.push_back({.guid = row.guid,
            .name = row.name,
            .category = "ImportExport",
            .caption = row.caption,
            .icon = "insert-text",
            .needs = CommandNeeds::Image,
            .run =
                [=](const CommandContext& context) {
                    // Read anew at each call, so the text belongs to the image that is active
                    // then.
                    const QString value = ValueOf(context, row.tag);
                    letter->AddText(row.show ? row.show(value) : value);
                },
            .isPossible =
                [=](const CommandContext& context) { return !ValueOf(context, row.tag).isEmpty(); }});
    commands.push_back({.guid = "{E9C970E9-A010-4D4F-8EB9-84B7BEA666FB}",
        .name = "actWordInsertSeriesComment",
        .category = "ImportExport",
        .caption = text::SeriesComment,
        .icon = "insert-text",
        .needs = CommandNeeds::StoredStudy,
        .run = [=](const CommandContext& context) { AddSeriesComment(context, *letter); }});
    // Needs only an active image. Its item tells AddImages which patient is meant, while the
    // pictures come from the selected images.
    commands.push_back({.guid = "{3FCA9258-125E-4337-AD5B-11183A5DD6F9}",
        .name = "actAcceptImageData",
        .category = "ImportExport",
        .caption = text::UseImagesInReport,
        .icon = "insert-image",
        .needs = CommandNeeds::Image,
        .run = [=](const CommandContext& context) {
            AddImages(*letter, *context.view->GetDataItem(), context.window.GetWidget());
        }});
    return commands;
}
