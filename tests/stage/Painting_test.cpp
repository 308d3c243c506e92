// Hands paint and take materials, and the desktop answers.

#include "engine/TestFolder.h"
#include "engine/gpu/Texture.h"
#include "engine/platform/Files.h"
#include "peers/Pictures.h"
#include "stage/HandTest.h"

using peers::SamplesLook;

namespace {

class Painting : public HandTest {
protected:
    explicit Painting(std::vector<std::string> arguments = {}) : HandTest(std::move(arguments))
    {
        Load(peers::MakeSamples());
        Take("T_Bucket");
    }
    void TakeRed()
    {
        Tip({0.5, 1.005, 0.5});
        Click();
    }
    static Json Apply(const char* name)
    {
        return {{"cmd", "apply"}, {"op_name", name}, {"selected", 0}};
    }
    static Json PaintWith(const char* name, int id, const char* file = "")
    {
        return {{"cmd", "edit_paint"},
                {"matname", name},
                {"matid", id},
                {"matextfile", file},
                {"v_list", Json::array()}};
    }
    // Without the context of the edit, which other tests look at.
    std::vector<Json> PaintEdit()
    {
        std::vector<Json> edit = Edit();
        std::erase_if(edit, [](const Json& record) { return record["cmd"] == "edit_set_ctx"; });
        return edit;
    }
    // A request that the desktop always gets comes behind all edits.
    bool AnyEditSent()
    {
        Frames(30);
        const auto records = peer.Received();
        return std::ranges::any_of(records, [](const peers::Frame& frame) {
            return frame.record.at("cmd").get<std::string>().starts_with("edit_");
        });
    }
    static Json PickFace(int id) { return {{"cmd", "edit_pick_face"}, {"id", id}}; }
    static Json PickGroup(int id) { return {{"cmd", "edit_pick_group"}, {"id", id}}; }
    static Json PickInside(std::vector<int> ids)
    {
        return {{"cmd", "edit_pick_subface"}, {"id_list", ids}};
    }
};

class PaintingInsideGroups : public Painting {
protected:
    PaintingInsideGroups() : Painting({"--set", "unity_paint_whole_groups=0"}) {}
};

} // namespace

TEST_F(Painting, TakesAMaterialAndPaintsAWallWithIt)
{
    Tip({0.5, 1.005, 0.5});
    EXPECT_EQ(Hint(), "sample material 'Red'");
    Click();
    EXPECT_EQ(Hint(), "got 'Red'");
    Tip({0.5, 0.5, -1});
    EXPECT_EQ(Hint(), "paint face");
    Click();
    EXPECT_EQ(PaintEdit(), (std::vector<Json>{PickFace(23), PaintWith("Red", 0), Apply("Paint")}));
    Answer(peers::MakeSamples({.wall = SamplesLook::RED}));
    Click();
    EXPECT_FALSE(AnyEditSent()) << "it is red already";
}

TEST_F(Painting, PaintsAComponentAsAWhole)
{
    TakeRed();
    Tip({2.5, 0.5, -1});
    EXPECT_EQ(Hint(), "paint component");
    Click();
    EXPECT_EQ(PaintEdit(), (std::vector<Json>{PickGroup(41), PaintWith("Red", 0), Apply("Paint")}));
}

TEST_F(PaintingInsideGroups, PaintsTheFaceInAllPlacesOfTheComponent)
{
    TakeRed();
    Tip({2.5, 0.5, -1});
    EXPECT_EQ(Hint(), "paint face inside group/component");
    Click();
    EXPECT_EQ(PaintEdit(),
              (std::vector<Json>{PickInside({41, 31}), PickInside({42, 31}), PickInside({43, 31}),
                                 PaintWith("Red", 0), Apply("Paint")}));
}

TEST_F(Painting, KeepsWhatItHasMetWhenAnAnswerComesMeanwhile)
{
    TakeRed();
    Tip({0.5, 0.5, -1});
    Trigger(true);
    peer.SendModel(peers::MakeSamples(), {}, {}, true);
    peer.Flush();
    Frames(30);
    Tip({2.5, 0.5, -1});
    Frames(10);
    Trigger(false);
    EXPECT_EQ(PaintEdit(), (std::vector<Json>{PickFace(23), PickGroup(41), PaintWith("Red", 0),
                                              Apply("Paint")}));
}

