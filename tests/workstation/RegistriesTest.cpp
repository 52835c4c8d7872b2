// Whatever the rooms offer is tried here as start-up registers it, without an image and on images of each
// kind: a new command, panel or filter needs no test of its own for this.

#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/OpenFiles.h"
#include "data/container/PatientTree.h"
#include "filters/ToolWindow.h"
#include "filters/curves/LutForm.h"
#include "filters/framework/FilterList.h"
#include "filters/windowlevel/ActiveWindow.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/ini/Serializer.h"
#include "foundation/log/LogAdapter.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/CommandIcon.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/MouseConfig.h"
#include "frame/gui/Progress.h"
#include "frame/pages/ConfigurationForm.h"
#include "frame/panels/ExtForm.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"
#include "support/ChangeField.h"
#include "support/ConfigFiles.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"
#include "viewer/window/CommandPlaces.h"
#include "viewer/window/LayoutDialog.h"
#include "viewer/window/StatusText.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QAbstractSlider>
#include <QAbstractSpinBox>
#include <QAction>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDockWidget>
#include <QDoubleSpinBox>
#include <QMenuBar>
#include <QRegularExpression>
#include <QScreen>
#include <QSpinBox>
#include <QTest>
#include <QTimer>
#include <QToolButton>
#include <QTreeWidget>

#include <gtest/gtest.h>

namespace {

// An image of the one patient.
void SaveImage(const QTemporaryDir& folder, const char* source, int series, int number, int frames = 1)
{
    TDicomObject image;
    // The pixels are loaded along with the header, since the whole image is written out again
    // under new numbers and a film also needs them to repeat.
    image.LoadFromFile(PydicomFile(source), {.loadPixelData = true});
    TDataset& data = image.Data();
    data.SetString(tag::PatientID, "P");
    data.SetString(tag::PatientName, "P");
    data.SetString(tag::StudyInstanceUID, "1.2.9");
    // Patient and study are the same for all images, so the series number alone decides which of
    // them belong together: series 1 with numbers 1 and 2 becomes 1.2.9.1.1 and 1.2.9.1.2.
    data.SetString(tag::SeriesInstanceUID, QStringLiteral("1.2.9.%1").arg(series));
    data.SetString(tag::SOPInstanceUID, QStringLiteral("1.2.9.%1.%2").arg(series).arg(number));
    data.SetInt(tag::InstanceNumber, number);
    if (frames > 1) {
        // The pixel data has to grow along with the number of frames, or the header would promise
        // more than the file holds. With 4 frames the same picture stands there four times in a
        // row.
        TElement& pixels = *data.Find(tag::PixelData);
        pixels.SetRawData(pixels.GetRawData().repeated(frames));
        data.SetInt(tag::NumberOfFrames, frames);
    }
    // The name begins with the series, so files sorted by name come in the order of the series:
    // 1_1, 1_2, 2_1, 3_1.
    image.SaveToFile(folder.filePath(QStringLiteral("%1_%2.dcm").arg(series).arg(number)));
}

// The index is that of the series area: area 0 gets the two grey images of series 1, area 1 the
// colour picture, area 2 the film of four frames, and area 3 stays empty because there is no
// fourth series.
constexpr const char* kShown[] = {"on grey slices", "on a colour picture", "on a film", "without an image"};

// Starts the workstation anew for each test with four small files in a temporary folder. A test
// hands its action to ForEachImage, which shows the images, makes one area active, runs the
// action, waits for the background work and then looks for logged errors and outdated pictures. A
// timer plays the user who closes whatever dialog a command waits for.
class Registries : public testing::Test, private IProgressListener
{
protected:
    Registries()
    {
        // Both variables have to be set before the steps start below, because what runs from then
        // on looks up its folders through them.
        qputenv("XDG_RUNTIME_DIR", m_folder.path().toUtf8());
        qputenv(
            "HOME", m_folder.path().toUtf8()); // else commands find the letter that the developer has open
        SaveImage(m_folder, "MR_small.dcm", 1, 1);
        SaveImage(m_folder, "MR_small.dcm", 1, 2);
        SaveImage(m_folder, "SC_rgb_jpeg_dcmtk.dcm", 2, 1);
        // One file with four frames, unlike series 1, which has two files.
        SaveImage(m_folder, "MR_small.dcm", 3, 1, 4);
        // Closes the dialogs that commands open and wait for.
        QObject::connect(&m_user, &QTimer::timeout, [this] {
            // A modal dialog runs its own event loop, so this timer still fires while the command
            // that opened it waits. A popup comes first in the list, since it may lie on top of a
            // dialog.
            for (QWidget* open : {QApplication::activePopupWidget(), QApplication::activeModalWidget()})
                if (open && m_meet) // later, since it may open another dialog
                    QTimer::singleShot(
                        0, open, [open, meet = std::exchange(m_meet, nullptr)] { meet(*open); });
                else if (open)
                    open->close();
        });
        // The timer runs before the first step, so a dialog that start-up itself opens and waits
        // for is closed too.
        m_user.start(10);
        m_steps.Start();
    }
    // This body runs before any member is destroyed, so load actions that are still waiting go
    // while the main form and the folder exist.
    ~Registries() override { GetLoadActions().Clear(); }

