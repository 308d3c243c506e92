// The queue of requests, the locks and the index thread.

#include "geometry/ModelTest.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;
using testing::SizeIs;

// Checks how the geometry thread and the index thread take turns with their callers: the order of
// requests, exceptions, shutdown and the locks. Most tests block a thread on a promise or a flag,
// queue work or try a lock behind it, then release it and call Settle before looking at the
// result. That makes the interleaving certain rather than a matter of timing. The last test
// instead lets readers search freely while models are replaced and finally disposed.
class ThreadsTest : public ModelTest {
protected:
    // Holds the geometry thread until `go` is set.
    std::promise<void> go;
    // Works once per test, because get_future throws on a second call. The shared future keeps the
    // lambda copyable.
    void HoldThread()
    {
        thread->RWaitForSync([wait = go.get_future().share()] { wait.wait(); });
    }
};

TEST_F(ThreadsTest, RequestsRunInTheOrderOfTheCalls)
{
    std::vector<int> order;
    HoldThread();
    // Alternates the second argument, so requests of both kinds must keep one common order.
    for (int i = 0; i < 6; i++)
        thread->PushRequest([&order, i] { order.push_back(i); }, i % 2);
    go.set_value();
    Settle();
    EXPECT_THAT(order, ElementsAre(0, 1, 2, 3, 4, 5));
}

TEST_F(ThreadsTest, ARequestThatThrowsStopsNothing)
{
    bool flushed = false;
    // True only if "Flush" was the last message, so the flush must still be reached after the
    // exception.
    thread->progress = [&](const std::string& msg, bool) { flushed = msg == "Flush"; };
    thread->PushRequest([] { throw std::runtime_error("on purpose"); }, true);
    thread->RFlush(false);
    Settle();
    EXPECT_TRUE(flushed);
    EXPECT_THAT(log.Exceptions(), SizeIs(1));

    flushed = false;
    feed->on_feed = [] { throw std::runtime_error("on purpose"); };
    Update({{0, EntityStream().Square()}});
    EXPECT_TRUE(flushed);

    // On the index thread, while other groups wait for their turn.
    feed->on_feed = nullptr;
    screen.on_estimate = [] { throw std::runtime_error("on purpose"); };
    Update({{0, EntityStream().Group(1, 3).Group(2, 3).Group(3, 3).Group(4, 3)},
            {3, EntityStream().Square()}});
    EXPECT_THAT(Leaves(), SizeIs(4));
    EXPECT_EQ(screen.completes, 3);
}

TEST_F(ThreadsTest, ShutdownServesARequestThatWaitsForTheMainThread)
{
    std::atomic<bool> ran = false;
    // This request can only end once the main thread runs the posted event. The main thread is
    // inside RShutdown by then, so RShutdown has to run it or both would wait forever.
    thread->RWaitForSync([&] {
        std::promise<void> done;
        SceneLoader::OneShotEvent([&] {
            ran = true;
            done.set_value();
        });
        done.get_future().wait();
    });
    thread->RShutdown();
    EXPECT_TRUE(ran);

    // After shutdown the request is refused and its body never runs, whereas work for the main
    // thread is still carried out.
    EXPECT_FALSE(thread->RWaitForSync([] { FAIL(); }));
    bool later = false;
    GeomBkgndThread::RDoLaterInMainThread(geometry->bkgnd_thread, [&] { later = true; });
    RunPosted();
    EXPECT_TRUE(later);
}

TEST_F(ThreadsTest, CollidersAreMadeOnceForCallsInARow)
{
    HoldThread();
    // Both calls are queued before the flush and share one run. The third comes after the flush
    // and needs its own.
    auto first = thread->RUpdateColliders(), second = thread->RUpdateColliders();
    EXPECT_FALSE(first());
    thread->RFlush(false);
    auto third = thread->RUpdateColliders();
    go.set_value();
    Settle();
    EXPECT_TRUE(first() && second() && third());
    EXPECT_THAT(feed->calls, ElementsAre("colliders", "flush", "colliders"));
}

TEST_F(ThreadsTest, TryVariantsNeverWait)
{
    std::promise<void> writing;
    thread->PushRequest(
        [&, wait = go.get_future().share()] {
            writing.set_value();
            wait.wait();
        },
        true);
    // Without this wait the tries below could come before the request has started and succeed.
    writing.get_future().wait();
    EXPECT_FALSE(geometry->TryReadAccess());
    EXPECT_FALSE(geometry->TryBVHAccess());
    bool index_is_free = false;
    // Shows that the failed try didn't keep the index lock. Another thread has to ask, as trying a
    // mutex one already holds is undefined.
    std::thread([&] {
        std::unique_lock hold(geometry->bvhtree_rwlock, std::try_to_lock);
        index_is_free = hold.owns_lock();
    }).join();
    EXPECT_TRUE(index_is_free);
    EXPECT_TRUE(geometry->CurrentGroupIsTopLevel()) << "without a lock";
    go.set_value();
    Settle();
    EXPECT_TRUE(geometry->TryBVHAccess());

    { // Without a model it holds nothing.
        // If this held a lock, the request below could not run and Settle would never return.
        auto nothing = Geometry::WaitGeometryLock();
        thread->PushRequest([] {}, true);
        Settle();
    }
    Geometry::SetCurrent(geometry);
    auto lock = Geometry::WaitGeometryLock();
    std::thread([&] { EXPECT_FALSE(geometry->updates_rwlock.try_lock()); }).join();
}

