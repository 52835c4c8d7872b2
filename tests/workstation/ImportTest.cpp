// Images, pictures and folders on their way into the image database.

#include "acquisition/run/Scanner.h"
#include "data/DataTexts.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/OpenFiles.h"
#include "data/container/SeriesConnection.h"
#include "data/items/UnsavedScans.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "database/correct/Corrections.h"
#include "database/records/DBStudy.h"
#include "database/records/Stations.h"
#include "database/store/FoundImages.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/SideMarker.h"
#include "filters/transform/TransformationFilter.h"
#include "filters/transform/TransformationSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/dicom/ExposureValues.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/exchange/ScanConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/gui/DateField.h"
#include "frame/services/ServiceAccessors.h"
#include "import/AskedValues.h"
#include "import/DicomConversion.h"
#include "import/DirectoryJob.h"
#include "import/ImageImport.h"
#include "interfaces/DataBase.h"
#include "network/Provider.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"
#include "viewer/grid/SeriesDrop.h"
#include "viewer/studies/CloseStudies.h"
#include "viewer/studies/ImageImport.h"
#include "viewer/views/CompanionFiles.h"
#include "viewer/window/ViewerWindows.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QPushButton>
#include <QTest>
#include <QTimer>
#include <QUrl>

#include <gtest/gtest.h>

namespace {

// Drives the whole workstation through the import of images. A test writes DICOM files to a
// temporary folder, opens them as unsaved instances, changes their views by drawing, windowing or
// turning, and hands them to the importer. It then reads the stored file back with a new view or
// as plain DICOM and compares. The database, the data container and the settings are shared with
// the running program, so the destructor removes patient 7 and whatever is still unsaved. A test
// that adds another patient, or renames this one, has to clean that up itself before the
// destructor runs.
class Import : public testing::Test
{
protected:
    Import()
    {
        // The members have been constructed by now, so the main form exists, but none of the steps
        // has been started. The variable has to be set before Start so that the steps see the
        // temporary folder.
        qputenv("XDG_RUNTIME_DIR", m_folder.path().toUtf8());
        m_steps.Start();
    }
    ~Import() override
    {
        // The body of a destructor runs before the members go, so the services and the temporary
        // files are still there for this. The patient is found by number and name together, which
        // is why a test that changes the name has to change it back.
        GetDataBase()->DeletePatient({.patient = {{"7", "Doe^Jane"}}}, true);
        for (const auto& image : GetDataContainer2().GetUnsavedInstances())
            GetDataContainer2().RemoveDataItem(image->GetDataItem());
        GetLoadActions().Clear();
    }

    // A radiograph, or a colour ultrasound.
    QString MakeImage(const QString& name, const QString& uid, bool isColour = false) const
    {
        // Large enough for the coordinates that the tests draw at, up to 800, and the tests render
        // it into a smaller bitmap of 512 by 512.
        constexpr int kSize = 1024;
        TDicomObject image;
        // A real file serves as the base: whatever isn't set below keeps the value of the sample.
        // The pixel data is replaced as a whole further down, since size and depth change.
        image.LoadFromFile(PydicomFile("MR_small.dcm"), {.loadPixelData = true});
        TDataset& data = image.Data();
        data.SetString(tag::PatientName, "Doe^Jane");
        data.SetString(tag::PatientID, "7");
        // All images share this study. Radiographs and ultrasounds get a series each, so two
        // radiographs made by one test belong to the same series and differ only in their instance
        // UID.
        data.SetString(tag::StudyInstanceUID, "7.1");
        data.SetString(tag::StudyTime, "094512.345678");
        data.SetString(tag::SeriesInstanceUID, isColour ? "7.1.2" : "7.1.1");
        data.SetString(tag::SOPInstanceUID, uid);
        data.SetString(tag::Modality, isColour ? "US" : "CR");
        data.SetString(tag::PhotometricInterpretation, isColour ? "RGB" : "MONOCHROME2");
        data.SetInt(tag::SamplesPerPixel, isColour ? 3 : 1);
        // A radiograph uses 12 of 16 bits, so its values run from 0 to 4095 and the highest bit is
        // 11. Colour has three samples of 8 bits, all of them used.
        data.SetInt(tag::BitsAllocated, isColour ? 8 : 16);
        data.SetInt(tag::BitsStored, isColour ? 8 : 12);
        data.SetInt(tag::HighBit, isColour ? 7 : 11);
        data.SetInt(tag::PixelRepresentation, 0);
        data.SetInt(tag::Rows, kSize);
        data.SetInt(tag::Columns, kSize);
        data.SetString(tag::PixelSpacing, "0.5\\0.5");
        data.SetString(tag::WindowCenter, "2000");
        data.SetString(tag::WindowWidth, "4000");
        // Three bytes a pixel for colour, otherwise two: 3145728 or 2097152 bytes. The length has
        // to agree with the rows, columns, samples and bits set above.
        QByteArray pixels(kSize * kSize * (isColour ? 3 : 2), '\0');
        // Colour rises slowly from 0 to 241 (3145727 / 13000), so no byte overflows. In a
        // radiograph the low byte, which comes first, is 0 and the high byte is the row divided by
        // 64, 0 to 15. Row 640 gives 10, so the pixel is 2560; the highest value, 3840, still fits
        // into 12 bits and into the window of 0 to 4000. The bands run across the image, so a
        // quarter turn can be seen.
        for (qsizetype i = 0; i < pixels.size(); ++i)
            pixels[i] = isColour ? char(i / 13000) : i % 2 ? char(i / 2 / kSize / 64) : char(0);
        data.Put(TElement::CreateFromData(tag::PixelData, pixels, isColour ? VR::OB : VR::OW));
        const QString file = m_folder.filePath(name);
        image.SaveToFile(file);
        return file;
    }
    static std::shared_ptr<IDataItem> Open(const QString& file)
    {
        // Opening goes on after the call returns. The item is therefore looked up by its file name
        // among the unsaved instances, and the wait ends only when no load action is left either.
        // After a timeout the test is marked as failed and the answer may be null.
        OpenFiles({file});
        std::shared_ptr<IDataItem> item;
        EXPECT_TRUE(WaitFor([&] {
            for (const auto& image : GetDataContainer2().GetUnsavedInstances())
                if (image->GetDataItem()->GetFileName() == file)
                    item = image->GetDataItem();
            return item && GetLoadActions().GetAll().empty();
        }));
        return item;
    }
    // Answers the stored file, or what went wrong.
    static QString Store(const std::shared_ptr<IDataItem>& item, const std::function<void()>& meanwhile = {})
    {
        // The result, the flag and the importer are declared before the thread. The thread is thus
        // destroyed, and so joined, first, and what it refers to outlives it.
        QString result;
        std::atomic<bool> isDone = false;
        const auto importer = RequireService<IImageImport>("IImageImport")->CreateImporter();
        // The import runs beside the waiting thread, as questions to the user and changes to the
        // views have to be handled there meanwhile.
        const std::jthread thread([&] {
            try {
                result = importer->Import(item);
            } catch (const std::exception& error) {
                // The reason comes back in place of a path. Callers tell the two apart with
                // QFile::exists, or compare with the text they expect.
                result = QString::fromUtf8(error.what());
            }
            // Set last, after success and failure alike, so that whoever sees the flag also sees
            // the finished result.
            isDone = true;
        });
        // The callback is run at each look, in the calling thread and while the import is under
        // way. It may thus be called many times, or not at the moment a test hopes for, and must
        // check for itself whether it is time to act.
        EXPECT_TRUE(WaitFor([&] {
            if (meanwhile)
                meanwhile();
            return isDone.load();
        }));
        return result;
    }
    static std::shared_ptr<IViewItem> MakeView(const std::shared_ptr<IDataItem>& item)
    {
        // A view made anew for the item, apart from the one that the user has on the screen. Tests
        // use it to see what a stored file brings along by itself.
        const auto view = CreateViewItem(item);
        view->LoadState();
        return view;
    }
    static QImage Show(IViewItem& view)
    {
        // The size is fixed, so that pictures from different views can be compared pixel by pixel.
        const auto target = GetBufferAllocator()->AllocBitmapBuffer(512, 512);
        view.SetStateLoaded(false);
        EXPECT_EQ(view.FilterInto(*target, true), RenderResult::Done);
        // A deep copy, because the buffer goes out of scope here while the picture is kept for a
        // later comparison.
        return target->GetImage().copy();
    }
    // How many of 1000 pixels differ clearly.
    static int Difference(const QImage& a, const QImage& b)
    {
        // Each pixel whose green differs by more than 24 of 255 adds one, which lets small
        // differences of rendering pass. Of the 262144 pixels of a shown picture up to 1572 may
        // differ for an answer of 5, since 1572000 / 262144 is rounded down. Pictures of unequal
        // size answer 1000, as if everything differed.
        int count = 0;
        for (int y = 0; y < a.height(); ++y)
            for (int x = 0; x < a.width(); ++x)
                count += std::abs(qGreen(a.pixel(x, y)) - qGreen(b.pixel(x, y))) > 24;
        return a.size() == b.size() ? 1000 * count / (a.width() * a.height()) : 1000;
    }
    static void Draw(const IViewItem& view, const std::vector<Graphic>& graphics)
    {
        // The list is replaced, not extended: a second call takes away what the first one drew. A
        // test that wants two graphics has to pass both at once.
        EditValues(
            *FindMeasurements(view), nullptr, [&](MeasurementValues& values) { values.graphics = graphics; });
    }
    static QByteArray Read(const QString& name)
    {
        QFile file(name);
        // A file that can't be opened reads as empty, so a test that compares contents should
        // first make sure that the file exists.
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }

