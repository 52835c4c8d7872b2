/*
 * Tests the film preview together with the renderer that turns its fields into print jobs. The
 * fixture registers the services of the viewer, and its Show methods build views on made-up
 * slices, a localizer, a colour clip and a plane through a volume. A test hands these to
 * TFilmPreview or straight to TPrintRenderer, which writes a job into the queue of a
 * TDicomPrinter. The outcome is then read from the job file, from a simulated printer or from the
 * preview itself. Unless a printer is started, its jobs stay in the spool folder, where they can
 * be examined.
 */
#include "print/preview/FilmPreview.h"
#include "data/buffers/BufferAllocator.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/scout/ScoutFilter.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/services/Messages.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/gui/GUIManager.h"
#include "frame/services/ServiceAccessors.h"
#include "network/Provider.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "print/preview/PrintRenderer.h"
#include "support/ScopedService.h"
#include "support/StandardFilters.h"
#include "support/TestSlice.h"
#include "support/WaitFor.h"
#include "viewer/exchange/MakePicture.h"
#include "viewer/mpr/MPRImageObject.h"
#include "viewer/views/DicomViewFactory.h"
#include "viewer/views/FilterThread.h"
#include "viewer/views/ViewItemCloner.h"
#include "viewer/window/ViewerWindows.h"

#include <QJsonDocument>
#include <QJsonObject>
#include <QTemporaryFile>
#include <QWheelEvent>
#include <QtTest/qtestspontaneevent.h>

#include <gtest/gtest.h>

namespace {

constexpr int kSide = 40;

// Brighter from left to right, and from frame to frame.
TAcquisitionStatus MakePixels(int frame, PixelBlockPtr& pixels, const PixelDescription& description)
{
    pixels = std::make_shared<TPixelBlock>(description.FrameSize());
    // The loop counts samples, not pixels. In the clip of 60 columns and 3 samples, i = 185 is
    // pixel 61, so x = 1 and the sample is blue: 1 * 2 + 2 * 30 = 62, plus 10 for each frame. The
    // brightest value, in frame 7, is 118 + 60 + 70 = 248, which still fits a byte.
    const int samples = description.samplesPerPixel;
    for (int i = 0; i < description.rows * description.columns * samples; ++i) {
        const int x = i / samples % description.columns;
        if (description.bitsAllocated == 16)
            pixels->Words()[i] = static_cast<std::uint16_t>(x * 3000 / description.columns);
        else
            pixels->Bytes()[i] = static_cast<std::uint8_t>(x * 2 + i % samples * 30 + frame * 10);
    }
    return TAcquisitionStatus::acqLoaded;
}

ItemIdentity IdentityOf(const QString& series)
{
    // The last part depends on the series alone, so the slices of one series share it and are told
    // apart by their number and position.
    return {"Test^Film", "4711", "1.1", series, series + "." + QString::number(qHash(series))};
}

// Show uses this to keep the data set and the identity on the same patient. When the two differ,
// the renderer has something to ask, which AsksBeforeItLeavesAnImageOut provokes.
void Name(TDataset& image, const QString& patient)
{
    image.SetString(tag::PatientName, patient);
    image.SetString(tag::PatientID, "4711");
}

// Sets up the viewer's services for each test and takes them down again. Views and previews are
// locals of the tests, so they are gone before the destructor shuts the services down.
class FilmPreview : public testing::Test
{
protected:
    FilmPreview()
    {
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        services.Register<IViewFactory>(std::make_shared<TDicomViewFactory>());
        RegisterStandardFilters(services);
        services.Register<IFilter>(std::make_shared<TMeasurementsFilter>());
        services.Register<IFilter>(std::make_shared<TScoutFilter>());
        services.Register(std::make_shared<TFilterThreadV2>());
        services.Register<IGUIManager>(std::make_shared<TGUIManager>());
        services.Register<IViewerWindows>(std::make_shared<TViewerWindows>());
        // Comes after the last registration, so that a service can find the others when it is
        // initialized.
        services.InitializeAll();
        // A QTemporaryFile has no name until it is opened, and Show gives that name to each image.
        m_file.open();
    }
    ~FilmPreview() override
    {
        // Objects left to deleteLater must go while the services still exist.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        TPluginServices::Instance().Shutdown();
        // Jobs that stayed in the queue would otherwise turn up in the next test, whose printer
        // has the same name.
        QDir(DataPath(QStringLiteral("SPOOLER"))).removeRecursively();
    }