    // Looked up at each call and not kept, since a command may close the window and ShowImages
    // then creates another. There must be a window when it is called.
    static IViewerWindow& Window() { return *GetViewerWindows()->GetWindow(0); }
    // Gives nothing where the active view has no window setting, as in the empty area; the tests
    // that need one return early then.
    static auto WindowSetting() { return FindWindowLevel(GetGUIManager()->GetActiveViewItem()); }
    static QDockWidget* ShowWindowPanel()
    {
        QDockWidget* const panel = Window().FindPanel("{BBDEDCA3-62F8-42B6-A304-1AEF28CC6F98}");
        panel->show();
        panel->raise();
        return panel;
    }

    std::function<void(QWidget& dialog)> m_meet; // what the user does with the next one before it is closed

    // Makes one area after the other the active one, each with what its name in kShown says.
    template <class Try> void ForEachImage(Try attempt)
    {
        // An ASSERT inside the attempt leaves only that lambda. The check for a fatal failure is
        // what ends the loop, so the remaining images are not tried after it.
        for (int i = 0; i < 4 && !HasFatalFailure(); ++i) {
            SCOPED_TRACE(kShown[i]);
            ASSERT_NO_FATAL_FAILURE(ShowImages());
            // Found again in every round, because ShowImages may have built a new window or a new
            // layout.
            GetGUIManager()->SetActiveViewPort(Window().GetSeriesGrid().GetSeriesArea(i)->GetViewPort(0));
            QApplication::processEvents(); // else painting the new frame would hide that nobody paints the
                                           // image
            attempt();
            QApplication::processEvents();
            // A command may return while its work goes on in the background. Errors and pictures
            // count only when progress has ended and no load action is left.
            ASSERT_TRUE(WaitFor([&] { return !m_isWorking && GetLoadActions().GetAll().empty(); }));
            for (int area = 0; area < Window().GetSeriesGrid().GetSeriesAreaCount(); ++area)
                Window().GetSeriesGrid().GetSeriesArea(area)->Stop(); // a film that plays has no last picture
            ExpectNoErrors();
            ExpectNewPictures();
        }
    }

    // The last command may have closed the window, or what it shows.
    void ShowImages()
    {
        if (GetViewerWindows()->GetCount() == 0)
            GetViewerWindows()->CreateViewerWindow().Show();
        // Loading is skipped as long as all four areas still show what they should, so most
        // commands need not wait for files.
        if (!IsShown()) {
            const auto container = RequireService<IDataContainer2>("IDataContainer2");
            // Cancelled before the list is cleared, else a load that is still under way could
            // bring images of the old round into the new one.
            container->GetDataLoader().CancelAll();
            container->GetPatientsList().ClearAll();
            // Four areas with one view port each: three for the series and one that stays empty.
            // IsShown counts on exactly this layout.
            Window().GetSeriesGrid().SetLayout(2, 2);
            for (int i = 0; i < 4; ++i)
                Window().GetSeriesGrid().GetSeriesArea(i)->SetLayout(1, 1);
            const QDir folder(m_folder.path());
            QStringList files;
            for (const QString& name : folder.entryList({"*.dcm"}, QDir::Files, QDir::Name))
                files << folder.filePath(name);
            OpenFiles(files);
        }
        // Panels that grow with their texts would make the images smaller.
        for (auto* dock : Window().GetWidget()->findChildren<QDockWidget*>())
            dock->hide();
        // The views are waited for as well as the files, so that the attempt starts from finished
        // pictures and a later difference comes from the attempt.
        ASSERT_TRUE(
            WaitFor([] { return IsShown() && AreViewsUpToDate() && GetLoadActions().GetAll().empty(); }));
    }

