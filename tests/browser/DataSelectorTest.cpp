/*
 * These tests drive the patient list as a user does, with keys, clicks and signals, against a fake
 * source that records what is retrieved and deleted. A search or retrieval goes on after the call
 * that starts it, so the tests wait for its end before they look at rows or selection. Many cases
 * guard one rule: after a refresh, a correction or a deletion the selection must not pass to
 * somebody the user didn't choose. Others check the stored columns, the scroll position, the strip
 * of pictures and the column editor.
 */
#include "browser/list/DataSelector.h"
#include "browser/FakeSource.h"
#include "browser/list/ColumnEditor.h"
#include "browser/list/HeaderCtrl.h"
#include "browser/list/PicList.h"
#include "browser/rows/LayoutStore.h"
#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"
#include "platform/DataFolder.h"
#include "support/WaitFor.h"

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QKeyEvent>
#include <QLayout>
#include <QLineEdit>
#include <QRadioButton>
#include <QScrollBar>
#include <QTest>
#include <QTimer>
#include <QTreeView>

#include <gtest/gtest.h>

namespace {

// Sends both events straight to the widget, so it needs no active window, and the key has been
// handled when this returns.
void Press(QWidget& widget, int key, Qt::KeyboardModifiers modifiers = Qt::NoModifier)
{
    for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
        QKeyEvent event(type, key, modifiers);
        QApplication::sendEvent(&widget, &event);
    }
}

// The source stays the same for the whole test, while the browser can be replaced by another call
// of Open.
class DataSelector : public testing::Test
{
protected:
    DataSelector()
    {
        QDir().mkpath(DataPath(kConfigFolder));
        Open();
    }
    ~DataSelector() override { QFile::remove(DataPath(kDataSelectorIni)); }

    // A second call plays a restart of the program: the rows are gone, and the columns come from
    // what was stored.
    void Open()
    {
        m_browser.reset(); // before the next one reads what this one stores
        m_browser = std::make_unique<TDataSelector>("Patients", BrowserID::Database, DatabaseLayout());
        m_browser->SetSource(m_source);
        // The mouse tests need rows with a real place on the screen.
        m_browser->resize(800, 600);
        m_browser->show();
    }
    void Query()
    {
        m_browser->Query();
        Wait();
    }
    // The assertion leaves just this function if time runs out; the test itself goes on.
    void Wait() const
    {
        ASSERT_TRUE(WaitFor([&] { return !m_browser->GetRows().IsSearching(); }));
    }
    QTreeView& Tree() const { return *m_browser->findChild<QTreeView*>(); }
    THeaderCtrl& Header() const { return *m_browser->findChild<THeaderCtrl*>(); }
    // A patient's row gives its name, such as P001, and a series its UID, such as 1.1.0, so the
    // text also tells which level is selected.
    QStringList Selected() const
    {
        QStringList names;
        for (const auto& choice : m_browser->GetSelected())
            names << ValueOf(choice.row->items, tag::PatientName)
                    + ValueOf(choice.row->items, tag::SeriesInstanceUID);
        return names;
    }

    // Tests change its answers through this pointer while the browser is using it.
    std::shared_ptr<FakeSource> m_source = std::make_shared<FakeSource>();
    std::unique_ptr<TDataSelector> m_browser;
};

}

TEST_F(DataSelector, WorksByKeyboardAlone)
{
    Query();
    EXPECT_EQ(Selected(), QStringList("P001"));
    // Down goes to P002 and Right unfolds it, which asks the source for its series. Only then can
    // Down reach 1.1.0, and with Shift add 1.1.1.
    Press(Tree(), Qt::Key_Down);
    Press(Tree(), Qt::Key_Right);
    Wait();
    Press(Tree(), Qt::Key_Down);
    Press(Tree(), Qt::Key_Down, Qt::ShiftModifier);
    EXPECT_EQ(Selected(), (QStringList{"1.1.0", "1.1.1"}));
    Press(Tree(), Qt::Key_Return);
    ASSERT_TRUE(WaitFor([&] { return !m_browser->GetRows().IsRetrieving(); }));
    // The source is told the patient as well as the series: P002 and 1.1.0 make P0021.1.0.
    EXPECT_EQ(m_source->moved, (QStringList{"P0021.1.0", "P0021.1.1"}));

    // Columns are sorted and made wider.
    auto& header = *m_browser->findChild<THeaderCtrl*>();
    const TTagItems before = header.GetColumns();
    header.setFocus();
    Press(header, Qt::Key_Right);
    Press(header, Qt::Key_Space);
    Press(header, Qt::Key_Right, Qt::ControlModifier);
    const TTagItems columns = header.GetColumns();
    // Which column the keys reach is left open, but the same one must be both sorted and wider.
    bool isChanged = false;
    for (std::size_t i = 0; i < columns.size(); ++i)
        isChanged |=
            columns[i].sortOrder != before[i].sortOrder && columns[i].headerWidth > before[i].headerWidth;
    EXPECT_TRUE(isChanged);

    // The same study is selected after another search.
    Query();
    // Two of its series were selected before; the new list is folded, so their study stands for
    // them.
    EXPECT_EQ(Selected(), QStringList("P002"));

    // The source now holds back its answer, so waiting here would not end. Escape has to stop the
    // search by itself.
    m_source->Hang();
    m_browser->Query();
    Press(Tree(), Qt::Key_Escape);
    EXPECT_FALSE(m_browser->GetRows().IsSearching());
}

