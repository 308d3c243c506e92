/*
 * Lets a test drive a model from its own thread and look at it when nothing moves. Update, Change
 * and OnThread queue work for the geometry thread and then settle until the index has caught up,
 * so Leaves, Definition, Placed and BoundsOf read a state at rest. Send does not settle and
 * belongs between RStartUpdate and RFlush. Log lines and loading-screen calls are collected on the
 * side, and a test may end its model and begin another midway.
 */
#pragma once
// A model with its two threads, a recorder in place of the renderer, and the ways in which records
// change it.

#include <atomic>
#include <future>
#include <mutex>

#include "core/Offered.h"
#include "core/RunTest.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Log.h"
#include "geometry/EntityStream.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "geometry/ILoadingScreen.h"
#include "geometry/Recorder.h"
#include "geometry/SourceMaterial.h"

// Notes what is logged, on any thread: one may still be logging when this ends.
class LogNotes {
public:
    ~LogNotes() { engine::Log::Unlisten(token); }
    std::vector<std::string> Of(engine::LogLevel level) const
    {
        std::lock_guard hold(notes->lock);
        std::vector<std::string> texts;
        for (auto& line : notes->lines)
            if (line.level == level)
                texts.push_back(line.text);
        return texts;
    }
    std::vector<std::string> Warnings() const { return Of(engine::LogLevel::Warning); }
    std::vector<std::string> Errors() const { return Of(engine::LogLevel::Error); }
    std::vector<std::string> Exceptions() const { return Of(engine::LogLevel::Exception); }

private:
    struct Notes {
        std::mutex lock;
        std::vector<engine::LogLine> lines;
    };
    std::shared_ptr<Notes> notes = std::make_shared<Notes>();
    // Declared after notes, which the initializer copies. The listener keeps its own share of
    // them, so a late line still has a place to go after the destructor.
    uint64_t token = engine::Log::Listen([notes = notes](const engine::LogLine& line) {
        std::lock_guard hold(notes->lock);
        notes->lines.push_back(line);
    });
};

class ScreenNotes : public ILoadingScreen {
public:
    std::map<std::string, double> counters;
    std::vector<std::string> boxes;
    std::atomic<int> completes = 0;

    ScreenNotes() { Offer<ILoadingScreen>(this); }
    ~ScreenNotes() override { TakeBack<ILoadingScreen>(this); }
    // Set it before an update starts, since the index thread reads it without a lock.
    std::function<void()> on_estimate; // on the index thread
    void Th_SetBVHTreeEstimate(int, int) override
    {
        if (on_estimate)
            on_estimate();
    }
    void Th_BVHTreeComplete() override { completes++; }
    void PingCounter(const std::string& name, double value) override { counters[name] = value; }
    void ShowWarningBox(const std::string& title, const std::string&) override
    {
        boxes.push_back(title);
    }
    void RefreshRenderingPage() override {}
    void StartLoadingModel(engine::Ref<engine::SceneObject>) override {}
    void GotOriginalScale(engine::Vector3, engine::Vector3) override {}
    bool Loading() override { return false; }
};

// Without a width there is no texture, and the height is passed over. Sizes come in metres;
// dividing by QCommand::SCALE gives inches.
inline std::shared_ptr<SourceMaterial> MakeMaterial(std::string name, double width = 0,
                                                    double height = 0)
{
    auto material = std::make_shared<SourceMaterial>();
    material->name = std::move(name);
    if (width > 0) {
        material->has_texture = true;
        material->width_meters = width;
        material->height_meters = height;
        material->width_inches = float(width / QCommand::SCALE);
        material->height_inches = float(height / QCommand::SCALE);
    }
    return material;
}

class ModelTest : public RunTest {
protected:
    using Visibility = GroupGeometry::Visibility;

    LogNotes log;
    ScreenNotes screen;
    std::shared_ptr<SourceMaterial> default_material = MakeMaterial("(default)");
    std::shared_ptr<Recorder> feed = std::make_shared<Recorder>();
    std::shared_ptr<Geometry> geometry;
    GeomBkgndThread* thread = nullptr;

    ModelTest()
    {
        default_material->is_default_material = true;
        NewModel();
    }
    ~ModelTest() override { EndModel(); }