    void ExpectNoErrors(const QString& allowed = {})
    {
        const auto log = std::dynamic_pointer_cast<TLogAdapter>(GetLogMessage());
        const auto channel = log->Channels()->GetOrAdd(kErrorChannel);
        // Every string ends with an empty one, so without the check for an empty text the default
        // would let all errors pass. With a text given, only errors that end with it are let
        // through.
        for (const LogLine& line : channel->GetLines(0, channel->GetCount()))
            EXPECT_TRUE(line.kind != LineKind::Error || (!allowed.isEmpty() && line.text.endsWith(allowed)))
                << line.text.toStdString();
        // Emptied after reading, so an error is reported for the row that caused it and not again
        // for those that follow.
        channel->Clear();
    }

    // What is on the screen by itself is what a view that is rendered anew gives.
    void ExpectNewPictures()
    {
        ASSERT_TRUE(WaitFor(AreViewsUpToDate)) << "an old picture stays on the screen";
        // Taken before anything is forced to render, since afterwards a forgotten repaint could no
        // longer be seen.
        const auto shown = GrabScreen();
        for (const IViewPort* viewPort : ViewPorts())
            if (const auto view = viewPort->GetViewItem()) {
                const QSize size = view->GetRenderSize();
                // Setting the same size again might change nothing. One pixel more each way and
                // then back, say 200 x 100 to 201 x 101 and back, ends at the old size with a new
                // picture.
                view->SetRenderSize(size + QSize(1, 1)); // lets the buffers go
                view->SetRenderSize(size);
            }
        ASSERT_TRUE(WaitFor(AreViewsUpToDate));
        const auto renewed = GrabScreen();
        // Both lists come from ViewPorts, which goes through the areas in a fixed order, so equal
        // indexes mean the same tile.
        for (std::size_t tile = 0; tile < shown.size(); ++tile)
            EXPECT_TRUE(shown[tile] == renewed[tile]) << "an old picture stayed in tile " << tile;
    }

private:
    // A percentage means that work is going on, 0 included; no value at all means that it has
    // ended.
    void ProgressChanged(std::optional<int> percent) override { m_isWorking = percent.has_value(); }

    static std::vector<IViewPort*> ViewPorts()
    {
        std::vector<IViewPort*> viewPorts;
        const ISeriesGrid& grid = Window().GetSeriesGrid();
        for (int area = 0; area < grid.GetSeriesAreaCount(); ++area)
            for (int i = 0; i < grid.GetSeriesArea(area)->GetViewPortCount(); ++i)
                viewPorts.push_back(grid.GetSeriesArea(area)->GetViewPort(i));
        return viewPorts;
    }
    static bool AreViewsUpToDate()
    {
        return std::ranges::all_of(ViewPorts(), [](const IViewPort* viewPort) {
            const auto view = viewPort->GetViewItem();
            // A view port without a view counts as up to date, else the empty fourth area would
            // keep every wait from ending.
            return !view || view->IsUpToDate();
        });
    }
    static std::vector<QImage> GrabScreen()
    {
        for (int i = 0; i < 2; ++i) { // what comes first may ask for more
            QApplication::processEvents();
            for (auto* text : Window().GetWidget()->findChildren<TStatusText*>())
                text->hide();                             // of work that ends now
            QEvent paintWhatIsDue(QEvent::UpdateRequest); // Qt would do so in 5 ms
            QApplication::sendEvent(Window().GetWidget(), &paintWhatIsDue);
        }
        std::vector<QImage> pictures;
        for (IViewPort* viewPort : ViewPorts()) {
            const QWidget& tile = *viewPort->GetWidget();
            // The grab is of the top-level window, so the tile's corner has to be given in that
            // window's coordinates.
            const QPoint place = tile.mapTo(tile.window(), QPoint());
            pictures.push_back(
                tile.screen()
                    ->grabWindow(tile.window()->winId(), place.x(), place.y(), tile.width(), tile.height())
                    .toImage());
        }
        return pictures;
    }