TEST_F(DataSelector, KeepsWhatWasChosenWhenItIsRefreshed)
{
    const auto refresh = [&] {
        m_browser->Refresh({});
        Wait();
    };
    Query();
    Press(Tree(), Qt::Key_Down);
    refresh();
    EXPECT_EQ(Selected(), QStringList("P002"));
    Press(Tree(), Qt::Key_Down, Qt::ShiftModifier);
    refresh();
    EXPECT_EQ(Selected(), (QStringList{"P002", "P003"}));

    // Up leaves P003 for P002 and drops the selection of both. Then the study is unfolded and its
    // first series chosen.
    Press(Tree(), Qt::Key_Up);
    Press(Tree(), Qt::Key_Right);
    Wait();
    Press(Tree(), Qt::Key_Down);
    refresh();
    EXPECT_EQ(Selected(), QStringList("1.1.0")) << "not the whole study";

    // Others have come, with a series for the study that is unfolded.
    m_source->addedCount = 1;
    refresh();
    // Three patients and the new one make 4, and so do the three series and the new one in the
    // unfolded study.
    EXPECT_EQ(m_browser->GetRows().GetTopRowCount(), 4);
    EXPECT_EQ(Selected(), QStringList("1.1.0"));
    EXPECT_EQ(Tree().model()->rowCount(Tree().currentIndex().parent()), 4);
    m_source->rowCount = 2;
    m_source->addedCount = 0;
    refresh();
    EXPECT_EQ(m_browser->GetFocusedTopRow(), nullptr) << "another's series would stand below the list";
    m_source->rowCount = 0;
    refresh();
    EXPECT_EQ(m_browser->GetRows().GetTopRowCount(), 0);
}

// A console has sent one study under several patients, one of whom is corrected.
TEST_F(DataSelector, SelectsNobodyInPlaceOfACorrectedPatient)
{
    // All patients now share one study UID, so the study alone can't tell who was selected.
    m_source->hasOneStudy = true;
    Query();
    Press(Tree(), Qt::Key_Down);
    Query();
    EXPECT_EQ(Selected(), QStringList("P002"));
    // The selected P002 is told to be P003 from now on, and the next search must look for that
    // name. Roe, the second correction, is in no row, and then nothing is selected, though the
    // shared study would fit each of them.
    m_browser->FollowCorrection({.id = "0", .name = "P003"});
    Query();
    EXPECT_EQ(Selected(), QStringList("P003")) << "this is he now";
    m_browser->FollowCorrection({.id = "0", .name = "Roe"});
    Query();
    EXPECT_EQ(Selected(), QStringList()) << "any of them may be he";
}

TEST_F(DataSelector, ListsWhoWasJustEnteredWhateverWasSearched)
{
    // The source doesn't know her, so her row has to outlast the refresh by itself.
    TDBPatient patient;
    patient.patientName = "Doe^Jane";
    for (const TViewKind kind : {vkPatientStudyView, vkPatientView}) {
        BrowserLayout layout = DatabaseLayout();
        layout.viewKind = kind;
        m_browser->GetRows().SetLayout(layout);
        // A new search drops the row entered in the round before, so both rounds count three found
        // and one entered.
        Query();
        m_browser->AddPatientStudy(patient, TDBStudy());
        m_browser->Refresh({});
        Wait();
        EXPECT_EQ(m_browser->GetRows().GetTopRowCount(), 4);
        EXPECT_EQ(Selected(), QStringList("Doe^Jane"));
    }
}