    std::shared_ptr<IViewItem> Show(const std::shared_ptr<TestImageItem>& image, int frame = 0) const
    {
        image->SetFileName(m_file.fileName());
        if (image->dataset)
            Name(*image->dataset, image->identity.patientName);
        // The function copies the description, not the pointer to the image: an image that owned
        // itself through its own loader would never be freed.
        image->onLoadFrame = [description = image->GetPixelDescription()](int number, PixelBlockPtr& pixels) {
            return MakePixels(number, pixels, description);
        };
        const auto view = TDicomViewFactory().CreateViewItem(image, frame);
        return TViewItemCloner::CloneViewItem(view);
    }
    std::shared_ptr<IViewItem> ShowSlice(int number, const QString& series = "CT") const
    {
        auto slice = std::make_shared<TestSlice>(kSide, 1, 5 * number);
        slice->identity = IdentityOf(series);
        slice->instanceNumber = number;
        return Show(slice);
    }
    std::shared_ptr<IViewItem> ShowLocalizer() const
    {
        auto localizer = std::make_shared<TestSlice>(kSide, 1, 0);
        localizer->identity = IdentityOf("Localizer");
        // Its rows run along y and its columns down along z, so the plane stands upright and the
        // axial slices cut it in lines.
        localizer->dataset->SetString(tag::ImageOrientationPatient, "0\\1\\0\\0\\0\\-1");
        localizer->dataset->SetString(tag::ImageType, "ORIGINAL\\PRIMARY\\LOCALIZER");
        return Show(localizer);
    }
    std::shared_ptr<IViewItem> ShowClip(int frame) const
    {
        // Eight frames of 60 x 30 colour pixels without any spacing, which makes this the image
        // that has no true size.
        const auto clip = std::make_shared<TestImageItem>(PixelDescription{.rows = 30,
                                                              .columns = 60,
                                                              .samplesPerPixel = 3,
                                                              .bitsAllocated = 8,
                                                              .bitsStored = 8,
                                                              .highBit = 7,
                                                              .photometricInterpretation = "RGB"},
            8);
        clip->identity = IdentityOf("Clip");
        return Show(clip, frame);
    }
    // Across a block of slices, brighter from front to back.
    static std::shared_ptr<IViewItem> ShowPlane(IImageItem& source)
    {
        const auto volume = std::make_shared<Volume>();
        volume->columns = volume->rows = kSide;
        volume->columnStep = {1, 0, 0};
        volume->rowStep = {0, 1, 0};
        volume->sliceStep = {0, 0, 1};
        for (int i = 0; i < kSide; ++i) {
            const auto slice = std::make_shared<TPixelBlock>(kSide * kSide * 2);
            // Each slice has one value, from 0 to 39 * 70 = 2730, so a cut through the block shows
            // steps along z.
            std::ranges::fill(slice->Words(), static_cast<std::uint16_t>(i * 70));
            volume->slices.push_back(slice);
        }
        const auto plane = std::make_shared<TMPRImageObject>(volume, source, kSide);
        // The plane lies at y = 20, in the middle of the 40 rows, and spans x and z, so it passes
        // through each slice.
        plane->SetPlane(ImagePlane{{0, 20, 0}, {1, 0, 0}, {0, 0, 1}, {1, 1}});
        return TViewItemCloner::CloneViewItem(TDicomViewFactory().CreateViewItem(plane, 0));
    }
    static void Turn(const IViewItem& view)
    {
        // A view that is turned shows whether its own settings reach the film.
        EditValues(
            *std::dynamic_pointer_cast<TLTransformationFS>(view.FindFilterSetting(filterid::Transformation)),
            nullptr, [](TransformationValues& values) { values.orientation = Orientation(1); });
    }

    QTemporaryFile m_file;
};

// Red, then green, then blue.
QByteArray ColorsOf(const QImage& picture)
{
    // The simulated printer stores one colour plane after the other, while QImage mixes them pixel
    // by pixel. A picture of 200 x 250 gives three planes of 50000 bytes.
    QByteArray planes[3];
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x) {
            planes[0] += static_cast<char>(qRed(picture.pixel(x, y)));
            planes[1] += static_cast<char>(qGreen(picture.pixel(x, y)));
            planes[2] += static_cast<char>(qBlue(picture.pixel(x, y)));
        }
    return planes[0] + planes[1] + planes[2];
}

}