    static bool IsShown()
    {
        const ISeriesGrid& grid = Window().GetSeriesGrid();
        const auto frames = [&](int area) {
            const auto views = grid.GetSeriesArea(area)->GetViews();
            const auto image = views.empty() ? nullptr : views[0]->GetImageItem();
            // Frames of the first image times the number of views, so 2 may be one frame in two
            // views or two frames in one. An area without views or without an image gives 0, which
            // is what the fourth area must have.
            return image ? image->GetFrameCount() * static_cast<int>(views.size()) : 0;
        };
        return grid.GetSeriesAreaCount() == 4 && frames(0) == 2 && frames(1) == 1 && frames(2) == 4
            && frames(3) == 0;
    }
    // Members are destroyed from the last to the first. The folder is declared first so that it
    // outlives the form and the steps, and the steps come after the form that they are made from.
    const QTemporaryDir m_folder;
    bool m_isWorking = false; // in the background
    Subscription m_progress = AddProgressListener(this);
    QTimer m_user;
    TMainForm m_mainForm;
    StepList m_steps = WorkstationSteps(m_mainForm);
};

// Each of them names a row: two rows with the same one could not be told apart.
class UniqueNames
{
public:
    void Add(const char* kind, const QString& name)
    {
        // A failed check here does not end the test, so one run lists all rows with a missing or
        // repeated name.
        EXPECT_FALSE(name.isEmpty()) << kind;
        // The kind is part of the key, so a GUID and a name may read the same, but two names may
        // not. The insertion fails for a pair that is already there.
        EXPECT_TRUE(m_names.insert({kind, name}).second) << kind << ' ' << name.toStdString();
    }

private:
    std::set<std::pair<std::string, QString>> m_names;
};

// Asks for the text as "#" and the number, for example "#12". An answer that is empty or still
// begins with "#" counts as a missing text.
void ExpectText(int number)
{
    const QString text = Translated('#' + QString::number(number));
    EXPECT_FALSE(text.isEmpty() || text.startsWith('#')) << "no text " << number;
}

void ExpectIcon(const char* name)
{
    // A picture is asked for, since an icon object exists even when nothing was found for its
    // name.
    EXPECT_FALSE(CommandIcon(QLatin1String(name)).pixmap(24).isNull()) << "no icon " << name;
}

// How often each command is in the menu and those below it.
void Count(const QMenu& menu, std::map<QString, int>& counts)
{
    // An entry that opens a menu is not counted itself but followed down. Separators have no
    // object name and gather under the empty one, which no command has.
    for (const QAction* action : menu.actions())
        action->menu() ? Count(*action->menu(), counts) : void(++counts[action->objectName()]);
}

// Whatever it is, the user can change it.
void Work(QWidget& control)
{
    if (auto* button = qobject_cast<QAbstractButton*>(&control))
        button->click();
    else if (auto* numbers = qobject_cast<QAbstractSpinBox*>(&control))
        numbers->stepUp();
    else if (auto* slider = qobject_cast<QAbstractSlider*>(&control))
        slider->triggerAction(QAbstractSlider::SliderSingleStepAdd);
    else if (auto* box = qobject_cast<QComboBox*>(&control); box && box->count() > 0)
        box->setCurrentIndex((box->currentIndex() + 1) % box->count());
}

// Tells which filters EveryFilter switches off and on again; of the others it tests only the
// storing, copying and resetting of settings.
bool IsOptional(const IFilter& filter)
{
    return filter.GetCategoryID() == filtercategory::Enhancement
        || filter.GetCategoryID() == filtercategory::Overlays
        || filter.GetCategoryID() == filtercategory::Annotations;
}

}

TEST_F(Registries, EveryCommand)
{
    UniqueNames names;
    for (const Command& command : GetPluginManager()->GetCommands()) {
        SCOPED_TRACE(command.name);
        // Put in upper case, so that two spellings of one GUID count as the same.
        names.Add("GUID", QString::fromLatin1(command.guid).toUpper());
        names.Add("name", QLatin1String(command.name));
        // One command may have several key sequences, and each of them is entered by itself, so a
        // clash in the second one is found too.
        for (const QKeySequence& keys : QKeySequence::listFromString(QLatin1String(command.keys)))
            if (!keys.isEmpty() && !command.hasKeys) // else it leaves them to another one
                names.Add("keys", keys.toString());
        ExpectText(command.caption);
        // A hint of 0 means that the command has none of its own, and the caption is checked in
        // its place.
        ExpectText(command.hint != 0 ? command.hint : command.caption);
        ExpectIcon(command.icon);
        ForEachImage([&] {
            // Looked up inside the attempt, because the command may have closed the window in the
            // round before, and its action with it.
            QAction* const action = Window().FindAction(command.guid);
            ASSERT_TRUE(action);
            action->trigger();
        });
    }
}