TEST_F(Painting, BringsPinsThatMoveATexture)
{
    const Place before_wall{0.6, 0.3, -1};
    Tip(before_wall);
    Frames(20);
    Menu();
    Frames(20);
    Tip(FindText("texture position...").value());
    Click();
    Tip({0.5, 0.25, 0});
    Drag({0.7, 0.4, 0});
    Tip(before_wall);
    Click();
    const auto edit = PaintEdit();
    ASSERT_EQ(edit.size(), 2u);
    EXPECT_EQ(edit[0]["cmd"], "edit_setuv");
    EXPECT_NEAR(edit[0]["v_list"][0], 0.7 / 0.0254, 0.1);
    EXPECT_EQ(edit[1], Apply("Texture position"));
}

namespace {

// The panel with the materials, opened from the toolbox. "Red" is in the bucket.
class MaterialsPanel : public Painting {
protected:
    static constexpr const char *PANEL = "MaterialsDialog", *EDITOR = "EditMaterialDialog";
    MaterialsPanel()
    {
        TakeRed();
        const Place from{0.3, 1.3, 0.4};
        Tip(from);
        Hand({{"primary", true}});
        Frames(5);
        const Place bucket = Find("ToolSelectionUI", "Bucket");
        Go(from, bucket);
        Frames(60); // until what belongs to it has come out
        Go(bucket, Find("ToolSelectionUI", "Materials"));
        Hand({{"primary", false}});
        Frames(30);
    }
    void Go(const Place& from, const Place& to)
    {
        for (int i = 1; i <= 40; ++i) {
            Place between;
            for (size_t axis = 0; axis < 3; ++axis)
                between[axis] = from[axis] + i / 40.0 * (to[axis] - from[axis]);
            Tip(between);
        }
    }
    void InDialog(const char* root, const See& see) // all that shows there
    {
        InTree(Json{{"do", "tree"}, {"root", root}}.dump(), [&](const engine::JsonValue& object) {
            if (object.At("shown").Bool())
                see(object);
        });
    }
    Place Find(const char* root, const char* name, size_t i = 0)
    {
        std::vector<Place> found;
        InDialog(root, [&](const engine::JsonValue& object) {
            if (object.At("name").Text() == name)
                found.push_back(PlaceOf(object));
        });
        return found.at(i);
    }
    std::optional<Place> Labelled(const char* root, const std::string& words)
    {
        std::optional<Place> found;
        InDialog(root, [&](const engine::JsonValue& object) {
            if (TextOf(object) == words)
                found = PlaceOf(object);
        });
        return found;
    }
    void Touch(Place place)
    {
        place[2] -= 0.01;
        Tip(place);
    }
    void Press(const Place& place)
    {
        Touch(place);
        Click();
        Frames(20);
    }
    // Red, green and blue of what lies ahead of there.
    std::array<int, 3> Look(const Place& from, const Place& angles)
    {
        constexpr int SIDE = 33;
        const engine::Path file = folder.path / "picture.png";
        stage.Do(Json{{"do", "picture"},
                      {"file", file.string()},
                      {"size", {SIDE, SIDE}},
                      {"from", {{"position", from}, {"rotation", angles}}}}
                     .dump());
        const engine::Image picture = engine::DecodeImage(engine::ReadFile(file)).value();
        const auto pixel = picture.pixels.begin() + 4 * (SIDE * SIDE / 2);
        return {pixel[0], pixel[1], pixel[2]};
    }
    // Of a model: those records that aren't about its faces.
    void Send(const peers::Model& model, const std::set<std::string>& commands)
    {
        for (const peers::Frame& frame : model.frames)
            if (commands.contains(frame.record["cmd"]))
                peer.Send(frame);
        peer.Flush();
        Frames(20);
    }
    TestFolder folder;
};

class MaterialEditor : public MaterialsPanel {
protected:
    MaterialEditor() { Press(Find(PANEL, "Edit Tab")); }