TEST_F(DataSelector, DeletesNothingThatIsNotSeen)
{
    Query();
    Press(Tree(), Qt::Key_Right);
    Wait();
    Tree().selectAll();
    // Three patients and the three series of the unfolded one.
    EXPECT_EQ(Tree().selectionModel()->selectedRows().size(), 6);
    // A plain index holds only while the model keeps its rows, so it isn't used after the deletion
    // below.
    const QModelIndex study = Tree().model()->index(0, 0);
    Tree().collapse(study);
    // The hidden series no longer count by themselves, as their whole study is selected.
    EXPECT_EQ(Selected(), (QStringList{"P001", "P002", "P003"}));
    Tree().expand(study);
    Tree().selectAll();
    // Takes out 1.1.1. P001 is then no longer chosen as a whole, or deleting it would take that
    // series along. Folded up, the two that remain are out of sight and don't count either.
    Tree().selectionModel()->select(Tree().model()->index(1, 0, study), QItemSelectionModel::Toggle);
    EXPECT_EQ(Selected(), (QStringList{"1.1.0", "1.1.2", "P002", "P003"})) << "without the study around";
    Tree().collapse(study);
    EXPECT_EQ(Selected(), (QStringList{"P002", "P003"}));

    Press(Tree(), Qt::Key_Delete);
    EXPECT_EQ(m_source->deleted, (QStringList{"P002", "P003"}));
    Press(Tree(), Qt::Key_Delete);
    EXPECT_EQ(m_source->deleted.size(), 2) << "the next patient isn't selected";

    Query();
    Tree().setCurrentIndex(Tree().model()->index(0, 0));
    Press(Tree(), Qt::Key_Delete);
    EXPECT_EQ(m_source->deleted.size(), 3);
    EXPECT_EQ(m_browser->GetFocusedTopRow(), nullptr) << "his series would stand below";
}

// The next click would meet another patient.
TEST_F(DataSelector, NoticesLeaveTheRowsWhereTheyAre)
{
    Query();
    // A changed layout is otherwise applied later by the event loop, so it is forced before
    // measuring.
    const auto place = [this] {
        m_browser->layout()->activate();
        return QRect(Tree().mapTo(m_browser.get(), QPoint()), Tree().size());
    };
    const QRect before = place();
    m_source->deleteResult = DeleteResult::Refused;
    m_browser->DeleteSelected();
    // The notice takes its room from the lower end of the list.
    EXPECT_EQ(place().topLeft(), before.topLeft());
    EXPECT_LT(place().height(), before.height()) << "there is no notice";
}

// Studies arrive while the user is about to click on one.
TEST_F(DataSelector, RowsInSightStayWhereTheyAre)
{
    BrowserLayout layout = DatabaseLayout();
    // New patients get higher numbers, so in descending order they push all other rows down.
    for (TTagItem& column : layout.headers[PatientStudyHeader])
        column.sortOrder = column.tag == tag::PatientName ? soDescending : soNone; // new ones come first
    m_browser->GetRows().SetLayout(layout);
    // More rows than fit into the window, so that there is something to scroll.
    m_source->rowCount = 100;
    Query();
    QWidget& page = *Tree().viewport();
    const QPoint middle = page.rect().center();
    const auto rowAt = [&](const QPoint& point) { return Tree().indexAt(point).data().toString(); };
    const auto refresh = [&] {
        ++m_source->addedCount;
        m_browser->Refresh({});
        Wait();
    };
    refresh();
    EXPECT_EQ(rowAt({0, 0}), "P101") << "nobody points at the list";

    // The cursor, the flag that underMouse() reads and a move event together put the pointer on
    // the list. The refresh then adds a row above, and the list has to scroll along to keep the
    // aimed row in place.
    QCursor::setPos(page.mapToGlobal(middle));
    page.setAttribute(Qt::WA_UnderMouse);
    QTest::mouseMove(&page, middle);
    const QString aimedAt = rowAt(middle);
    refresh();
    EXPECT_EQ(rowAt(middle), aimedAt);

    page.setAttribute(Qt::WA_UnderMouse, false);
    // Without a pointer, a list scrolled away from its top keeps its first visible row.
    Tree().verticalScrollBar()->setValue(50);
    const QString first = rowAt({0, 0});
    refresh();
    EXPECT_EQ(rowAt({0, 0}), first);

    // A search that goes on begins at its top, unless the user points at a row meanwhile.
    page.setAttribute(Qt::WA_UnderMouse);
    // The source gives its 100 rows first and the added ones after Release, so the list changes
    // while the search still runs.
    m_source->areAddedLate = true;
    for (const bool isAimed : {false, true}) {
        m_source->Hang();
        m_browser->Query();
        ASSERT_TRUE(WaitFor([&] { return m_browser->GetRows().GetTopRowCount() == 100; }));
        // One pixel further, so that this is a movement made during the search.
        if (isAimed)
            QTest::mouseMove(&page, middle + QPoint(1, 0));
        const QString before = rowAt(middle);
        m_source->Release();
        Wait();
        // Holds both ways: with the pointer the row stays, without it another one must have come.
        EXPECT_EQ(rowAt(middle) == before, isAimed);
    }
    page.setAttribute(Qt::WA_UnderMouse, false);

    // Enter opens what the user sees, also after he has sorted the list.
    Tree().setCurrentIndex(Tree().model()->index(0, 0));
    Header().setFocus();
    // Sorting twice moves the current row away from where it was, so the list has to scroll to it.
    Press(Header(), Qt::Key_Space);
    Press(Header(), Qt::Key_Space);
    const QRect selected = Tree().visualRect(Tree().currentIndex());
    EXPECT_TRUE(selected.top() >= 0 && selected.bottom() <= page.height()) << selected.top();
}