// Another program may bring the next patient while a dialog is open for the images of this one.
TEST_F(Registries, EveryCommandWhoseImagesAreClosedMeanwhile)
{
    for (const Command& command : GetPluginManager()->GetCommands()) {
        if (QLatin1String(command.name) == QLatin1String("actExit")) // the others would come after the end
            continue;
        SCOPED_TRACE(command.name);
        ASSERT_NO_FATAL_FAILURE(ShowImages());
        GetGUIManager()->SetActiveViewPort(Window().GetSeriesGrid().GetSeriesArea(0)->GetViewPort(0));
        QApplication::processEvents();
        // Runs once, while the command still waits for its dialog: the patients go first and then
        // the dialog is accepted, so the command carries on with images that no longer exist.
        m_meet = [](QWidget& open) {
            GetDataContainer2().GetPatientsList().ClearAll();
            if (auto* dialog = qobject_cast<QDialog*>(&open))
                dialog->accept();
        };
        Window().FindAction(command.guid)->trigger();
        QApplication::processEvents();
        // A command that opened no dialog has left this unused. It must not wait for a dialog that
        // appears later, while the images are shown for the next command.
        m_meet = nullptr;
        ExpectNoErrors(Text(text::ImagesClosedMeanwhile));
    }
}

// What was pressed while the program was busy comes before the area shows its next image.
TEST_F(Registries, EveryCommandWhoseImageHasJustGone)
{
    for (const Command& command : GetPluginManager()->GetCommands()) {
        // The other commands are passed over, since this test takes away the very image that they
        // need.
        const bool worksWithoutImage =
            command.needs == CommandNeeds::Nothing || command.needs == CommandNeeds::Series;
        if (!worksWithoutImage || QLatin1String(command.name) == QLatin1String("actExit"))
            continue;
        SCOPED_TRACE(command.name);
        ASSERT_NO_FATAL_FAILURE(ShowImages());
        GetGUIManager()->SetActiveViewPort(Window().GetSeriesGrid().GetSeriesArea(0)->GetViewPort(0));
        QApplication::processEvents();
        // No events are handled between the removal and the trigger. One call of processEvents
        // here would let the area move on to its next image, and the case would be gone.
        GetDataContainer2().RemoveDataItem(GetGUIManager()->GetActiveViewItem()->GetDataItem());
        Window().FindAction(command.guid)->trigger();
        QApplication::processEvents();
        ExpectNoErrors();
    }
}

// Counts all menus of the bar together, so a command that stands in two different menus is found
// as well as one that was forgotten.
TEST_F(Registries, EveryCommandStandsInOneMenu)
{
    std::map<QString, int> counts;
    for (const QAction* menu : Window().GetWidget()->findChild<QMenuBar*>()->actions())
        Count(*menu->menu(), counts);
    // A name that was in no menu is added here with a count of 0, which is right only for commands
    // meant for the bars alone.
    for (const Command& command : GetPluginManager()->GetCommands())
        EXPECT_EQ(counts[command.name], IsForBarsOnly(command) ? 0 : 1) << command.name;
}

// A text that is asked for before the language file is read stays a number.
TEST_F(Registries, EveryPageHasItsTexts)
{
    // The optional space is for suffixes, which may begin with one: both "#12" and " #12" are
    // found, while a "#" later in the text is not.
    const QRegularExpression number("^ ?#[0-9]+");
    TConfigurationForm window;
    auto* const pages = window.findChild<QTreeWidget*>();
    for (QTreeWidgetItemIterator page(pages); *page; ++page) {
        pages->setCurrentItem(*page);
        for (const QObject* part : window.findChildren<QObject*>())
            for (const char* property : {"text", "title", "toolTip", "suffix", "currentText"}) {
                // An object without such a property gives an empty text, which does not match, so
                // all objects can be asked without regard to their class.
                const QString text = part->property(property).toString();
                EXPECT_FALSE(text.contains(number))
                    << text.toStdString() << " on " << (*page)->text(0).toStdString();
            }
    }
}

// Works every visible control of every panel once on each kind of image. What goes wrong shows up
// in the log or as an old picture when ForEachImage checks afterwards.
TEST_F(Registries, EveryPanel)
{
    UniqueNames names;
    for (const Panel& panel : GetPluginManager()->GetPanels()) {
        SCOPED_TRACE(panel.name);
        names.Add("GUID", QString::fromLatin1(panel.guid).toUpper());
        names.Add("name", QLatin1String(panel.name));
        ExpectText(panel.title);
        ExpectIcon(panel.icon);
        EXPECT_TRUE(GetPluginManager()->FindCommand(panel.command.name)) << "nobody can show it";
        ForEachImage([&] {
            QDockWidget* const dock = Window().FindPanel(panel.guid);
            ASSERT_TRUE(dock);
            EXPECT_FALSE(dock->toggleViewAction()->text().isEmpty()) << "the menu of the tool bars has it";
            dock->setFixedSize(300, 400);
            dock->show();
            ASSERT_TRUE(WaitFor([&] { return dock->widget()->isVisible(); }));
            // Working one control may delete or hide others of the list. The guarded pointer turns
            // null for a deleted one, and the rest are checked when their turn comes.
            for (const QPointer<QWidget> control : dock->widget()->findChildren<QWidget*>())
                if (control && control->isVisible() && control->isEnabled())
                    Work(*control);
        });
    }
}