    // Green grows from some 10 % to the half.
    void DragGreen(const std::function<void(int step)>& after_each)
    {
        constexpr int STEPS = 20;
        const auto [middle, along] = GreenSlider();
        peer.Received();
        for (int step = 0; step <= STEPS; ++step) {
            Place hand = middle;
            for (size_t axis = 0; axis < 3; ++axis)
                hand[axis] -= along[axis] * 0.075 * (STEPS - step) / STEPS;
            Touch(hand);
            if (step == 0)
                Trigger(true);
            else
                after_each(step);
        }
    }
    // What the release sends: the material's name and its colour.
    void ExpectEdit(const char* name)
    {
        EXPECT_FALSE(peer.Wait({{"cmd", "edit_color_material"}}, 0)) << "the hand still presses";
        const double green = Green();
        EXPECT_NEAR(green, 0.5, 0.05);
        Trigger(false);
        Frames(10);
        const auto edit = peer.Wait({{"cmd", "edit_color_material"}}, 5);
        ASSERT_TRUE(edit);
        EXPECT_EQ(edit->record["name"], name);
        EXPECT_EQ(edit->record["color"], 255 + 256 * std::lrint(green * 255));
        EXPECT_TRUE(peer.Wait(Apply("Edit Material"), 5));
        EXPECT_FALSE(peer.Wait({{"cmd", "edit_color_material"}}, 0));
    }
    void SendPictureAgain() { Send(peers::MakeSamples(), {"texture"}); } // all are read anew
    double Green()
    {
        double value = -1;
        InDialog(EDITOR, [&](const engine::JsonValue& object) {
            if (object.At("name").Text() == "G")
                value = ValueBelow(object);
        });
        return value;
    }
    std::string Name()
    {
        std::string name;
        InDialog(EDITOR, [&](const engine::JsonValue& object) {
            if (object.At("name").Text() == "Name")
                for (const auto& component : object.At("components").List())
                    if (const auto* value = component.Find("value"))
                        name = value->Text();
        });
        return name;
    }
    std::array<int, 3> ColourOfTop() { return Look({0.45, 1.1, 0.45}, {90, 0, 0}); }

private:
    std::pair<Place, Place> GreenSlider() // its middle, and the way to its right
    {
        std::pair<Place, Place> found;
        InDialog(EDITOR, [&](const engine::JsonValue& object) {
            if (object.At("name").Text() != "G")
                return;
            Place middle = PlaceOf(object);
            middle[1] -= 0.006; // its name is above
            const double yaw = glm::radians(object.At("rotation").List().at(1).Number());
            found = {middle, {std::cos(yaw), 0, -std::sin(yaw)}};
        });
        return found;
    }
    static double ValueBelow(const engine::JsonValue& object)
    {
        double found = -1;
        Below(object, [&](const engine::JsonValue& below) {
            for (const auto& component : below.At("components").List())
                if (const auto* value = component.Find("value"))
                    found = value->Number();
        });
        return found;
    }
};

} // namespace

TEST_F(MaterialsPanel, AMaterialThatIsClickedPaints)
{
    Press(Find(PANEL, "Material", 2));
    Tip({0.5, 0.5, -1});
    EXPECT_EQ(Hint(), "paint face");
    Click();
    EXPECT_EQ(PaintEdit(), (std::vector<Json>{PickFace(23), PaintWith("Blue", 1), Apply("Paint")}));
}

TEST_F(MaterialsPanel, TheLaserTakesAMaterialFromAfar)
{
    Place before = Find(PANEL, "Material", 2);
    before[2] -= 0.5;
    Tip(before);
    EXPECT_EQ(Hint(), "select material");
    EXPECT_TRUE(Labelled(PANEL, "Blue"));
    Hand({{"position", {0.5, 0.5, -1}}}); // away from the panel
    Frames(1);
    EXPECT_TRUE(Labelled(PANEL, "Blue")) << "for one more frame";
    Frames(1);
    EXPECT_FALSE(Labelled(PANEL, "Blue"));
    Tip(before);
    Click();
    Tip({0.5, 0.5, -1});
    Click();
    EXPECT_EQ(PaintEdit(), (std::vector<Json>{PickFace(23), PaintWith("Blue", 1), Apply("Paint")}));
}

