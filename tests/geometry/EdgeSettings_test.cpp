// How the user's settings become the renderer's edge style.

#include "core/Options.h"
#include "geometry/ModelTest.h"

#include <gmock/gmock.h>

class EdgeSettingsTest : public ModelTest {};

TEST_F(EdgeSettingsTest, OptionsBecomeBits)
{
    struct Case {
        EEdgeStyle style;
        bool colors, profiles, dashed;
        SBackfaces backfaces;
        unsigned opts;
        float width_on_face, section_width;
    };
    const std::vector<Case> cases{
        {EEdgeStyle::Standalone,
         false,
         false,
         true,
         {true, false, 0.5f, 5},
         1 | 1024 | 48 | 512,
         0,
         2},
        {EEdgeStyle::Standalone, true, true, false, {}, 1 | 4 | 200, 0, 2},
        {EEdgeStyle::OnFace, false, false, true, {true, true, 0.5f, 0}, 2 | 0x150, 1.5f, 2.5f},
        {EEdgeStyle::OnFace, false, false, false, {true, false, 0.5f, 0}, 2 | 16, 1.5f, 2.5f},
        {EEdgeStyle::Off, false, false, true, {}, 0, 0, 1}};
    auto& options = Options::Current();
    options.edge_width.Set(1.5f);
    for (auto& c : cases) {
        options.edge_style.Set(c.style);
        options.edge_colors.Set(c.colors);
        options.edge_profiles.Set(c.profiles);
        options.dashed_edges.Set(c.dashed);
        options.edge_backfaces.Set(c.backfaces);
        geometry->UpdateEdgeStyle();
        EXPECT_EQ(feed->edge_style.opts, c.opts);
        EXPECT_EQ(feed->edge_style.regular_edge_width_on_face, c.width_on_face);
        EXPECT_EQ(feed->edge_style.section_plane_edge_width, c.section_width);
        EXPECT_EQ(feed->edge_style.regular_edge_backface_maxdist, c.backfaces.maxdist);
    }
}

TEST_F(EdgeSettingsTest, TooManyColoursAreReportedOnce)
{
    Options::Current().edge_colors.Set(true);
    geometry->overflow_edge_colors = true;
    for (int i = 0; i < 3; i++)
        geometry->UpdateEdgeStyle();
    RunPosted();
    EXPECT_THAT(screen.boxes, testing::ElementsAre("Too many edge colors"));
}
