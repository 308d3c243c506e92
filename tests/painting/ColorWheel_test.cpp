#include "content/vrui/Parts.h"
#include "painting/ColorWheel.h"
#include "vrui/DialogsTest.h"

using namespace engine;

namespace {

void ExpectColor(Color color, Color wanted)
{
    ExpectNear({color.r, color.g, color.b}, {wanted.r, wanted.g, wanted.b}, 2e-4f);
}

// The wheel on a dialog in front of the head.
class ColorWheels : public DialogsTest {
protected:
    ColorWheels()
    {
        auto root = SceneObject::Create("Sample");
        root->SetActive(false);
        root->transform->SetLocalPosition({0, 1.4f, 0.5f});
        auto panel = parts::BeginDialog(*root, {900, 900}, {.modal = true});
        auto made = Instantiate(Resource<SceneObject>(IColorWheel::TEMPLATE), panel);
        root->SetActive(true);
        root->Get<PopupDialog>()->ShowDialog({});
        wheel = made->Below<ColorWheel>().at(0);
        picker = wheel->vrColorPicker;
        Frames(4);
    }
    void ReachTo(Vector3 place, int hand = 1) // the solid's own units
    {
        TipAt(picker->transform->PointToWorld(place), hand);
        Frames(2);
    }
    Mesh& Solid() { return *picker->object->Get<MeshHolder>()->mesh; }

    Ref<ColorWheel> wheel;
    Ref<VRColorPicker> picker;
};

} // namespace

TEST_F(ColorWheels, AHandInTheSolidPicksTheColourThere)
{
    struct Case {
        Vector3 hand;
        Color color;
        Vector3 marker, line_to;
    };
    const Case cases[] = {
        {{1.25f, 0.9f, 0}, {0.9f, 0.0407f, 0.0407f}, {1.25f, 0.9f, 0}, {1.25f, 0.9f, 0}},
        {{1.8f, 1, 0}, {1, 0, 0}, {1.8f, 1, 0}, {1.3f, 1, 0}},
        {{0, 1.4f, 0.9f}, {0.75f, 1, 0.5f}, {0, 1.4f, 0.9f}, {0, 1, 0.8f}},
        {{0.9f, 0.3f, -0.9f}, {0.5f, 0, 0.25f}, {0.9f, 0.3f, -0.9f}, {1.0098f, 0.5f, -0.583f}},
    };
    for (const Case& one : cases) {
        picker->DoDrag(picker->transform->PointToWorld(one.hand));
        ExpectColor(picker->GetGammaColor(), one.color);
        ExpectNear(picker->sphere->transform->LocalPosition(), one.marker, 1e-3f);
        const SubMesh& line = Solid().sub_meshes.at(4);
        ExpectNear(Solid().vertices.at(line.indices.at(0)), one.marker, 1e-3f);
        ExpectNear(Solid().vertices.at(line.indices.at(1)), one.line_to, 1e-3f);
    }
    picker->DoRelease();
    ExpectNear(picker->sphere->transform->LocalPosition(), {1.0098f, 0.5f, -0.583f}, 1e-3f);
}

TEST_F(ColorWheels, ColoursHaveTheirPlaces)
{
    ExpectNear(VRColorPicker::Col2Vector3({0.2f, 0.6f, 0.4f, 1}), {-0.788958f, 0.6f, 0.455505f});
    ExpectNear(VRColorPicker::Col2Vector3({1, 1, 1, 1}), {0, 1, 0});
    ExpectNear(VRColorPicker::Col2Vector3({0, 0, 0, 1}), {0, 0, 0});
    ExpectColor(VRColorPicker::Vector3_2Col({0.2f, 0.35f, 0}), {0.35f, 0.35f, 0.35f, 1}); // hole
    for (int i = 0; i < 729; ++i) {
        const Color color{float(i % 9) / 8, float(i / 9 % 9) / 8, float(i / 81) / 8, 1};
        ExpectColor(VRColorPicker::Vector3_2Col(VRColorPicker::Col2Vector3(color)), color);
    }
}

TEST_F(ColorWheels, ADragTellsEachColourAndItsEnd)
{
    std::vector<std::string> heard;
    wheel->onColorChanging.Add([&] { heard.push_back("changing"); });
    wheel->onColorChanged.Add([&] { heard.push_back("changed"); });
    const auto indices = Solid().sub_meshes[0].indices;
    ReachTo({1.25f, 0.9f, 0});
    Trigger(true);
    Frames(2);
    EXPECT_EQ(heard.back(), "changing");
    ExpectColor(wheel->GammaColor(), {0.9f, 0.0407f, 0.0407f});
    ReachTo({0, 0.5f, 0});
    ExpectColor(wheel->GammaColor(), {0.5f, 0.5f, 0.5f});
    Trigger(false);
    Frames(2);
    EXPECT_EQ(heard.back(), "changed");

    heard.clear();
    wheel->SetInteractable(false);
    Trigger(true);
    ReachTo({1.25f, 0.9f, 0});
    Trigger(false);
    Frames(2);
    ExpectColor(wheel->GammaColor(), {0.5f, 0.5f, 0.5f});
    EXPECT_TRUE(heard.empty());
}

TEST_F(ColorWheels, EachHandHasAMarkerWhereItHovers)
{
    auto markers = [&] { return picker->object->Below<MeshRenderer>().size() - 2; };
    ReachTo({0.8f, 0.9f, 0}, 0);
    ReachTo({-0.8f, 0.9f, 0}, 1);
    Frames(3);
    EXPECT_EQ(markers(), 2u);
    TipAt({1, 1, 0}, 0);
    Frames(3);
    EXPECT_EQ(markers(), 1u);
    TipAt({1, 1, 0}, 1);
    Frames(3);
    EXPECT_EQ(markers(), 0u);
}