TEST_F(MaterialEditor, ShowsEachStepOfADragAndSendsOneEdit)
{
    auto before = ColourOfTop();
    DragGreen([&](int step) {
        if (step == 10)
            SendPictureAgain();
        const auto now = ColourOfTop();
        EXPECT_GT(now[1], before[1]) << "step " << step;
        before = now;
    });
    ExpectEdit("Red");
}

TEST_F(MaterialEditor, EndsAnEditBeforeItShowsAnotherMaterial)
{
    DragGreen([&](int step) {
        if (step == 10)
            peer.Send({{{"cmd", "new_mat"}, {"name", "Blue"}}, {}});
    });
    ExpectEdit("Red");
    EXPECT_EQ(Name(), "Blue");
}

TEST_F(MaterialEditor, SendsNothingOfAMaterialThatHasLeftTheModel)
{
    Send(peers::MakeSamples({.named = {"x"}}), {"materials", "material"});
    Press(Find(PANEL, "Material", 4));
    EXPECT_EQ(Name(), "x");
    DragGreen([&](int step) {
        if (step == 10)
            Send(peers::MakeSamples(), {"materials"});
    });
    Trigger(false);
    EXPECT_FALSE(AnyEditSent());
    EXPECT_NE(Name(), "x");
}

TEST_F(MaterialEditor, LeavesTheColourWhenTheDesktopGoes)
{
    DragGreen([&](int step) {
        if (step == 10)
            peer.Close();
    });
    const auto colour = ColourOfTop();
    EXPECT_GT(colour[1], 60);
    Trigger(false);
    Frames(30);
    EXPECT_EQ(ColourOfTop(), colour);
    EXPECT_EQ(Name(), "Red");
}

TEST_F(MaterialEditor, SendsTheColourOfAHandThatGetsLost)
{
    DragGreen([](int) {});
    Hand({{"tracked", false}});
    Frames(10);
    EXPECT_TRUE(peer.Wait({{"cmd", "edit_color_material"}, {"name", "Red"}}));
}

TEST_F(MaterialEditor, TakesATextureFromTheDesktopsFiles)
{
    Press(Labelled(EDITOR, "Texture...").value()); // where the panel's edge is near, too
    ASSERT_TRUE(peer.Wait({{"cmd", "list_files"}}));
    peer.Send({{{"cmd", "list_files"},
                {"history", {"c", "C:/pics", "pics"}},
                {"names", {"", "C:/pics/b.png", "b.png"}}},
               {}});
    peer.Flush();
    Frames(20);
    Press(Labelled("FileOpenDialog", "b.png").value());
    const auto edit = peer.Wait({{"cmd", "edit_set_material_texture"}});
    ASSERT_TRUE(edit);
    EXPECT_EQ(edit->record["name"], "Red");
    EXPECT_EQ(edit->record["texture_file_name"], "C:/pics/b.png");
}

TEST_F(MaterialEditor, RenamesWhateverComesMeanwhile)
{
    Press(Find(EDITOR, "Name"));
    Press(Labelled(EDITOR, "w").value());
    SendPictureAgain();
    Frames(20);
    Press(Labelled(EDITOR, "x").value());
    Press(Labelled(EDITOR, "Enter").value());
    const auto edit = peer.Wait({{"cmd", "edit_rename_material"}});
    ASSERT_TRUE(edit);
    EXPECT_EQ(edit->record["name"], "Red");
    EXPECT_EQ(edit->record["new_display_name"], "wx");
    EXPECT_TRUE(peer.Wait(Apply("Rename Material")));
    EXPECT_FALSE(Labelled(EDITOR, "Enter")) << "the keyboard has gone";
}

