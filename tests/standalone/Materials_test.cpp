// Painting, and the table of materials.

#include "core/SceneLoader.h"
#include "engine/gpu/Texture.h"
#include "geometry/SourceMaterial.h"
#include "link/InboundCommands.h"
#include "render/TextureProjection.h"
#include "standalone/C_Material.h"
#include "standalone/ModellingTest.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

class Painting : public ModellingTest {
protected:
    std::vector<CMat>& Table() { return model.State().cmaterials; }
    void Add(const std::string& name, const std::string& display_name)
    {
        auto qdef = std::make_shared<QMaterialDef>();
        qdef->display_name = display_name;
        qdef->alpha = 1;
        Table().push_back({name, qdef, nullptr});
        auto material = std::make_shared<SourceMaterial>();
        material->name = name;
        model.materials.push_back(material);
    }
    template <class K>
    static std::shared_ptr<K> For(const std::string& name)
    {
        auto record = NewRecord<K>();
        record->name = name;
        return record;
    }
    static RawBytes Picture(int width, int height)
    {
        engine::Image picture{width, height, engine::Format::RGB24, {}};
        picture.pixels.resize(size_t(width) * height * 3);
        return RawBytes(engine::EncodePng(picture));
    }
};

} // namespace

TEST_F(Painting, ChangesOfOneMaterialInOneListAllHold)
{
    Add("m", "Wood");
    auto rename = For<KRenameMaterial>("m");
    rename->new_display_name = "Oak";
    auto color = For<KColorMaterial>("m");
    color->color = 0x123456;
    color->alpha = 0.5f;
    auto extra = For<KSetMaterialExtra>("m");
    extra->extra = {1};
    Run({rename, color, extra});
    const QMaterialDef& now = *Table().at(0).qdef;
    EXPECT_EQ(now.display_name, "Oak");
    EXPECT_EQ(now.color, 0x123456u);
    EXPECT_THAT(now.extra, ElementsAre(1));
    model.Undo();
    EXPECT_EQ(Table().at(0).qdef->display_name, "Wood");
    EXPECT_THAT(Table().at(0).qdef->extra, IsEmpty());
}

TEST_F(Painting, ATextureIsAsLargeAsItsPicture)
{
    Add("m", "Wood");
    auto texture = For<KSetMaterialTexture>("m");
    texture->texture_file_name = "wood.png";
    texture->rawdata = Picture(512, 256);
    Run({texture});
    EXPECT_NEAR(Table().at(0).qdef->width, 7.1111, 1e-4);
    EXPECT_NEAR(Table().at(0).qdef->height, 3.5556, 1e-4);
    ASSERT_TRUE(Table().at(0).texture);

    auto unread = For<KSetMaterialTexture>("m");
    unread->texture_file_name = "gone.png";
    EXPECT_ANY_THROW(model.Run({unread}));
    EXPECT_TRUE(Table().at(0).texture);

    auto damaged = For<KSetMaterialTexture>("m");
    damaged->rawdata = RawBytes(std::vector<uint8_t>{1, 2, 3});
    Run({damaged});
    EXPECT_EQ(Table().at(0).qdef->pixel_width, 256);

    Run({For<KSetMaterialTexture>("m")});
    EXPECT_FALSE(Table().at(0).texture);
    EXPECT_EQ(Table().at(0).qdef->width, -1);
}

TEST_F(Painting, AnotherColourTakesTheTextureButMoreGlassDoesNot)
{
    Add("m", "Wood");
    auto texture = For<KSetMaterialTexture>("m");
    texture->rawdata = Picture(8, 8);
    auto color = For<KColorMaterial>("m");
    color->color = Table().at(0).qdef->color;
    color->alpha = 0.5f;
    Run({texture, color});
    EXPECT_TRUE(Table().at(0).texture);
    EXPECT_EQ(Table().at(0).qdef->alpha, 0.5f);
    color->color = 0x123456;
    Run({color});
    EXPECT_FALSE(Table().at(0).texture);
    EXPECT_EQ(Table().at(0).qdef->width, -1);
}

TEST_F(Painting, AnUndoneTextureShowsTheOneBefore)
{
    Add("m", "Wood");
    auto texture = For<KSetMaterialTexture>("m");
    std::vector<std::shared_ptr<const QCommand>> set;
    for (int size : {8, 16}) {
        texture->rawdata = Picture(size, size);
        model.Run({texture});
        set.push_back(Table().at(0).texture);
    }
    model.Undo();
    model.Redo();
    EXPECT_THAT(model.textures, ElementsAre(set[0], set[1], set[0], set[1]));
}