// Whichever was in front when the window was closed.
TEST_F(Registries, EveryPanelIsAsWideTheNextDay)
{
    const auto widthOf = [](const Panel& panel) {
        IViewerWindow& window = GetViewerWindows()->CreateViewerWindow();
        window.Show();
        QDockWidget* const dock = window.FindPanel(panel.guid);
        dock->show();
        dock->raise();
        QApplication::processEvents();
        const int width = dock->width();
        window.Close();
        // Processing events at this level does not carry out deferred deletion, so it is asked for
        // here. Otherwise the closed window could still be there when the next one opens.
        QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        return width;
    };
    for (const Panel& panel : GetPluginManager()->GetPanels()) {
        // The first run closes its window with this panel in front; the second opens a new one and
        // must find the same width.
        const int width = widthOf(panel);
        EXPECT_EQ(widthOf(panel), width) << panel.name;
    }
}

// By the right button, which can have all of them.
TEST_F(Registries, EveryMouseTool)
{
    UniqueNames names;
    // The setting is shared and outlasts the loop, so it is put back at the end.
    const QString before = MouseConfig().Right;
    for (const MouseTool& tool : GetPluginManager()->GetMouseTools()) {
        SCOPED_TRACE(tool.name.data());
        names.Add("name", QString(tool.name).toUpper());
        ExpectText(tool.caption);
        ASSERT_TRUE(tool.handler) << "nothing answers to the mouse";
        MouseConfig().Right = tool.name;
        bool hasWorked = false;
        // A tool need not work on every kind of image. The results of the four rounds are joined,
        // and one changed pointer is enough.
        ForEachImage([&] {
            const QWidget& tile = *GetGUIManager()->GetActiveViewPort()->GetWidget();
            QWindow* const window = tile.window()->windowHandle();
            const QPoint from = tile.mapTo(tile.window(), tile.rect().center());
            const QPoint to = from + QPoint(20, 10);
            // Sent to the native window and not to the tile, so that Qt finds the widget under the
            // mouse and delivers the events as it does for a user.
            QTest::mousePress(window, Qt::RightButton, {}, from);
            QTest::mouseMove(window, to);
            hasWorked |= tile.cursor().shape() != Qt::ArrowCursor;
            QTest::mouseRelease(window, Qt::RightButton, {}, to);
            EXPECT_EQ(tile.cursor().shape(), Qt::ArrowCursor);
        });
        EXPECT_TRUE(hasWorked) << "no image shows its pointer while it is dragged";
    }
    MouseConfig().Right = before;
}

// Hides and shows each of two panels in turn: the other one must keep its width both times, and
// the first must come back as wide as it was.
TEST_F(Registries, PanelsGiveTheirRoomToTheImages)
{
    struct Toggled
    {
        const char* command;
        QDockWidget* panel;
    };
    const Toggled index{"{F28576C0-9A15-424F-87CA-C6072C63735F}",
        Window().FindPanel("{33C2BFB4-2007-4A7B-97F2-BAFD17944AF5}")};
    const Toggled level{"{4FECBC26-F7F9-4863-A0E5-DC56E1882EE8}",
        Window().FindPanel("{BBDEDCA3-62F8-42B6-A304-1AEF28CC6F98}")};
    level.panel->raise();
    QApplication::processEvents();
    for (const auto& [goes, stays] : {std::pair(index, level), std::pair(level, index)}) {
        const int width = goes.panel->width();
        const int other = stays.panel->width();
        // The same command is given twice: the first time hides the panel, the second shows it
        // again. Both panels therefore have to be visible at the start.
        for (const bool isShown : {false, true}) {
            Window().FindAction(goes.command)->trigger();
            QApplication::processEvents();
            EXPECT_EQ(goes.panel->isVisible(), isShown) << goes.command;
            EXPECT_EQ(stays.panel->width(), other) << goes.command;
        }
        EXPECT_EQ(goes.panel->width(), width) << goes.command;
    }
}

