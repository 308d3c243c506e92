// Opening and closing groups, and the commands that take them apart or put them together.

#include "geometry/GeomBkgndThread.h"
#include "link/EditRecords.h"
#include "tools/selecting/SelectTest.h"

using namespace engine;

namespace {

using peers::Json;

void AddCube(peers::Entities& content)
{
    const peers::Point a{0, 0, 0}, b{1, 0, 0}, c{1, 1, 0}, d{0, 1, 0};
    const peers::Point e{0, 0, 1}, f{1, 0, 1}, g{1, 1, 1}, h{0, 1, 1};
    for (const peers::Loop& side :
         {peers::Loop{d, c, b, a}, peers::Loop{e, f, g, h}, peers::Loop{a, b, f, e},
          peers::Loop{b, c, g, f}, peers::Loop{c, d, h, g}, peers::Loop{d, a, e, h}})
        content.AddPolygon({side});
}

// Cubes in a row, with ids from 41 on. All groups are places of one definition, all components of
// another one.
peers::Model Row(const std::vector<peers::GroupLook>& looks)
{
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    auto& top = writer.AddDefinition("top").content;
    int cubes[2]; // group, component
    for (int& id : cubes) {
        auto& cube = writer.AddDefinition("cube");
        AddCube(cube.content);
        id = cube.id;
    }
    AddCube(top); // faces 13 to 18
    top.next_id = 41;
    for (const peers::GroupLook& look : looks)
        top.AddGroup(cubes[look.component],
                     peers::Placement::At({2.0 * double(top.next_id - 40), 0, 0}), look);
    return writer.Finish();
}

// One group in another, each a cube; ids 41, 42, 43 from the outermost on. The desktop has opened
// so many of them.
peers::Model Nested(int opened)
{
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, NetworkConn::ESF_EDIT_NATIVE_GROUP};
    peers::Entities* around = &writer.AddDefinition("top").content;
    for (int id : {41, 42, 43}) {
        auto& inner = writer.AddDefinition("level");
        AddCube(inner.content);
        around->next_id = id;
        around->AddGroup(inner.id, peers::Placement::At({0.1, 0, 0}));
        around = &inner.content;
    }
    peers::Model model = writer.Finish();
    for (peers::Frame& frame : model.frames)
        if (frame.record.at("cmd") == "start_update")
            for (int i = 0; i < opened; ++i)
                frame.record["v"].push_back(41 + i);
    return model;
}

class Groups : public SelectTest {
protected:
    std::shared_ptr<GroupGeometry> Child(size_t i = 0)
    {
        return Root().geometry->WaitReadAccess()->CurrentGroup()->children.at(i);
    }
    void Select(const std::vector<size_t>& children)
    {
        selection().ClearSelection();
        for (size_t i : children)
            selection().AddToSelection(Child(i));
    }
    bool OpenNatively()
    {
        const auto inner = Child();
        T_Select::ActionOpenCloseGroup(inner, 0, false, true);
        return FramesUntil([&] { return Root().geometry->current_ggeom() == inner; });
    }
};

const peers::GroupLook GROUP, COMPONENT{.component = true}, LOCKED{.locked = true},
    LOCKED_COMPONENT{.component = true, .locked = true};

} // namespace

TEST_F(Groups, ThatAreLockedStayClosed)
{
    Load(Row({LOCKED, LOCKED_COMPONENT}));
    for (const char* kind : {"group", "component"}) {
        const auto group = Child(kind[0] == 'c');
        T_Select::ActionOpenCloseGroup(group, 0, false, false);
        EXPECT_TRUE(rooms.boxes.empty()) << "the outliner says nothing";
        T_Select::ActionOpenCloseGroup(group, 0, false, true);
        SettledFrames(2);
        ASSERT_EQ(rooms.boxes.size(), 1u);
        EXPECT_TRUE(rooms.boxes[0].is_red);
        EXPECT_EQ(rooms.boxes[0].title, "Error");
        EXPECT_EQ(rooms.boxes[0].text,
                  std::string("This ") + kind +
                      " is locked. To open it for editing, you must unlock it first.");
        rooms.boxes.clear();
    }
    EXPECT_TRUE(Told().empty());
}

TEST_F(Groups, WithLockedCopiesOpenOnceThePersonHasAgreed)
{
    const peers::Model row = Row({COMPONENT, LOCKED_COMPONENT});
    Load(row);
    auto ask = [&] {
        rooms.boxes.clear();
        T_Select::ActionOpenCloseGroup(Child(), 0, false, true);
        SettledFrames(2);
        ASSERT_EQ(rooms.boxes.size(), 1u);
        EXPECT_EQ(rooms.boxes[0].title, "Warning");
        EXPECT_TRUE(Told().empty());
    };
    ask();
    rooms.boxes[0].click_ok(1);
    const auto told = Told();
    ASSERT_EQ(told.size(), 1u);
    EXPECT_EQ(told[0], (Json{{"cmd", "open_close_group"}, {"id", 41}, {"close_group", 0}}));

    ask();
    const auto held = Child(); // as an open menu does
    Load(row);                 // another model, with the same ids
    rooms.boxes[0].click_ok(1);
    EXPECT_TRUE(Told().empty()) << "it was asked about the old one";
}