TEST_F(Painting, NamesThatAreTakenGetANumber)
{
    for (const char* name : {"Brick", "Brick 2", "Tile 2", "Tile 3", "Slate 123456789"})
        Add(name, name);
    model.Edit([](ContentEdit& cedit) {
        for (auto [wanted, expected] : {std::pair{"Brick", "Brick 1"},
                                        {"Tile 2", "Tile 4"},
                                        {"Slate 123456789", "Slate 1"},
                                        {"Grass", "Grass"}})
            EXPECT_EQ(C_Material::UniqueMaterialDisplayName(cedit, wanted, ""), expected);
        EXPECT_EQ(C_Material::UniqueMaterialDisplayName(cedit, "Brick", "Brick"), "Brick");
    });
}

TEST_F(Painting, NewMaterialsAreWhiteOrCopies)
{
    Run({For<KNewMaterial>(""), For<KNewMaterial>("")});
    ASSERT_THAT(Table(), SizeIs(2));
    EXPECT_EQ(Table()[0].qdef->display_name, "Material 1");
    EXPECT_EQ(Table()[1].qdef->display_name, "Material 2");
    EXPECT_EQ(Table()[0].qdef->color, 0xFFFFFFu);
    EXPECT_EQ(Table()[0].name.size(), 47u);
    EXPECT_NE(Table()[0].name, Table()[1].name);
    Run({For<KDeleteMaterial>(Table()[0].name)});
    EXPECT_THAT(Table(), SizeIs(1));
}

TEST_F(Painting, ACopyHasThePictureToo)
{
    Add("m", "Wood");
    auto texture = For<KSetMaterialTexture>("m");
    texture->rawdata = Picture(8, 8);
    model.Run({texture});
    model.Run({For<KNewMaterial>("m")});
    const CMat copy = Table().at(1);
    ASSERT_TRUE(copy.texture);
    EXPECT_EQ(copy.texture->name, copy.name);
    EXPECT_EQ(copy.texture->rawdata.size(), texture->rawdata.size());
    EXPECT_EQ(model.textures.back(), copy.texture) << "it shows";
    EXPECT_EQ(Table()[0].texture->name, "m");
}

// As by a desktop: the paint bucket takes it.
TEST_F(Painting, ANewMaterialIsToldByItsNameOnce)
{
    std::vector<std::string> told;
    InboundCommands::Fill("new_mat", [&](const Inbound& in) { told.push_back(in.record.name); });
    Run({For<KNewMaterial>("")});
    model.Undo();
    model.Redo();
    SceneLoader::WaitForAndRunOneShotEvents(0);
    EXPECT_THAT(told, ElementsAre(Table().at(0).name));
    InboundCommands::Fill("new_mat", {});
}

// As the next file says it. In the group that is open, too, in which something is selected.
TEST_F(Painting, ADeletedMaterialLeavesWhatHadItAndComesBackByUndo)
{
    Add("red", "Red");
    Add("blue", "Blue");
    auto paint = NewRecord<KPaint>();
    paint->matname = "red";
    Run({Face({{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}})});
    Run({Pick(Faces().at(0)), paint});
    Run({Pick(Faces().at(0)), Simple("edit_make_group")});
    Run({PickGroup(Group()->group_id), paint});
    const int group = Group()->group_id;
    Run({PickGroup(group), Move({5, 0, 0}, 1)});
    auto with_red = [&] {
        int count = 0;
        for (auto& cdef : model.Definitions()) {
            for (auto& [id, gdef] : cdef->subgroups())
                count += gdef->material == model.materials[0];
            for (auto& fedef : cdef->FacesEdges())
                count += AsKind<FaceDefinition>(fedef)->mat1 == model.materials[0];
        }
        return count;
    };
    EXPECT_EQ(with_red(), 3);

    model.Open(group);
    const RecordList deletion{Pick(Faces().at(0)), Simple("edit_save_old_selection"),
                              For<KDeleteMaterial>("red")};
    Run(deletion);
    EXPECT_EQ(with_red(), 0);
    EXPECT_THAT(Table(), SizeIs(1));
    model.Undo();
    EXPECT_EQ(with_red(), 3);
    EXPECT_EQ(Table().at(0).name, "red");
}