    // Declared first and so destroyed last: the files stay until the steps and the main form are
    // gone.
    QTemporaryDir m_folder;

private:
    TMainForm m_mainForm;
    // The steps are made from the main form, so it has to be declared before them.
    StepList m_steps = WorkstationSteps(m_mainForm);
};

}

TEST_F(Import, UnsavedImagesLookTheSameAfterwards)
{
    ScanConfig().HeaderModifierField = 0; // nobody is asked
    const struct
    {
        const char* name;
        const char* uid;
        bool isColour = false;
        DataItemOptions options = {};
    } kImages[] = {{"radiograph", "7.1.1.1"}, {"scan", "7.1.1.2", false, DataItemOption::Scanned},
        {"ultrasound", "7.1.2.1", true}};
    // Each kind takes the same way: open, change, render, store, open the stored file anew and
    // render again. The two renderings have to agree although the settings that lead to them may
    // not.
    for (const auto& [name, uid, isColour, options] : kImages) {
        SCOPED_TRACE(name);
        const QString file = MakeImage(name, uid, isColour);
        const QByteArray before = Read(file);
        const auto item = Open(file);
        // Added to the options that the item got when it was opened, so that none of those is
        // lost.
        item->SetOptions(item->GetOptions() | options);
        // Open waits for the item only. The view comes into being separately, and there is nothing
        // to draw on before.
        ASSERT_TRUE(
            WaitFor([&] { return FindViewItemBySOPInstanceUID(item->GetSOPInstanceUID()) != nullptr; }));
        const auto view = FindViewItemBySOPInstanceUID(item->GetSOPInstanceUID());
        std::vector<Graphic> graphics{{.kind = FindGraphicKind("TKVUDistance"),
            .points = {{160, 240}, {800, 360}},
            .label = QPointF(500, 600)}};
        // A radiograph gets a side marker, another window and a turn as well. The ultrasound has
        // only the distance, so it shows that drawings alone survive in a colour image.
        if (!isColour) {
            graphics.push_back({.kind = SideMarkerKind(),
                .points = {{120, 800}},
                .details = SideMarkerDetails(SideMarker::Left)});
            EditValues(
                *std::dynamic_pointer_cast<TWindowLevelFS>(view->FindFilterSetting(filterid::WindowLevel)),
                nullptr, [](WindowLevelValues& values) { values.dynamic = 0.7; });
            EditValues(*std::dynamic_pointer_cast<TLTransformationFS>(
                           view->FindFilterSetting(filterid::Transformation)),
                nullptr, [](TransformationValues& values) { values.orientation = Orientation(1); });
        }
        Draw(*view, graphics);
        // Rendered before storing, as a reference that no later change to the view can touch.
        const QImage shown = Show(*view);

        const QString stored = Store(item);
        ASSERT_TRUE(QFile::exists(stored)) << stored.toStdString();
        EXPECT_EQ(Read(file), before) << "the user's own file";
        // Loaded from the stored file, so that nothing can come from the view that is still open.
        const auto again = MakeView(GetDataContainer2().GetDataLoader().CreateDataItem(stored));
        EXPECT_LE(Difference(Show(*again), shown), 5);
        // A radiograph went in with two graphics, the distance and the marker, and only one comes
        // back as a graphic. With the orientation back at its default and the picture looking as
        // before, the turn must now be in the pixels themselves.
        EXPECT_EQ(FindMeasurements(*again)->GetValues().graphics.size(), 1u)
            << "a distance that can be changed";
        EXPECT_EQ(
            std::dynamic_pointer_cast<TLTransformationFS>(again->FindFilterSetting(filterid::Transformation))
                ->GetValues()
                .orientation,
            Orientation())
            << "the letter would lie";
    }
}

// What the program chose to show it is no change, and who gave the file may have tidied up.
TEST_F(Import, AFileThatWasOnlyLookedAtIsStoredAsItCame)
{
    const QString file = MakeImage("cr.dcm", "7.1.1.1");
    TDicomObject plain;
    plain.LoadFromFile(file, {.loadPixelData = true});
    // Without a window in the header the program has to choose one itself. That is the change
    // which must not count as one of the user's.
    plain.Data().Remove(tag::WindowCenter);
    plain.Data().Remove(tag::WindowWidth);
    plain.SaveToFile(file);
    // Read after the window was removed, so these are the bytes that the stored file has to match.
    const QByteArray before = Read(file);

    const auto item = Open(file);
    // The chosen window appears among the overrides of the item. Waiting for it makes sure that
    // there is something which could wrongly end up in the file.
    ASSERT_TRUE(WaitFor([&] { return OverridesOf(*item).Find(tag::WindowWidth) != nullptr; }))
        << "it is on the screen";
    ASSERT_TRUE(QFile::remove(file));
    const auto image = Supports<IImageItem>(item);
    // The file is gone, and now the pixels are dropped and loaded again. That can only work if the
    // item doesn't depend on the path it was opened from.
    image->ClearBufferIntf(0); // memory is short
    image->LoadBuffer(0);
    EXPECT_TRUE(image->GetImageBuffer(0));

    const QString stored = Store(item);
    ASSERT_TRUE(QFile::exists(stored)) << stored.toStdString();
    // Byte for byte, which also rules out that the file was merely read and written again with
    // another encoding of the same values.
    EXPECT_EQ(Read(stored), before);
    // The image lies alone in its folder: neither a companion with settings nor a left-over of the
    // storing is beside it.
    EXPECT_EQ(QFileInfo(stored).dir().entryList(QDir::Files), QStringList(QFileInfo(stored).fileName()));
}