TEST_F(FilmPreview, ThePrinterGetsWhatItShows)
{
    REQUIRE_PROVIDER();
    DicomserviceConfig().ServerAeTitle = QStringLiteral("TESTS");
    TFilmPreview preview;
    preview.SetDisplayFormat("STANDARD\\2,2");
    const auto radiograph = ShowSlice(1);
    Turn(*radiograph);
    const auto clip = ShowClip(5);
    const auto slice = ShowSlice(2);
    const auto plane = ShowPlane(*slice->GetImageItem());
    const PrintFields views = {radiograph, clip, slice, plane};
    preview.SetViews(views);

    for (const bool isLandscape : {false, true}) {
        // A new peer for each orientation, so that the files read below can't be those of the pass
        // before. Its port is known only once it runs, hence the parameters come after it.
        const TPeer peer(QStringLiteral("printer.js"), {QStringLiteral("{}")});
        TPrintParam params(QStringLiteral("Lab"));
        params.port = peer.Node().port;
        params.Choose(PrintList::DisplayFormats, "STANDARD\\2,2");
        params.Choose(PrintList::FilmOrientations, isLandscape ? "LANDSCAPE" : "PORTRAIT");
        TFilmSizeID film(QStringLiteral("8INX10IN"));
        film.SetSize(10, 8, 50, FilmUnit::Inch);
        params.SetFilmSize(film);
        params.annotationBoxes[0] = "%PATIENTNAME% %PAGENUMBER%";
        TDicomPrinter printer(params);
        TPrintRenderer({.fields = preview.GetFields(), .fieldCount = 4, .params = params}, {}, [](int, int) {
        }).RenderDICOMPrint(printer);
        // Taken before the start, because a printed job leaves the list. The pointer keeps its
        // record readable.
        const PrintJobPtr job = printer.GetJobs().front();
        printer.Start();
        ASSERT_TRUE(WaitFor([&] { return job->GetRecord().state == PrintJobState::Done; }));

        // The film has 10 * 50 by 8 * 50 = 500 x 400 pixels, and two by two fields make 250 x 200
        // each. Upright, the sides change places.
        const QSize size = isLandscape ? QSize(250, 200) : QSize(200, 250);
        constexpr int kResolution = 135; // 175 / 1.3
        // Places on a film count from 1, the views from 0.
        for (std::size_t i = 0; i < views.size(); ++i)
            EXPECT_TRUE(peer.Read(QStringLiteral("0-%1.raw").arg(i + 1))
                == ColorsOf(RenderCopy(*views[i], size, kResolution)))
                << i;
        EXPECT_EQ(QJsonDocument::fromJson(peer.Read("0.json")).object()["FilmOrientation"],
            isLandscape ? "LANDSCAPE" : "PORTRAIT");
    }
}

TEST_F(FilmPreview, TurnsPagesBackAndKeepsItsImages)
{
    TFilmPreview preview;
    preview.resize(400, 300);
    preview.show();
    PrintFields views;
    for (int i = 0; i < 5; ++i)
        views.push_back(ShowSlice(i));
    preview.SetDisplayFormat("STANDARD\\2,1");
    preview.SetViews(views);
    // Two fields a page and five images make three pages. Pages count from 0, so asking for page 9
    // ends at 2.
    EXPECT_EQ(preview.GetPageCount(), 3);
    preview.ShowPage(9);
    EXPECT_EQ(preview.GetPage(), 2);
    // The wheel turns them back from anywhere, also from where the last page has no image.
    for (const QPoint place : {QPoint(300, 150), QPoint(5, 150)}) {
        preview.ShowPage(2);
        // On the last page the fifth image takes the left half, so x = 300 points at the empty
        // one. Where no child lies, the preview itself gets the event.
        QWidget* const pointedAt = preview.childAt(place) ? preview.childAt(place) : &preview;
        // 120 is one notch of a wheel, away from the user.
        QWheelEvent wheel(pointedAt->mapFrom(&preview, place), preview.mapToGlobal(place), {}, {0, 120},
            Qt::NoButton, {}, Qt::NoScrollPhase, false);
        QSpontaneKeyEvent::setSpontaneous(&wheel); // others don't go on to the window around
        qApp->notify(pointedAt, &wheel);
        QCoreApplication::processEvents();
        EXPECT_EQ(preview.GetPage(), 1) << place.x();
    }
    preview.ShowPage(0);
    // Images of pages out of sight must live on, since the pages can be turned back and the film
    // is printed from the same views.
    EXPECT_FALSE(views[0]->IsDestroying());
    const auto viewPort = views[0]->GetViewPort();
    ASSERT_TRUE(viewPort);

    // The window of one image is that of its series, and of no other.
    GetGUIManager()->SetActiveViewPort(viewPort);
    const auto windowOf = [](const auto& view) {
        return std::dynamic_pointer_cast<TWindowLevelFS>(view->FindFilterSetting(filterid::WindowLevel))
            ->GetValues();
    };
    // The fifth image lies on another page than the first, and still follows, as it belongs to the
    // same series.
    ReplaceSetting<TWindowLevelFS>(*GetWindowLevelFilter(), *views[0], ScopeOf(*viewPort),
        [](WindowLevelValues& values) { values.window = 123; });
    EXPECT_EQ(windowOf(views[4]).window, 123);

    // Removes the image of the viewport that was made active above. Four images are left on two
    // pages, and the second one moves up to the first field.
    preview.RemoveActive();
    EXPECT_EQ(preview.GetPageCount(), 2);
    EXPECT_EQ(preview.GetFields()[0], views[1]);
}

