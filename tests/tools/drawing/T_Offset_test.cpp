/*
 * Copies a path or a face at a distance and checks the edges sent, or the hint that tells why it
 * can't be done. The selection is made directly, then the hand is held near the box; a click
 * starts the copy and a second one ends it.
 */
#include "tools/drawing/T_Offset.h"

#include "tools/drawing/DrawingTest.h"

using namespace engine;
using peers::Json;

namespace {

using OffsetTest = DrawingTest<T_Offset>;

} // namespace

TEST_F(OffsetTest, SelectedEdgesAreOnePathInAnyOrder)
{
    Load(peers::MakeBox());
    // The edges form a U on the top face, open at z = 1, and are given out of order and with mixed
    // directions.
    selection().AddToSelection({1, 1, 0}, {1, 1, 1});
    selection().AddToSelection({0, 1, 1}, {0, 1, 0});
    selection().AddToSelection({1, 1, 0}, {0, 1, 0});
    Hold({0.5, 1.1, 0.01});
    Click();
    ASSERT_TRUE(InUse());
    Hold({0.5, 1, 0.101});
    Type("set distance...", "0.2");
    Click();
    std::vector<std::vector<double>> points;
    for (const Json& record : Edit())
        if (record["cmd"] == "edit_add_edge") {
            if (points.empty())
                points.push_back(record["v1"]);
            // An edge must start exactly where the last one ended, so three edges give four
            // points.
            EXPECT_EQ(points.back(), record["v1"].get<std::vector<double>>());
            points.push_back(record["v2"]);
        }
    ASSERT_EQ(points.size(), 4u);
    // These are x and z, as the desktop has the depth second. The typed 0.2 moves the sides
    // inwards, from 1 to 0.8 and from 0 to 0.2, while the open ends stay at z = 1.
    const double expected[][2] = {{0.8, 1}, {0.8, 0.2}, {0.2, 0.2}, {0.2, 1}};
    for (size_t i = 0; i < 4; ++i) {
        EXPECT_NEAR(points[i][0] * 0.0254, expected[i][0], 1e-9) << i;
        EXPECT_NEAR(points[i][1] * 0.0254, expected[i][1], 1e-9) << i;
    }
}

TEST_F(OffsetTest, WhatItCannotCopyItNames)
{
    Load(peers::MakeBox());
    struct Case {
        std::vector<SymEdge> edges;
        const char* hint;
    };
    // The first case is a lone edge, the second three edges from one corner along the three axes,
    // the third two edges in one plane that don't touch.
    const Case cases[] = {
        {{{{0, 0, 0}, {1, 0, 0}}}, "must select one face, or several edges"},
        {{{{0, 0, 0}, {1, 0, 0}}, {{0, 0, 0}, {0, 1, 0}}, {{0, 0, 0}, {0, 0, 1}}},
         "selected edges are not coplanar"},
        {{{{0, 0, 0}, {1, 0, 0}}, {{0, 1, 0}, {1, 1, 0}}}, "selected edges must form a path"},
    };
    for (const Case& one : cases) {
        selection().ClearSelection();
        for (const auto& [a, b] : one.edges)
            selection().AddToSelection(a, b);
        Hold({0.5, 1.1, 0.5});
        EXPECT_EQ(Hint(), one.hint);
    }
}