// Else the next arrow key would choose another window instead of the next image.
TEST_F(Registries, KeysGoOnPagingAfterAClickInAPanel)
{
    ForEachImage([] {
        QWidget* const image = GetGUIManager()->GetActiveViewPort()->GetWidget();
        for (const Panel& panel : GetPluginManager()->GetPanels()) {
            QDockWidget* const dock = Window().FindPanel(panel.guid);
            for (const bool isFloating : {false, true}) {
                dock->setFloating(isFloating);
                dock->show();
                dock->raise();
                QApplication::processEvents();
                for (QWidget* control : dock->widget()->findChildren<QWidget*>()) {
                    const bool isList = qobject_cast<QComboBox*>(control) != nullptr; // takes a window's keys
                    // Sliders are clicked in both states, combo boxes only while the panel is
                    // docked, because the open list of a floating one takes the keys.
                    const bool isClicked = qobject_cast<QAbstractSlider*>(control) || (isList && !isFloating);
                    if (!isClicked || !control->isVisible() || !control->isEnabled())
                        continue;
                    image->setFocus();
                    control->activateWindow(); // as every click does
                    QApplication::processEvents();
                    QTest::mouseClick(control, Qt::LeftButton);
                    // A click on a combo box opens its list, which would hold the keyboard until
                    // it is closed.
                    if (QWidget* list = QApplication::activePopupWidget())
                        list->close();
                    QApplication::processEvents();
                    // A floating panel is a window of its own, so there the focus of the whole
                    // application must have returned to the image. For a docked one the main
                    // window's own focus widget is asked.
                    EXPECT_EQ(
                        isFloating ? QApplication::focusWidget() : Window().GetWidget()->focusWidget(), image)
                        << panel.name << ' ' << control->metaObject()->className() << ' ' << isFloating;
                }
            }
            // Docked again, so that the next panel and the next image start from the usual
            // arrangement.
            dock->setFloating(false);
        }
    });
}

// Types a number and leaves the field in two ways, by a click in the panel and by a command, which
// does not move the focus itself. Both times the number must have reached the image's setting.
TEST_F(Registries, ANumberTypedInAPanelCountsWithoutEnter)
{
    ForEachImage([] {
        if (!WindowSetting())
            return;
        const QDockWidget* const panel = ShowWindowPanel();
        const auto type = [&](const char* number) {
            auto* const field = panel->findChild<QDoubleSpinBox*>();
            field->setFocus();
            // Selected first, so that the typed digits replace the old number and are not added to
            // it.
            field->selectAll();
            QTest::keyClicks(field, number);
        };
        type("123");
        // Clicked near the left edge, where the box itself is. The default is the middle of the
        // widget, which may lie beyond the text, where a check box does not react.
        QTest::mouseClick(panel->findChild<QCheckBox*>(), Qt::LeftButton, {}, {8, 8});
        EXPECT_EQ(WindowSetting()->GetValues().window, 123) << "a button of the panel was pressed";
        // Another number than before, else the value left from the first half would pass the
        // second.
        type("124");
        Window().FindAction("{86D6EFF8-B70F-4659-BC82-2FE6EB23006F}")->trigger();
        EXPECT_EQ(WindowSetting()->GetValues().window, 124) << "a command was given";
        EXPECT_EQ(QApplication::focusWidget(), GetGUIManager()->GetActiveViewPort()->GetWidget());
    });
}

// Clicks button "2" and then "Linear" as a user would: the first must choose curve 2 and open the
// editor, the second must lead back to number 0.
TEST_F(Registries, ADoubleClickOnACurveOpensItsEditor)
{
    ForEachImage([] {
        if (!WindowSetting())
            return;
        const QDockWidget* const panel = ShowWindowPanel();
        const auto buttons = panel->findChildren<QToolButton*>();
        QWidget* const second = *std::ranges::find(buttons, "2", &QToolButton::text);
        ASSERT_TRUE(WaitFor([&] { return second->isEnabled(); }));
        QTest::mouseClick(second, Qt::LeftButton);
        QTest::mouseDClick(second, Qt::LeftButton);
        const QPointer<TLutForm>& editor = ToolWindow<TLutForm>();
        ASSERT_TRUE(editor && editor->isVisible());
        EXPECT_EQ(WindowSetting()->GetValues().lutNumber, 2);
        // Closed again, so that the editor found open on the next image is one that was opened
        // there.
        editor->close();
        QWidget* const line = *std::ranges::find(buttons, "Linear", &QToolButton::text);
        QTest::mouseClick(line, Qt::LeftButton);
        QTest::mouseDClick(line, Qt::LeftButton);
        EXPECT_EQ(WindowSetting()->GetValues().lutNumber, 0) << "no curve to edit";
    });
}