TEST_F(Import, ImagesThatTheUserHasPagedPastKeepDrawingsAndWindow)
{
    const QStringList files{MakeImage("1.dcm", "7.1.1.1"), MakeImage("2.dcm", "7.1.1.2")};
    const auto first = Open(files[0]);
    const auto second = Open(files[1]);
    ASSERT_TRUE(WaitFor([&] { return FindView(*second) != nullptr; }));
    IViewPort* const viewPort = GetGUIManager()->GetActiveSeriesArea()->GetViewPort(0);
    // Which of the two is on the screen isn't taken for granted. The test needs the other one,
    // whose view exists but isn't in the viewport.
    const auto hidden = viewPort->GetViewItem()->GetDataItem() == first ? second : first;
    Draw(*FindView(*hidden), {{.kind = FindGraphicKind("TKVUDistance"), .points = {{40, 60}, {200, 90}}}});
    // The file says 4000, so 700 can only come from this edit.
    EditValues(*std::dynamic_pointer_cast<TWindowLevelFS>(
                   FindView(*hidden)->FindFilterSetting(filterid::WindowLevel)),
        nullptr, [](WindowLevelValues& values) { values.window = 700; });

    const QString stored = Store(hidden);
    ASSERT_TRUE(QFile::exists(stored)) << stored.toStdString();
    const auto again = MakeView(GetDataContainer2().GetDataLoader().CreateDataItem(stored));
    EXPECT_EQ(FindMeasurements(*again)->GetValues().graphics.size(), 1u);
    TDicomObject image;
    image.LoadFromFile(stored);
    // Drawings are read back through a view, but the window has to be in the header itself, where
    // programs that don't know the companions of this one look for it.
    EXPECT_EQ(image.Data().GetFloat(tag::WindowWidth), 700) << "for other workstations";
}

TEST_F(Import, TurnedImagesThatAreStoredOneByOneStayTogether)
{
    QStringList series;
    // Both files are made before the loop begins, but the second is opened only after the first
    // has been stored. The importer therefore has to remember, or find again, the series it gave
    // to the first.
    for (const auto& file : {MakeImage("1.dcm", "7.1.1.1"), MakeImage("2.dcm", "7.1.1.2")}) {
        const auto item = Open(file);
        ASSERT_TRUE(WaitFor([&] { return FindView(*item) != nullptr; }));
        EditValues(*std::dynamic_pointer_cast<TLTransformationFS>(
                       FindView(*item)->FindFilterSetting(filterid::Transformation)),
            nullptr, [](TransformationValues& values) { values.orientation = Orientation(1); });
        TDicomObject stored;
        stored.LoadFromFile(Store(item));
        series << stored.Data().GetString(tag::SeriesInstanceUID);
    }
    // A turned image leaves its old series, and the second has to follow into the same new one
    // instead of getting a third.
    EXPECT_NE(series[0], QLatin1String("7.1.1"));
    EXPECT_EQ(series[1], series[0]);
}

TEST_F(Import, AStoredImageTakesOnlyWhatItLacks)
{
    const QString file = MakeImage("cr.dcm", "7.1.1.1");
    // Stored straight from the loader, without a view, so the stored image has no drawings yet.
    ASSERT_TRUE(QFile::exists(Store(GetDataContainer2().GetDataLoader().CreateDataItem(file))));

    const auto item = Open(file);
    ASSERT_TRUE(WaitFor([&] { return FindViewItemBySOPInstanceUID("7.1.1.1") != nullptr; }));
    const auto view = FindViewItemBySOPInstanceUID("7.1.1.1");
    // The stored image lacks graphics, so these can be added to it. The same item then counts as
    // stored, and storing it once more answers the same file.
    Draw(*view, {{.kind = FindGraphicKind("TKVUDistance"), .points = {{40, 60}, {200, 90}}}});
    const QString stored = Store(item);
    ASSERT_TRUE(QFile::exists(stored)) << stored.toStdString();
    const auto again = MakeView(GetDataContainer2().GetDataLoader().CreateDataItem(stored));
    EXPECT_EQ(FindMeasurements(*again)->GetValues().graphics.size(), 1u);
    EXPECT_EQ(Store(item), stored) << "nothing is new";

    // Now both sides have a distance and they differ. The import has to refuse with a reason,
    // because it would either lose this one or overwrite the stored one.
    Draw(*view, {{.kind = FindGraphicKind("TKVUDistance"), .points = {{0, 0}, {9, 9}}}});
    EXPECT_FALSE(QFile::exists(Store(item))) << "the new distance would be lost";
    // Drawn as stored again, so that the comment below is the only difference and the only
    // possible cause of the refusal.
    Draw(*view, {{.kind = FindGraphicKind("TKVUDistance"), .points = {{40, 60}, {200, 90}}}});
    OverridesOf(*item).SetString(tag::ImageComments, "fracture");
    EXPECT_FALSE(QFile::exists(Store(item))) << "so would the comment";
}

TEST_F(Import, WhatIsDrawnWhileAnImageIsStoredIsStoredToo)
{
    const QDir pictures(GetApplication()->GetPicDir());
    std::size_t count = 0;
    // Now and then it is drawn only after the last look, and comes beside the file later.
    for (int tries = 1; count == 0 && tries <= 5; ++tries) {
        // A new instance for each try, so that no try meets an image that an earlier one has left
        // open.
        const QString uid = QStringLiteral("7.1.1.%1").arg(tries);
        const auto item = Open(MakeImage("cr.dcm", uid));
        ASSERT_TRUE(WaitFor([&] { return FindViewItemBySOPInstanceUID(uid) != nullptr; }));
        const auto view = FindViewItemBySOPInstanceUID(uid);
        bool isDrawn = false;
        // Draws once, as soon as there is a sign that storing has begun: an unfinished file among
        // the pictures, or the study in the database. Drawing earlier would prove nothing, as the
        // graphic would be there from the start.
        const QString stored = Store(item, [&] {
            const bool isBeingStored = !pictures.entryList({"Unfinished-*"}, QDir::Files).isEmpty()
                || GetDataBase()->StudyExists({.studyInstanceUID = "7.1"});
            if (isDrawn || !isBeingStored)
                return;
            isDrawn = true;
            Draw(*view, {{.kind = FindGraphicKind("TKVUDistance"), .points = {{40, 60}, {200, 90}}}});
        });
        // Every try has to draw in time and to store the image; only whether the graphic is in it
        // at once may vary between tries.
        ASSERT_TRUE(isDrawn && QFile::exists(stored)) << stored.toStdString();
        const auto again = MakeView(GetDataContainer2().GetDataLoader().CreateDataItem(stored));
        count = FindMeasurements(*again)->GetValues().graphics.size();
        // The study is one of the two signs of storing. If it stayed, the next try would draw at
        // once, before its own import had begun.
        GetDataBase()->DeleteStudy({.studyInstanceUID = "7.1"}, true);
    }
    EXPECT_EQ(count, 1u);
}

