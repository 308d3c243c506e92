#include <future>

#include "core/Offered.h"
#include "engine/physics/Physics.h"
#include "model/GeomColliders.h"
#include "render/IModelRoot.h"
#include "render/RenderedModel.h"

using namespace engine;

namespace {

class GeomCollidersTest : public RenderedModel, public IModelRoot {
protected:
    GeomCollidersTest() { Offer<IModelRoot>(this); }
    ~GeomCollidersTest() override { TakeBack<IModelRoot>(this); }

    Ref<Transform> RootTransform() const override { return root->transform; }
    Ref<Transform> SunLightTransform() const override { return sun->transform; }
    std::shared_ptr<Geometry> CurrentGeometry() const override { return geometry; }
    Ref<ZozeRevezu> Renderer() const override { return renderer; }
    Matrix4x4 EditTransform() const override { return Matrix4x4(1); }
    Matrix4x4 EditTransformInverse() const override { return Matrix4x4(1); }

    static void Bring(const std::function<bool()>& up_to_date)
    {
        for (int i = 0; i < 100 && !up_to_date(); i++)
            Settle();
        EXPECT_TRUE(up_to_date());
    }
    static std::optional<float> HeightOfHit(Vector3 from = {0.2f, 3, 0.1f})
    {
        auto hit =
            Physics::Raycast({from, {0, -1, 0}}, 10, 1u << GeomColliders::LARGESKETCHMESH_LAYER);
        return hit ? std::optional(hit->point.y) : std::nullopt;
    }
};

} // namespace

TEST_F(GeomCollidersTest, PeopleStandOnWhatIsShownWhereverItIs)
{
    Update({{0, EntityStream().Square()}});
    EXPECT_FALSE(HeightOfHit());
    Bring(GeomColliders::MakeCollidersUpdateCheck());
    EXPECT_NEAR(HeightOfHit().value(), 0, 1e-6);
    root->transform->SetPosition({0, 1, 0});
    EXPECT_NEAR(HeightOfHit().value(), 1, 1e-6);

    thread->RHideTemporarily(Leaves());
    thread->RFlush(false);
    Bring(GeomColliders::MakeCollidersUpdateCheck());
    EXPECT_FALSE(HeightOfHit());
    thread->RUnhideAll();
    thread->RFlush(false);
    Bring(GeomColliders::MakeCollidersUpdateCheck());
    EXPECT_TRUE(HeightOfHit());
}

TEST_F(GeomCollidersTest, ACheckWaitsForAChangeThatIsOnItsWay)
{
    Update({{0, EntityStream().Square()}});
    Bring(GeomColliders::MakeCollidersUpdateCheck());
    std::promise<void> go;
    thread->RWaitForSync([held = go.get_future().share()] { held.wait(); });
    thread->RStartUpdate(std::vector<int>{0}, {}, {}, {});
    thread->RSetEntities(0, EntityStream().Square(5), {}, 0, "", {});
    thread->RFlush(false);
    const auto check = GeomColliders::MakeCollidersUpdateCheck();
    EXPECT_FALSE(check());
    go.set_value();
    Bring(check);
    EXPECT_TRUE(HeightOfHit({4, 3, 4}));
}

TEST_F(GeomCollidersTest, NothingToWaitForWithoutAModel)
{
    EndModel();
    EXPECT_TRUE(GeomColliders::MakeCollidersUpdateCheck()());
    GeomColliders::LazilyUpdateAllVisibleMeshes();
    NewModel();
}