TEST_F(Groups, CloseHereFirstAndThenOnTheDesktop)
{
    Load(Nested(1));
    ASSERT_TRUE(OpenNatively());
    ASSERT_TRUE(OpenNatively());
    const auto innermost = Root().geometry->current_ggeom();
    T_Select::ActionOpenCloseGroup(nullptr, 1, false, true);
    EXPECT_TRUE(
        FramesUntil([&] { return Root().geometry->current_ggeom() == innermost->Parent(); }));
    EXPECT_TRUE(Told().empty());

    ASSERT_TRUE(OpenNatively());
    T_Select::ActionOpenCloseGroup(nullptr, KOpenCloseGroup::ALL_LEVELS, false, true);
    EXPECT_TRUE(
        FramesUntil([&] { return Root().geometry->current_ggeom()->gdef->group_id == 41; }));
    const auto told = Told();
    ASSERT_EQ(told.size(), 1u);
    EXPECT_EQ(told[0], (Json{{"cmd", "open_close_group"}, {"id", 0}, {"close_group", 9997}}));

    Load(Nested(0));
    ASSERT_TRUE(OpenNatively());
    T_Select::ActionOpenCloseGroup(nullptr, KOpenCloseGroup::ALL_LEVELS, false, true);
    EXPECT_TRUE(FramesUntil([&] { return Root().geometry->CurrentGroupIsTopLevel(); }));
    EXPECT_TRUE(Told().empty()) << "nothing is open on the desktop";
}

TEST_F(Groups, SquashedFlatCannotBeOpenedHere)
{
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, NetworkConn::ESF_EDIT_NATIVE_GROUP};
    auto& top = writer.AddDefinition("top").content;
    auto& inner = writer.AddDefinition("inner");
    AddCube(inner.content);
    peers::Placement flat = peers::Placement::At({2, 0, 0});
    flat.m[10] = 0;
    top.AddGroup(inner.id, flat);
    Load(writer.Finish());
    T_Select::ActionOpenCloseGroup(Child(), 0, false, true);
    ASSERT_TRUE(FramesUntil([&] { return !rooms.boxes.empty(); }));
    EXPECT_EQ(rooms.boxes[0].title, "Cannot open");
    EXPECT_TRUE(Root().geometry->CurrentGroupIsTopLevel());
    EXPECT_TRUE(Told().empty());
}

// ── The menu, and what its lines send ──

namespace {

class Menu : public Groups {
protected:
    // What can be chosen now; greyed lines in brackets.
    std::vector<std::string> Lines()
    {
        std::vector<std::string> texts;
        for (const PopupMenuItem& line : tool->SelectionToolMenuCommands(Hand(), false))
            if (!line.IsSeparator())
                texts.push_back(line.on_click ? line.text : "(" + line.text + ")");
        return texts;
    }
    void Choose(const std::string& text)
    {
        for (const PopupMenuItem& line : tool->SelectionToolMenuCommands(Hand(), false))
            if (line.text == text && line.on_click) {
                line.on_click(0);
                return;
            }
        FAIL() << "the menu doesn't offer " << text;
    }
    // The commands that were sent, without what picks the selection before each edit.
    std::vector<std::string> Sent()
    {
        std::vector<std::string> sent;
        for (const Json& record : Told()) {
            std::string text = record.at("cmd");
            if (text == "edit_save_old_selection") {
                sent.clear();
                continue;
            }
            for (const char* field : {"id", "set", "op_name", "selected"})
                if (record.contains(field))
                    text += " " + (record[field].is_string() ? record[field].get<std::string>()
                                                             : record[field].dump());
            sent.push_back(text);
        }
        return sent;
    }
    using Texts = std::vector<std::string>;
};

} // namespace

TEST_F(Menu, OffersWhatTheSelectionAllows)
{
    Load(Row({GROUP, LOCKED, COMPONENT, COMPONENT, LOCKED_COMPONENT}));
    const Texts always{"(select contiguous surface)", "(select nearby edges/faces)",
                       "(select all connected)"};
    struct Case {
        std::vector<size_t> groups;
        Texts lines;
    } cases[] = {
        {{}, {"(make group)", "(make component)"}},
        {{0}, {"turn group into component", "lock group/component", "explode", "intersect"}},
        {{1}, {"(turn group into component)", "unlock group/component", "(explode)"}},
        {{2}, {"make unique", "lock group/component", "explode", "intersect"}},
        {{4}, {"(make unique)", "unlock group/component", "(explode)"}},
        {{0, 1, 2}, {"make group", "make component", "explode all", "intersect"}},
    };
    for (Case& one : cases) {
        Select(one.groups);
        one.lines.insert(one.lines.begin(), "(entity info...)");
        one.lines.insert(one.lines.end(), always.begin(), always.end());
        EXPECT_EQ(Lines(), one.lines);
    }
}

