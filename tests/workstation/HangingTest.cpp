/*
 * Drives the whole workstation in one process: images are made from a sample DICOM file, stored or
 * opened as files, and the tests then compare what hangs in the viewer's areas with what is
 * expected. The fixture starts the program, opens a patient through the database and captures
 * layouts, while free helpers read the grid of window 0. Instances carry names made of patient,
 * study or year, and series or view, so a whole screen can be compared as one string. Loading runs
 * in the background, so a test has to wait for the load actions, and for views to be up to date,
 * before it looks. Program settings, captured protocols and stored images are shared by the tests,
 * which therefore tidy up and use different patients.
 */
#include "data/container/LoadActions.h"
#include "data/container/OpenFiles.h"
#include "data/container/PatientTree.h"
#include "data/container/StudyLoader.h"
#include "filters/measurements/MeasurementSetting.h"
#include "filters/transform/TransformationFilter.h"
#include "filters/windowlevel/ActiveWindow.h"
#include "foundation/dicom/DicomObject.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/SeriesPlacement.h"
#include "interfaces/ViewItem.h"
#include "platform/DataFolder.h"
#include "support/ConfigFiles.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"
#include "viewer/grid/SeriesDrop.h"
#include "viewer/index/PicIndex.h"
#include "viewer/index/PicIndexForm.h"
#include "viewer/protocols/HPManagerForm.h"
#include "viewer/protocols/HangingProtocolManagerV3.h"
#include "viewer/protocols/LayoutManager.h"
#include "viewer/studies/ImageImport.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QAction>
#include <QApplication>
#include <QDialog>
#include <QListWidget>
#include <QMimeData>
#include <QTemporaryDir>
#include <QTimer>

#include <gtest/gtest.h>

namespace {

// The strings go into the data set as they are, so an empty number or description stores an empty
// value, which some of the tests rely on.
struct Image
{
    const char* modality;
    const char* study; // its date, too
    const char* series;
    const char* number;
    const char* description;
};

ISeriesGrid& Grid()
{
    // Asked for anew at each call, so nothing is kept that a change of windows could make stale.
    return GetViewerWindows()->GetWindow(0)->GetSeriesGrid();
}

std::shared_ptr<IViewItem> ViewIn(int area)
{
    // An area can be divided into several tiles; the first view speaks for all of them. An empty
    // area gives null, which callers have to expect after a change of layout.
    const auto views = Grid().GetSeriesArea(area)->GetViews();
    return views.empty() ? nullptr : views.front();
}

// From area to area: the instances that are seen.
std::string Shown(int window = 0)
{
    const ISeriesGrid& grid = GetViewerWindows()->GetWindow(window)->GetSeriesGrid();
    QStringList names;
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i) {
        const auto views = grid.GetSeriesArea(i)->GetViews();
        // The dash keeps the position of an empty area: with a series only in the second of two
        // areas the result is "- 1.3.20260303.1.1".
        names << (views.empty() ? QStringLiteral("-") : views.front()->GetDataItem()->GetSOPInstanceUID());
    }
    return names.join(' ').toStdString();
}

// Each test gets a main form and a started program of its own. The database isn't emptied between
// tests, which is why they store under patient numbers of their own.
class Hanging : public testing::Test
{
protected:
    Hanging()
    {
        // The variable has to be set before the steps start, so that whatever they put into the
        // runtime folder lands in this test's temporary one.
        qputenv("XDG_RUNTIME_DIR", m_runtime.path().toUtf8());
        m_steps.Start();
    }
    ~Hanging() override
    {
        // The program is stopped first, then its load actions are dropped, so that none is left
        // over for the next test.
        m_steps.Stop();
        GetLoadActions().Clear();
        // A copy of the list, because deleting a protocol changes the one in the manager.
        // Protocols left behind would decide how the next test's patients hang.
        const std::vector<THangingProtocol> captured = GetHangingProtocolManager().GetProtocols();
        for (const THangingProtocol& protocol : captured)
            GetHangingProtocolManager().DeleteProtocol(protocol.fileName);
    }

    // Stores the image for the patient; its instance is named by study and series.
    void Store(const QString& patient, const Image& image)
    {
        // With patient "1.7", study "20260307" and series "3" the instance becomes
        // "1.7.20260307.3.1"; the last part is fixed, so a series made here has one image.
        TDicomObject object;
        object.LoadFromFile(PydicomFile("CT_small.dcm"));
        TDataset& data = object.Data();
        // The study's date is part of its UID, so two images of one patient with the same date
        // fall into one study, and another date makes a prior or a newer one.
        const QString study = patient + u'.' + image.study;
        data.SetString(tag::PatientID, patient);
        data.SetString(tag::PatientName, patient);
        data.SetString(tag::Modality, image.modality);
        data.SetString(tag::StudyInstanceUID, study);
        data.SetString(tag::StudyDate, image.study);
        data.SetString(tag::StudyDescription, "Thorax");
        data.SetString(tag::SeriesInstanceUID, study + u'.' + image.series);
        data.SetString(tag::SeriesNumber, image.number);
        data.SetString(tag::SeriesDescription, image.description);
        data.SetString(tag::SOPInstanceUID, study + u'.' + image.series + ".1");
        // The same file name serves each call, so the former image is overwritten once it has been
        // imported.
        const QString file = m_folder.filePath("image.dcm");
        object.SaveToFile(file);
        GetDataBase()->ImportFile(file);
    }

    // All of the patient, or one.
    static TStudyTree FindStudies(const QString& patient, const QString& study = {})
    {
        // Filled by the callback while Execute runs. The callback refers to this local tree and to
        // the arguments, so it must not be called after the return.
        TStudyTree tree;
        const auto retrieval = GetDataBase()->CreateRetrieval();
        retrieval->SetOnRecord([&](const TImageRecord& record, const std::shared_ptr<IFullPath>& path) {
            // The retrieval asks for the patient only, and a single study is picked out here:
            // patient "1.4" with "2026" keeps the records of study "1.4.2026".
            if (study.isEmpty() || record.studyInstanceUID == patient + u'.' + study)
                tree.Add(record, path);
        });
        TDataset keys;
        keys.SetString(tag::PatientID, patient);
        keys.SetString(tag::PatientName, patient);
        retrieval->Execute(keys);
        return tree;
    }

