// What tools draw travels to others as the numbers of its templates.

#include <set>

#include "content/OverlayIds.h"
#include "stage/StageTest.h"

TEST(SessionsOverlays, AreAllKnownOnceTheProgramHasStarted)
{
    StageProcess stage;
    stage.Do(R"({"do":"frames","n":30})");
    const engine::JsonValue log = stage.Do(R"({"do":"log"})");
    for (const auto& line : log.At("lines").List())
        EXPECT_EQ(line.At("text").Text().find("overlay_id"), std::string::npos)
            << line.At("text").Text();

    const std::pair<int, int> ranges[]{{OV_EMPTY_MESH, OV_LOCK_RED_UNLOCKED},
                                       {OV_RULER, OV_RULER + 1},
                                       {OV_SNAP_ICON, OV_SNAP_ICON + 6},
                                       {OV_SNAP_ICON_IN_GROUP, OV_SNAP_ICON_IN_GROUP},
                                       {OV_GROUP_FRAMES, OV_GROUP_FRAMES + 1},
                                       {OV_LINE_TOOL, OV_ACROSS_TUBE},
                                       {OV_EMPTY_HAND, OV_EMPTY_HAND},
                                       {OV_SELECT_TOOL, OV_COMPONENTS},
                                       {OV_EXPLODE, OV_INTERSECT},
                                       {OV_MOVE_TOOL, OV_AXES_HANDLE + 3},
                                       {OV_FIXING_MOVES, OV_FIXING_TURNS},
                                       {OV_ROTATE_TOOL, OV_SCULPT_TOOL},
                                       {OV_STAND_HERE, OV_SCALE_LABEL},
                                       {OV_SECTION_PLANE_TOOL, OV_LOUDSPEAKER + 1},
                                       {OV_HEADSET, OV_GEOMETRY},
                                       {OV_BUCKET, OV_MATERIALS},
                                       {OV_ANIMATION_TOOL, OV_ANIMATION_TURNS}};
    std::vector<int> missing;
    for (const auto& [from, to] : ranges) {
        const engine::JsonValue answer =
            stage.Do(peers::Json{{"do", "overlays"}, {"from", from}, {"to", to}}.dump());
        std::set<int> known;
        for (const auto& id : answer.At("known").List())
            known.insert(id.Int());
        for (int id = from; id <= to; ++id)
            if (!known.contains(id))
                missing.push_back(id);
    }
    EXPECT_THAT(missing, testing::IsEmpty());
}