TEST_F(Menu, SendsEachCommandWithItsPicks)
{
    Load(Row({GROUP, LOCKED, COMPONENT}));
    const int face = 13;
    auto select = [&](const std::vector<size_t>& groups, bool with_face) {
        Select(groups);
        if (!with_face)
            return;
        auto access = Root().geometry->WaitReadAccess();
        selection().AddToSelection(access->FindCurrentFacesWithIds({face}).at(0));
    };
    struct Case {
        const char* line;
        std::vector<size_t> groups;
        bool with_face;
        Texts sent;
        int selected_then;
    } cases[] = {
        {"explode all",
         {0, 1, 2},
         false,
         {"edit_explode 41", "edit_explode 43", "apply Explode 1"},
         0},
        {"make component",
         {0},
         true,
         {"edit_pick_group 41", "edit_pick_face 13", "edit_make_component",
          "apply Make component 1"},
         0},
        {"intersect", {1}, true, {"edit_pick_face 13", "edit_intersect", "apply Intersect 1"}, 2},
        {"reverse faces",
         {},
         true,
         {"edit_pick_face 13", "edit_reverse", "apply Reverse faces 1"},
         1},
        {"orient faces", {}, true, {}, 1}, // all of them look outwards
    };
    for (const Case& one : cases) {
        select(one.groups, one.with_face);
        Choose(one.line);
        EXPECT_EQ(selection().currently_selected.Count(), one.selected_then) << one.line;
        EXPECT_EQ(Sent(), one.sent) << one.line;
    }
}

TEST_F(Menu, TurnsTheFacesRoundThatLookToTheOtherSide)
{
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    auto& content = writer.AddDefinition("floor").content;
    const int up = content.AddPolygon({{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}});
    const int down = content.AddPolygon({{{1, 0, 0}, {1, 1, 0}, {2, 1, 0}, {2, 0, 0}}});
    Load(writer.Finish());
    {
        auto access = Root().geometry->WaitReadAccess();
        selection().AddToSelection(access->FindCurrentFacesWithIds({up}).at(0));
    }
    Choose("orient faces");
    SettledFrames(2);
    EXPECT_EQ(Sent(), (Texts{"edit_pick_face " + std::to_string(down), "edit_reverse",
                             "apply Orient faces 0"}));
}

TEST_F(Menu, SmoothsOnlyEdgesBetweenTwoFaces)
{
    EXPECT_TRUE(T_Select::GetSelectedEdgeOptions(false).empty());
    Load(peers::MakeBox());
    const Vector3d a{0, 0, 0}, b{1, 0, 0}, c{1, 0, 1}, loose{-0.617, 0, -0.8};
    auto line = [&] {
        const auto lines = T_Select::GetSelectedEdgeOptions(true);
        EXPECT_EQ(lines.size(), 1u);
        return lines.at(0);
    };
    EXPECT_EQ(line().text, "smooth edges");
    EXPECT_FALSE(line().on_click);
    EXPECT_EQ(line().hint, "click on an edge to set this option");

    selection().AddToSelection(a, b);
    EXPECT_EQ(line().text, "smooth edge");
    EXPECT_EQ(line().hint, "make edge soft+smooth\n(hidden, with shading on the two faces)");
    selection().AddToSelection(b, c);
    selection().AddToSelection(loose, loose + Vector3d(0, 1.2345, 0));
    EXPECT_EQ(line().hint, "add soft+smooth to 2 edges\nthat are shared between two faces");
    line().on_click(0);
    EXPECT_EQ(Sent(), (Texts{"edit_pick_edge", "edit_pick_edge", "edit_edge_option 3",
                             "apply Smooth edge 0"}));
}

TEST_F(Menu, TakesWhatIsUnderTheHandAsTheSelection)
{
    Load(Row({GROUP, COMPONENT}));
    Select({1});
    auto access = Root().geometry->WaitReadAccess();
    const auto under_hand = Selection::_TurnToSelection(*access, Child(0), nullptr);
    auto lines = tool->PrepareCommonMenuOptionsForAnyEditTool({under_hand});
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0].text, "open group");
    EXPECT_TRUE(selection().IsSelected(*under_hand));
    EXPECT_EQ(selection().currently_selected.Count(), 1);
}