    // As the study browser opens them.
    static void Open(const QString& patient, decltype(&NewDataLoaded) open = NewDataLoaded, int window = 0,
        const QString& study = {})
    {
        // The opener is a parameter because the ways of opening differ: NewDataLoaded is the
        // default, and LoadAllSeries is passed where the test is about that one.
        open(*GetViewerWindows()->GetWindow(window), FindStudies(patient, study), {});
        // All load actions are looked at, not only those of this call, so an opening that was
        // begun before is waited for as well.
        EXPECT_TRUE(
            WaitFor([] { return std::ranges::none_of(GetLoadActions().GetAll(), &TLoadAction::IsPending); }));
        // Ends what the loader still does in the background, so that it can't change the grid
        // while the test compares it.
        RequireService<IDataContainer2>("IDataContainer2")->GetDataLoader().CancelAll();
    }

    // As the user keeps what he sees.
    static void Capture()
    {
        // QuickCapture doesn't return before its dialog is closed. The timer is therefore set
        // beforehand and fires in the dialog's own event loop, where the dialog is the active
        // modal widget and can be accepted.
        QTimer::singleShot(0, [] {
            auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            dialog->accept();
        });
        THPManagerForm::QuickCapture(*GetViewerWindows()->GetWindow(0));
    }

    // The order of these members matters: m_steps is made from m_mainForm and has to come after
    // it. In destruction the order is reversed, so the temporary folders go last, when nothing
    // uses them any more.
    const QTemporaryDir m_runtime;
    const QTemporaryDir m_folder;
    TMainForm m_mainForm;
    StepList m_steps = WorkstationSteps(m_mainForm);
};

std::shared_ptr<TSeries> SeriesOf(const QString& instance)
{
    // Searches whatever is loaded, hung or not. Null means that the instance isn't loaded, so a
    // result that is used at once also claims that it is.
    const auto found =
        RequireService<IDataContainer2>("IDataContainer2")->SelectInstances([&](const TInstance& i) {
            return i.GetDataItem()->GetSOPInstanceUID() == instance;
        });
    return found.empty() ? nullptr : found.front()->GetSeries();
}

}

// Hangs series by hand, captures them, and then expects the same picture on each way back: the
// next layout, the database, an empty window, and a window that another patient has divided.
TEST_F(Hanging, BringsBackWhatWasCaptured)
{
    struct Case
    {
        const char* patient;
        std::vector<Image> images;
        std::vector<const char*> hung; // study and series, from area to area
    };
    // An empty string in the last list is an area left empty, and "20250301.1" for patient 1.1
    // means instance "1.1.20250301.1.1". The last entry has to name a series, because the order of
    // its study is checked through it.
    const Case cases[] = {
        {"1.1", // with a dose report and a prior
            {{"CT", "20260301", "1", "2", "Lung"}, {"CT", "20260301", "2", "3", "Soft tissue"},
                {"SR", "20260301", "3", "99", "Dose"}, {"CT", "20250301", "1", "2", "Lung"}},
            {"20250301.1", "", "20260301.1", "20260301.2"}},
        {"1.2", // of one description
            {{"CR", "20260302", "1", "1", "Chest"}, {"CR", "20260302", "2", "2", "Chest"}},
            {"20260302.2", "20260302.1"}},
        {"1.3", // without one
            {{"MR", "20260303", "1", "4", ""}, {"MR", "20260303", "2", "5", "T2"}}, {"", "20260303.1"}},
    };
    IViewerWindow& window = *GetViewerWindows()->GetWindow(0);
    for (const Case& c : cases) {
        for (const Image& image : c.images)
            Store(c.patient, image);
        Open(c.patient);

        QStringList expected;
        const int count = static_cast<int>(c.hung.size());
        // Clearing comes first, so that nothing the program has hung by itself remains among the
        // series connected below.
        Grid().ClearAll();
        Grid().SetLayout(count, 1);
        for (int i = 0; i < count; ++i) {
            expected << (*c.hung[i] ? QString("%1.%2.1").arg(c.patient, c.hung[i]) : QString("-"));
            if (*c.hung[i])
                SeriesOf(expected.back())->Connect(Grid().GetSeriesArea(i));
        }
        // Makes sure that the picture to be captured is the intended one; otherwise the later
        // comparisons would say nothing about capturing.
        ASSERT_EQ(Shown(), expected.join(' ').toStdString());
        Capture();
        EXPECT_EQ(Shown(), expected.join(' ').toStdString()) << c.patient;

        // One area can't show any of these cases, so a match afterwards proves that the layout was
        // really applied and not just left standing. The 3 by 3 divisions below serve the same
        // purpose.
        Grid().SetLayout(1, 1);
        EXPECT_TRUE(TLayoutManager::Of(window).ApplyNextLayout());
        EXPECT_EQ(Shown(), expected.join(' ').toStdString()) << c.patient << ": applied";

        Grid().SetLayout(3, 3);
        Open(c.patient);
        EXPECT_EQ(Shown(), expected.join(' ').toStdString()) << c.patient << ": from the database";
        // The series are numbered so that their order by UID is also their order by number, for
        // example 2, 3 and 99 for patient 1.1. A layout may hang them otherwise, but must not
        // rearrange the study itself.
        EXPECT_TRUE(std::ranges::is_sorted(SeriesOf(expected.back())->GetStudy()->GetReadAccess(), {},
            [](const auto& series) { return series->GetIdentifiers().GetSeriesInstanceUID(); }))
            << c.patient << ": the next series is another one than without the layout";

        CloseFormerPatients(*RequireService<IDataContainer2>("IDataContainer2"));
        Grid().SetLayout(3, 3);
        Open(c.patient, LoadAllSeries);
        EXPECT_EQ(Shown(), expected.join(' ').toStdString()) << c.patient << ": in an empty window";

        // Now another patient is on the screen and has left a division of nine areas, with sixteen
        // tiles in the first. Neither may pass to the patient who is opened next.
        CloseFormerPatients(*RequireService<IDataContainer2>("IDataContainer2"));
        OpenFiles({PydicomFile("CT_small.dcm")});
        ASSERT_TRUE(WaitFor([] { return GetLoadActions().GetAll().empty(); }));
        Grid().SetLayout(3, 3);
        Grid().GetSeriesArea(0)->SetLayout(4, 4);
        Open(c.patient, LoadAllSeries);
        EXPECT_EQ(Shown(), expected.join(' ').toStdString()) << c.patient << ": after another patient";
        EXPECT_EQ(Grid().GetSeriesArea(0)->GetTiles(), QSize(1, 1)) << "those were the former one's";
    }

    CloseFormerPatients(*RequireService<IDataContainer2>("IDataContainer2"));
    // Deliberately not waited for: patient 1.2 is opened while 1.1 may still be loading. The
    // waiting inside Open covers both.
    LoadAllSeries(window, FindStudies("1.1"));
    Open("1.2", LoadAllSeries);
    EXPECT_TRUE(SeriesOf("1.1.20260301.1.1") && SeriesOf("1.2.20260302.1.1"))
        << "one was opened before the other had come";
    const auto late = SeriesOf("1.1.20260301.1.1");
    const auto placement = RequireService<ISeriesPlacement>("ISeriesPlacement");
    EXPECT_FALSE(placement->HasRoom(*late, *Supports<IImageItem>(late->Get(0)->GetDataItem())))
        << "its place is free, but beside another patient";
}

