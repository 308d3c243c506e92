#include "tools/drawing/T_Drape.h"

#include "tools/drawing/DrawingTest.h"

using namespace engine;
using peers::Json;

namespace {

class DrapeTest : public DrawingTest<T_Drape> {
protected:
    // Takes the loose edge above the model, and draws it down.
    void DrapeEdge(const Vector3d& from, const Vector3d& to)
    {
        Hold(from);
        Trigger(true);
        SettledFrames(2);
        Hold(to, 40);
        Trigger(false);
    }
    // As pairs of points in metres, each pair and all of them in order.
    std::vector<std::string> Edges()
    {
        std::vector<std::string> edges;
        for (const Json& record : Edit())
            if (record["cmd"] == "edit_add_edge") {
                std::vector<std::string> ends;
                for (const char* end : {"v1", "v2"}) {
                    const std::vector<double> p = record[end];
                    ends.push_back(
                        Vector3d(p[0] * 0.0254, p[2] * 0.0254, p[1] * 0.0254).ToString());
                }
                std::sort(ends.begin(), ends.end());
                edges.push_back(ends[0] + ends[1]);
            }
        std::sort(edges.begin(), edges.end());
        return edges;
    }
};

// Two squares side by side, the second one lower, and a line above both.
peers::Model Step(double height)
{
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    auto& content = writer.AddDefinition("step").content;
    content.AddPolygon({{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}});
    content.AddPolygon({{{1, 0, -height}, {2, 0, -height}, {2, 1, -height}, {1, 1, -height}}});
    content.AddEdge({0.5, 0.5, 1}, {1.5, 0.5, 1});
    return writer.Finish();
}

} // namespace

TEST_F(DrapeTest, WallsStandWhereTheSurfaceEndsAndNotInBetween)
{
    struct Case {
        double height;
        T_Drape::EStampMode mode;
        std::vector<std::string> edges;
    };
    using Mode = T_Drape::EStampMode;
    const std::string left = "(0.50, 0.00, 0.50)(1.00, 0.00, 0.50)",
                      right = "(1.00, 0.00, 0.50)(1.50, 0.00, 0.50)",
                      low = "(1.00, -0.40, 0.50)(1.50, -0.40, 0.50)",
                      first_wall = "(0.50, 0.00, 0.50)(0.50, 1.00, 0.50)";
    const Case cases[] = {
        {0, Mode::Drape, {left, right}},
        {0.4, Mode::Drape, {left, low}},
        {0,
         Mode::OrthogonalStamp,
         {left, first_wall, right, "(1.50, 0.00, 0.50)(1.50, 1.00, 0.50)"}},
        {0.4,
         Mode::OrthogonalStamp,
         {left, first_wall, low, "(1.00, -0.40, 0.50)(1.00, 1.00, 0.50)",
          "(1.00, 0.00, 0.50)(1.00, 1.00, 0.50)", "(1.50, -0.40, 0.50)(1.50, 1.00, 0.50)"}},
    };
    for (Case one : cases) {
        T_Drape::SetStampMode(one.mode);
        Load(Step(one.height));
        DrapeEdge({1.2, 1.004, 0.5}, {1.2, 0.8, 0.5});
        std::sort(one.edges.begin(), one.edges.end());
        EXPECT_EQ(Edges(), one.edges) << one.height;
    }
}

TEST_F(DrapeTest, NothingIsSentBackAtTheStart)
{
    Load(Step(0));
    Hold({1.2, 1.004, 0.5});
    Trigger(true);
    SettledFrames(2);
    Hold({1.2, 0.8, 0.5}, 40);
    Hold({1.2, 1, 0.5});
    Trigger(false);
    EXPECT_TRUE(Edit(60).empty());
}

TEST_F(DrapeTest, WhatTheDesktopHasSelectedGoesDown)
{
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    auto& content = writer.AddDefinition("table").content;
    content.AddPolygon({{{-1, -1, 0}, {3, -1, 0}, {3, 3, 0}, {-1, 3, 0}}});
    const int table = content.AddPolygon({{{0, 0, 1}, {1, 0, 1}, {1, 1, 1}, {0, 1, 1}}});
    Load(writer.Finish());
    T_Drape::SetStampMode(T_Drape::EStampMode::Drape);
    selection().SetSelection({table}, {});
    DrapeEdge({2, 1.5, 2}, {2, 1.2, 2}); // beside it
    EXPECT_EQ(Edges(), (std::vector<std::string>{"(0.00, 0.00, 0.00)(0.00, 0.00, 1.00)",
                                                 "(0.00, 0.00, 0.00)(1.00, 0.00, 0.00)",
                                                 "(0.00, 0.00, 1.00)(1.00, 0.00, 1.00)",
                                                 "(1.00, 0.00, 0.00)(1.00, 0.00, 1.00)"}));
}

TEST_F(DrapeTest, OfAGroupGoesDownWhatLitUp)
{
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    auto& top = writer.AddDefinition("top").content;
    auto& table = writer.AddDefinition("table");
    table.content.AddPolygon({{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}});
    top.AddPolygon({{{-1, -1, 0}, {3, -1, 0}, {3, 3, 0}, {-1, 3, 0}}});
    top.AddGroup(table.id, peers::Placement::At({0, 0, 1}));
    Load(writer.Finish());
    T_Drape::SetStampMode(T_Drape::EStampMode::Drape);
    DrapeEdge({1.003, 1.004, 0.5}, {1.003, 0.8, 0.5});
    EXPECT_EQ(Edges(), std::vector<std::string>{"(1.00, 0.00, 0.00)(1.00, 0.00, 1.00)"});
    DrapeEdge({0.5, 1.004, 0.5}, {0.5, 0.8, 0.5});
    EXPECT_EQ(Edges().size(), 4u) << "a face";
}
