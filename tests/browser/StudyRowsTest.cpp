#include "browser/FakeSource.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Translation.h"
#include "support/ScopedService.h"
#include "support/TestFiles.h"

#include <QAbstractItemModelTester>

#include <gtest/gtest.h>

namespace {

class StudyRows : public testing::Test
{
protected:
    StudyRows()
    {
        m_rows->SetLayout(DatabaseLayout());
        m_rows->SetSource(m_source);
    }
    void Query()
    {
        m_rows->Query({});
        ASSERT_TRUE(WaitFor([&] { return !m_rows->IsSearching(); }));
    }
    const TQuerySet& Row(int index) const { return *m_rows->GetRow(m_rows->index(index, 0)); }
    QString Progress(int index) const { return CellText(Row(index), {.tag = kProgressColumn}); }

    std::shared_ptr<FakeSource> m_source = std::make_shared<FakeSource>();
    std::optional<TStudyRows> m_rows{std::in_place};
    QAbstractItemModelTester m_tester{&*m_rows, QAbstractItemModelTester::FailureReportingMode::Fatal};
};

}

TEST_F(StudyRows, SourceThatNeverAnswersHoldsUpNothing)
{
    m_source->Hang();
    for (int i = 0; i < 7; ++i)
        m_rows->Query({});
    ASSERT_TRUE(WaitFor([&] { return m_rows->GetTopRowCount() == 3; })) << "what came before is shown";
    EXPECT_TRUE(m_rows->Cancel());
    EXPECT_EQ(m_rows->GetFindState(), FindState::Failed) << "the list isn't complete";
    EXPECT_EQ(m_rows->GetTopRowCount(), 3);

    m_rows->SetSource(std::make_shared<FakeSource>());
    Query();
    EXPECT_EQ(m_rows->GetFindState(), FindState::Done);

    m_rows->SetSource(m_source);
    m_rows->Query({});
    m_rows->Move({}, MoveTarget::Viewer);
    m_rows.reset(); // would never return if it waited for the source
    m_source->Release();
    EXPECT_TRUE(WaitFor([&] { return m_source.use_count() == 1; })) << "its threads end";
}

TEST_F(StudyRows, TellsWhenRowsAreMissing)
{
    m_source->rowCount = 500;
    Query();
    EXPECT_FALSE(m_rows->HasMoreRows());
    m_source->rowCount = 600;
    Query();
    EXPECT_EQ(m_rows->GetTopRowCount(), 500);
    EXPECT_TRUE(m_rows->HasMoreRows());
    EXPECT_EQ(m_rows->GetFindState(), FindState::Done);

    m_source->rowCount = 2;
    m_source->findResult = FindResult::MoreExist;
    Query();
    EXPECT_TRUE(m_rows->HasMoreRows());

    m_source->problem = "Association lost";
    Query();
    EXPECT_EQ(m_rows->GetTopRowCount(), 2);
    EXPECT_EQ(m_rows->GetProblem(), "Association lost");
    EXPECT_FALSE(m_rows->HasMoreRows());

    // Below a row too, and the next try begins anew.
    m_rows->FindChildren(m_rows->index(0, 0));
    ASSERT_TRUE(WaitFor([&] { return Row(0).findState == FindState::Failed; }));
    EXPECT_EQ(Row(0).children.size(), 2u);
    m_source->problem.clear();
    m_source->rowCount = 0;
    m_rows->FindChildren(m_rows->index(0, 0));
    ASSERT_TRUE(WaitFor([&] { return Row(0).findState == FindState::Done; }));
    EXPECT_TRUE(Row(0).isLeaf);
}

TEST_F(StudyRows, SortsEachLevelByItself)
{
    Query();
    EXPECT_EQ(ValueOf(Row(0).items, tag::PatientName), "P001");
    const QPersistentModelIndex first = m_rows->index(0, 0);
    m_rows->FindChildren(first);
    ASSERT_TRUE(WaitFor([&] { return Row(0).findState == FindState::Done; }));

    BrowserLayout layout = m_rows->GetLayout();
    layout.headers[PatientStudyHeader][0].sortOrder = soDescending;
    m_rows->SetLayout(layout);
    EXPECT_EQ(ValueOf(Row(0).items, tag::PatientName), "P003");
    EXPECT_EQ(first.row(), 2) << "the selection goes with its row";
    EXPECT_EQ(ValueOf(Row(2).children[0]->items, tag::SeriesNumber), "0");
}

