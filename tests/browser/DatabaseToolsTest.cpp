/*
 * Drives menus, tables, SQL helpers and the nightly time window with small, fixed inputs. The
 * tests that need rows build on DatabaseTest and its database, while the others compare plain
 * values or run a menu. Widgets are driven by a click or a sort, after which the model or view is
 * read.
 */
#include "browser/archive/ArchiveRuns.h"
#include "browser/tools/BusyThread.h"
#include "browser/tools/RJournalListForm.h"
#include "browser/tools/SqlScript.h"
#include "browser/tools/SqlTable.h"
#include "database/TestDatabase.h"

#include <QCheckBox>
#include <QMenu>
#include <QPointer>
#include <QTest>
#include <QTimer>

#include <gtest/gtest.h>
#include <thread>

TEST(BusyThread, KeepsTheMenuWhoseEntryWaits)
{
    // QPointer turns null when the menu is destroyed, so the action can tell after Run whether the
    // menu outlived the wait.
    QPointer menu = new QMenu;
    menu->setAttribute(Qt::WA_DeleteOnClose);
    bool isThere = false;
    QAction* entry = menu->addAction("Delete", [&] {
        TBusyThread().Run([] { std::this_thread::sleep_for(std::chrono::milliseconds(100)); });
        isThere = !menu.isNull();
        QCoreApplication::exit();
    });
    // The click needs a shown menu, so both steps wait for the loop of exec(). That loop ends only
    // through the exit() in the action, so the click has to hit the entry.
    QTimer::singleShot(0, menu, [&] {
        menu->popup({});
        QTest::mouseClick(menu, Qt::LeftButton, {}, menu->actionGeometry(entry).center());
    });
    QCoreApplication::exec();
    EXPECT_TRUE(isThere);
}

class ExposureJournal : public DatabaseTest
{
};

TEST_F(ExposureJournal, ListsThePeriodAsSoonAsItIsChosen)
{
    // A day in 2001 lies outside the last thirty days whenever the test runs.
    TSqlQuery(GetConnection(), "INSERT INTO journal (id, recorddate) VALUES (1, '2001-01-01')").Exec();
    TRJournalListForm form(nullptr);
    const auto* rows = form.findChild<QTableView*>()->model();
    EXPECT_EQ(rows->rowCount(), 1);
    form.findChild<QCheckBox*>()->click();
    EXPECT_EQ(rows->rowCount(), 0) << "the last thirty days are proposed";
}

TEST(SqlScript, KnowsWhatMayChangeData)
{
    // SELECTED begins like a query yet counts as changing, so matching a prefix isn't enough.
    const struct
    {
        const char* text;
        bool mayChange;
    } cases[] = {
        {"select * from dicpat", false},
        {"-- Patients\nWITH p AS (SELECT 1 FROM dicpat) SELECT * FROM p;", false},
        {"-- SELECT\nDELETE FROM dicpat", true},
        {"(* SELECT *)\nMERGE INTO dicpat USING dicstud ON 1 = 0", true},
        {"  INSERT INTO dicpat (id) VALUES (1)", true},
        {"EXECUTE BLOCK AS BEGIN END", true},
        {"SELECTED", true},
        {"/* SELECT */ UPDATE dicpat SET id = 1", true},
    };
    for (const auto& [text, mayChange] : cases)
        EXPECT_EQ(MayChangeData(SqlWithoutComments(text)), mayChange) << text;
}

TEST(SqlScript, FindsCommentsAndParameters)
{
    // The :30 inside the quoted time is no parameter, and :id is used twice but listed once.
    const TSQLScript script = TSQLScript::FromText("old.sql",
        "-- Studies before a day\nSELECT * FROM dicstud -- of all patients\n"
        "WHERE tag00080020 < :day AND tag00080030 > '12:30' AND id > :id AND id <> :id;\n");
    EXPECT_EQ(script.description, "Studies before a day\nof all patients");
    EXPECT_EQ(FindSqlParameters(script.text), QStringList({"day", "id"}));
    EXPECT_TRUE(script.text.startsWith("SELECT"));
    EXPECT_FALSE(script.text.endsWith(';'));
}

using SqlTable = DatabaseTest;

TEST_F(SqlTable, KeepsItsColumnsWhenItIsSorted)
{
    TSqlTableModel rows;
    TSqlTableView table(&rows);
    rows.Open({.statement = "SELECT id, tag00100010 FROM dicpat"});
    table.setColumnHidden(0, true);
    table.setColumnWidth(1, 345);
    table.sortByColumn(1, Qt::DescendingOrder);
    EXPECT_TRUE(table.isColumnHidden(0));
    EXPECT_EQ(table.columnWidth(1), 345);
}

TEST(NightlyArchive, RunsInItsHours)
{
    // The end is outside the window: 03:00 is too late for 2 to 3 o'clock. A window from 23 to 4
    // crosses midnight, so 03:59 on 1 January belongs to the night begun on 31 December.
    const struct
    {
        const char* now;
        QTime start, end;
        const char* begin; // empty: not now
    } cases[] = {
        {"2026-12-31T02:30:00", {2, 0}, {3, 0}, "2026-12-31T02:00:00"},
        {"2026-12-31T03:00:00", {2, 0}, {3, 0}, ""},
        {"2026-12-31T23:30:00", {23, 0}, {4, 0}, "2026-12-31T23:00:00"},
        {"2027-01-01T03:59:00", {23, 0}, {4, 0}, "2026-12-31T23:00:00"},
        {"2027-01-01T12:00:00", {23, 0}, {4, 0}, ""},
    };
    // An empty begin parses to an invalid QDateTime, equal to the default one that value_or
    // supplies for no night.
    for (const auto& [now, start, end, begin] : cases)
        EXPECT_EQ(FindNightBegin(QDateTime::fromString(now, Qt::ISODate), start, end).value_or(QDateTime()),
            QDateTime::fromString(begin, Qt::ISODate))
            << now;
}
