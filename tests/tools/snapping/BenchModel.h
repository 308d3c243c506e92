#pragma once
// A model without the program around it, and how long something takes. Ratios are measured within
// one run.

#include <chrono>

#include "core/EndRun.h"
#include "core/Offered.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Recorder.h"
#include "geometry/SourceMaterial.h"
#include "peers/Models.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/HandsTest.h"

inline double Seconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}
template <class F>
double Took(F&& run) // seconds each time
{
    int times = 0;
    const double start = Seconds();
    do {
        run();
        ++times;
    } while (Seconds() - start < 0.2);
    return (Seconds() - start) / times;
}

// A square of hills, two triangles a tile. The edges between faces are theirs alone; on some
// corners posts may stand.
inline peers::Model Terrain(int faces, bool posts = false)
{
    peers::ModelWriter writer;
    auto& content = writer.AddDefinition("terrain").content;
    const int side = int(std::lround(std::sqrt(faces / 2.0)));
    auto at = [](int i, int j) {
        return peers::Point{double(i), double(j), std::sin(i * 0.3) + std::cos(j * 0.2)};
    };
    for (int i = 0; i < side; ++i)
        for (int j = 0; j < side; ++j) {
            const peers::Point foot = at(i, j);
            content.AddPolygon({{foot, at(i + 1, j), at(i + 1, j + 1)}});
            content.AddPolygon({{foot, at(i + 1, j + 1), at(i, j + 1)}});
            if (posts && (i + j) % 10 == 0)
                content.AddEdge(foot, {foot.x, foot.y, foot.z + 1});
        }
    return writer.Finish();
}

struct BenchModel {
    std::shared_ptr<Recorder> feed = std::make_shared<Recorder>();
    std::shared_ptr<SourceMaterial> material = std::make_shared<SourceMaterial>();
    std::shared_ptr<Geometry> geometry;

    explicit BenchModel(const peers::Model& model)
    {
        feed->takes_notes = false;
        material->is_default_material = true;
        geometry = Geometry::Create(feed, material);
        Receive(model.frames);
    }
    void Receive(const std::vector<peers::Frame>& frames) // a model, or an update of it
    {
        auto& thread = *geometry->bkgnd_thread;
        const GeomBkgndThread::MaterialTable materials(1000, material);
        for (const auto& [record, raw] : frames) {
            const std::string cmd = record.at("cmd");
            if (cmd == "start_update")
                thread.RStartUpdate(record.value("id_list", std::vector<int>()),
                                    record.value("v", std::vector<double>()),
                                    GroupGeometry::Visibility::Hidden, materials);
            else if (cmd == "setentities")
                thread.RSetEntities(record.value("id", 0), RawBytes(raw), {}, 0, "", {});
            else if (cmd == "modelcomplete" || cmd == "updatecomplete")
                thread.RFlush(false);
        }
        engine::inner::WaitUntilIdle(600);
    }
    ~BenchModel()
    {
        geometry->bkgnd_thread->RShutdown();
        geometry->Dispose();
        geometry = nullptr;
        engine::inner::WaitUntilIdle(600);
        EndRun();
    }

    std::vector<std::shared_ptr<AbstractGeometry>> Leaves() const
    {
        std::vector<std::shared_ptr<AbstractGeometry>> leaves;
        geometry->WaitBVHAccess()->LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
            if (node.IsLeaf())
                leaves.push_back(node.Shared<AbstractGeometry>());
            return true;
        });
        return leaves;
    }
    // Next to a corner of a house: of the face that lies nearest to the town's first house.
    Vector3d Corner() const
    {
        Vector3d corner;
        double nearest = 1e30;
        for (const auto& leaf : Leaves())
            for (const Vector3d& vertex : leaf->EnumVertices())
                if (const double away = Vector3d::Distance2(vertex, {10, 3, 10}); away < nearest) {
                    nearest = away;
                    corner = vertex;
                }
        return corner + Vector3d(0.004, 0.003, -0.002);
    }
};

// With the assets and a hand, so that tools could ask.
struct BenchScene : BenchModel {
    engine::Ref<Model> root;
    TestManager* manager;

    explicit BenchScene(const peers::Model& model) : BenchModel(model)
    {
        root = engine::SceneObject::Create("Model")->Add<Model>();
        root->geometry = geometry;
        SceneLoader::Register(root);
        for (const char* folder : {"render", "tools/snapping"})
            for (auto asset : engine::GetFolder(folder).assets)
                SceneLoader::Register(asset);
        root->SetAxesTransform({});
        Offer<SelectionAssets>(&Selection::Current());
        Selection::Current().ChangedTopLevelScale(1);
        auto made = std::make_unique<TestManager>();
        manager = made.get();
        Pelmora::_UseManager(std::move(made));
        engine::Frame::Step(1 / 72.0);
        Pelmora::_OnNewPosesApplied();
    }
    ~BenchScene()
    {
        root->geometry = nullptr;
        engine::DestroyNow(root->object);
    }
};