TEST_F(Import, APictureFollowsAPatientWhoWasCorrectedWhileItWasOpen)
{
    // Brings the patient into the database, so that there is someone to correct while the second
    // picture is open.
    ASSERT_TRUE(QFile::exists(Store(Open(MakeImage("cr.dcm", "7.1.1.1")))));
    const auto picture = Open(MakeImage("photo.dcm", "7.1.1.2"));
    picture->SetOptions(DataItemOption::TemporaryCopy);
    const TDBPatient before = FindPatient({.studyInstanceUID = "7.1"});
    TDBPatient now = before;
    now.patientName = "Döe^Jane";
    // Only the database learns the new name. The header of the open picture still has the old one,
    // and the import has to notice that it means the same patient.
    TCorrection{.files = StoredFiles::Leave}.ChangePatient(before, now);
    // Runs at the end of the test, before the fixture deletes the patient under the old name.
    const auto back =
        qScopeGuard([&] { TCorrection{.files = StoredFiles::Leave}.ChangePatient(now, before); });

    TDicomObject stored;
    stored.LoadFromFile(Store(picture));
    EXPECT_EQ(stored.Data().GetString(tag::PatientName), now.patientName);
    // If the picture had been stored under the name in its header, the old patient would exist
    // again beside the corrected one.
    EXPECT_FALSE(TDBPatient::Exists(before.patientName, before.patientID)) << "a second patient";
}

TEST_F(Import, FoldersAndTheLikeComeWithAdvice)
{
    // There is no study.ZIP in the folder, so its name alone has to lead to the advice, in
    // capitals too.
    const std::pair<QString, text::Number> cases[] = {{m_folder.path(), text::FolderNotOpened},
        {m_folder.filePath("study.ZIP"), text::PackedFolderNotOpened},
        {PydicomFile("dicomdirtests/DICOMDIR"), text::DicomDirNotOpened}};
    for (const auto& [file, advice] : cases) {
        // Made anew for each case, so that the first text is the one for this file.
        const TMessageAnswers user;
        RequireService<IImageImport>("IImageImport")->Open({file}, *GetViewerWindows()->GetWindow(0));
        EXPECT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); }));
        // QDir is used just to cut off the last part of the path: it gives "study.ZIP" or
        // "DICOMDIR" for files as it does for folders.
        EXPECT_TRUE(user.Texts().value(0).contains(Text(advice).arg(QDir(file).dirName())))
            << file.toStdString();
    }
}

// The user's own files may have gone by then.
TEST_F(Import, PicturesThatWerentStoredComeBackAfterAKill)
{
    ASSERT_TRUE(QFile::exists(Store(Open(MakeImage("cr.dcm", "7.1.1.1")))));
    const QStringList photos{m_folder.filePath("1.jpg"), m_folder.filePath("pages.tif")};
    QImage photo(40, 30, QImage::Format_Grayscale8);
    photo.fill(Qt::darkRed);
    ASSERT_TRUE(photo.save(photos.first()));
    // A file with two equal pages, the page itself and one appended copy. QImage writes single
    // pictures, hence the detour through Python.
    RunPython("import sys; from PIL import Image; page = Image.new('L', (40, 30))\n"
              "page.save(sys.argv[1], save_all=True, append_images=[page])",
        {photos.last()});
    // Filters the unsaved instances by file name, since other images may be open as well.
    const auto findPictures = [] {
        auto images = GetDataContainer2().GetUnsavedInstances();
        std::erase_if(
            images, [](const auto& image) { return !IsUnsavedScan(image->GetDataItem()->GetFileName()); });
        return images;
    };
    // The stored image has to be in a viewport before the pictures are opened, as an owner of its
    // view shows.
    ASSERT_TRUE(WaitFor([] {
        const auto view = FindViewItemBySOPInstanceUID("7.1.1.1");
        return view && view->GetOwner();
    }));
    const TMessageAnswers user{Answer::Yes, Answer::Yes};
    RequireService<IImageImport>("IImageImport")->Open(photos, *GetViewerWindows()->GetWindow(0));
    // Two pictures come from three pages: the photo and one page of the other file. The second
    // message has to name the file with more pages.
    ASSERT_TRUE(WaitFor([&] { return findPictures().size() == 2; })) << user.Texts().join('\n').toStdString();
    ASSERT_TRUE(WaitFor([&] { return user.Texts().size() == 2; })) << "one has a second page";
    EXPECT_TRUE(user.Texts()[1].contains("pages.tif")) << user.Texts()[1].toStdString();

    // The order of the pictures isn't fixed, so the name of the one with the drawing is remembered
    // for later.
    const QString drawn = QFileInfo(findPictures().front()->GetDataItem()->GetFileName()).fileName();
    ASSERT_TRUE(WaitFor([&] { return FindView(*findPictures().front()) != nullptr; }));
    Draw(*FindView(*findPictures().front()),
        {{.kind = FindGraphicKind("TKVUDistance"), .points = {{4, 6}, {20, 9}}}});
    // The drawing has to be on disk before the files are copied below, as only files survive a
    // kill.
    FindService<TCompanionFiles>()->Flush();

    // Takes the place of the folder that a killed program leaves behind. The files are copied
    // there, and the pictures are then given up in the usual way, which deletes the originals.
    const QDir killed(GetApplication()->GetTempDir() + "Scans-killed");
    ASSERT_TRUE(killed.mkpath("."));
    for (const auto& picture : findPictures()) {
        const QFileInfo file(picture->GetDataItem()->GetFileName());
        EXPECT_EQ(DatabaseOfScan(file.filePath()), GetApplication()->GetDatabaseFile());
        // Copied before the picture is removed, because its file goes with it. If both pictures
        // lie in one folder the second round finds the copies there already, and QFile::copy
        // doesn't overwrite them.
        for (const QFileInfo& left : file.dir().entryInfoList({"*.~dcm", "*.txt"}))
            QFile::copy(left.filePath(), killed.filePath(left.fileName()));
        GetDataContainer2().RemoveDataItem(picture->GetDataItem());
        EXPECT_FALSE(QFile::exists(file.filePath())) << "given up by the user";
    }
    // Of the two images the one with the drawing keeps its name; the other is renamed and plays
    // the part of a scan.
    QStringList left = killed.entryList({"SCAN*"});
    ASSERT_TRUE(left.removeOne(drawn));
    const QString ofAnother = killed.filePath("SCAN1.~dcm"); // of a scanner
    ASSERT_TRUE(QFile::rename(killed.filePath(left.first()), ofAnother));
    // The companion of SCAN1.~dcm has the same name with a P in front instead of the S. It is
    // written by hand with a window of 99, a value that can be recognised afterwards.
    QFile window(killed.filePath("PCAN1.~dcm"));
    ASSERT_TRUE(window.open(QFile::WriteOnly));
    window.write(QByteArray("[") + filterid::WindowLevel.data() + "]\r\nWindow=99\r\nLevel=7\r\n");
    window.close();
    // With this on, a new scan would get a window from the program. An image that is brought back
    // has to keep its 99 nevertheless.
    ViewerInternalConfig().WLAutoExecuteToNewScans = true;
    const auto asBefore = qScopeGuard([] { ViewerInternalConfig().WLAutoExecuteToNewScans = false; });
    TDicomObject picture;
    picture.LoadFromFile(ofAnother, {.loadPixelData = true});
    // The two files now belong to different patients, and both have to come back all the same.
    picture.Data().SetString(tag::PatientName, "Other^Jack");
    picture.SaveToFile(ofAnother);
    FindService<TScanner>()->BringBackUnsaved();
    EXPECT_TRUE(WaitFor([&] { return findPictures().size() == 2 && !FindService<TScanner>()->IsBusy(); }));
    // Two messages came from opening the pictures, so bringing both files back may add just one.
    EXPECT_EQ(user.Texts().size(), 3) << user.Texts().last().toStdString();
    // Looked up by the full path in the folder of the killed program: the files are used where
    // they lie.
    const auto find = [&](const QString& file) {
        const auto found = GetDataContainer2().SelectInstances(
            [&](const TInstance& image) { return image.GetDataItem()->GetFileName() == file; });
        return found.empty() ? nullptr : found.front()->GetDataItem();
    };
    const auto scan = find(ofAnother);
    ASSERT_TRUE(scan && FindView(*scan));
    EXPECT_EQ(
        std::dynamic_pointer_cast<TWindowLevelFS>(FindView(*scan)->FindFilterSetting(filterid::WindowLevel))
            ->GetValues()
            .window,
        99)
        << "only new images begin with a window of the program's";
    ASSERT_TRUE(find(killed.filePath(drawn)));
    // A picture that was brought back has to be storable like any other, with the distance drawn
    // before the kill.
    const QString stored = Store(find(killed.filePath(drawn)));
    const auto again = MakeView(GetDataContainer2().GetDataLoader().CreateDataItem(stored));
    EXPECT_EQ(FindMeasurements(*again)->GetValues().graphics.size(), 1u) << stored.toStdString();
}