TEST_F(StudyRows, ShowsWhatBecameOfARetrieve)
{
    Query();
    const auto move = [&](std::vector<TStudyRows::Choice> rows) {
        EXPECT_TRUE(m_rows->Move(rows));
        EXPECT_TRUE(WaitFor([&] {
            return std::ranges::none_of(rows, [](const auto& c) { return c.row->moveState == msPending; });
        }));
    };
    TQuerySet& first = *m_rows->GetRow(m_rows->index(0, 0));
    TQuerySet& second = *m_rows->GetRow(m_rows->index(1, 0));

    m_source->counts = {.completed = 497, .failed = 3};
    m_source->problem = "3 images failed";
    move({{&first}});
    EXPECT_EQ(Progress(0), "#50504") << "(3 failures), also from the last report";
    m_source->problem.clear();
    m_source->counts = {.completed = 5};
    move({{&first}, {&second}});
    EXPECT_EQ(Progress(1), "#50502");
    EXPECT_EQ(m_source->moved, (QStringList{"P001", "P001", "P002"}));

    m_source->isEmpty = true;
    QString told;
    QObject::connect(&*m_rows, &TStudyRows::Failed, [&](const QString& text) { told = text; });
    move({{&first}});
    EXPECT_TRUE(WaitFor([&] { return told == "Scan some images"; }));
    EXPECT_EQ(Progress(0), "#50502") << "nothing has failed";
    m_source->isEmpty = false;

    m_source->isCancelled = true; // by the user, who isn't asked again
    move({{&first}, {&second}});
    EXPECT_EQ(second.moveState, msCancelled);
    EXPECT_EQ(m_source->moved.size(), 5u);
    m_source->isCancelled = false;

    m_source->Hang();
    EXPECT_TRUE(m_rows->Move({{&first}, {&second}}));
    EXPECT_EQ(first.moveState, msPending);
    EXPECT_TRUE(m_rows->Cancel());
    EXPECT_EQ(first.moveState, msCancelled);
    EXPECT_EQ(second.moveState, msCancelled);

    // Those beyond the limit aren't marked: they can be tried again.
    m_source->rowCount = TRetrieves::kMostOfSource + 1;
    m_source->Release();
    Query();
    m_source->Hang();
    for (int i = 0; i <= TRetrieves::kMostOfSource; ++i)
        EXPECT_EQ(m_rows->Move({{m_rows->GetRow(m_rows->index(i, 0))}}), i < TRetrieves::kMostOfSource);
    EXPECT_EQ(Row(TRetrieves::kMostOfSource).moveState, msNone);
    m_rows->Clear(); // while all of them run
    m_source->Release();
    EXPECT_TRUE(WaitFor([&] { return !m_rows->Cancel(); }));
}

// Its images come to the database, where a study with a part of them would look whole.
TEST_F(StudyRows, WhatANodeSendsComesWhateverBecomesOfTheList)
{
    const auto texts = std::make_shared<TTranslation>();
    texts->LoadLanguage(SourceFile("resources/LANGUAGE.DAT"));
    const ScopedService<ITranslation> translation{texts};
    TRetrieves& retrieves = TRetrieves::Instance();
    QString problem;
    QObject::connect(&retrieves, &TRetrieves::Ended, &*m_rows,
        [&](const RetrievePtr& retrieve) { problem = retrieve->GetProblem(); });
    m_source->node = "ARCHIVE";
    m_source->counts = {.remaining = 21, .completed = 19};
    Query();
    m_source->Hang();
    EXPECT_TRUE(m_rows->Move({{m_rows->GetRow(m_rows->index(0, 0))}}));
    EXPECT_FALSE(m_rows->Cancel()) << "Escape is for the window";
    m_rows->SetSource(std::make_shared<FakeSource>());
    ASSERT_TRUE(WaitFor([&] { return retrieves.GetLasting().at(0)->GetCounts().completed == 19; }));
    {
        const TMessageAnswers answers{Answer::No};
        EXPECT_FALSE(retrieves.MayStopAll());
        EXPECT_TRUE(answers.Texts().join(' ').contains("P001 (2): 19 of 40 images from ARCHIVE"));
    }
    retrieves.Stop(retrieves.GetLasting().at(0));
    EXPECT_TRUE(problem.startsWith("P001 (2): Stopped: 19 of 40 images")) << problem.toStdString();

    m_rows->SetSource(m_source);
    m_source->Release();
    m_source->counts = {}; // a node that tells no numbers before the end
    Query();
    m_source->Hang();
    EXPECT_TRUE(m_rows->Move({{m_rows->GetRow(m_rows->index(0, 0))}}));
    retrieves.Stop(retrieves.GetLasting().at(0));
    EXPECT_TRUE(problem.startsWith("P001 (2): Stopped: images from ARCHIVE")) << problem.toStdString();

    m_source->Release();
    Query();
    m_source->Hang();
    EXPECT_TRUE(m_rows->Move({{m_rows->GetRow(m_rows->index(0, 0))}}));
    m_rows.reset();
    EXPECT_EQ(retrieves.GetLasting().size(), 1u);
    const TMessageAnswers user;
    m_source->problem = "The archive broke off";
    m_source->Release();
    EXPECT_TRUE(WaitFor([&] { return retrieves.GetLasting().empty(); }));
    EXPECT_TRUE(user.Texts().join('|').endsWith("broke off")) << "the list can't tell it any more";
}

