/*
 * Tests when shadow maps are made, how long that takes and what they do to the brightness of a
 * floor with a small square above it. The fixture acts as the IModelRoot itself and hooks the
 * shadow update into the renderer, so a map requested by RecomputeIncremental grows with each
 * Draw. FinishMap draws until the new map is in use, and ShadeAndSun then compares a shaded point
 * with a lit one.
 */
#include "core/Offered.h"
#include "render/IModelRoot.h"
#include "render/RenderedModel.h"
#include "render/VSM_Quorvane.h"

using namespace engine;

namespace {

class Shadows : public RenderedModel, public IModelRoot {
protected:
    Shadows()
    {
        // Offered before the shadow prefab is made, so that root and sun can be found as soon as
        // its components run.
        Offer<IModelRoot>(this);
        shadows = Instantiate(Resource<SceneObject>("Model_Shadows"), root->transform)
                      ->Get<VSM_Quorvane>();
        maps = shadows->object->Below<ShadowVSM>().at(0);
        maps->resolutionAndroid = 256;
        Frame::Step(0.01);
        // The map advances from this hook within a drawn frame, so it takes Draw calls and not
        // mere waiting to finish it.
        renderer->actionAfterFirstPreCull.Add([this](ZozeRevezu& r) { shadows->UpdateShadows(r); });
        sun->transform->SetRotation(Euler({90, 0, 0}));
        // NewModel has already given the renderer the sun's earlier slant, so the new direction,
        // straight down, has to be passed on too.
        renderer->SetLightDirection({0, -1, 0});
    }
    ~Shadows() override { TakeBack<IModelRoot>(this); }

    Ref<Transform> RootTransform() const override { return root->transform; }
    Ref<Transform> SunLightTransform() const override { return sun->transform; }
    Matrix4x4 EditTransform() const override { return Matrix4x4(1); }
    Matrix4x4 EditTransformInverse() const override { return Matrix4x4(1); }

    // A floor of 8 m, and a square of 1 m, 1 m above its middle.
    EntityStream Floor(int material = -1)
    {
        return EntityStream()
            .Polygon({{-4, 0, -4}, {4, 0, -4}, {4, 0, 4}, {-4, 0, 4}}, {0, 1, 0}, 1)
            .Polygon({{0, 1, 0}, {1, 1, 0}, {1, 1, 1}, {0, 1, 1}}, {0, 1, 0}, 11, material);
    }
    static constexpr int CASCADES = 6;
    // Frames until the map is complete; how many it took.
    int FinishMap()
    {
        // A finished map shows as a change of BackTarget. The loop gives up after 19 frames, and 0
        // then means that no map was completed.
        auto before = maps->BackTarget();
        for (int frames = 1; frames < 20; ++frames) {
            Draw();
            if (maps->BackTarget() != before)
                return frames;
        }
        return 0;
    }
    // Brightness on the floor, below the square and far from it, as seen from under the square.
    std::pair<int, int> ShadeAndSun()
    {
        // The camera hangs 0.1 m under the square, so the square cannot hide the floor point (0.5,
        // 0, 0.5) in the middle of its shade. The second view, at (3, 3), is outside the shade but
        // still on the floor, which ends at 4.
        LookFrom({0.5f, 0.9f, 0.5f}, {90, 0, 0});
        Draw();
        int shade = At(256, 256).Sum();
        LookFrom({3, 0.9f, 3}, {90, 0, 0});
        Draw();
        return {shade, At(256, 256).Sum()};
    }