// A protocol that has only a modality must still be recognisable in the list of the manager's
// form, where its entry has to contain "PX".
TEST_F(Hanging, ProtocolsWithoutANameAreCalledByWhatTheyAreFor)
{
    IViewerWindow& window = *GetViewerWindows()->GetWindow(0);
    THangingProtocol protocol;
    protocol.modality = "PX";
    // The file name is given when saving and is needed to delete the protocol again.
    const QString file = GetHangingProtocolManager().SaveProtocol(protocol).fileName;
    THPManagerForm::ShowFor(window);
    auto* form = window.GetWidget()->findChild<THPManagerForm*>();
    ASSERT_TRUE(form);
    EXPECT_EQ(form->findChild<QListWidget*>()->findItems("PX", Qt::MatchContains).size(), 1);
    GetHangingProtocolManager().DeleteProtocol(file);
    form->close();
}

// The title is much narrower than 420 pixels, so the minimum that was set has to survive.
TEST_F(Hanging, ATitleOnlyWidensItsDialog)
{
    QDialog dialog;
    dialog.setMinimumWidth(420);
    dialog.setWindowTitle("Edit the protocol");
    // Polishes the dialog without showing it, so that anything which adapts dialogs at that moment
    // has had its turn before the width is read.
    dialog.ensurePolished();
    EXPECT_EQ(dialog.minimumWidth(), 420);
}

namespace {

// Keys for Press. With the view numbers of MakeMammograms, the areas then show 4 3 2 1 for the
// four views, 4 3 for both oblique and 2 1 for both craniocaudal ones. With a prior, its view
// stands to the left of the current one: 3 3 1 1 for the left side, and 3 3 for its oblique view.
constexpr char kFourViews[] = "{A4A02090-57BB-4A70-8C29-2BF0037BB98D}";
constexpr char kBothOblique[] = "{B535EF0D-D51A-459F-8BA3-5C4E6689C5A7}";
constexpr char kBothCraniocaudal[] = "{B705ABF4-2662-444C-B2F4-60EBED7E081F}";
constexpr char kLeftWithPrior[] = "{C7920CB2-C0E5-4590-B7BE-533AF3FD0F5F}";
constexpr char kLeftObliqueWithPrior[] = "{99D3BEA8-D620-478E-851C-90C3578A112B}";

// The four views of a study, and a spot of the left breast that was taken last; their instances are named by
// year and view. Oblique views come from a larger detector.
QStringList MakeMammograms(
    const QTemporaryDir& folder, const char* year, double spacing, bool hasSpot = false)
{
    // The position in this table gives the view its number: 1 and 2 are craniocaudal, left and
    // right, 3 and 4 oblique, and 5 is the spot. The expected strings in the tests depend on this
    // order.
    constexpr struct
    {
        const char* side;
        const char* code;
        bool isOblique = false;
        bool isSpot = false;
    } kViews[] = {{"L", "399162004"}, {"R", "399162004"}, {"L", "399368009", true}, {"R", "399368009", true},
        {"L", "399162004", false, true}};
    QStringList files;
    // One object is changed from view to view and saved each time, so whatever isn't set again is
    // carried over. The spot's modifier would cling to any view that came after it, so the spot
    // has to stay last.
    TDicomObject object;
    object.LoadFromFile(PydicomFile("CT_small.dcm"));
    TDataset& data = object.Data();
    data.SetString(tag::Modality, "MG");
    data.SetString(tag::PatientID, "1.4");
    data.SetString(tag::PatientName, "1.4");
    data.SetString(tag::StudyInstanceUID, QString("1.4.%1").arg(year));
    data.SetString(tag::StudyDate, QString(year) + "0101");
    TDataset& code = data.MakeSequence(tag::ViewCodeSequence).Add();
    code.SetString(tag::CodingSchemeDesignator, "SCT");
    for (const auto& view : kViews) {
        if (view.isSpot && !hasSpot)
            continue;
        // Each view is a series of its own: the third of 2026 is series "1.4.2026.3" with instance
        // "1.4.2026.3.1". The file has the name of the series, so a second call for the same year
        // and folder overwrites the first one's files.
        const QString name = QString("1.4.%1.%2").arg(year).arg(files.size() + 1);
        code.SetString(tag::CodeValue, view.code);
        if (view.isSpot)
            code.MakeSequence(tag::ViewModifierCodeSequence).Add().SetString(tag::CodeValue, "399055006");
        // With a spacing of 0.5 the oblique views get 0.6 and the others 0.5. Views hung at one
        // scale would thus differ in true size, which the tests of equal size need.
        data.SetString(tag::PixelSpacing, QString("%1\\%1").arg(spacing * (view.isOblique ? 1.2 : 1)));
        data.SetString(tag::ImageLaterality, view.side);
        data.SetString(tag::SeriesInstanceUID, name);
        data.SetString(tag::SeriesDescription, QString("%1 %2").arg(view.side, view.code));
        data.SetString(tag::SOPInstanceUID, name + ".1");
        data.SetString(tag::InstanceNumber, QString::number(files.size() + 1));
        files << folder.filePath(name);
        object.SaveToFile(files.back());
    }
    return files;
}

void Press(const char* command)
{
    GetViewerWindows()->GetWindow(0)->FindAction(command)->trigger();
    // The areas are counted after the command, as it may have divided the window anew. An empty
    // area counts as done, since no view will ever become up to date there.
    for (int i = 0; i < Grid().GetSeriesAreaCount(); ++i)
        EXPECT_TRUE(WaitFor([&] { return !ViewIn(i) || ViewIn(i)->IsUpToDate(); }));
}

// Screen pixels a millimetre.
double SizeIn(int area)
{
    const auto view = ViewIn(area);
    // The scale is in screen pixels for each image pixel, so at scale 2 and 0.5 mm a pixel, a
    // millimetre takes 4 screen pixels. Equal values mean that two breasts are seen equally large,
    // whatever their detectors.
    return view->GetTransformInfo()->GetScale() / PixelSizeOf(*view).width();
}

// Of the left or the right edge of the image, from the edge of its area in the middle of a pair.
double GapIn(int area)
{
    const auto transform = ViewIn(area)->GetTransformInfo();
    const QRectF image(QPointF(), transform->GetPlacement().imageSize);
    // Both upper corners are transformed because a mirrored image has its left edge on the right
    // of the screen; min and max then find the edge that counts.
    const double a = transform->ImageToScreen(image.topLeft()).x();
    const double b = transform->ImageToScreen(image.topRight()).x();
    // Even areas are the left half of a pair and meet their partner at their right side; odd ones
    // meet it at x = 0. An image that ends at 290 in an even area 300 wide has a gap of 10.
    return area % 2 == 0 ? transform->GetPlacement().viewSize.width() - std::max(a, b) : std::min(a, b);
}

double WindowIn(int area)
{
    const auto setting = FindWindowLevel(ViewIn(area));
    // Zero stands for a view without a setting, so it can't be mistaken for a window that a test
    // has chosen.
    return setting ? setting->GetValues().window : 0;
}

}