TEST_F(Painting, PaintsThePickedSides)
{
    Add("red", "Red");
    for (double x : {0, 2, 4})
        Run({Face({{x, 0, 0}, {x + 1, 0, 0}, {x + 1, 0, 1}, {x, 0, 1}})});
    auto paint = NewRecord<KPaint>();
    paint->matname = "red";
    auto at = [&](double x) { return FaceAt({x + 0.5, 0, 0.5}); };
    Run({Pick(at(0)), Pick(at(2)), Simple("edit_was_from_back"), Pick(at(2)), Pick(at(4)), paint});
    for (auto [x, front, back] : {std::tuple{0, false, true}, {2, true, true}, {4, true, false}}) {
        EXPECT_EQ(at(x)->mat1->name == "red", front) << x;
        EXPECT_EQ(at(x)->mat2->name == "red", back) << x;
    }
}

// As the paint bucket does that paints faces, not whole groups.
TEST_F(Painting, AFaceInsideAGroupIsPaintedInNoOtherGroup)
{
    Add("red", "Red");
    for (double x : {0, 2})
        Run({Face({{x, 0, 0}, {x + 1, 0, 0}, {x + 1, 0, 1}, {x, 0, 1}})});
    Run({Pick(Faces().at(0)), Pick(Faces().at(1)), Simple("edit_make_group")});
    Run({PickGroup(Group()->group_id), Simple("edit_make_group")});
    Run({PickGroup(Group()->group_id), Move({0, 0, 5}, 2)});

    const auto groups = [&] { return model.Opened()->subgroups(); };
    auto inner = [](const GroupRef& outer) { return outer->cdef->subgroups().begin()->second; };
    auto red_faces = [&](const GroupRef& outer) {
        const FaceEdgeList& faces = inner(outer)->cdef->FacesEdges();
        return std::ranges::count_if(
            faces, [](const FaceEdgeRef& face) { return face->IfFace()->mat1->name == "red"; });
    };
    const GroupRef painted = groups().begin()->second;
    RecordList records;
    for (const FaceEdgeRef& face : inner(painted)->cdef->FacesEdges()) {
        auto pick = NewRecord<KPickSubface>();
        pick->id_list = {painted->group_id, inner(painted)->group_id, face->entity_id};
        records.push_back(pick);
    }
    auto paint = NewRecord<KPaint>();
    paint->matname = "red";
    records.push_back(paint);
    Run(records);
    for (auto& [id, group] : groups())
        EXPECT_EQ(red_faces(group), id == painted->group_id ? 2 : 0);
}

// It is a component, with two knobs that are copies of one group.
TEST_F(Painting, ADoorIsPaintedInAllHousesWithoutDoublingOne)
{
    Add("red", "Red");
    const Record square = Face({{0, 0, 0}, {1, 0, 0}, {1, 2, 0}, {0, 2, 0}});
    Run({square});
    Run({Pick(Faces().at(0)), Simple("edit_make_group")});
    Run({PickGroup(Group()->group_id), Move({0, 0, 1}, 1)});
    Run({square});
    RecordList all{Pick(Faces().at(0))};
    for (auto& [id, knob] : model.Opened()->subgroups())
        all.push_back(PickGroup(id));
    all.push_back(Simple("edit_make_component"));
    Run(all);
    Run({PickGroup(Group()->group_id), Simple("edit_make_group")});
    const GroupRef house = Group(), door = house->cdef->subgroups().begin()->second;
    Run({PickGroup(house->group_id), Move({0, 0, 5}, 2)});

    auto face = [](const GroupRef& group) { return group->cdef->FacesEdges().at(0)->IfFace(); };
    auto paint_face = [&](const GroupRef& group, std::vector<int> path) {
        auto pick = NewRecord<KPickSubface>();
        path.push_back(face(group)->entity_id);
        pick->id_list = path;
        auto paint = NewRecord<KPaint>();
        paint->matname = "red";
        Run({pick, paint});
    };
    const size_t definitions = model.Definitions().size();
    paint_face(door, {house->group_id, door->group_id});
    EXPECT_EQ(face(door)->mat1->name, "red");
    EXPECT_EQ(model.Definitions().size(), definitions);

    const int knob = door->cdef->subgroups().begin()->first;
    paint_face(door->cdef->Subgroup(knob), {house->group_id, door->group_id, knob});
    for (auto& [id, group] : door->cdef->subgroups())
        EXPECT_EQ(face(group)->mat1->name == "red", id == knob);
    EXPECT_EQ(model.Definitions().size(), definitions + 1) << "of that knob alone";
}