TEST_F(Import, APictureIsForThePatientOnWhomItIsDropped)
{
    // Needed because images of two patients have to be on the screen at once.
    GUIConfig().MixPatientMode = true;
    const auto back = qScopeGuard([] { GUIConfig().MixPatientMode = false; });
    const QString other = m_folder.filePath("other.dcm");
    TDicomObject image;
    // Written to the same path as "other", then given the number 8 and saved over itself. Name and
    // study stay the same, so only the number tells the two patients apart.
    image.LoadFromFile(MakeImage("other.dcm", "8.1.1.1"), {.loadPixelData = true});
    image.Data().SetString(tag::PatientID, "8");
    image.SaveToFile(other);
    // The fixture deletes patient 7 only.
    const auto removed = qScopeGuard([] {
        GetDataBase()->DeletePatient({.patient = {{"8", "Doe^Jane"}}}, true);
    });
    for (const QString& file : {MakeImage("cr.dcm", "7.1.1.1"), other})
        ASSERT_TRUE(QFile::exists(Store(Open(file))));

    QMimeData picture;
    // The picture is never made. Its name is enough, as the user answers No before it would be
    // read.
    picture.setUrls({QUrl::fromLocalFile(m_folder.filePath("photo.jpg"))});
    for (const char* uid : {"7.1.1.1", "8.1.1.1"}) {
        const TMessageAnswers answers{Answer::No};
        // The drop goes to the viewport that owns the view, so there has to be one.
        ASSERT_TRUE(WaitFor([&] {
            const auto view = FindViewItemBySOPInstanceUID(uid);
            return view && view->GetOwner();
        })) << uid;
        DropOn(*FindViewItemBySOPInstanceUID(uid)->GetOwner(), picture);
        ASSERT_TRUE(WaitFor([&] { return !answers.Texts().isEmpty(); }));
        EXPECT_TRUE(answers.Texts()[0].contains(QStringLiteral("Jane, %1\n").arg(uid[0])))
            << answers.Texts()[0].toStdString();
        // After the No a second message follows. Waiting for it keeps it from turning up in the
        // next round.
        ASSERT_TRUE(WaitFor([&] { return answers.Texts().size() == 2; })) << "that it isn't imported";
    }
}

TEST_F(Import, TheUserWorksOnWhileAllImagesAreStored)
{
    for (int i = 1; i <= 4; ++i)
        Open(MakeImage(QStringLiteral("%1.dcm").arg(i), QStringLiteral("7.1.1.%1").arg(i)));
    ASSERT_TRUE(WaitFor([] { return GetGUIManager()->GetActiveSeriesArea() != nullptr; }));
    ISeriesArea& area = *GetGUIManager()->GetActiveSeriesArea();
    const auto shown = [&] { return area.GetViewPort(0)->GetViewItem(); };
    // Positions count from 0, so the last of four images is 3. Paging before it has arrived could
    // be undone by its arrival.
    ASSERT_TRUE(WaitFor([&] { return area.GetPosition() == 3; })) << "the last one is shown";
    area.ShowView(2);
    const auto view = shown();
    const QString uid = view->GetDataItem()->GetSOPInstanceUID();
    const Graphic distance{.kind = FindGraphicKind("TKVUDistance"), .points = {{40, 60}, {200, 90}}};
    // A draft is a graphic that isn't finished yet, as while the mouse is being dragged. It is
    // what keeps this image from being stored with the others.
    EditValues(*FindMeasurements(*view), nullptr, [&](MeasurementValues& now) { now.draft = distance; });

    IDataContainer2& container = GetDataContainer2();
    GetPluginManager()->FindCommand("actSaveAll")->run({.window = *area.GetSeriesGrid()->GetOwner()});
    // Three of the four are stored, and the one with the draft has to wait.
    ASSERT_TRUE(WaitFor([&] { return container.GetUnsavedInstances().size() == 1; }));
    EXPECT_EQ(shown(), view) << "the user is drawing on it";
    // The draft ends and the graphic appears in a single edit. Done in two, the image could be
    // stored in between without the distance.
    EditValues(*FindMeasurements(*view), nullptr, [&](MeasurementValues& now) {
        now.draft.reset();
        now.graphics = {distance};
    });
    // With the draft gone, the command takes up the last image by itself. The view in the viewport
    // may be exchanged for that of the stored image, so it is asked for again, and its item too.
    ASSERT_TRUE(WaitFor([&] { return !container.HasUnsavedInstances() && shown()->GetDataItem(); }));
    const auto stored = shown()->GetDataItem();
    EXPECT_EQ(stored->GetSOPInstanceUID(), uid);
    // Checked on the screen and in the file: the exchange of the views could lose the distance as
    // well as the storing.
    EXPECT_EQ(FindMeasurements(*shown())->GetValues().graphics.size(), 1u);
    const auto again = MakeView(container.GetDataLoader().CreateDataItem(stored->GetFileName()));
    EXPECT_EQ(FindMeasurements(*again)->GetValues().graphics.size(), 1u);
}

TEST_F(Import, TurnedImagesKeepTheirPlacesWhenTheyAreStored)
{
    for (int i = 1; i <= 3; ++i)
        Open(MakeImage(QStringLiteral("%1.dcm").arg(i), QStringLiteral("7.1.1.%1").arg(i)));
    ISeriesArea& area = *GetGUIManager()->GetActiveSeriesArea();
    ASSERT_TRUE(WaitFor([&] { return area.GetPosition() == 2; })) << "the last one is shown";
    area.ShowView(1);
    const CommandContext context{
        .window = *area.GetSeriesGrid()->GetOwner(), .view = area.GetViewPort(0)->GetViewItem()};
    GetPluginManager()->FindCommand("actRotRight")->run(context);
    // All three images have the same pixels, so this one picture is the reference for each of
    // them.
    const QImage turned = Show(*context.view);
    const auto unsaved = [] { return GetDataContainer2().GetUnsavedInstances().size(); };
    GetPluginManager()->FindCommand("actSaveFocused")->run(context);
    ASSERT_TRUE(WaitFor([&] { return unsaved() == 2; }));
    const auto stored = area.GetViewPort(0)->GetViewItem();
    // Changes the transformation of the image that is already stored and takes it back. That must
    // not reach the images which are still unsaved.
    GetLTransformFilter()->ZoomIn(*stored); // the others stay turned
    GetLTransformFilter()->ZoomOut(*stored);

    GetPluginManager()->FindCommand("actSaveAll")->run(context);
    ASSERT_TRUE(WaitFor([&] { return unsaved() == 0; }));
    EXPECT_EQ(area.GetViews().size(), 3u);
    EXPECT_EQ(area.GetPosition(), 1);
    // An image that got the turn in its pixels and in its settings would be turned twice, one that
    // lost it not at all. Both differ clearly from the reference, because the bands lie
    // differently.
    for (const auto& view : area.GetViews())
        EXPECT_LE(Difference(Show(*view), turned), 5) << "turned once";
    EXPECT_EQ(area.GetConnection()->GetSeries()->GetStudy()->GetCount(), 1);
}