// The program knows whom the user has chosen, for new images.
TEST_F(DataSelector, TellsWhatTheUserHasPicked)
{
    Query();
    EXPECT_FALSE(m_browser->IsPicked()) << "the search has selected it";
    // The point lies in the first row, which is already selected. The click still counts as a
    // choice.
    QTest::mouseClick(Tree().viewport(), Qt::LeftButton, {}, QPoint(40, 5));
    EXPECT_TRUE(m_browser->IsPicked());
    Query();
    EXPECT_FALSE(m_browser->IsPicked());
    Press(Tree(), Qt::Key_Down);
    EXPECT_TRUE(m_browser->IsPicked());
}

TEST_F(DataSelector, DoubleClickRetrievesTheClickedRowAlone)
{
    BrowserLayout layout = m_browser->GetRows().GetLayout();
    layout.options |= dsLoadOnDblClick;
    m_browser->GetRows().SetLayout(layout);
    Query(); // selects the first
    const QModelIndex third = Tree().model()->index(2, 0);
    // The signal is sent by hand, so the first row stays selected while the third is reported.
    // Nothing may be retrieved as long as the two differ.
    Q_EMIT Tree().doubleClicked(third);
    EXPECT_FALSE(m_browser->GetRows().IsRetrieving());
    Tree().setCurrentIndex(third);
    Q_EMIT Tree().doubleClicked(third);
    EXPECT_TRUE(WaitFor([&] { return !m_browser->GetRows().IsRetrieving(); }));
    EXPECT_EQ(m_source->moved, QStringList("P003"));
}

TEST_F(DataSelector, SelectsNobodyOnAnotherDisc)
{
    Query();
    // The source finds another disc when asked to retrieve. The list is then searched again, and
    // its rows belong to other people, so not even the first is selected.
    m_source->isChanged = true;
    Press(Tree(), Qt::Key_Return);
    ASSERT_TRUE(WaitFor([&] { return !m_browser->GetRows().IsRetrieving(); }));
    Wait();
    EXPECT_EQ(m_browser->GetRows().GetTopRowCount(), 3);
    EXPECT_EQ(Selected(), QStringList());

    // What the old source tells doesn't search the new one.
    Query();
    Press(Tree(), Qt::Key_Return);
    // The retrieval is still running when its source is replaced. Its late report of a changed
    // disc must not start a search.
    m_browser->SetSource(std::make_shared<FakeSource>());
    ASSERT_TRUE(WaitFor([&] { return !m_browser->GetRows().IsRetrieving(); }));
    EXPECT_EQ(m_browser->GetRows().GetFindState(), FindState::None);
}