TEST_F(Hanging, MammogramsMeetInTheMiddleAndMoveTogether)
{
    // These settings belong to the program and not to the fixture, so the test sets them back at
    // its end.
    GUIConfig().EnableMammoSync = true;
    GUIConfig().AutoRotateMammoImages = true;
    const QStringList prior = MakeMammograms(m_folder, "2024", 0.7);
    // The prior's files come first on purpose: the current study must take the screen although the
    // other one was there before it.
    OpenFiles(prior + MakeMammograms(m_folder, "2026", 0.5));
    EXPECT_TRUE(WaitFor([] { return GetLoadActions().GetAll().empty(); }));
    const std::string fourViews = "1.4.2026.4.1 1.4.2026.3.1 1.4.2026.2.1 1.4.2026.1.1";
    EXPECT_EQ(Shown(), fourViews) << "the prior study came first and had to leave";

    Press(kLeftWithPrior);
    EXPECT_EQ(Shown(), "1.4.2024.3.1 1.4.2026.3.1 1.4.2024.1.1 1.4.2026.1.1");
    for (int area = 0; area < 4; ++area)
        EXPECT_NEAR(GapIn(area), 0, 1) << area;
    // Area 0 has 0.84 mm a pixel (0.7 times 1.2) and area 1 has 0.6, so the prior needs 1.4 times
    // the scale to look equally large.
    EXPECT_NEAR(SizeIn(0), SizeIn(1), 0.01) << "detectors of two kinds";
    // A left breast usually hangs in the right half of a pair. The prior hangs in the left half
    // here and has to be mirrored to meet its partner in the middle.
    EXPECT_TRUE(ViewIn(0)->GetTransformInfo()->GetOrientation().IsMirrored());

    GetLTransformFilter()->ZoomIn(*ViewIn(1));
    // The partner follows the zoom on its own, so both views have to be ready before their sizes
    // are compared.
    EXPECT_TRUE(WaitFor([] { return ViewIn(0)->IsUpToDate() && ViewIn(1)->IsUpToDate(); }));
    EXPECT_NEAR(SizeIn(0), SizeIn(1), 0.01);
    EXPECT_GT(SizeIn(0), 1.05 * SizeIn(2)) << "the other pair stays";

    const auto chooseWindow = [](int area, double window) {
        // The window is changed in whichever view port is active, so the wanted area has to be
        // made active first.
        GetGUIManager()->SetActiveViewPort(Grid().GetSeriesArea(area)->GetViewPort(0));
        ChangeActiveWindow([&](WindowLevelValues& values) { values.window = window; });
    };
    chooseWindow(1, 111);
    EXPECT_NE(WindowIn(3), 111) << "not beside a prior";
    Press(kFourViews);
    EXPECT_EQ(Shown(), fourViews);
    // Four views of one study share a window, so the change in area 0 has to reach all of them;
    // beside a prior, area 3 kept its own.
    chooseWindow(0, 222);
    for (int area = 0; area < 4; ++area)
        EXPECT_EQ(WindowIn(area), 222) << area;
    GUIConfig().EnableMammoSync = false;
    GUIConfig().AutoRotateMammoImages = false;
}