TEST_F(ThreadsTest, ReadersGetInBetweenTheBatchesOfALargeModel)
{
    constexpr int GROUPS = 1000;
    std::atomic<int> batches = 0;
    std::atomic<bool> asking = false, got_in_between = false;
    screen.on_estimate = [&] {
        batches++;
        while (!asking) // so that somebody waits after each batch
            std::this_thread::yield();
    };
    EntityStream top;
    for (int i = 0; i < GROUPS; i++)
        top.Group(i + 1, 3, {double(i), 0, 0});
    {
        // Keeps the index from changing until both records are queued and the geometry thread has
        // passed them, so no batch is over before the loop starts.
        std::shared_lock all_waits(geometry->bvhtree_rwlock);
        std::promise<void> queued;
        thread->RStartUpdate(std::vector<int>{0, 3});
        Send(0, top);
        Send(3, EntityStream().Square());
        thread->RWaitForSync([&] { queued.set_value(); });
        queued.get_future().wait();
    }
    while (batches < GROUPS) {
        asking = true;
        auto access = geometry->WaitBVHAccess();
        if (batches > 0 && batches < GROUPS)
            got_in_between = true;
        asking = false;
    }
    // The last round may have left this false, and the index thread would then spin forever in the
    // hook.
    asking = true;
    thread->RFlush(false);
    Settle();
    EXPECT_TRUE(got_in_between);
    EXPECT_THAT(Leaves(), SizeIs(GROUPS));
}

TEST_F(ThreadsTest, MarkedLeavesStayUntilTheyAreFlushed)
{
    EntityStream squares;
    // A square takes five ids, so the first uses 1 to 5 and the second 6 to 10.
    for (int i = 0; i < 20; i++)
        squares.Square(i + 1, 5 * i + 1);
    Update({{0, squares}});
    const auto held = geometry->topggeom->RenderedGeometries();
    const auto order = *held;
    held->at(7)->hidden_flag = AbstractGeometry::MARKED;
    Update({{0, EntityStream()}});
    EXPECT_THAT(Leaves(), SizeIs(1));
    EXPECT_THAT(feed->pieces, IsEmpty());
    EXPECT_THAT(*held, ElementsAreArray(order)) << "the list that tools may hold is left alone";
    thread->FlushPendingBVHTreeRemoves();
    Settle();
    EXPECT_THAT(Leaves(), IsEmpty());
}

TEST_F(ThreadsTest, ReadersSearchWhileModelsComeAndGo)
{
    std::atomic<bool> stop = false;
    Update({{0, EntityStream().Square()}});
    std::vector<std::thread> readers;
    // Each reader owns a share of the model, so it stays alive while they search, even after
    // Dispose.
    for (int i = 0; i < 3; i++)
        readers.emplace_back([&, geometry = geometry] {
            while (!stop) {
                auto access = geometry->WaitBVHAccess();
                auto nearest = access->Locate(100, [](const BVH::Child& node, float) {
                    return node.IsLeaf() ? AsGeometry(node).SqrDistanceToPoint({1, 2, 3})
                                         : node.bbox().SqrDistance(engine::Vector3(1, 2, 3));
                });
                access->read_access.ComputeBounds(*access->read_access.CurrentCDef());
            }
        });
    for (int i = 0; i < 20; i++) {
        EntityStream top;
        // Thirty groups spread over five definitions, six places each, all shown in every round
        // because of Alternate.
        for (int g = 0; g < 30; g++)
            top.Group(g + 1, g % 5 + 1, {double(g), 0, double(i)});
        Content content{{0, top}};
        for (int d = 1; d <= 5; d++)
            content.push_back({d, EntityStream().Square(d)});
        Update(content, i % 2 ? std::vector<double>{3} : std::vector<double>(),
               Visibility::Alternate);
        EXPECT_THAT(Leaves(), SizeIs(30));
    }
    // The readers are still searching here; they are told to stop only after the model is
    // disposed.
    thread->RShutdown();
    geometry->Dispose();
    stop = true;
    for (auto& reader : readers)
        reader.join();
    geometry = nullptr;
    EXPECT_THAT(log.Exceptions(), IsEmpty());
}
