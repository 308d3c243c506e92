#include <gmock/gmock.h>

#include "stage/StageProcess.h"

using namespace engine;

namespace {

std::vector<double> PositionOf(StageProcess& stage, std::string_view name)
{
    auto tree = stage.Do(R"({"do":"tree"})");
    std::vector<double> position;
    for (auto& value : FindNode(tree, name).At("position").List())
        position.push_back(value.Number());
    return position;
}

} // namespace

TEST(Start, ShowsItsStoneFromTheFirstPictureOnWithoutAHeadset)
{
    StageProcess stage({"--set", "xr=none"});
    stage.Do(R"({"do":"frames"})");
    EXPECT_THAT(PositionOf(stage, "dodecahedron"),
                testing::Pointwise(testing::DoubleNear(1e-5), std::vector{0.0, 0.92, 3.0}));
    auto tree = stage.Do(R"({"do":"tree"})");
    EXPECT_TRUE(FindNode(tree, "dodecahedron").At("shown").Bool());
    for (const char* hand : {"Left Hand", "Right Hand"}) // the eye would be inside of them
        EXPECT_FALSE(FindNode(tree, hand).At("shown").Bool()) << hand;
}

TEST(Start, ShowsItsStoneAndGoesOnToTheMainScene)
{
    struct Case {
        const char* rotation;
        std::vector<double> stone;
    };
    for (const auto& [rotation, stone] :
         {Case{"[0,0,0]", {0, 1.02, 3}}, Case{"[-90,0,0]", {0, 1.02, 0}}}) {
        StageProcess stage;
        stage.Do(R"({"do":"head","position":[0,1.7,0],"rotation":)" + std::string(rotation) + "}");
        stage.Do(R"({"do":"frames","n":10})");
        EXPECT_THAT(PositionOf(stage, "dodecahedron"),
                    testing::Pointwise(testing::DoubleNear(1e-5), stone));
        stage.Do(R"({"do":"frames","n":30})");
        for (const char* name : {"Static Geometry", "Studio", "Model", "FPSDisplay"})
            EXPECT_NO_THROW(PositionOf(stage, name)) << name;
        auto log = stage.Do(R"({"do":"log"})");
        for (auto& line : log.At("lines").List())
            EXPECT_THAT(line.At("level").Text(), testing::AnyOf("info", "warning"))
                << line.At("text").Text();
        EXPECT_EQ(stage.Quit(), 0);
    }
}