TEST_F(StudyRows, DeletesOnlyWhatTheSourceDeleted)
{
    Query();
    const auto row = [&](int index) { return TStudyRows::Choice{m_rows->GetRow(m_rows->index(index, 0))}; };
    m_source->deleteResult = DeleteResult::Cancelled;
    m_rows->Delete({row(0), row(1)});
    EXPECT_EQ(m_source->deleted, QStringList("P001"));
    EXPECT_EQ(Row(0).moveState, msNone);
    m_source->deleteResult = DeleteResult::Refused;
    QStringList told;
    QObject::connect(&*m_rows, &TStudyRows::Failed, [&](const QString& problem) { told << problem; });
    m_rows->Delete({row(0)});
    EXPECT_EQ(Row(0).moveState, msFailure);
    EXPECT_EQ(told, QStringList("#50524"));

    // With the last series the study goes.
    m_source->deleteResult = DeleteResult::Deleted;
    m_source->rowCount = 2;
    m_rows->FindChildren(m_rows->index(1, 0));
    ASSERT_TRUE(WaitFor([&] { return Row(1).findState == FindState::Done; }));
    m_source->Hang(); // while one is being retrieved
    m_rows->Move({{Row(1).children[0].get()}});
    m_rows->Delete({row(1)});
    EXPECT_EQ(m_source->deleted.size(), 2);
    EXPECT_EQ(told.size(), 2);
    m_source->Release();
    ASSERT_TRUE(WaitFor([&] { return !m_rows->IsRetrieving(); }));
    m_rows->Delete({{Row(1).children[0].get()}, {Row(1).children[1].get()}});
    EXPECT_EQ(m_source->deleted.last(), "P0021.1.1");
    ASSERT_EQ(m_rows->GetTopRowCount(), 2);
    EXPECT_EQ(ValueOf(Row(1).items, tag::PatientName), "P003");

    // While a search runs below it
    const QModelIndex last = m_rows->index(1, 0);
    m_rows->FindChildren(last);
    ASSERT_TRUE(WaitFor([&] { return Row(1).findState == FindState::Done; }));
    m_source->Hang();
    m_rows->FindChildren(m_rows->index(0, 0, last));
    m_rows->Delete({row(1)});
    EXPECT_EQ(m_rows->GetTopRowCount(), 1);
    EXPECT_FALSE(m_rows->IsSearching());
}

TEST_F(StudyRows, TheDeletedSeriesLeavesTheList)
{
    // Two studies of a patient have series of the same UIDs, and some have none.
    BrowserLayout layout = DatabaseLayout();
    layout.viewKind = vkPatientView;
    m_rows->SetLayout(layout);
    for (const bool hasUIDs : {true, false}) {
        m_source->hasSeriesUIDs = hasUIDs;
        Query();
        const QModelIndex patient = m_rows->index(0, 0);
        const auto find = [&](const QModelIndex& row) {
            m_rows->FindChildren(row);
            EXPECT_TRUE(WaitFor([&] { return !m_rows->IsSearching(); }));
        };
        find(patient);
        for (int study = 0; study < 2; ++study)
            find(m_rows->index(study, 0, patient));
        const QModelIndex second = m_rows->index(1, 0, patient);
        m_rows->Delete({{m_rows->GetRow(m_rows->index(2, 0, second))}});
        EXPECT_EQ(m_rows->rowCount(patient), 3);
        EXPECT_EQ(m_rows->rowCount(m_rows->index(0, 0, patient)), 3);
        EXPECT_EQ(m_rows->rowCount(second), 2);
    }
}