TEST_F(Import, WhoClosesImagesWhileTheyAreSavedDoesNotDoubleThem)
{
    std::vector<std::shared_ptr<IDataItem>> items;
    for (int i = 1; i <= 3; ++i) {
        items.push_back(Open(MakeImage(QStringLiteral("%1.dcm").arg(i), QStringLiteral("7.1.1.%1").arg(i))));
        ASSERT_TRUE(WaitFor([&] { return FindView(*items.back()) != nullptr; }));
        // A turn gives an image a new series when it is stored, so comparing its old place in the
        // database wouldn't show that it is there already.
        EditValues(*std::dynamic_pointer_cast<TLTransformationFS>(
                       FindView(*items.back())->FindFilterSetting(filterid::Transformation)),
            nullptr, [](TransformationValues& values) { values.orientation = Orientation(1); });
    }
    IViewerWindow& window = *GetGUIManager()->GetActiveSeriesArea()->GetSeriesGrid()->GetOwner();
    GetPluginManager()->FindCommand("actSaveAll")->run({.window = window});
    // At least one image has arrived, while the command may still be busy with the others. The
    // calls below thus meet images in different stages.
    ASSERT_TRUE(WaitFor([] { return GetDataBase()->StudyExists({.studyInstanceUID = "7.1"}); }));
    QStringList stored;
    for (const auto& item : items)
        stored << Store(item);
    QStringList all;
    // Goes through the images in the database, not the files in the folder, as doubles would show
    // up there as further entries.
    GetDataBase()->ForEachImage(
        {.studyInstanceUID = "7.1"}, [&](const QString& file, auto&&...) { all << file; });
    EXPECT_EQ(all.size(), 3);
    for (const QString& file : stored)
        EXPECT_TRUE(QFile::exists(file)) << file.toStdString();
}

TEST_F(Import, ATextThatIsBeingWrittenStaysWithItsImage)
{
    const auto item = Open(MakeImage("cr.dcm", "7.1.1.1"));
    ASSERT_TRUE(WaitFor([&] { return FindView(*item) && GetGUIManager()->GetActiveSeriesArea(); }));
    ISeriesArea& area = *GetGUIManager()->GetActiveSeriesArea();
    GetPluginManager()->FindCommand("actSaveAll")->run({.window = *area.GetSeriesGrid()->GetOwner()});
    IViewPort& tile = *area.GetViewPort(0);
    // Waits until the viewport shows a view whose item is loaded, since storing may exchange both.
    ASSERT_TRUE(WaitFor([&] {
        const auto view = tile.GetViewItem();
        const auto shown = view ? view->GetDataItem() : nullptr;
        return shown && shown->GetLoaded();
    }));
    const QString stored = tile.GetViewItem()->GetDataItem()->GetFileName();

    const auto series = area.GetConnection()->GetSeries();
    // The text is interrupted in two ways, first by clearing the area and then by closing the
    // series. The second round adds to the file of the first, so one label is expected and then
    // two.
    for (const bool isClosed : {false, true}) {
        // The first round has cleared the area, so it has to be connected again before there is an
        // image to click on.
        series->Connect(&area);
        const auto tool = GetMeasurementsFilter();
        tool->Take(FindGraphicKind("TKVULabel"));
        const MouseInput click{{40, 40}, Qt::LeftButton, Qt::LeftButton, {}};
        // Pressing and releasing at one point places the label and opens its line for writing. No
        // Return follows, so the text is still unfinished when the image goes.
        tool->MouseDown(tile, click);
        tool->MouseUp(tile, click);
        // A QPointer becomes null when the widget is deleted, which makes the delete further down
        // harmless in both cases.
        const QPointer editor = tile.GetWidget()->findChild<QLineEdit*>();
        ASSERT_TRUE(editor);
        editor->setText("fracture");
        if (isClosed)
            CloseSeries(series, nullptr);
        else
            area.Clear(); // for an image that has arrived
        delete editor.data(); // it may be gone already
        const auto again = MakeView(GetDataContainer2().GetDataLoader().CreateDataItem(stored));
        const auto graphics = FindMeasurements(*again)->GetValues().graphics;
        ASSERT_EQ(graphics.size(), isClosed ? 2u : 1u);
        // The last graphic is the one of this round.
        EXPECT_EQ(graphics.back().text, "fracture");
    }
}

TEST_F(Import, ATextThatIsBegunWhileItsImageIsStoredStaysWithIt)
{
    const auto item = Open(MakeImage("cr.dcm", "7.1.1.1"));
    item->SetOptions(DataItemOption::Scanned);
    ASSERT_TRUE(WaitFor([&] { return FindView(*item) && GetGUIManager()->GetActiveSeriesArea(); }));
    ISeriesArea& area = *GetGUIManager()->GetActiveSeriesArea();
    IViewPort& tile = *area.GetViewPort(0);
    const auto findEditor = [&] { return tile.GetWidget()->findChild<QLineEdit*>(); };
    QTimer watch; // for the editor of the header
    // Called within the event loop of the header's dialog, which is modal. The image is then being
    // stored but still on the screen, and this is the moment at which the label is begun.
    watch.callOnTimeout([&] {
        auto* const header = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!header)
            return;
        // Stopped first, as the steps below may handle events and the timer would start them
        // again.
        watch.stop();
        const auto tool = GetMeasurementsFilter();
        tool->Take(FindGraphicKind("TKVULabel"));
        const MouseInput click{{40, 40}, Qt::LeftButton, Qt::LeftButton, {}};
        tool->MouseDown(tile, click);
        tool->MouseUp(tile, click);
        header->findChildren<QComboBox*>().front()->setEditText("left knee");
        header->accept();
    });
    watch.start(10);
    GetPluginManager()->FindCommand("actSaveAll")->run({.window = *area.GetSeriesGrid()->GetOwner()});
    ASSERT_TRUE(WaitFor([] { return GetDataBase()->StudyExists({.studyInstanceUID = "7.1"}); }));
    // The image is in the database by now. The line has to have survived this, with the focus of
    // the user's work still on the same viewport.
    ASSERT_TRUE(findEditor());
    findEditor()->setText("fracture");
    // Only Return finishes the text. Until then the label isn't among the graphics, and it has to
    // reach the image although that was stored before.
    QTest::keyClick(findEditor(), Qt::Key_Return);
    ASSERT_TRUE(WaitFor([] { return !GetDataContainer2().HasUnsavedInstances(); }));
    const auto graphics = FindMeasurements(*tile.GetViewItem())->GetValues().graphics;
    ASSERT_EQ(graphics.size(), 1u);
    EXPECT_EQ(graphics[0].text, "fracture");
}