TEST_F(Registries, EnterAppliesTheNumbersOfALayout)
{
    ASSERT_NO_FATAL_FAILURE(ShowImages());
    TLayoutDialog dialog(Window());
    const auto fields = dialog.findChildren<QSpinBox*>();
    fields[0]->setValue(3);
    // Return goes to the second field while the 3 stands in the first, so both numbers have to be
    // applied. If the second field holds 2, the grid must have 6 areas.
    QTest::keyClick(fields[1], Qt::Key_Return);
    EXPECT_EQ(Window().GetSeriesGrid().GetSeriesAreaCount(), 3 * fields[1]->value());
}

// Visits each page of the configuration, changes a field and cancels. A page must report no change
// on opening, one after the field was touched, and none again after Cancel.
TEST_F(Registries, EveryPage)
{
    UniqueNames names;
    TConfigurationForm form(Window().GetWidget());
    form.show();
    for (QTreeWidgetItemIterator item(form.findChild<QTreeWidget*>()); *item; ++item) {
        const QString name = (*item)->data(0, Qt::UserRole).toString();
        SCOPED_TRACE(name.toStdString());
        EXPECT_FALSE((*item)->text(0).isEmpty() || (*item)->text(0).startsWith('#')) << "no title";
        if (name.isEmpty())
            continue; // a heading
        names.Add("page", name);
        ASSERT_TRUE(form.SelectPage(name));
        TConfigPage& page = *form.GetPage();
        EXPECT_FALSE(page.HasChanges()) << "the user has changed nothing yet";
        // Stops at the first field whose change the page notices; fields before it may have no
        // setting behind them. A page that has none passes only if it holds a list or table.
        const bool hasField = std::ranges::any_of(page.findChildren<QWidget*>(),
            [&](QWidget* field) { return ChangeField(field) && page.HasChanges(); });
        EXPECT_TRUE(hasField || !page.findChildren<QAbstractItemView*>().empty()) << "no field has a setting";
        page.Cancel();
        EXPECT_FALSE(page.HasChanges());
        ExpectNoErrors();
    }
}

TEST_F(Registries, EveryFilter)
{
    UniqueNames names;
    const ConfigFiles files;
    for (const auto& filter : GetFilterList()->Filters()) {
        SCOPED_TRACE(filter->GetServiceName().toStdString());
        names.Add("GUID", QString::fromLatin1(filter->GetFilterID()).toUpper());
        ForEachImage([&] {
            const auto view = GetGUIManager()->GetActiveViewItem();
            // In the empty area there is no view, and a view need not have a setting for every
            // filter; both cases end the attempt here.
            const auto setting = view ? view->FindFilterSetting(filter->GetFilterID()) : nullptr;
            if (!setting)
                return;
            if (IsOptional(*filter)) {
                // Pictures are compared after each of the three switches, since the setting of one
                // view and the filter as a whole are switched separately and either may forget to
                // ask for a new picture.
                setting->SetActive(!setting->GetActive());
                ExpectNewPictures();
                filter->SetEnabled(false);
                ExpectNewPictures();
                filter->SetEnabled(true);
                ExpectNewPictures();
            }
            // What is stored comes back.
            if (const auto stored = Supports<IDataReadWrite>(setting)) {
                const auto write = [&](const QString& name, IDataReadWrite& data) {
                    TDataSerializer serializer(files.Path(name), "Setting");
                    data.WriteData(serializer.GetWriter());
                    return files.Read(name);
                };
                // The setting is written, read into a newly created one and written again.
                // Comparing the two files finds a value that is written but not read back,
                // provided that it differs from the default.
                const QByteArray written = write("1.ini", *stored);
                const auto copy = filter->CreateFilterSetting();
                TDataSerializer serializer(files.Path("1.ini"), "Setting");
                Supports<IDataReadWrite>(copy)->ReadData(serializer.GetReader());
                EXPECT_EQ(written, write("2.ini", *Supports<IDataReadWrite>(copy)));
            }
            // The reset is done on a copy, so it is tried on this view without resetting the
            // setting that the view uses.
            setting->Clone()->Reset(*view);
        });
    }
}