TEST_F(DataSelector, KeepsTheColumnsOfEachLevel)
{
    Query();
    // The header shows the columns of the level on which the current row stands, so this changes
    // the patients' columns and the move below those of the series.
    Header().resizeSection(0, 333);
    Press(Tree(), Qt::Key_Right);
    Wait();
    Press(Tree(), Qt::Key_Down);
    // What stood first is now at index 2, where the modality is expected.
    Header().moveSection(0, 2);
    Press(Tree(), Qt::Key_Up); // to the columns of another level
    const BrowserLayout layout = m_browser->GetRows().GetLayout();
    EXPECT_EQ(layout.headers[PatientStudyHeader][0].headerWidth, 333);
    EXPECT_EQ(layout.headers[SeriesHeader][2].tag, tag::Modality);
    Press(Tree(), Qt::Key_Down);
    EXPECT_TRUE(Header().GetColumns() == layout.headers[SeriesHeader]);

    Open();
    EXPECT_TRUE(m_browser->GetRows().GetLayout() == layout);
    // The browser opened just before was not changed, so closing it must not write the file again.
    QFile::remove(DataPath(kDataSelectorIni));
    Open();
    EXPECT_FALSE(QFile::exists(DataPath(kDataSelectorIni))) << "nobody has changed anything";
}

// Older programs didn't take the name for a key, and nothing is found of a patient without it.
TEST_F(DataSelector, StoredColumnsNameTheirRowsAgain)
{
    BrowserLayout layout = DatabaseLayout();
    // One level has its name column without the key, the other lacks the column altogether.
    // Loading has to mend both, and the added column stays hidden.
    layout.headers[PatientStudyHeader][0].keyValue = false;
    layout.headers[PatientHeader].erase(layout.headers[PatientHeader].begin());
    SaveLayout(static_cast<int>(BrowserID::Database), layout);
    // The browser that closes here has no changes of its own to store, which would replace the
    // layout just saved.
    Open();
    for (const THeaderIndex header : {PatientStudyHeader, PatientHeader}) {
        const TTagItems columns = m_browser->GetRows().GetLayout().headers[header];
        const auto name = std::ranges::find(columns, tag::PatientName, &TTagItem::tag);
        ASSERT_TRUE(name != columns.end() && name->keyValue) << header;
        EXPECT_EQ(name->visible, header == PatientStudyHeader) << "who has taken it out doesn't see it again";
    }
}

TEST_F(DataSelector, ListIsThereAfterTheColumnEditorWasCancelled)
{
    Query();
    // The editor's call returns only when it is closed, so the timer acts from within its event
    // loop.
    QTimer::singleShot(0, &*m_browser, [this] {
        auto* editor = m_browser->findChild<TColumnEditor*>();
        for (auto* button : editor->findChildren<QRadioButton*>())
            button->click(); // each kind of view
        // Another kind of view empties the list, so cancelling has to bring back the old view and
        // search again.
        EXPECT_EQ(m_browser->GetRows().GetTopRowCount(), 0);
        editor->reject();
    });
    m_browser->ShowColumnEditor();
    Wait();
    EXPECT_EQ(Selected(), QStringList("P001"));

    // The browser goes while its own editor is open, so the call must come back without touching
    // it.
    QTimer::singleShot(0, &*m_browser, [this] { m_browser.reset(); });
    m_browser->ShowColumnEditor();
    EXPECT_FALSE(m_browser);
}