TEST_F(StudyRows, MayGetAnotherSourceOrCloseWhileTheOldOneAsks)
{
    Query();
    std::weak_ptr<FakeSource> old = m_source;
    m_source->onDelete = [&] {
        m_rows->SetSource(std::make_shared<FakeSource>());
        EXPECT_FALSE(old.expired());
    };
    const auto deleteTwo = [&] {
        m_rows->Delete({{m_rows->GetRow(m_rows->index(0, 0))}, {m_rows->GetRow(m_rows->index(1, 0))}});
    };
    m_source.reset();
    deleteTwo();
    EXPECT_TRUE(old.expired());

    m_source = std::make_shared<FakeSource>();
    m_rows->SetSource(m_source);
    Query();
    m_source->onDelete = [&] { m_rows.reset(); };
    deleteTwo();
    EXPECT_EQ(m_source->deleted, QStringList("P001"));
}

TEST(RowOrder, ComparesByRepresentation)
{
    struct Case
    {
        VR vr;
        QStringList inOrder; // of equal ones the first stays first
    };
    const Case cases[] = {
        {VR::IS, {"x", "", "-3", "2", "10"}},
        {VR::DS, {"x", "-0.5", "", "9.5", "10"}},
        {VR::DA, {"2020-01-01", "19991231", "2000/01/01", "02.01.2000", "20000103"}},
        {VR::TM, {"0315", "031500", "03:15:01", "120000.5"}},
        {VR::AS, {"006D", "001W", "006M", "024W", "001Y", "013M"}},
        {VR::PN, {"DOE^ANN", "Doe^John", "ROE^A"}},
        {VR::SH, {"", "10", "9"}},
    };
    for (const Case& c : cases)
        for (const TSortOrder direction : {soAscending, soDescending}) {
            const RowOrder order({{.tag = 1, .sortOrder = direction, .vr = c.vr}});
            std::vector<std::unique_ptr<TQuerySet>> rows;
            for (const QString& value : c.inOrder) {
                rows.push_back(std::make_unique<TQuerySet>());
                rows.back()->items = {{1, c.vr, value}};
                rows.back()->sortKeys = order.MakeKeys(rows.back()->items);
            }
            for (std::size_t i = 1; i < rows.size(); ++i) {
                const auto& [before, after] = std::tie(rows[i - 1], rows[i]);
                EXPECT_FALSE(direction == soAscending ? order.IsBefore(*after, *before)
                                                      : order.IsBefore(*before, *after))
                    << static_cast<int>(c.vr) << ' ' << qPrintable(c.inOrder[i]);
            }
            EXPECT_TRUE(direction == soAscending ? order.IsBefore(*rows.front(), *rows.back())
                                                 : order.IsBefore(*rows.back(), *rows.front()));
        }
}

// The list selects the first row of a search, and opens it at once.
TEST(RowOrder, TheNewestStudyOfAPatientComesFirst)
{
    const auto sortedByName = [](THeaders headers) {
        for (TTagItem& column : headers[PatientStudyHeader])
            column.sortOrder = column.tag == tag::PatientName ? soAscending : soNone;
        return headers;
    };
    for (const THeaders& headers : {DatabaseColumns(), DirectoryColumns(), sortedByName(DatabaseColumns())}) {
        const RowOrder order(headers[PatientStudyHeader]);
        std::vector<TQuerySet> rows(4);
        const auto fill = [&](int row, const char* name, const char* date, const char* time) {
            rows[row].items = {{tag::PatientName, VR::PN, name}, {tag::StudyDate, VR::DA, date},
                {tag::StudyTime, VR::TM, time}};
            rows[row].sortKeys = order.MakeKeys(rows[row].items);
        };
        fill(0, "Doe", "20260301", "141500");
        fill(1, "Doe", "20260301", "081500");
        fill(2, "Doe", "20250301", "200000");
        fill(3, "Roe", "20270301", "081500");
        for (int i = 1; i < 4; ++i) {
            EXPECT_TRUE(order.IsBefore(rows[i - 1], rows[i])) << i;
            EXPECT_FALSE(order.IsBefore(rows[i], rows[i - 1])) << i;
        }
    }
}

TEST(RowOrder, TimesRunAsTheDaysDo)
{
    for (const TSortOrder direction : {soAscending, soDescending}) {
        const RowOrder order({{.tag = tag::StudyDate, .sortOrder = direction, .vr = VR::DA}});
        std::vector<TQuerySet> rows(3);
        const std::pair<const char*, const char*> moments[] = {
            {"20260301", "081500"}, {"20260301", "141500"}, {"20260302", "070000"}};
        for (int i = 0; i < 3; ++i)
            rows[i].sortKeys = order.MakeKeys(
                {{tag::StudyDate, VR::DA, moments[i].first}, {tag::StudyTime, VR::TM, moments[i].second}});
        for (int i = 1; i < 3; ++i)
            EXPECT_EQ(order.IsBefore(rows[i - 1], rows[i]), direction == soAscending) << i;
    }
}