TEST_F(Painting, APictureInsideARoomIsLegibleWhateverTheWallShowsOutside)
{
    for (const char* name : {"brick", "photo"}) {
        Add(name, name);
        model.materials.back()->has_texture = true;
    }
    Run({Face({{0, 0, 0}, {4, 0, 0}, {4, 3, 0}, {0, 3, 0}})});
    auto paint = NewRecord<KPaint>();
    paint->matname = "brick";
    Run({Pick(Faces().at(0)), paint});
    paint = NewRecord<KPaint>();
    paint->matname = "photo";
    Run({Pick(Faces().at(0)), Simple("edit_was_from_back"), paint});
    const FaceDefinition& wall = *Faces().at(0);
    ASSERT_TRUE(wall.uv2);
    EXPECT_EQ(*wall.uv2, *DefaultPosition(-engine::Vector3(wall.plane.normal)));
}

// By the group, or once its colour has one.
TEST_F(Painting, ARoomWithBricksOutsideMayGetItsPictureLater)
{
    Add("brick", "Brick");
    model.materials.back()->has_texture = true;
    Add("colour", "Colour");
    Run({Face({{0, 0, 0}, {4, 0, 0}, {4, 3, 0}, {0, 3, 0}})});
    auto outside = NewRecord<KPaint>(), inside = NewRecord<KPaint>();
    outside->matname = "brick";
    inside->matname = "colour";
    auto expect_legible = [&] {
        const FaceDefinition& wall = *Faces().at(0);
        EXPECT_EQ(*PicturePosition(wall, false),
                  *DefaultPosition(-engine::Vector3(wall.plane.normal)));
    };
    Run({Pick(Faces().at(0)), outside});
    expect_legible();
    model.Undo();
    for (auto& paint : {outside, inside}) {
        Run({Pick(Faces().at(0)), Simple("edit_was_from_back"), paint});
        Run({Pick(Faces().at(0)), Simple("edit_reverse")});
        expect_legible();
        model.Undo(2);
    }
    Run({Pick(Faces().at(0)), Simple("edit_was_from_back"), inside});
    Run({Pick(Faces().at(0)), outside});
    expect_legible();
    Run({Pick(SymEdge{{4, 0, 0}, {4, 3, 0}}), Move({0, 0, 1})}); // into another plane
    expect_legible();
}

TEST_F(Painting, APictureStaysWhereItIsWhenOneSideOfItsWallMoves)
{
    Add("photo", "Photo");
    model.materials.back()->has_texture = true;
    const Vector3d a{4, 0, 0}, b{4, 3, 0};
    Run({Face({{0, 0, 0}, a, b, {0, 3, 0}})});
    auto paint = NewRecord<KPaint>();
    paint->matname = "photo";
    auto fit = NewRecord<KSetUV>();
    Run({Pick(Faces().at(0)), paint});
    fit->id = Faces().at(0)->entity_id;
    fit->front = 1;
    fit->v_list = model.Points({{0, 0, 0}, a, {0, 3, 0}});
    Run({fit});
    const FaceUV fitted = *Faces().at(0)->uv1;
    Run({Pick(SymEdge{a, b}), Move({1, 0, 0})});
    EXPECT_NEAR(Areas().at(0), 15, 1e-9);
    EXPECT_EQ(*Faces().at(0)->uv1, fitted);
}

TEST_F(Painting, ATextureLiesWhereItsPointsSay)
{
    Add("brick", "Brick");
    model.materials[0]->has_texture = true;
    model.materials[0]->width_inches = model.materials[0]->height_inches = 10;
    Run({Face({{0, 0, 0}, {4, 0, 0}, {4, 0, 4}, {0, 0, 4}})});
    auto paint = NewRecord<KPaint>();
    paint->matname = "brick";
    auto position = NewRecord<KSetUV>();
    position->id = Faces().at(0)->entity_id;
    position->front = 1;
    position->v_list = model.Points({{1, 0, 1}, {3, 0, 1}, {1, 0, 2}});
    Run({Pick(Faces().at(0)), paint, position}); // the painted face is another one
    ASSERT_THAT(Faces(), SizeIs(1));
    const auto at = C_Material::GetUVAtPoint(*Faces()[0], false, {3, 0, 2});
    ASSERT_TRUE(at);
    EXPECT_NEAR(at->x, 1, 1e-5);
    EXPECT_NEAR(at->y, 1, 1e-5);
    EXPECT_FALSE(C_Material::GetUVAtPoint(*Faces()[0], true, {3, 0, 2}));

    position->id = Faces()[0]->entity_id;
    position->v_list.resize(6);
    EXPECT_ANY_THROW(model.Run({position}));
}