TEST_F(DataSelector, StripRetrievesSingleSeries)
{
    TPicList strip(*m_browser);
    m_browser->AddPatientStudy(TDBPatient(), TDBStudy()); // without pictures
    EXPECT_EQ(strip.model()->rowCount(), 0);
    Query();
    // The pointer is used to the end, so no new search may replace the rows in this test.
    TQuerySet* top = m_browser->GetFocusedTopRow();
    QImage red(4, 4, QImage::Format_RGB32);
    red.fill(Qt::red);
    top->thumbnails =
        std::make_shared<TJPEGList>(TJPEGList{{"1.1", "20240131", "Axial", [red] { return red; }},
            {"1.2", "", "Sagittal", nullptr}, {"", "", "Without UID", nullptr}});
    // The strip takes the pictures from the row when it hears this signal; setting them alone
    // changes nothing.
    Q_EMIT m_browser->FocusChanged();
    ASSERT_EQ(strip.model()->rowCount(), 3);
    EXPECT_TRUE(WaitFor([&] {
        const auto icon = strip.model()->index(0, 0).data(Qt::DecorationRole).value<QIcon>();
        // The picture is 4 by 4, so red at 40, 40 shows that it was loaded and enlarged.
        return icon.pixmap(96, 96).toImage().pixelColor(40, 40) == Qt::red;
    }));

    strip.selectionModel()->select(strip.model()->index(1, 0), QItemSelectionModel::Select);
    auto pictures = std::make_shared<TJPEGList>(*top->thumbnails);
    // The new picture moves 1.2 from row 1 to row 2. The selection has to go with the series and
    // not stay at the row, or Return would fetch 1.1.
    pictures->insert(pictures->begin(), {"1.0", "", "Arrives now", nullptr});
    top->thumbnails = pictures;
    Q_EMIT m_browser->FocusChanged();
    ASSERT_EQ(strip.model()->rowCount(), 4);
    Press(strip, Qt::Key_Return);
    ASSERT_TRUE(WaitFor([&] { return !m_browser->GetRows().IsRetrieving(); }));
    EXPECT_EQ(top->moveState, msFinished);
    EXPECT_EQ(m_source->moved, QStringList("P0011.2"));
    Press(strip, Qt::Key_Delete);
    EXPECT_EQ(m_source->deleted, QStringList("P0011.2"));
    ASSERT_EQ(strip.model()->rowCount(), 3);
    // After 1.2 is gone, row 2 is the picture without a UID.
    strip.selectionModel()->select(strip.model()->index(2, 0), QItemSelectionModel::Select);
    Press(strip, Qt::Key_Delete);
    EXPECT_EQ(m_source->deleted.size(), 1) << "what has no name must not stand for its study";

    Tree().selectionModel()->clear();
    // A tree without a current row makes one current when it gets the focus, but doesn't select
    // it. The strip has to go by the selection.
    QFocusEvent focus(QEvent::FocusIn);
    QCoreApplication::sendEvent(&Tree(), &focus);
    EXPECT_EQ(strip.model()->rowCount(), 0) << "nobody selected the patient";
    EXPECT_EQ(m_browser->GetRows().GetTopRowCount(), 3) << "the study has other series";
}

TEST_F(DataSelector, StripMayCloseBeforeItsPicturesCome)
{
    Query();
    // The picture is loaded in another thread, which sets this while the test reads it.
    std::atomic<bool> isLoaded = false;
    m_browser->GetFocusedTopRow()->thumbnails =
        std::make_shared<TJPEGList>(TJPEGList{{"1.1", "", "Axial", [&] {
                                                   isLoaded = true;
                                                   return QImage(4, 4, QImage::Format_RGB32);
                                               }}});
    auto strip = std::make_unique<TPicList>(*m_browser);
    Q_EMIT m_browser->FocusChanged();
    EXPECT_TRUE(WaitFor([&] { return isLoaded.load(); }));
    // Sleeping handles no events, so word of the finished picture is still waiting when the strip
    // is destroyed. It is delivered afterwards and must find nobody; the test passes if nothing
    // crashes.
    std::this_thread::sleep_for(std::chrono::milliseconds(50)); // its thread ends
    strip.reset();
    QCoreApplication::processEvents();
}

TEST(ColumnEditor, TypingErrorLeavesTheTag)
{
    BrowserLayout layout;
    layout.headers[SeriesHeader] = {{.tag = tag::Manufacturer, .description = "Maker"}};
    TColumnEditor editor("Patients", layout, layout, SeriesHeader, nullptr);
    int changes = 0;
    QObject::connect(&editor, &TColumnEditor::Changed, &editor, [&] { ++changes; });
    QLineEdit* group = nullptr;
    // The field is known by its content, the group of the tag in hexadecimal.
    for (QLineEdit* field : editor.findChildren<QLineEdit*>())
        if (field->text() == "$0008")
            group = field;
    ASSERT_TRUE(group);
    const auto type = [&](const QString& text) {
        group->setText(text);
        Press(*group, Qt::Key_Return);
        return editor.GetLayout().headers[SeriesHeader][0].tag;
    };
    // G is no hexadecimal digit, so the tag stays and the field shows the old group again.
    EXPECT_EQ(type("$00G8"), 0x00080070u);
    EXPECT_EQ(group->text(), "$0008");
    // The blank and the missing dollar sign don't matter. The digits are read as hexadecimal, and
    // just the group changes: 0008,0070 becomes 0018,0070.
    EXPECT_EQ(type(" 18"), 0x00180070u);
    EXPECT_GT(changes, 0);
}
