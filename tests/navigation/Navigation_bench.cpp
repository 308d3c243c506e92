// What moving about costs in a small town and in one a hundred times as large. Ratios are measured
// within one run.

#include <random>

#include <benchmark/benchmark.h>

#include "model/GeomColliders.h"
#include "navigation/NavigationTest.h"
#include "render/TableauChanger.h"

using namespace engine;

ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

double Seconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

// The whole program as far up as navigation, with a town in its own size.
class Town : public NavigationTest {
public:
    explicit Town(int size)
    {
        SetUp();
        Load(peers::MakeTown(size));
        Camera::Main()->SetEnabled(false); // pictures are measured elsewhere
        TableauChanger::UpdateTableau(TableauChanger::Outside);
        left().tracked = true;
        MoveTo({-0.2, 1, 0.3}, 0);
        MoveTo({0.2, 1, 0.3}, 1);
        Frames(2);
    }
    void TestBody() override {}

    // One search, and the same by trying each face.
    std::pair<double, double> Search()
    {
        auto access = Root().geometry->WaitBVHAccess();
        std::vector<std::shared_ptr<FaceGeometry>> faces;
        access->LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
            if (node.IsLeaf() && AsGeometry(node).Definition().IfFace())
                faces.push_back(node.Shared<FaceGeometry>());
            return true;
        });
        std::vector<Parabola> arcs;
        std::mt19937 random(3);
        for (int i = 0; i < 500; i++) {
            const float turn = float(random() % 628) / 100, up = float(random() % 10) - 2;
            arcs.push_back({{float(random() % 50) - 25, 1.2f, float(random() % 50) - 25},
                            {8 * std::sin(turn), up, 8 * std::cos(turn)},
                            -4.9f,
                            {}});
        }
        const double start = Seconds();
        for (const Parabola& arc : arcs) {
            GeomCastHit hit;
            benchmark::DoNotOptimize(Th_FindProjectileCollision(*Root().geometry, *access, arc,
                                                                -4.9f, false, true, {}, hit));
        }
        const double searched = (Seconds() - start) / double(arcs.size());
        constexpr int TRIED = 3;
        const double loop = Seconds();
        for (int i = 0; i < TRIED; i++)
            for (const auto& face : faces)
                benchmark::DoNotOptimize(arcs[size_t(i)].IntersectWithFace(*face, 1));
        return {searched, (Seconds() - loop) / TRIED};
    }

    // The main thread's part of what is done in each frame.
    double EachFrame(const std::function<void(int frame)>& act)
    {
        constexpr int FRAMES = 300;
        double took = 0;
        for (int i = 0; i < FRAMES; i++) {
            Frames(1);
            inner::WaitUntilIdle(60);
            const double start = Seconds();
            act(i);
            took += Seconds() - start;
        }
        return took / FRAMES;
    }
    double Aim()
    {
        Teleporter& teleporter = *SceneLoader::Get<Teleporter>();
        teleporter.TeleportDown();
        const double took = EachFrame([&](int) {
            Teleporter::TeleportAnim none;
            teleporter.TeleportDrag(Hand(), none);
        });
        teleporter.CancelArc();
        return took;
    }
    double HoldWithTwoGrips()
    {
        Grip(true, 0);
        Grip(true, 1);
        const double took = EachFrame([&](int frame) {
            MoveTo({0.2 + 0.0005 * (frame % 50), 1, 0.3}, 1);
            SceneLoader::Get<ScalerRotater>()->DoTracking(Pelmora::GetControllers());
        });
        Grip(false, 0);
        Grip(false, 1);
        Frames(60);
        PlaceModel(1);
        return took;
    }
    double Glide()
    {
        const auto ready = GeomColliders::MakeCollidersUpdateCheck();
        FramesUntil([&] { return ready(); });
        right().raw.touchpad_or_joystick_position = {0, 1};
        const double took = EachFrame([&](int) {
            float sensitivity = 1;
            ToolBase::FindTool<T_Teleport>()->HandleCustomJoystick(Hand(), true, sensitivity);
            T_Teleport::DoJoystickTrackingForContinuousMovement(Pelmora::GetControllers());
        });
        right().raw.touchpad_or_joystick_position = {0, 0};
        return took;
    }
};

struct Costs {
    double search, loop, aim, grips, glide;
};
Costs Measure(int size)
{
    Town town(size);
    const auto [search, loop] = town.Search();
    return {search, loop, town.Aim(), town.HoldWithTwoGrips(), town.Glide()};
}

void LargeAgainstSmall(benchmark::State& state)
{
    for (auto _ : state) {
        const Costs small = Measure(1), large = Measure(10);
        state.counters["search, at most 3"] = large.search / small.search;
        state.counters["loop / search, at least 100"] = large.loop / large.search;
        state.counters["aiming, at most 1.5"] = large.aim / small.aim;
        state.counters["two grips, at most 2"] = large.grips / small.grips;
        state.counters["gliding, at most 2"] = large.glide / small.glide;
        state.counters["search us"] = 1e6 * large.search;
        state.counters["aiming us"] = 1e6 * large.aim;
        state.counters["grips us"] = 1e6 * large.grips;
        state.counters["gliding us"] = 1e6 * large.glide;
    }
}
BENCHMARK(LargeAgainstSmall)->Iterations(1)->Unit(benchmark::kSecond);

} // namespace