    Ref<VSM_Quorvane> shadows;
    Ref<ShadowVSM> maps;
};

TEST_F(Shadows, FallOnTheFloorWhenTheMapIsComplete)
{
    Update({{0, Floor()}});
    auto [shade, light] = ShadeAndSun();
    EXPECT_EQ(shade, light); // until the first map exists, everything is lit
    shadows->RecomputeIncremental();
    EXPECT_EQ(FinishMap(), CASCADES);
    std::tie(shade, light) = ShadeAndSun();
    EXPECT_LT(shade, light * 0.9f);
    LookFrom({4, 4, -5}, {35, -35, 0});
    for (bool high_quality : {false, true}) {
        renderer->SetHighQuality(high_quality);
        Draw("shadow-" + std::to_string(high_quality));
    }
}

// The map stands in the model's own coordinates, however the model is placed.
TEST_F(Shadows, StayWhereTheyAreWhenTheModelIsMovedAndScaled)
{
    Update({{0, Floor()}});
    root->transform->SetLocalScale(Vector3(0.3f));
    root->transform->SetLocalPosition({0, 1, 0});
    shadows->RecomputeIncremental();
    ASSERT_GT(FinishMap(), 0);
    auto brightness = [&](float x, float z) {
        // From model to world coordinates: height 0.9 becomes 1 + 0.27 = 1.27, just under the
        // square at 1.3.
        LookFrom({x * 0.3f, 1 + 0.9f * 0.3f, z * 0.3f}, {90, 0, 0});
        Draw();
        return At(256, 256).Sum();
    };
    int light = brightness(3, 3);
    EXPECT_LT(brightness(0.5f, 0.5f), light * 0.95f);
    EXPECT_EQ(brightness(-1, -1), light);
    // No new map is requested here. The quarter turn takes the middle of the shade from (0.5, 0.5)
    // to (0.5, -0.5), and the old map has to turn with the model.
    root->transform->SetLocalRotation(Euler({0, 90, 0}));
    EXPECT_LT(brightness(0.5f, -0.5f), light * 0.95f);
}

TEST_F(Shadows, OfPseudoOpaqueFacesEndWhenTheyAreFaint)
{
    Update({{0, Floor(0)}}, {Material({1, 1, 1, 1}, HSMaterial::PseudoOpacity)});
    for (auto [alpha, casts] : {std::pair(1.0f, true), {0.3973f, true}, {0.3972f, false}}) {
        renderer->SetPseudoOpaqueAlpha(alpha);
        shadows->RecomputeIncremental();
        ASSERT_GT(FinishMap(), 0);
        auto [shade, light] = ShadeAndSun();
        EXPECT_EQ(shade < light * 0.98f, casts) << alpha << " " << shade << " " << light;
    }
}

TEST_F(Shadows, AreRenewedWhenTheSunOrTheModelHasMovedFar)
{
    Update({{0, Floor()}});
    shadows->RecomputeIncremental();
    FinishMap();
    struct Case {
        const char* what;
        float sun, metres, scale;
        bool far;
    };
    // Each row sets the whole pose, so it is compared with the pose of the finished map (90
    // degrees, 0 m, scale 1) and not with the row before.
    for (const Case& c :
         {Case{"sun by 1 degree", 91, 0, 1, false}, Case{"by 2", 92, 0, 1, true},
          Case{"model by 1 m", 90, 1, 1, false}, Case{"by 2 m", 90, 2, 1, true},
          Case{"scale 1.4", 90, 0, 1.4f, false}, Case{"scale 1.6", 90, 0, 1.6f, true},
          Case{"scale 0.6", 90, 0, 0.6f, true}}) {
        sun->transform->SetLocalRotation(Euler({c.sun, 0, 0}));
        root->transform->SetLocalPosition({c.metres, 0, 0});
        root->transform->SetLocalScale(Vector3(c.scale));
        EXPECT_EQ(shadows->MovedFar(), c.far) << c.what;
    }
}

TEST_F(Shadows, ARequestDuringAnUpdateLeadsToOneMore)
{
    Update({{0, Floor()}});
    shadows->RecomputeIncremental();
    Draw();
    shadows->RecomputeIncremental();
    shadows->RecomputeIncremental();
    // One frame of the update was already drawn, which leaves 5 of 6. The two requests made since
    // then merge into one further update of 6 frames, after which nothing is left to do.
    EXPECT_EQ(FinishMap(), CASCADES - 1);
    EXPECT_EQ(FinishMap(), CASCADES);
    EXPECT_EQ(FinishMap(), 0);
}

// An upload in the middle of an update replaces the buffers that the update began with.
TEST_F(Shadows, GoOnWhileTheModelChanges)
{
    Update({{0, EntityStream().Square()}});
    shadows->RecomputeIncremental();
    Draw();
    Update({{0, Floor()}});
    FinishMap();
    auto [shade, light] = ShadeAndSun();
    EXPECT_LT(shade, light * 0.9f); // the cascade that counts here came last, after the change
}

} // namespace