TEST_F(MaterialsPanel, TheEditorComesOutByItsTabAndStaysFree)
{
    const Place tab = Find(PANEL, "Edit Tab");
    Touch(tab);
    Trigger(true);
    Go(tab, {tab[0] + 0.2, tab[1], tab[2] - 0.2});
    const Place carried = Find(EDITOR, "Canvas");
    Tip({tab[0] + 0.3, tab[1], tab[2] - 0.2});
    EXPECT_NEAR(Find(EDITOR, "Canvas")[0], carried[0] + 0.1, 0.01);
    Trigger(false);
    Frames(10);
    EXPECT_NO_THROW(Find(PANEL, "Edit Tab")) << "it isn't docked";
}

namespace {

class Libraries : public MaterialsPanel {
protected:
    void SendLoaded(const std::string& file, const peers::Bytes& raw)
    {
        peer.Send({{{"cmd", "skm_loaded"}, {"name", file}}, raw});
        peer.Flush();
        Frames(20);
    }
    void Choose(const char* page)
    {
        Press(Find(PANEL, "Chosen"));
        Press(Labelled(PANEL, page).value());
    }
    std::vector<std::string> Asked() // for small pictures
    {
        std::vector<std::string> files;
        for (const peers::Frame& frame : peer.Received())
            if (frame.record["cmd"] == "skm_load")
                files.push_back(frame.record["name"]);
        return files;
    }
    std::array<int, 3> ColourOfTile(size_t i)
    {
        constexpr double AWAY = 0.1;
        Place at = Find(PANEL, "Material", i), angles{};
        InDialog(PANEL, [&](const engine::JsonValue& object) {
            if (object.At("name").Text() == "Panel")
                for (size_t axis = 0; axis < 3; ++axis)
                    angles[axis] = object.At("rotation").List().at(axis).Number();
        });
        const double pitch = glm::radians(angles[0]), yaw = glm::radians(angles[1]);
        at[0] -= AWAY * std::cos(pitch) * std::sin(yaw);
        at[1] += AWAY * std::sin(pitch);
        at[2] -= AWAY * std::cos(pitch) * std::cos(yaw);
        return Look(at, angles);
    }
};

} // namespace

TEST_F(Libraries, LendTheirMaterialsToTheBucket)
{
    ASSERT_TRUE(peer.Wait({{"cmd", "skm_load"}, {"name", ""}}));
    const std::string files =
        "C:/lib/A/x.skm\nC:/lib/A/broken.skm\nC:/lib/A/y.skm\nC:/lib/B/z.skm\n";
    SendLoaded("", {files.begin(), files.end()});
    Choose("A");
    EXPECT_EQ(Asked(), (std::vector<std::string>{"C:/lib/A/x.skm", "C:/lib/A/broken.skm",
                                                 "C:/lib/A/y.skm"}));
    Press(Find(PANEL, "Home"));
    const peers::Bytes green = peers::Png(24, 24, [](int, int) { return peers::Pixel{0, 200, 0}; });
    SendLoaded("C:/lib/A/x.skm", green);
    SendLoaded("C:/lib/A/broken.skm", {1, 2, 3});
    SendLoaded("C:/lib/A/y.skm", green);
    Choose("A");
    Tip({0.5, 0.5, -1}); // out of the picture
    for (size_t tile : {0, 1, 2}) {
        const auto [r, g, b] = ColourOfTile(tile);
        EXPECT_EQ(g > r + 60, tile != 1) << "tile " << tile << ": " << r << " " << g << " " << b;
    }

    Press(Find(PANEL, "Material"));
    Tip({0.5, 0.5, -1});
    Click();
    EXPECT_EQ(PaintEdit(), (std::vector<Json>{PickFace(23), PaintWith("x", -3, "C:/lib/A/x.skm"),
                                              Apply("Paint")}));
    // The desktop takes it into the model.
    Send(peers::MakeSamples({.named = {"x"}}), {"materials", "material"});
    peer.Send({{{"cmd", "select_mat"}, {"name", "x"}}, {}});
    peer.Flush();
    Frames(20);
    EXPECT_NO_THROW(Find(PANEL, "Current")) << "the tile stays framed";
    Click();
    EXPECT_EQ(PaintEdit(), (std::vector<Json>{PickFace(23), PaintWith("x", 3), Apply("Paint")}));
}