// As when they are read from a slow disc, or the user looks for the prior study afterwards.
TEST_F(Hanging, MammogramsThatComeLaterJoinTheOthers)
{
    const auto open = [](const QStringList& files) {
        OpenFiles(files);
        EXPECT_TRUE(WaitFor([] { return GetLoadActions().GetAll().empty(); }));
    };
    const QStringList current = MakeMammograms(m_folder, "2026", 0.5);
    // The two craniocaudal views come first and the two oblique ones in a second request; together
    // they have to fill the same places as if they had come at once.
    open(current.first(2));
    open(current.last(2));
    EXPECT_EQ(Shown(), "1.4.2026.4.1 1.4.2026.3.1 1.4.2026.2.1 1.4.2026.1.1");
    EXPECT_TRUE(WaitFor([] { return ViewIn(2)->IsUpToDate() && ViewIn(3)->IsUpToDate(); }));
    // Areas 2 and 3 hold the views of the first request. The second one must not have parted them,
    // so zooming one still has to take the other along.
    GetLTransformFilter()->ZoomIn(*ViewIn(2));
    EXPECT_TRUE(WaitFor([] { return ViewIn(2)->IsUpToDate() && ViewIn(3)->IsUpToDate(); }));
    EXPECT_GT(SizeIn(2), 1.05 * SizeIn(0));
    EXPECT_NEAR(SizeIn(2), SizeIn(3), 0.01) << "partners since the first request";

    // No prior is loaded yet, so its two places stay empty. They remain reserved, and when the
    // prior arrives its left views take them, while its right ones find no place.
    Press(kLeftWithPrior);
    EXPECT_EQ(Shown(), "- 1.4.2026.3.1 - 1.4.2026.1.1");
    open(MakeMammograms(m_folder, "2024", 0.7));
    EXPECT_EQ(Shown(), "1.4.2024.3.1 1.4.2026.3.1 1.4.2024.1.1 1.4.2026.1.1");
    EXPECT_TRUE(WaitFor([] { return ViewIn(0)->IsUpToDate() && ViewIn(1)->IsUpToDate(); }));
    EXPECT_NEAR(SizeIn(0), SizeIn(1), 0.01);
}

// Whether files that arrive late may change the screen depends on their age and on how many were
// asked for: several files of a prior are only loaded, a single one is hung, and a newer study is
// shown.
TEST_F(Hanging, OnlyAnEarlierStudyOfMammogramsWaitsAmongTheThumbnails)
{
    const auto open = [](const QStringList& files) {
        OpenFiles(files);
        EXPECT_TRUE(WaitFor([] { return GetLoadActions().GetAll().empty(); }));
        RequireService<IDataContainer2>("IDataContainer2")->GetDataLoader().CancelAll(); // waits for its end
    };
    const QStringList prior = MakeMammograms(m_folder, "2024", 0.7);
    open(MakeMammograms(m_folder, "2026", 0.5));
    const std::string fourViews = "1.4.2026.4.1 1.4.2026.3.1 1.4.2026.2.1 1.4.2026.1.1";
    ASSERT_EQ(Shown(), fourViews);
    open(prior.first(3));
    EXPECT_EQ(Shown(), fourViews);
    // The prior hasn't been hung, but it must be loaded so that it can be found among the
    // thumbnails.
    EXPECT_TRUE(SeriesOf("1.4.2024.3.1"));
    open(prior.last(1));
    EXPECT_TRUE(SeriesOf("1.4.2024.4.1")->GetConnection()) << "the user has asked for this one";

    const QStringList newer = MakeMammograms(m_folder, "2028", 0.5).first(2);
    for (const QString& file : newer) {
        TDicomObject object;
        object.LoadFromFile(file);
        object.Data().Remove(tag::ViewCodeSequence); // so that no place is waiting for it
        object.SaveToFile(file);
    }
    open(newer);
    // Only the year is looked for, because the test doesn't lay down which area the newer study
    // gets.
    EXPECT_TRUE(Shown().find("1.4.2028.") != std::string::npos)
        << "the newer study is on the screen: " << Shown();
}

