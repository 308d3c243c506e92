#include "tools/drawing/T_Box.h"

#include "tools/drawing/DrawingTest.h"

using namespace engine;
using peers::Json;

namespace {

class BoxTest : public DrawingTest<T_Box> {
protected:
    using Corner = std::vector<double>; // in the model's metres, but with Z up

    std::vector<std::vector<Corner>> Faces()
    {
        std::vector<std::vector<Corner>> faces;
        for (const Json& record : Edit()) {
            if (record["cmd"] != "edit_add_face")
                continue;
            auto& face = faces.emplace_back();
            const std::vector<double> numbers = record["v_list"];
            for (size_t i = 0; i + 2 < numbers.size(); i += 3)
                face.push_back(
                    {numbers[i] * 0.0254, numbers[i + 1] * 0.0254, numbers[i + 2] * 0.0254});
        }
        return faces;
    }
};

double Volume(const std::vector<std::vector<std::vector<double>>>& faces)
{
    double volume = 0; // above 0 when all faces point outwards
    auto point = [](const std::vector<double>& p) { return Vector3d(p[0], p[1], p[2]); };
    for (const auto& face : faces)
        for (size_t i = 2; i < face.size(); ++i)
            volume +=
                Vector3d::Dot(point(face[0]), Vector3d::Cross(point(face[i - 1]), point(face[i]))) /
                6;
    return volume;
}

} // namespace

TEST_F(BoxTest, TypedSizesHoldAndFacesPointOutwards)
{
    Load(peers::MakeBox());
    Hold({0, 0, 0});
    Click();
    Hold({-0.8, 0.4, -0.3});
    Type("set width...", "2");
    Type("set height...", "0.5");
    Type("set length...", "3");
    Click();
    const auto faces = Faces();
    ASSERT_EQ(faces.size(), 6u);
    EXPECT_NEAR(Volume(faces), 3, 1e-6);
}

TEST_F(BoxTest, ANewOneBlinksUntilTheDesktopHasAnswered)
{
    Load(peers::MakeBox());
    Hold({0, 0, 0});
    Click();
    Hold({-0.8, 0.4, -0.3});
    Click();
    auto blinks = [&] {
        const auto edges = Root().object->Below<O_InstancedCylinders>();
        return std::any_of(edges.begin(), edges.end(), [](const auto& one) {
            return one->transform->Parent()->object->name == "Wait";
        });
    };
    EXPECT_TRUE(blinks());
    peer.Send({{{"cmd", "cancelwait"}, {"id", 0}}, {}});
    EXPECT_TRUE(FramesUntil([&] { return !blinks(); }));
}

TEST_F(BoxTest, InThreeStepsItStandsInAnyDirection)
{
    Load(peers::MakeBox());
    for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand()))
        if (item.text == "3-steps rotated box")
            item.on_click(0);
    Hold({0, 0, 0});
    Click();
    Click(); // where it began: once more
    Hold({-0.3, 0, -0.4});
    EXPECT_TRUE(Hint().starts_with("draw first edge"));
    Click();
    Hold({-0.7, 0, -0.1});
    EXPECT_TRUE(Hint().starts_with("draw base"));
    Click();
    Hold({-0.7, 0.2, -0.1});
    EXPECT_TRUE(Hint().starts_with("draw box"));
    Click();
    const auto faces = Faces();
    ASSERT_EQ(faces.size(), 6u);
    EXPECT_NEAR(Volume(faces), 0.5 * 0.5 * 0.2, 1e-4);
    EXPECT_FALSE(InUse());
}

TEST_F(BoxTest, TypedSizesHoldInAGroupThatStandsAskew)
{
    const peers::Placement place = Stretched(true);
    Load(BoxWithGroup(false, place));
    OpenGroup();
    Hold({-1, 0.5, -1});
    Click();
    Hold({-1.8, 0.9, -1.3});
    Type("set width...", "2");
    Type("set height...", "0.5");
    Type("set length...", "3");
    Click();
    const auto faces = Faces();
    ASSERT_EQ(faces.size(), 6u);
    auto side = [&](size_t face, size_t from) { // as long as people see it
        const auto &a = faces[face][from], &b = faces[face][from + 1];
        const peers::Point p = place.Apply({a[0], a[1], a[2]}), q = place.Apply({b[0], b[1], b[2]});
        return Vector3d::Distance({p.x, p.y, p.z}, {q.x, q.y, q.z});
    };
    EXPECT_NEAR(side(0, 0), 0.5, 1e-6);
    EXPECT_NEAR(side(0, 1), 2, 1e-6);
    EXPECT_NEAR(side(2, 1), 3, 1e-6);
}

TEST_F(BoxTest, InAMirroredGroupItsFacesPointOutwardsToo)
{
    peers::Placement place = Stretched(false);
    for (size_t i = 0; i < 3; ++i)
        place.m[i] = -place.m[i];
    Load(BoxWithGroup(false, place));
    OpenGroup();
    Hold({-1, 0.5, -1});
    Click();
    Hold({-1.8, 0.9, -1.3});
    Click();
    const auto faces = Faces();
    ASSERT_EQ(faces.size(), 6u);
    EXPECT_GT(Volume(faces), 0) << "as the group sees them";
}