TEST_F(FilmPreview, ShowsWhatThePrinterTurnsRound)
{
    TFilmPreview preview;
    preview.resize(200, 200);
    preview.show();
    preview.SetDisplayFormat("STANDARD\\1,1");
    preview.SetViews({ShowSlice(0)});
    // Looks at a point in the right half of the preview. Each call grabs a new picture, so WaitFor
    // can repeat it until the views are drawn.
    const auto right = [&] { return qGray(preview.grab().toImage().pixel(150, 100)); };
    ASSERT_TRUE(WaitFor([&] { return right() > 150; })) << "slices are brighter there";
    preview.SetReversed(true);
    // 105 is 255 - 150, the mirror image of the first limit, so a picture that is merely somewhat
    // darker doesn't pass.
    EXPECT_TRUE(WaitFor([&] { return right() < 105; }));
    preview.SetReversed(false);
    EXPECT_TRUE(WaitFor([&] { return right() > 150; }));
}

TEST_F(FilmPreview, EveryPageOfAStackHasItsScout)
{
    PrintFields views;
    for (int i = 0; i < 7; ++i)
        views.push_back(ShowSlice(i));
    views.push_back(ShowLocalizer());
    views.push_back(ShowClip(0));

    // The seven slices and their localizer form one stack, the clip another.
    const auto stacks = FindCorrespondences(views);
    ASSERT_EQ(stacks.size(), 2u);
    const PrintFields pages = MakePages(stacks, 4);
    QString order;
    for (const auto& view : pages)
        order += view ? QString::number(std::ranges::find(views, view) - views.begin()) : "-";
    // In pages of four this reads 7012, 7345, 76-- and 8---. The localizer, number 7, opens each
    // page of its stack, which leaves three fields for slices, and the clip begins a page of its
    // own.
    EXPECT_EQ(order,
        "701273457"
        "6--8---");
}

TEST_F(FilmPreview, WholeImagesHaveTheirScoutLines)
{
    TFilmPreview preview;
    preview.SetDisplayFormat("STANDARD\\2,2");
    preview.SetViews({ShowSlice(0), ShowSlice(1), ShowLocalizer()});
    QByteArray pixels[2];
    for (const bool hasLines : {false, true}) {
        preview.SetDrawings({.scoutLines = hasLines});
        TPrintParam params(QStringLiteral("Lab"));
        params.Choose(PrintList::DisplayFormats, "STANDARD\\2,2");
        TDicomPrinter printer(params);
        TPrintRenderer(
            {.fields = preview.GetFields(), .fieldCount = 4, .params = params, .wholeImages = true}, {},
            [](int, int) {})
            .RenderDICOMPrint(printer);
        const QString file = printer.GetJobs().front()->GetFileName();
        EXPECT_EQ(printer.GetJobs().front()->GetStudies(), QStringList("1.1"));
        // Reads the localizer both times: without lines it is third, as it was given, and with
        // lines it is first, where a scout goes.
        pixels[hasLines] = ReadPixels(file, ReadPrintJob(file).films.front().images[hasLines ? 0 : 2]);
    }
    // One grey byte for each pixel of the image, 40 * 40 = 1600: whole images keep their own size
    // instead of that of the field.
    EXPECT_EQ(pixels[0].size(), kSide * kSide);
    EXPECT_TRUE(pixels[0] != pixels[1]);
}

