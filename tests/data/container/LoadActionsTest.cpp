/*
 * Checks the bookkeeping of load requests: when a request is done, which request an arriving image
 * belongs to, and whether an image is still being loaded. The first two tests use requests and a
 * list of their own. The last one goes through the global list and the global ID service, because
 * IsBeingLoaded takes only the image and has to find the request itself.
 */
#include "data/container/LoadActions.h"
#include "foundation/identity/IDService.h"
#include "support/TestImageItem.h"

#include <gtest/gtest.h>

TEST(LoadActions, ArePendingUntilEveryFileWasCounted)
{
    // The bar in the first name must not split it: two names give an expected count of 2.
    const auto action = TLoadAction::CreateForFiles({"MR|CT/a.dcm", "b.dcm"});
    EXPECT_EQ(action->GetExpectedCount(), 2);
    action->IncrementLoaded();
    EXPECT_TRUE(action->IsPending());
    // A failed file counts like a loaded one, so one of each completes the two expected.
    action->IncrementFailed();
    EXPECT_FALSE(action->IsPending());
    EXPECT_FALSE(TLoadAction::CreateForPatient(1)->IsPending());
}

TEST(LoadActions, ArrivingImagesBelongToTheNarrowestRequest)
{
    TLoadActions2 actions;
    const NodeKeys image{1, 2, 3, 4};
    const std::shared_ptr<TLoadAction> fromWideToNarrow[] = {TLoadAction::CreateForPatient(1),
        TLoadAction::CreateForStudy(2), TLoadAction::CreateForSeries(3), TLoadAction::CreateForInstance(4)};
    EXPECT_EQ(actions.FindForIdentifiers(image), nullptr);
    // Each request is narrower than those already in the list and has to take over the match,
    // although the wider ones stay. Adding the same request twice is refused with false.
    for (const auto& action : fromWideToNarrow) {
        EXPECT_TRUE(actions.Add(action));
        EXPECT_FALSE(actions.Add(action));
        EXPECT_EQ(actions.FindForIdentifiers(image), action);
    }
    // Two patients may share a series.
    const auto ofOnePatient = TLoadAction::CreateForSeries(7, 1);
    // This request is for series 7 of patient 1 only, so the same series under patient 5 finds
    // nothing.
    actions.Add(ofOnePatient);
    EXPECT_EQ(actions.FindForIdentifiers({1, 8, 7, 9}), ofOnePatient);
    EXPECT_EQ(actions.FindForIdentifiers({5, 8, 7, 9}), nullptr);
    // Keys that nobody knows match nothing, least of all requests for files.
    actions.Add(TLoadAction::CreateForFiles({"x/a.dcm"}));
    EXPECT_EQ(actions.FindForIdentifiers({}), nullptr);

    EXPECT_EQ(actions.FindByStudy(2, true), nullptr);
    EXPECT_EQ(actions.FindBySeries(3), fromWideToNarrow[2]);
    EXPECT_TRUE(actions.FindByFileName("x/a.dcm", true));
    // The name has to match with its folder; the bare "a.dcm" doesn't find "x/a.dcm".
    EXPECT_FALSE(actions.FindByFileName("a.dcm"));
}

// The screen has a part of the stored series. A node tells only at the end how many images it sends.
TEST(LoadActions, AnImageIsBeingLoadedAsLongAsItsSeriesIs)
{
    TestImageItem image({});
    // The series here is "1.1~2", yet the first case below expects a request for series "1.1" to
    // cover it.
    image.identity = {"Roe", "7", "1", "1.1~2", "1.1.1"};
    TIDService& ids = GetIDService();
    // With an expected count of -1 the study request counts only when IsBeingLoaded is asked with
    // true. With a count of 0 it doesn't count either way.
    const struct
    {
        std::shared_ptr<TLoadAction> request;
        int expected;
        bool isLoading;
        bool isStillSent;
    } cases[] = {
        {TLoadAction::CreateForSeries(ids.GetSeriesKey("1.1")), 2, true, true},
        {TLoadAction::CreateForSeries(ids.GetSeriesKey("1.2")), 2, false, false},
        {TLoadAction::CreateForStudy(ids.GetStudyKey("1")), -1, false, true},
        {TLoadAction::CreateForStudy(ids.GetStudyKey("1")), 0, false, false},
    };
    for (const auto& c : cases) {
        c.request->SetExpectedCount(c.expected);
        GetLoadActions().Add(c.request);
        EXPECT_EQ(IsBeingLoaded(image), c.isLoading) << &c - cases;
        EXPECT_EQ(IsBeingLoaded(image, true), c.isStillSent) << &c - cases;
        // The list is global, so a request left in it could answer for the next case.
        GetLoadActions().Clear();
    }
}