// Whoever puts them there.
TEST_F(Hanging, MammogramsLieTheSameHoweverTheyHaveCome)
{
    GUIConfig().AutoRotateMammoImages = true;
    OpenFiles(MakeMammograms(m_folder, "2024", 0.7) + MakeMammograms(m_folder, "2026", 0.5, true));
    EXPECT_TRUE(WaitFor([] { return GetLoadActions().GetAll().empty(); }));
    // Gives size, gap and mirroring as text, for instance "4.00 0 1". Rounding to two decimals and
    // to whole pixels lets two states be compared as strings in spite of tiny differences.
    const auto look = [](int area) {
        EXPECT_TRUE(WaitFor([&] { return ViewIn(area) && ViewIn(area)->IsUpToDate(); }));
        const bool isMirrored = ViewIn(area)->GetTransformInfo()->GetOrientation().IsMirrored();
        return QString("%1 %2 %3").arg(SizeIn(area), 0, 'f', 2).arg(GapIn(area), 0, 'f', 0).arg(isMirrored);
    };
    Press(kLeftObliqueWithPrior);
    ASSERT_EQ(Shown(), "1.4.2024.3.1 1.4.2026.3.1");
    const QString expected = look(0) + ", " + look(1);

    const auto prior = SeriesOf("1.4.2024.3.1");
    ISeriesArea* const area = Grid().GetSeriesArea(0);
    TPicIndex& thumbnails = *FindPicIndex(*GetViewerWindows()->GetWindow(0));
    // Three ways of bringing the prior's oblique view into area 0. The result has to look exactly
    // as if the key had hung it.
    const std::pair<const char*, std::function<void()>> roads[] = {
        {"drag", [&] { DropOn(*area, *MakeSeriesDrag(*prior->Get(0))); }},
        {"place beside a thumbnail", [&] { Q_EMIT thumbnails.PlaceClicked(prior, 0); }},
        {"thumbnail",
            [&] {
                // The signal of a clicked thumbnail names only the image, not an area, so the
                // target is made active beforehand.
                GetGUIManager()->SetActiveViewPort(area->GetViewPort(0));
                Q_EMIT thumbnails.ImageClicked(prior->Get(0));
            }},
    };
    for (const auto& [name, go] : roads) {
        // Takes the prior off the screen again, so that each way starts from the same state and
        // really has to place it.
        Press(kBothOblique);
        ASSERT_EQ(Shown(), "1.4.2026.4.1 1.4.2026.3.1");
        go();
        ASSERT_EQ(Shown(), "1.4.2024.3.1 1.4.2026.3.1") << name;
        EXPECT_EQ(look(0) + ", " + look(1), expected) << name;
    }

    Press(kBothCraniocaudal);
    EXPECT_EQ(Shown(), "1.4.2026.2.1 1.4.2026.1.1") << "the spot was taken later, but shows a part only";
    // In the order 1 to 5, area 0 goes on from view 2 to 3 and area 1 from view 1 to 2. The two
    // that now stand side by side differ in kind and pixel spacing, but still have to be equally
    // large.
    for (const int i : {0, 1}) {
        GetGUIManager()->SetActiveViewPort(Grid().GetSeriesArea(i)->GetViewPort(0));
        Press("{D112E3D5-81A6-46BE-9C2D-42DDA82C7921}"); // the next series
    }
    EXPECT_EQ(Shown(), "1.4.2026.3.1 1.4.2026.2.1");
    look(0);
    look(1);
    EXPECT_NEAR(SizeIn(0), SizeIn(1), 0.01);

    Press(kFourViews);
    // Area 2 is enlarged with its partner, area 1 isn't. With two areas left, these two become
    // neighbours of different size, and their sizes have to be matched anew.
    GetLTransformFilter()->ZoomIn(*ViewIn(2));
    GetGUIManager()->SetActiveViewPort(Grid().GetSeriesArea(2)->GetViewPort(0));
    Grid().SetLayout(2, 1);
    ASSERT_EQ(Shown(), "1.4.2026.3.1 1.4.2026.2.1") << "each has lost its partner";
    look(0);
    look(1);
    EXPECT_NEAR(SizeIn(0), SizeIn(1), 0.01);
    GUIConfig().AutoRotateMammoImages = false;
}

// Equal size has to hold in millimetres, so it must be worked out again when the user changes the
// pixel size of one view, or turns it.
TEST_F(Hanging, MammogramsStayEquallyLargeWhenOneIsCalibratedOrTurned)
{
    const QStringList files = MakeMammograms(m_folder, "2026", 0.5);
    for (const QString& file : files) { // higher than wide, as detectors are
        TDicomObject object;
        object.LoadFromFile(file);
        object.Data().SetInt(tag::Columns, 64);
        object.SaveToFile(file);
    }
    OpenFiles(files);
    EXPECT_TRUE(WaitFor([] { return GetLoadActions().GetAll().empty(); }));
    Press(kBothCraniocaudal);
    const auto expectEqual = [](const char* when) {
        EXPECT_TRUE(WaitFor([] { return ViewIn(0)->IsUpToDate() && ViewIn(1)->IsUpToDate(); }));
        EXPECT_NEAR(SizeIn(0), SizeIn(1), 0.01) << when;
    };
    const auto calibrate = [](double pixelSize) {
        EditValues(*FindMeasurements(*ViewIn(0)), ViewIn(0).get(),
            [&](MeasurementValues& values) { values.calibration = pixelSize; });
    };
    // The files say 0.5 mm for these views, so area 0 is calibrated once to half and once to
    // double of that. It is looked at right after the change and again after the views were hung
    // anew.
    for (const double pixelSize : {0.25, 1.0}) {
        calibrate(pixelSize);
        expectEqual("calibrated");
        Press(kBothCraniocaudal);
        expectEqual("hung anew");
    }
    GetLTransformFilter()->ZoomToRealSize(*ViewIn(0));
    expectEqual("in true size");

    calibrate(0);
    Press(kBothCraniocaudal);
    GetLTransformFilter()->RotateLeft(*ViewIn(0));
    expectEqual("turned by a quarter");
    const TTransformInfo::Placement& placement = ViewIn(0)->GetTransformInfo()->GetPlacement();
    // After a quarter turn the image's height lies along the width of the view, so it is the
    // height that has to fit. One pixel is allowed for rounding.
    EXPECT_LE(placement.scale * placement.imageSize.height(), placement.viewSize.width() + 1) << "cut off";
}