TEST_F(FilmPreview, TrueSizeIsThatOfThePatientOrAsked)
{
    const auto slice = ShowSlice(1);
    const auto plane = ShowPlane(*slice->GetImageItem());
    TPrintParam params(QStringLiteral("Lab"));
    params.Choose(PrintList::DisplayFormats, "STANDARD\\2,2");
    const auto sizesOn = [&](double inches) {
        TFilmSizeID film(QStringLiteral("8INX10IN"));
        film.SetSize(inches, inches, 100, FilmUnit::Inch);
        params.SetFilmSize(film);
        params.Choose(PrintList::FilmSizes, film.id);
        TDicomPrinter printer(params);
        // Four fields, but three sizes are expected below, since an empty field writes no image
        // box.
        TPrintRenderer({.fields = {slice, plane, ShowClip(0), nullptr},
                           .fieldCount = 4,
                           .params = params,
                           .wholeImages = true,
                           .trueSize = true},
            {}, [](int, int) {})
            .RenderDICOMPrint(printer);
        QStringList sizes;
        const PrintJobContent job = ReadPrintJob(printer.GetJobs().front()->GetFileName());
        for (const TImageBox& image : job.films.front().images)
            sizes << image.data->GetString(tag::RequestedImageSize);
        // The next call makes a printer of the same name, and must find its own job in front.
        printer.RemoveQueue();
        return sizes;
    };
    // The slice and the plane measure 40 mm, the clip has no measures.
    const TMessageAnswers answers{Answer::Yes, Answer::Yes, Answer::No};
    // Half of 10 inches is 127 mm, wide enough for 40 mm. The clip gets no size but is printed
    // after the question.
    EXPECT_EQ(sizesOn(10), QStringList({"40", "40", ""}));
    EXPECT_EQ(answers.Texts().last().count(u'\n'), 2);
    // Half of 3 inches is 38.1 mm, less than 40, so no image keeps a true size, and the message
    // grows by two lines.
    EXPECT_EQ(sizesOn(3), QStringList({"", "", ""}));
    EXPECT_EQ(answers.Texts().last().count(u'\n'), 4);
    EXPECT_THROW(sizesOn(3), EAbort);
}

TEST_F(FilmPreview, AsksBeforeItLeavesAnImageOut)
{
    const auto good = ShowSlice(1);
    const auto bad = ShowSlice(2);
    // A view that is about to be destroyed can't be drawn any more.
    bad->InitDestroy();
    TDicomPrinter printer(TPrintParam(QStringLiteral("Lab")));
    const auto print = [&](const PrintFields& fields) {
        TPrintParam params;
        params.Choose(PrintList::DisplayFormats, "STANDARD\\2,1");
        TPrintRenderer({.fields = fields, .fieldCount = 2, .params = params}, {}, [](int, int) {
        }).RenderDICOMPrint(printer);
    };
    const TMessageAnswers answers{Answer::No, Answer::Yes};
    // The answer No must end the print before a job gets into the queue; the second call gets Yes
    // and prints the rest.
    EXPECT_THROW(print({good, bad}), EAbort);
    EXPECT_TRUE(printer.GetJobs().empty());
    print({good, bad});
    EXPECT_EQ(printer.GetJobs().size(), 1u);
    // With no image left to print, this fails without a question: there are still two texts
    // afterwards.
    EXPECT_THROW(print({bad, nullptr}), Exception);
    EXPECT_EQ(printer.GetJobs().size(), 1u);
    EXPECT_EQ(answers.Texts().size(), 2);

    // Another workstation has moved a study to its right patient since the window was opened.
    const auto other = ShowSlice(3);
    // Changes the data set alone, so the identity that the view was opened with keeps the old
    // name. That brings up a third message, and the film is still printed.
    Name(*DatasetOf(other->GetDataItem().get()), "Roe^Max");
    print({good, other});
    EXPECT_EQ(answers.Texts().size(), 3);
    EXPECT_EQ(printer.GetJobs().size(), 2u);

    // Cancelled, at last while the second image is drawn.
    for (const int last : {0, 1, 2}) {
        std::stop_source stop;
        // The renderer reports its progress here, and the stop is asked for from within that
        // report, at 0, 1 or 2 finished images. This hits the same moment in each run.
        const auto cancel = [&](int done, int) {
            if (done == last)
                stop.request_stop();
        };
        EXPECT_THROW(TPrintRenderer({.fields = {good, good}, .fieldCount = 1, .params = TPrintParam()},
                         stop.get_token(), cancel)
                         .RenderDICOMPrint(printer),
            EAbort)
            << last;
    }
    // Two files, of the two films printed above: a cancelled print leaves neither a job nor a part
    // of one.
    EXPECT_EQ(QDir(DataPath("SPOOLER/Lab")).entryList(QDir::Files).size(), 2);
}