TEST_F(Import, AScannedImageAsksForItsHeader)
{
    QTimer watch; // for the editor
    // Prepares the answer to the next editor. It has to be called before each import, as the
    // dialog blocks until the timer fills it in and closes it.
    const auto answer = [&](bool isAccepted) {
        // callOnTimeout adds a connection and doesn't replace the old one. Without this the
        // earlier answer would act on the next editor, too.
        watch.disconnect();
        watch.callOnTimeout([&watch, isAccepted] {
            auto* editor = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            if (!editor)
                return;
            watch.stop();
            const auto choices = editor->findChildren<QComboBox*>();
            choices.front()->setEditText("left knee");
            // Direct children only: combo boxes and the like have line edits of their own inside,
            // and these aren't meant.
            for (QLineEdit* const edit : editor->findChildren<QLineEdit*>(Qt::FindDirectChildrenOnly)) {
                edit->clear();
                // A validator marks the fields for numbers. They get a decimal comma, the others
                // are left empty.
                QTest::keyClicks(edit, edit->validator() ? "2,5" : "");
            }
            auto* const date = editor->findChild<TDateField*>();
            date->clear();
            // Without a date the image can't be accepted. The date typed next makes the editor
            // valid again.
            EXPECT_FALSE(editor->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->isEnabled());
            QTest::keyClicks(date, "31.12.1999");
            isAccepted ? editor->accept() : editor->reject();
        });
        watch.start(10);
    };
    const auto item = Open(MakeImage("cr.dcm", "7.1.1.1"));
    item->SetOptions(DataItemOption::Scanned);
    const auto usual = qScopeGuard([locale = QLocale()] { QLocale::setDefault(locale); });
    // Set before the editor opens, so that "2,5" is a number for it. The former locale is kept by
    // the guard above, as the default holds for the whole process.
    QLocale::setDefault(QLocale("de_DE"));
    answer(false);
    EXPECT_EQ(Store(item), "Import aborted by user.");
    answer(false);
    // The same refusal through the import of a list: the image counts as not stored, but nothing
    // is reported about it.
    const auto cancelled = Supports<TImageImport>(FindService<IImageImport>())->Store({item}, {});
    EXPECT_EQ(cancelled.size(), 1u);
    EXPECT_EQ(ReportFailures(cancelled), "") << "he knows what he has done";
    // Neither of the two refusals may leave a study behind.
    EXPECT_FALSE(GetDataBase()->StudyExists({.studyInstanceUID = "7.1"}));

    answer(true);
    TDicomObject stored;
    stored.LoadFromFile(Store(item));
    EXPECT_EQ(stored.Data().GetString(tag::ImageComments), "left knee");
    EXPECT_EQ(stored.Data().GetString(tag::SeriesDescription), "left knee");
    EXPECT_EQ(stored.Data().GetString(tag::ContentDate), "19991231");
    TDBStudy study;
    study.LoadByStudyInstanceUID("7.1");
    TDicomObject next;
    // A new object that joins the study has to take over its time, with the fraction of a second.
    // A rounded time would make the same study differ between its images.
    DescribeNewObject(next.Data(), "1.2", "OT", QDateTime::currentDateTime(), {}, study);
    EXPECT_EQ(next.Data().GetString(tag::StudyTime), "094512.345678") << "as in the stored image";
    TSqlQuery journal(
        GetConnection(), "SELECT lastname, comment, dose FROM journal WHERE sopinstanceuid = :uid");
    ASSERT_TRUE(journal.Bind("uid", "7.1.1.1").ExecFirst());
    // Joined without a space, "Doe" and "left knee", so one comparison covers both columns.
    EXPECT_EQ(journal.GetText(0) + journal.GetText(1), "Doeleft knee");
    // Typed as "2,5" and kept with a point: the journal doesn't depend on the locale.
    EXPECT_EQ(journal.GetText(2), "2.5") << "mAs; the image holds whole ones";
}

// The page of settings has them, too: it reads the same table.
TEST_F(Import, EveryValueThatIsAskedForComesIntoTheImage)
{
    // Each round below sets this to a single bit, so the former choice has to be put back.
    const int before = ScanConfig().HeaderModifierField;
    const auto restore = qScopeGuard([before] { ScanConfig().HeaderModifierField = before; });
    QTimer watch; // for the editor
    int number = 0;
    for (const AskedValue& value : AskedValues()) {
        const QString caption = Text(value.caption);
        SCOPED_TRACE(caption.toStdString());
        ScanConfig().HeaderModifierField = value.bit;
        // Codes in DICOM allow only capitals, digits, spaces and underscores. "Hand, a.p."
        // therefore has to arrive as "HAND A P": the comma and the points go, and no space is left
        // at the end.
        const bool isCode = DicomDictVR(value.tag) == VR::CS;
        watch.disconnect();
        watch.callOnTimeout([&] {
            auto* const editor = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            if (!editor)
                return;
            watch.stop();
            // Collects the labels that belong to any value of the table. Exactly the one whose bit
            // is set may be among them.
            QStringList asked;
            for (const QLabel* label : editor->findChildren<QLabel*>())
                if (std::ranges::any_of(AskedValues(),
                        [&](const AskedValue& other) { return label->text() == Text(other.caption); }))
                    asked << label->text();
            EXPECT_EQ(asked, QStringList(caption)) << "two values have one bit";
            // The field isn't searched for: the editor has to put the focus on it by itself.
            auto* const field = qobject_cast<QWidget*>(editor->focusWidget());
            ASSERT_TRUE(field);
            // Selects what the field may already hold, so that the typing replaces it.
            QTest::keyClick(field, Qt::Key_A, Qt::ControlModifier);
            QTest::keyClicks(field, isCode ? "Hand, a.p." : "7");
            editor->accept();
        });
        watch.start(10);
        // Counted up for each value, so that no image is taken for one that is already stored.
        const QString uid = QStringLiteral("7.1.1.%1").arg(++number);
        const auto item = Open(MakeImage(uid, uid));
        item->SetOptions(DataItemOption::Scanned);
        TDicomObject stored;
        stored.LoadFromFile(Store(item));
        EXPECT_EQ(GetExposureText(stored.Data(), value.tag).toStdString(), isCode ? "HAND A P" : "7");
    }
}