TEST_F(Hanging, MammogramsKeepTheirWindowsUntilTheUserChangesThem)
{
    const auto chooseWindow = [](int area, double window) {
        GetGUIManager()->SetActiveViewPort(Grid().GetSeriesArea(area)->GetViewPort(0));
        ChangeActiveWindow([&](WindowLevelValues& values) { values.window = window; });
    };
    // The windows from area to area as one string, so that a failure shows at once which of them
    // has changed.
    const auto windows = [] {
        QStringList list;
        for (int area = 0; area < Grid().GetSeriesAreaCount(); ++area)
            list << QString::number(WindowIn(area));
        return list.join(' ').toStdString();
    };
    for (const QString& file : MakeMammograms(m_folder, "2024", 0.7) + MakeMammograms(m_folder, "2026", 0.5))
        GetDataBase()->ImportFile(file);
    Open("1.4");
    Press(kLeftWithPrior);
    // Gives 100 to the prior's view 3, 200 to the current view 3, 300 to the prior's view 1 and
    // 400 to the current view 1. The numbers expected below follow these images and not the areas.
    for (int area = 0; area < 4; ++area)
        chooseWindow(area, 100 * (area + 1));
    CloseFormerPatients(*RequireService<IDataContainer2>("IDataContainer2"));

    // Switched on only now, so that the four different windows could be chosen before without
    // affecting each other.
    GUIConfig().EnableMammoSync = true;
    Open("1.4");
    Press(kFourViews);
    // Area 0 shows the current view 4, whose window nobody has chosen. The value stands for the
    // current view 2 as well.
    const double unchanged = WindowIn(0);
    Press(kLeftWithPrior);
    EXPECT_EQ(windows(), "100 200 300 400");
    Press(kFourViews);
    // The areas show 4 3 2 1: views 3 and 1 keep 200 and 400, the other two still have the window
    // they were opened with. Merely hanging them together must not make the windows equal.
    EXPECT_EQ(windows(), QString("%1 200 %1 400").arg(unchanged).toStdString());

    // The prior's view 3 comes back by hand with its 100. As long as it hangs there, a change in
    // area 1 stays in area 1.
    SeriesOf("1.4.2024.3.1")->Connect(Grid().GetSeriesArea(0));
    chooseWindow(1, 555);
    EXPECT_EQ(windows(), QString("100 555 %1 400").arg(unchanged).toStdString())
        << "compared with a prior study that no key has hung";
    Press(kLeftWithPrior);
    // Replaces both prior views, so that only the current study is left and a change has to reach
    // all four again.
    SeriesOf("1.4.2026.4.1")->Connect(Grid().GetSeriesArea(0));
    SeriesOf("1.4.2026.2.1")->Connect(Grid().GetSeriesArea(2));
    chooseWindow(1, 444);
    EXPECT_EQ(windows(), "444 444 444 444") << "the prior study has left";

    Press(kBothOblique);
    Capture();
    Open("1.4");
    ASSERT_EQ(Shown(), "1.4.2026.4.1 1.4.2026.3.1");
    chooseWindow(0, 666);
    EXPECT_EQ(windows(), "666 666") << "in a captured layout, too";
    GUIConfig().EnableMammoSync = false;
}

// The series numbers are none, 2 and 1 for series 1, 2 and 3, so the expected order is 3, 2, 1.
// The fourth area of the window stays empty.
TEST_F(Hanging, SeriesWithoutANumberComeLast)
{
    Store("1.7", {"MR", "20260307", "1", "", "Localizer"});
    Store("1.7", {"MR", "20260307", "2", "2", "T2"});
    Store("1.7", {"MR", "20260307", "3", "1", "T1"});
    Open("1.7", LoadAllSeries);
    EXPECT_EQ(Shown(), "1.7.20260307.3.1 1.7.20260307.2.1 1.7.20260307.1.1 -");
    QStringList order; // of thumbnails, and of the next series
    for (const auto& series : SeriesOf("1.7.20260307.1.1")->GetStudy()->GetReadAccess())
        order << series->Get(0)->GetDataItem()->GetSOPInstanceUID();
    EXPECT_EQ(order.join(' ').toStdString(), "1.7.20260307.3.1 1.7.20260307.2.1 1.7.20260307.1.1");
}

// The division made for one patient must not be inherited by the next: the mammograms need four
// areas, a single radiograph gets two. This is checked in the first window, in a second one, and
// for a file.
TEST_F(Hanging, EachPatientFindsTheWindowDividedForHim)
{
    OpenFiles(MakeMammograms(m_folder, "2026", 0.5));
    EXPECT_TRUE(WaitFor([] { return GetLoadActions().GetAll().empty(); }));
    EXPECT_EQ(Grid().GetSeriesAreaCount(), 4);
    Store("1.5", {"CR", "20260305", "1", "1", "Hand"});
    Open("1.5", LoadAllSeries);
    EXPECT_EQ(Shown(), "1.5.20260305.1.1 -") << "opened beside what is loaded";

    IViewerWindow& second = GetViewerWindows()->CreateViewerWindow();
    second.Show();
    ASSERT_EQ(second.GetSeriesGrid().GetSeriesAreaCount(), 4);
    Store("1.6", {"CR", "20260306", "1", "1", "Knee"});
    Open("1.6", LoadAllSeries, 1);
    EXPECT_EQ(second.GetSeriesGrid().GetSeriesAreaCount(), 2);
    // Opening in the second window must leave the first one as it was.
    EXPECT_EQ(Shown(), "1.5.20260305.1.1 -");

    second.GetSeriesGrid().ClearAll();
    second.GetSeriesGrid().SetLayout(3, 3);
    RequireService<IImageImport>("IImageImport")->Open({PydicomFile("CT_small.dcm")}, second);
    // The import returns before its image hangs, so the division is looked at only when the first
    // area has a view.
    EXPECT_TRUE(WaitFor([&] { return !second.GetSeriesGrid().GetSeriesArea(0)->GetViews().empty(); }));
    EXPECT_EQ(second.GetSeriesGrid().GetSeriesAreaCount(), 2) << "opened as a file";
    second.Close();
}

// Which is still loaded, and may hang in another window.
TEST_F(Hanging, AStudyOpensInsteadOfAFormerOneOfItsPatient)
{
    for (const QString& file : MakeMammograms(m_folder, "2024", 0.7) + MakeMammograms(m_folder, "2026", 0.5))
        GetDataBase()->ImportFile(file);
    Store("1.7", {"CR", "20260307", "1", "1", "Hand"});
    const auto fourViews = [](const char* year) {
        return QString("1.4.%1.4.1 1.4.%1.3.1 1.4.%1.2.1 1.4.%1.1.1").arg(year).toStdString();
    };
    // The third round opens a study that is still loaded from the first one. Patient 1.7 takes the
    // window in between, so the four views can't just have been left there.
    for (const char* year : {"2024", "2026", "2024"}) {
        Open("1.7", LoadAllSeries);
        EXPECT_EQ(Shown(), "1.7.20260307.1.1 -");
        Open("1.4", LoadAllSeries, 0, year);
        EXPECT_EQ(Shown(), fourViews(year));
    }

    IViewerWindow& second = GetViewerWindows()->CreateViewerWindow();
    second.Show();
    Store("1.8", {"CR", "20260308", "1", "1", "Knee"});
    Open("1.8", LoadAllSeries, 1);
    Open("1.4", LoadAllSeries, 1, "2026");
    // The first window still shows 2024 from the last round, although another study of the same
    // patient was opened in the second.
    EXPECT_EQ(Shown(0), fourViews("2024"));
    EXPECT_EQ(Shown(1), fourViews("2026"));
    second.Close();
}

