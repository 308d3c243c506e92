#include "tools/selecting/SelectionWalks.h"

#include "tools/selecting/PickedItems.h"
#include "tools/snapping/SnapTest.h"

using peers::Point;

namespace {

// A tube round Z with soft sides between two caps.
peers::Model Tube(int sides, bool one_turned_round = false)
{
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    peers::Entities& content = writer.AddDefinition("tube").content;
    peers::Loop low, high;
    for (int i = 0; i < sides; ++i) {
        const double turn = 2 * M_PI * i / sides;
        low.push_back({std::cos(turn), std::sin(turn), 0});
        high.push_back({std::cos(turn), std::sin(turn), 1});
    }
    peers::EdgeLook soft;
    soft.soft = true;
    for (int i = 0; i < sides; ++i) // hard rims first: edges are shared
        content.AddEdge(low[i], low[(i + 1) % sides]),
            content.AddEdge(high[i], high[(i + 1) % sides]);
    for (int i = 0; i < sides; ++i) {
        const int next = (i + 1) % sides;
        peers::Loop side{low[i], low[next], high[next], high[i]};
        if (one_turned_round && i == 1)
            std::reverse(side.begin(), side.end());
        content.AddPolygon({side}, {}, {}, soft);
    }
    content.AddPolygon({high});
    content.AddPolygon({{low.rbegin(), low.rend()}});
    return writer.Finish();
}

class SelectionWalksTest : public SnapTest {
protected:
    std::vector<std::shared_ptr<FaceDefinition>> Faces() // in the desktop's order
    {
        std::vector<std::shared_ptr<FaceDefinition>> faces;
        auto access = Root().geometry->WaitReadAccess();
        for (const auto& one : access->CurrentCDef()->FacesEdges())
            if (one->IfFace())
                faces.push_back(std::static_pointer_cast<FaceDefinition>(one));
        return faces;
    }
    struct Counts {
        size_t faces, edges;
        bool operator==(const Counts&) const = default;
    };
    Counts Selected()
    {
        const PickedItems items = PickedItems::Of(selection().currently_selected.ToArray());
        EXPECT_EQ(items.faces.size() + items.edges.size(),
                  size_t(selection().currently_selected.Count()))
            << "each once";
        return {items.faces.size(), items.edges.size()};
    }
    Counts Adjacents(const Selection::Pick& start, bool recursive)
    {
        selection().ClearSelection();
        SelectionWalks::SelectAdjacents({start}, recursive);
        SettledFrames(2);
        return Selected();
    }
    std::vector<std::shared_ptr<FaceDefinition>>
    ToReverse(const std::shared_ptr<FaceDefinition>& start)
    {
        return SelectionWalks::SwapFacesOrientation(*Root().geometry->WaitBVHAccess(), start);
    }
    int WholeSurface(const std::shared_ptr<FaceDefinition>& face, bool consistent)
    {
        int found = 0;
        SelectionWalks::PickWholeSurface({face}, {}, consistent, [&](const auto&) { ++found; });
        return found;
    }
};

} // namespace

TEST_F(SelectionWalksTest, AddsWhatIsNextToAPick)
{
    Load(peers::MakeBox());
    const auto top = Selection::TurnToSelection(Faces().at(1));
    const auto edge = Selection::TurnToSelection({0, 0, 0}, {1, 0, 0}, 0.5);
    const auto corner = PickAt({0.005, 0.003, -0.004});
    ASSERT_TRUE(std::dynamic_pointer_cast<Selection::SelectVertex>(corner));

    EXPECT_EQ(Adjacents(top, false), (Counts{1, 4})) << "a face and its sides";
    EXPECT_EQ(Adjacents(edge, false), (Counts{2, 1})) << "its faces; two edges go on";
    EXPECT_EQ(Adjacents(corner, false), (Counts{3, 3}));
    for (const auto& start : {Selection::Pick(top), Selection::Pick(edge), corner})
        EXPECT_EQ(Adjacents(start, true), (Counts{6, 12})) << "the loose edge stays out";

    SelectionWalks::SelectAdjacents({top}, true);
    SettledFrames(2);
    EXPECT_EQ(Selected(), (Counts{6, 12})) << "nothing twice";
}

TEST_F(SelectionWalksTest, FollowsALineUntilItBranches)
{
    struct Case {
        const char* what;
        std::vector<peers::Line> edges; // beside the box
        size_t selected;
    };
    const Point a{3, 0, 0}, b{4, 0, 0}, c{4, 1, 0}, d{4, 2, 0}, up{4, 2, 1}, on{5, 2, 0};
    const Case cases[] = {
        {"to its end", {{a, b}, {b, c}, {c, d}}, 3},
        {"in both directions", {{b, c}, {a, b}, {c, d}}, 3},
        {"up to two that begin there", {{a, b}, {b, c}, {c, d}, {d, up}, {d, on}}, 3},
        {"once round", {{a, b}, {b, c}, {c, a}}, 3},
        {"past one without length", {{a, b}, {b, b}, {b, c}}, 2},
    };
    for (const Case& one : cases) {
        Load(peers::MakeBox(1, one.edges));
        const Vector3d from(one.edges[0][0].x, one.edges[0][0].z, one.edges[0][0].y);
        const Vector3d to(one.edges[0][1].x, one.edges[0][1].z, one.edges[0][1].y);
        EXPECT_EQ(Adjacents(Selection::TurnToSelection(from, to, 0.5), false),
                  (Counts{0, one.selected}))
            << one.what;
    }
}

TEST_F(SelectionWalksTest, FloodsASurfaceOverSoftEdgesOnly)
{
    Load(Tube(8));
    const auto faces = Faces();
    EXPECT_EQ(WholeSurface(faces.at(0), false), 7) << "without the caps";
    EXPECT_EQ(WholeSurface(faces.at(0), true), 7);
    EXPECT_EQ(WholeSurface(faces.at(8), false), 0) << "a cap";
    EXPECT_TRUE(ToReverse(faces.at(3)).empty());

    Load(Tube(8, true));
    const auto turned = Faces();
    EXPECT_EQ(WholeSurface(turned.at(0), false), 7);
    EXPECT_EQ(WholeSurface(turned.at(0), true), 6) << "round the other way";
    EXPECT_EQ(ToReverse(turned.at(3)), (std::vector{turned.at(1)}));
    EXPECT_EQ(ToReverse(turned.at(1)).size(), 9u)
        << "all others, judged through those that were turned round";
}