TEST_F(Import, AFolderComesWithItsCompanions)
{
    const QDir folder(m_folder.filePath("old/1"));
    ASSERT_TRUE(folder.mkpath("."));
    // Eight files will lie in the folder: these three images, a companion, a DICOMDIR, an image
    // named like a companion, and two that can't be read.
    for (int i = 1; i <= 3; ++i)
        MakeImage(QStringLiteral("old/1/I000000%1.001").arg(i), QStringLiteral("7.1.1.%1").arg(i));
    const auto write = [&](const char* name, const QByteArray& content) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(content) == content.size());
    };
    const QString half = folder.filePath("I0000003.001");
    // Cut in half, the header survives but part of the pixels is missing. Such an image is still
    // imported, with a line that calls it damaged.
    ASSERT_TRUE(QFile::resize(half, QFileInfo(half).size() / 2));
    // A text named like the second image but with an M: the companion that has to travel with it.
    write("M0000002.001", "[x]\r\ny=1\r\n");
    write("DICOMDIR", "no image");
    MakeImage("old/1/M0000001.001", "7.1.1.4"); // of another program
    write("I0000009.001", "KORVU001 compressed");
    write("I0000008.001", "no image either");

    TDirectoryJob job;
    QStringList lines;
    // The lines are collected at every look and before the job is asked whether it still runs, so
    // the last ones aren't lost. Each line may come only once, as some are counted below.
    const auto wait = [&] {
        ASSERT_TRUE(WaitFor([&] {
            const DirectoryJobState state = job.TakeState();
            lines << state.lines;
            return !state.isRunning;
        }));
    };
    const auto has = [&](const char* text) { return !lines.filter(QLatin1String(text)).isEmpty(); };
    job.Scan({.folder = m_folder.filePath("old"), .options = {.mask = "*.*"}});
    wait();
    // Eight files less the DICOMDIR and the companion. The image that is named like a companion
    // counts, so the content must have been looked at.
    EXPECT_TRUE(has("6 Files found."));
    job.Import({}, true);
    wait();
    // The three images and the one from another program. With the two that fail this makes up the
    // six that were found.
    EXPECT_TRUE(has(" 4 File(s) imported.")) << lines.join('\n').toStdString();
    EXPECT_EQ(lines.filter("Damaged").filter(half).size(), 1);
    EXPECT_TRUE(has(" 2 File(s) failed."));
    EXPECT_EQ(lines.filter("no DICOM file").filter("I0000008.001").size(), 1)
        << lines.join('\n').toStdString();
    EXPECT_TRUE(has(" 1 File(s) decompressing failed."));

    int companions = 0;
    GetDataBase()->ForEachImage(
        {.studyInstanceUID = "7.1"}, [&](const QString& file, const QString& uid, auto...) {
            // The name of the companion is derived from the stored image: the first letter after
            // the last slash becomes an M. Only the second image has one, so the sum has to be 1.
            QString name = file;
            name[name.lastIndexOf('/') + 1] = 'M';
            companions += uid != "" && QFile::exists(name);
        });
    EXPECT_EQ(companions, 1);

    lines.clear();
    job.Import({}, true);
    wait();
    // The same four again: they are recognised by what is in the database, and nothing is stored
    // twice.
    EXPECT_TRUE(has(" 4 File(s) skipped")) << lines.join('\n').toStdString();

    // Nothing can be written any more: files stand where its folders would be.
    GetDataBase()->DeletePatient({.patient = {{"7", "Doe^Jane"}}}, true);
    const QString pictures = QDir::cleanPath(GetApplication()->GetPicDir());
    // The real folder is only put aside, with its contents, and comes back below. Its
    // PictureFolder.txt is copied so that the substitute still passes for a picture folder.
    ASSERT_TRUE(QDir().rename(pictures, pictures + ".aside"));
    ASSERT_TRUE(QDir().mkpath(pictures));
    ASSERT_TRUE(QFile::copy(pictures + ".aside/PictureFolder.txt", pictures + "/PictureFolder.txt"));
    // Makes empty files named 0 to 9 and A to F. A folder can't be made where a file of that name
    // stands, so every attempt to store has to fail.
    for (int folder = 0; folder < 16; ++folder)
        QFile(pictures + u'/' + QString::number(folder, 16).toUpper()).open(QFile::WriteOnly);
    lines.clear();
    job.Import({}, true);
    wait();
    // The four images fail now as well, beside the two that can't be read anyway.
    EXPECT_TRUE(has(" 6 File(s) failed.")) << lines.join('\n').toStdString();
    EXPECT_EQ(lines.filter("Failed - ").size(), 6) << "each with its reason";
    ASSERT_TRUE(QDir(pictures).removeRecursively());
    ASSERT_TRUE(QDir().rename(pictures + ".aside", pictures));

    lines.clear();
    // Cancelled at once, so it is open how far the job has come. Either of the two messages is
    // right, depending on that.
    job.Import({}, true);
    job.Cancel();
    wait();
    EXPECT_TRUE(has(" 6 File(s) canceled.") || has("canceled by User")) << lines.join('\n').toStdString();
}

TEST_F(Import, AnotherFolderIsNeverImportedInPlaceOfTheChosenOne)
{
    const QDir folder(m_folder.path());
    ASSERT_TRUE(folder.mkpath("large") && folder.mkpath("chosen"));
    // Empty files are enough, as only their number matters: the scan has to last long enough to be
    // overtaken.
    for (int i = 0; i < 3000; ++i)
        ASSERT_TRUE(QFile(folder.filePath(QStringLiteral("large/%1.dcm").arg(i))).open(QFile::WriteOnly));
    ASSERT_TRUE(QFile(folder.filePath("chosen/1.dcm")).open(QFile::WriteOnly));

    TDirectoryJob job;
    const auto countOf = [&] { return job.TakeState().found ? job.TakeState().found->files.size() : 0; };
    for (int i = 0; i < 20; ++i) {
        job.Scan({.folder = folder.filePath("large")});
        // Waits until the first scan has got to the large folder, so that the second one really
        // interrupts it.
        ASSERT_TRUE(WaitFor([&] { return job.TakeState().file.contains("large") || countOf() > 0; }));
        job.Scan({.folder = folder.filePath("chosen")});
        ASSERT_TRUE(WaitFor([&] { return !job.TakeState().isRunning; }));
        // One file, the chosen one. A late result of the first scan would show up here as a larger
        // number; twenty rounds give it several chances.
        ASSERT_EQ(countOf(), 1u);
    }
}

TEST_F(Import, AFolderIsSentThoughATextAndADamagedImageLieInIt)
{
    REQUIRE_PROVIDER();
    const TProvider provider("0000");
    DicomserviceConfig().ServerAeTitle = QStringLiteral("TESTS");
    TServerEntryDB station{.description = "Peer",
        .aeTitle = provider.Node().calledAETitle,
        .hostname = provider.Node().host,
        .port = provider.Node().port,
        .groupID = "Servers"};
    SaveStation(station);
    // Refers to the variable, not to a copy, so the station is deleted in the form it has at the
    // end, after the change below.
    const auto removed = qScopeGuard([&] { DeleteStation(station); });
    for (int i = 0; i < 3; ++i)
        MakeImage(QStringLiteral("%1.dcm").arg(i), QStringLiteral("7.1.1.%1").arg(i));
    // By name the text and the damaged image sort between the good ones, after 1.dcm and 0.dcm, so
    // giving up at either of them would leave good images unsent.
    QFile text(m_folder.filePath("1text.dcm"));
    ASSERT_TRUE(text.open(QFile::WriteOnly) && text.write("no image") > 0);
    text.close();
    MakeImage("0damaged.dcm", "7.1.1.9");
    QFile damaged(m_folder.filePath("0damaged.dcm"));
    // The last 1000 bytes are missing, so the header is whole but the pixel data is short.
    ASSERT_TRUE(damaged.resize(damaged.size() - 1000));

    TDirectoryJob job;
    QStringList lines;
    const auto isDone = [&] {
        const DirectoryJobState state = job.TakeState();
        lines << state.lines;
        return !state.isRunning;
    };
    job.Scan({.folder = m_folder.path(), .options = {.isRecursive = false, .mask = "*.dcm"}});
    ASSERT_TRUE(WaitFor(isDone));
    job.Send({}, "Peer");
    ASSERT_TRUE(WaitFor(isDone));
    EXPECT_EQ(provider.Received().size(), 3) << lines.join('\n').toStdString();
    EXPECT_EQ(lines.filter("Not sent").filter("0damaged.dcm").size(), 1);
    // Five files match the mask. The text isn't counted as an image, the damaged one is, so three
    // of four are sent.
    EXPECT_EQ(lines.filter("3 of 4 Files sent").size(), 1);

    const TServerEntryDB before = station;
    // The station now wants images without names. Nothing more may be received than the three of
    // the first time.
    station.anonymization = true;
    SaveStation(station, before);
    job.Send({}, "Peer");
    ASSERT_TRUE(WaitFor(isDone));
    EXPECT_EQ(provider.Received().size(), 3) << "their names stay here";
}