// Data folders of former versions don't say how protocols are ordered.
TEST_F(Hanging, TheLayoutThatWasKeptLastComesFirst)
{
    const ConfigFiles settings(DataPath({}));
    const QByteArray delivered = settings.Read(kGlobalDataIni);
    // Set up before the file is changed, so that the delivered settings come back even if an
    // assertion ends the test early.
    const auto back = qScopeGuard([&] { settings.Write(kGlobalDataIni, delivered); });
    QByteArray former = delivered;
    settings.Write(kGlobalDataIni, former.replace("OrderHangingProtocolsByQuality=1", ""));
    // The replacement changes "former" itself, so equal contents would mean that the entry wasn't
    // found and the test would prove nothing.
    ASSERT_NE(former, delivered);
    // The settings have been read already, so they are renewed to take in the changed file.
    TConfigBase::RenewAll();

    Store("1.9", {"CT", "20260309", "1", "1", "Lung"});
    Open("1.9");
    // Captures two layouts for the same study, with the series in the last area of two and then of
    // three. Two dashes before it therefore show that the later one was chosen; the earlier would
    // give a single one.
    for (const int columns : {2, 3}) {
        Grid().ClearAll();
        Grid().SetLayout(columns, 1);
        SeriesOf("1.9.20260309.1.1")->Connect(Grid().GetSeriesArea(columns - 1));
        Capture();
    }
    Open("1.9");
    EXPECT_EQ(Shown(), "- - 1.9.20260309.1.1");
}

// A layout captured with a prior must not be used for a patient whose older study is of another
// kind, as its place for the prior would stay empty.
TEST_F(Hanging, AComparisonNeedsSomethingToCompare)
{
    const Image current{"CT", "20260310", "1", "2", "Lung"};
    Store("2.1", current);
    Store("2.1", {"CT", "20250310", "1", "2", "Lung"});
    Open("2.1");
    Grid().ClearAll();
    // The captured layout has an empty first area besides the current study and the prior. It
    // would thus betray itself by a dash if it were applied to patient 2.2.
    Grid().SetLayout(3, 1);
    SeriesOf("2.1.20260310.1.1")->Connect(Grid().GetSeriesArea(1));
    SeriesOf("2.1.20250310.1.1")->Connect(Grid().GetSeriesArea(2));
    Capture();
    Store("2.2", current);
    Store("2.2", {"CR", "20250310", "1", "1", "Knee"});
    Open("2.2");
    // The instance names consist of digits and dots, so a dash can only come from an empty area.
    EXPECT_EQ(Shown().find('-'), std::string::npos) << Shown() << ": an area is empty";
}

// Devices describe them all alike, and number them as they were taken.
TEST_F(Hanging, MammogramsHangAgainByTheirViews)
{
    // Rewrites the four views for another patient, in one series or in four, with one description
    // for all. Reversed, view 1 gets number 4 and view 4 number 1, while the instance keeps its
    // true view: "3.2.4" is view 4 with number 1. A layout that went by numbers or descriptions
    // would hang the wrong views.
    const auto store = [&](const QString& patient, bool inOneSeries, bool isReversed) {
        for (const QString& file : MakeMammograms(m_folder, "2026", 0.5)) {
            TDicomObject object;
            object.LoadFromFile(file);
            TDataset& data = object.Data();
            const int view = data.GetString(tag::InstanceNumber).toInt();
            const QString number = QString::number(isReversed ? 5 - view : view);
            const QString study = patient + ".2026";
            data.SetString(tag::PatientID, patient);
            data.SetString(tag::PatientName, patient);
            data.SetString(tag::StudyInstanceUID, study);
            data.SetString(tag::SeriesInstanceUID, study + u'.' + (inOneSeries ? "1" : number));
            data.SetString(tag::SeriesNumber, inOneSeries ? "1" : number);
            data.SetString(tag::SeriesDescription, "Screening");
            data.SetString(tag::InstanceNumber, number);
            data.SetString(tag::SOPInstanceUID, QString("%1.%2").arg(patient).arg(view));
            object.SaveToFile(file);
            GetDataBase()->ImportFile(file);
        }
    };
    const auto shown = [](const char* patient, std::initializer_list<int> views) {
        QStringList names;
        for (const int view : views)
            names << QString("%1.%2").arg(patient).arg(view);
        return names.join(' ').toStdString();
    };
    // Each round has two patients of its own, numbered in opposite order, because those of the
    // former round are still in the database.
    for (const bool inOneSeries : {true, false}) {
        const char* const first = inOneSeries ? "3.1" : "3.3";
        const char* const next = inOneSeries ? "3.2" : "3.4";
        store(first, inOneSeries, false);
        store(next, inOneSeries, true);
        Open(first);
        ASSERT_EQ(Shown(), shown(first, {4, 3, 2, 1}));
        Capture();
        EXPECT_EQ(Shown(), shown(first, {4, 3, 2, 1}));
        Open(next);
        EXPECT_EQ(Shown(), shown(next, {4, 3, 2, 1}));

        Press(kBothCraniocaudal);
        ASSERT_EQ(Shown(), shown(next, {2, 1}));
        Capture();
        EXPECT_EQ(Shown(), shown(next, {2, 1}));
        // Two captured layouts fit this patient by now, one of four views and one of two. The one
        // captured last has to win, and it must find the views although it was captured from the
        // other numbering.
        Open(first);
        EXPECT_EQ(Shown(), shown(first, {2, 1}));
        // The next round has to start without protocols, or its first opening would already follow
        // a captured layout. The file name is copied because the entry it belongs to disappears
        // during the deletion.
        while (!GetHangingProtocolManager().GetProtocols().empty())
            GetHangingProtocolManager().DeleteProtocol(
                QString(GetHangingProtocolManager().GetProtocols().front().fileName));
    }
}