    // May be called again within a test: the old model is ended first, and feed becomes a new
    // recorder without the old one's notes.
    void NewModel()
    {
        EndModel();
        feed = std::make_shared<Recorder>();
        geometry = Geometry::Create(feed, default_material);
        thread = geometry->bkgnd_thread.get();
    }
    // Does nothing without a model, so the destructor may follow a test that has ended its own.
    // The thread stops before the model is disposed of, and posted work runs once both threads
    // rest. After this, thread must not be used before NewModel.
    void EndModel()
    {
        if (!geometry)
            return;
        thread->RShutdown();
        geometry->Dispose();
        geometry = nullptr;
        Settle();
        RunPosted();
    }

    // Until both threads have done all that was asked.
    static void Settle() { ASSERT_TRUE(engine::inner::WaitUntilIdle(60)); }

    using Content = std::vector<std::pair<int, RawBytes>>; // definition id and payload
    void Update(const Content& content, std::vector<double> path = {},
                Visibility rest = Visibility::Hidden,
                std::vector<std::shared_ptr<SourceMaterial>> materials = {})
    {
        std::vector<int> ids;
        for (auto& [id, raw] : content)
            ids.push_back(id);
        // The default takes place 0, so the materials a test gives count from 1.
        materials.insert(materials.begin(), default_material);
        thread->RStartUpdate(ids, path, rest, materials);
        for (auto& [id, raw] : content)
            Send(id, raw);
        thread->RFlush(false);
        Settle();
    }
    void Send(int id, const RawBytes& raw, int flags = 0,
              std::vector<Vector3d> bounds_estimate = {})
    {
        thread->RSetEntities(id, raw, std::move(bounds_estimate), flags, "", {});
    }
    void Change(int id, const RawBytes& raw)
    {
        thread->RStartUpdate(std::vector<int>{id});
        thread->RAddEntities(id, raw, {}, "", {});
        thread->RFlush(false);
        Settle();
    }
    // On the geometry thread. What it throws comes out here.
    void OnThread(std::function<void()> run)
    {
        std::promise<void> done;
        // If the call is refused, the assertion returns before a wait that would have no end.
        ASSERT_TRUE(thread->RWaitForSync([&] {
            try {
                run();
                done.set_value();
            } catch (...) {
                done.set_exception(std::current_exception());
            }
        }));
        // Rethrows what run threw, and then Settle is skipped.
        done.get_future().get();
        Settle();
    }

    std::vector<std::shared_ptr<AbstractGeometry>> Leaves() const
    {
        std::vector<std::shared_ptr<AbstractGeometry>> leaves;
        // The access lives to the end of this statement, so the index stands still for the whole
        // walk. True sends the walk on into each branch.
        geometry->WaitBVHAccess()->LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
            if (node.IsLeaf())
                leaves.push_back(node.Shared<AbstractGeometry>());
            return true;
        });
        return leaves;
    }
    // ASSERT cannot be used in a function that returns a value, so a wrong count is noted and the
    // test goes on. Null comes back for no leaf or one that is not a face.
    std::shared_ptr<FaceGeometry> TheFace() const
    {
        auto leaves = Leaves();
        EXPECT_EQ(leaves.size(), 1u);
        return leaves.empty() ? nullptr : std::dynamic_pointer_cast<FaceGeometry>(leaves[0]);
    }
    std::shared_ptr<ComponentDefinition> Definition(int id) const
    {
        return geometry->WaitReadAccess()->TryGetCDefFromId(id);
    }
    std::shared_ptr<GroupGeometry> Placed(int definition, size_t i = 0) const
    {
        // at throws when there are not so many places.
        return Definition(definition)->rendered_groups.All().at(i);
    }
    engine::Bounds BoundsOf(int definition) const
    {
        // Looked up in an access of its own, given back before the next is taken. The id must be
        // known, since the result is dereferenced.
        auto cdef = Definition(definition);
        return geometry->WaitReadAccess()->ComputeBounds(*cdef);
    }
};

inline void ExpectNear(engine::Vector3 value, engine::Vector3 expected)
{
    // A NaN fails, too, since it is not less than anything.
    EXPECT_LT(glm::length(value - expected), 1e-5f)
        << value.x << ", " << value.y << ", " << value.z;
}
inline void ExpectBox(const BBox& box, engine::Vector3 min, engine::Vector3 max)
{
    ExpectNear(box.min, min);
    ExpectNear(box.max, max);
}
