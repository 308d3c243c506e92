// The working copy of an edit, its vertex index, and the copies that commands make.

#include <random>

#include <gmock/gmock.h>

#include "geometry/SourceMaterial.h"
#include "render/TextureProjection.h"
#include "standalone/ContentEdit.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using Loop = FaceDefinition::Loop;

namespace {

// Edits that only look at their working copy never call back.
struct NoModel : IOpEditorCallback {
    [[noreturn]] static void Unused() { throw std::logic_error("the edit asked the model"); }
    void Th_ModelChanged() override { Unused(); }
    void Th_Feedback(int) override { Unused(); }
    void Th_SetFacesEdges(const CDefRef&, FaceEdgeList, std::optional<std::vector<GroupRef>>,
                          std::vector<int>) override
    {
        Unused();
    }
    void Th_Warning(const std::string&) override { Unused(); }
    void Th_PushTransaction(Queue, Transaction::Ref) override { Unused(); }
    Transaction::Ref Th_PopTransaction(Queue) override { Unused(); }
    void Th_ReplaceComponentDefinition(const CDefRef&, const CDefRef&, const std::string&) override
    {
        Unused();
    }
    void Th_ReplaceTextObject(const CDefRef&, const TextRef&, const TextRef&) override { Unused(); }
    void Th_Select(std::vector<FaceRef>, std::vector<SymEdge>, std::vector<GroupRef>) override
    {
        Unused();
    }
    std::vector<CDefRef> Th_EnumAllCDefs() override { return definitions; }
    CDefRef Th_FindCDef(int) override { Unused(); }
    std::shared_ptr<SourceMaterial> Th_GetSourceMaterial(const std::string&) override
    {
        return nullptr;
    }
    std::vector<CMat> Th_GetMaterials() override { Unused(); }
    void Th_SetMaterials(std::vector<CMat>) override { Unused(); }
    void Th_UpdateTexture(const CMat&) override { Unused(); }
    Matrix4x4d Th_SwapAxes(const Matrix4x4d&, ComponentDefinition::OtherOwnFrame&) override
    {
        Unused();
    }
    std::shared_ptr<GroupGeometry> Th_CurrentNativeOpenedGroup() override { Unused(); }
    void Th_ChangeCurrentNativeOpenedGroup(const std::shared_ptr<GroupGeometry>&) override
    {
        Unused();
    }
    IdentityToken Th_SwapStateMarker(IdentityToken) override { Unused(); }
    NoteUpdates Th_ApplyNotes(const NoteUpdates&) override { Unused(); }

    std::vector<CDefRef> definitions;
};

Loop Square(double x, double z, double size = 1, std::vector<uint16_t> flags = {})
{
    return Loop(
        std::vector<Vector3d>{
            {x, 0, z}, {x, 0, z + size}, {x + size, 0, z + size}, {x + size, 0, z}},
        flags);
}

class ContentEditTest : public testing::Test {
protected:
    ContentEditTest()
    {
        material->name = "(default)";
        cdef->cdef_id = 0;
        cdef->face_edge_definitions.emplace();
    }
    ~ContentEditTest() override { ContentEdit::default_material->reset(); }

    // In the model already, with the next id.
    template <class T>
    std::shared_ptr<T> Original(std::shared_ptr<T> fedef)
    {
        fedef->entity_id = int(cdef->face_edge_definitions->size()) + 1;
        cdef->face_edge_definitions->push_back(fedef);
        return fedef;
    }
    FaceRef OriginalSquare(double x, double z)
    {
        return Original(ContentEdit::TryCreateFaceDefinition(Square(x, z), {}));
    }
    std::unique_ptr<ContentEdit> Edit()
    {
        return std::make_unique<ContentEdit>(cdef, model, material);
    }

    NoModel model;
    std::shared_ptr<SourceMaterial> material = std::make_shared<SourceMaterial>();
    CDefRef cdef = std::make_shared<ComponentDefinition>();

private:
    BaseContentEdit first{model, material}; // sets the default material
};

} // namespace

// ── Vertices ──

TEST(VertexBVH, PointsWithinTheToleranceAreOneVertexHoweverFarFromTheOrigin)
{
    for (double far : {0.0, 10.0, 1000.0, 123456.789}) {
        std::mt19937 random(1);
        std::uniform_real_distribution<double> off(-0.99e-5, 0.99e-5), place(0, 1);
        for (int i = 0; i < 1000; i++) {
            VertexBVH index;
            const Vector3d first{far + place(random), place(random), far * place(random)};
            const Vector3d near = first + Vector3d{off(random), off(random), off(random)};
            index.AddFedef(ContentEdit::NewEdgeDefinition(first, first + Vector3d::one));
            ASSERT_TRUE(index.Contains(near)) << far;
            index.AddFedef(ContentEdit::NewEdgeDefinition(near, first - Vector3d::one));
            ASSERT_EQ(index[first].GetFedefs().size(), 2u);
            ASSERT_EQ(index[near].Position(), first);
        }
    }
    VertexBVH index;
    index.AddVertex(Vector3d::zero);
    EXPECT_FALSE(index.Contains({2.5e-5, 0, 0}));
    EXPECT_THROW(index[Vector3d::one], std::out_of_range);
}

// Thousands of random steps against a list that is searched from end to end.
TEST(VertexBVH, KeepsStepWithWhatIsAddedAndRemoved)
{
    std::mt19937 random(7);
    auto corner = [&] { return Vector3d{double(random() % 4), double(random() % 3), 0}; };
    VertexBVH index;
    std::vector<FaceEdgeRef> all;
    for (int step = 0; step < 5000; step++) {
        if (all.empty() || (random() % 2 && all.size() < 60)) {
            const Vector3d a = corner(), b = corner();
            if (a == b)
                continue;
            FaceEdgeRef fedef = ContentEdit::NewEdgeDefinition(a, b);
            const Vector3d c = corner();
            if (auto face = ContentEdit::TryCreateFaceDefinition(Loop(std::array{a, b, c}), {});
                face && random() % 2)
                fedef = face;
            index.AddFedef(fedef);
            all.push_back(fedef);
        } else {
            const size_t i = random() % all.size();
            index.RemoveFedef(all[i]);
            all.erase(all.begin() + i);
        }
        const Vector3d a = corner(), b = corner();
        std::vector<FaceEdgeRef> at_a, at_edge;
        for (auto& fedef : all) {
            if (fedef->ContainsVertex(a))
                at_a.push_back(fedef);
            if (a != b && fedef->ContainsEdge({a, b}))
                at_edge.push_back(fedef);
        }
        ASSERT_THAT(index.GetFedefsAroundVertex<FaceEdgeDefinition>(a),
                    testing::UnorderedElementsAreArray(at_a));
        ASSERT_THAT(index.GetFedefsAroundEdge<FaceEdgeDefinition>(a, b),
                    testing::UnorderedElementsAreArray(at_edge));
        ASSERT_EQ(index.Contains(a), !at_a.empty());
        ASSERT_EQ(index.EdgeExistsAlready(b, a), !at_edge.empty());
    }
}

TEST(VertexBVH, ListsAFaceTwiceWhereItsLoopPassesTwice)
{
    const Vector3d twice{1, 0, 0};
    auto bow = ContentEdit::NewFaceDefinition(
        Loop(std::vector<Vector3d>{{0, 0, 0}, twice, {2, 0, 0}, {2, 0, 1}, twice, {0, 0, 1}}), {},
        AffineSpace::Plane());
    VertexBVH index;
    index.AddFedef(bow);
    EXPECT_EQ(index[twice].GetFedefs().size(), 2u);
    EXPECT_EQ(index.GetFedefsAroundEdge<FaceDefinition>(twice, {2, 0, 0}).size(), 1u);
    index.RemoveFedef(bow);
    EXPECT_FALSE(index.Contains(twice));
}

TEST(VertexBVH, TellsWhichWayAnEdgeRunsAndWhetherItStandsFree)
{
    const Vector3d a{0, 0, 0}, b{0, 0, 1}, c{1, 0, 1};
    auto face = ContentEdit::TryCreateFaceDefinition(Loop(std::array{a, b, c}), {});
    auto edge = ContentEdit::NewEdgeDefinition(c, Vector3d::up);
    VertexBVH index;
    index.AddFedef(face);
    index.AddFedef(edge);
    EXPECT_FALSE(index.GetFedefsAroundEdgeOrientation<FaceDefinition>(a, b).at(0).reversed);
    EXPECT_TRUE(index.GetFedefsAroundEdgeOrientation<FaceDefinition>(b, a).at(0).reversed);
    EdgeRef found;
    EXPECT_TRUE(index.EdgeExistsAlready(a, c, found));
    EXPECT_FALSE(found);
    EXPECT_TRUE(index.EdgeExistsAlready(Vector3d::up, c, found));
    EXPECT_EQ(found, edge);
    EXPECT_FALSE(index.EdgeExistsAlready(a, Vector3d::up, found));
}

TEST(VertexBVH, MeasuresInsideness)
{
    auto face = ContentEdit::TryCreateFaceDefinition(Square(0, 0, 4), {Square(1, 1, 2)});
    struct Case {
        Vector3d point;
        int where;
    };
    for (auto& [point, where] : std::vector<Case>{{{0.5, 0, 0.5}, 1},
                                                  {{2, 0, 2}, -1},
                                                  {{5, 0, 0}, -1},
                                                  {{1, 0, 1.5}, 0},
                                                  {{4, 0.5e-5, 2}, 0},
                                                  {{0.5, 2e-5, 0.5}, -2}})
        EXPECT_EQ(VertexBVH::MeasureInsideness(point, *face), where) << point.ToString();

    VertexBVH index;
    index.AddVertex({0.1, 0, 0.2});
    index.AddVertex({4, 0, 4});
    index.AddVertex({2, 0, 2});
    std::vector<std::pair<Vector3d, bool>> inside;
    for (auto& [vertex, strictly] : index.EnumPointsInsideFace(*face))
        inside.emplace_back(vertex->Position(), strictly);
    EXPECT_THAT(inside, UnorderedElementsAre(std::pair(Vector3d{0.1, 0, 0.2}, true),
                                             std::pair(Vector3d{4, 0, 4}, false)));
}

// ── The working copy ──

TEST_F(ContentEditTest, TakesBackWhatWasAddedAndRemovedAgain)
{
    OriginalSquare(0, 0);
    auto cedit = Edit();
    auto face = ContentEdit::TryCreateFaceDefinition(Square(2, 0), {});
    cedit->AddFaceEdgeDefinition(face);
    EXPECT_TRUE(cedit->AnyChange());
    cedit->RemoveFaceEdgeDefinition(face);
    EXPECT_FALSE(cedit->AnyChange());
    EXPECT_THAT(cedit->EnumFedefs<FaceDefinition>().Collect(), ElementsAre(cdef->FacesEdges()[0]));
    EXPECT_FALSE(cedit->BuildTransaction(cdef, {}));
}

TEST_F(ContentEditTest, ReplaysInTheVertexIndexWhatHappenedBeforeItWasBuilt)
{
    auto gone = OriginalSquare(0, 0);
    auto cedit = Edit();
    cedit->RemoveFaceEdgeDefinition(gone);
    auto there = cedit->AddEdgeDefinition({5, 0, 0}, {6, 0, 0});
    auto twice = cedit->AddEdgeDefinition({7, 0, 0}, {8, 0, 0});
    cedit->RemoveFaceEdgeDefinition(twice);
    auto& index = cedit->bvh_vertex_tree();
    EXPECT_FALSE(index.Contains(gone->loop[0]));
    EXPECT_FALSE(index.Contains(twice->v1));
    EXPECT_THAT(index.GetFedefsAroundVertex<FaceEdgeDefinition>({5, 0, 0}), ElementsAre(there));
    cedit->AddEdgeIfNotPresent({6, 0, 0}, {5, 0, 0});
    EXPECT_EQ(cedit->EnumAddedFedefs<EdgeDefinition>().size(), 1u);
}

TEST_F(ContentEditTest, SkipsWhatTheLoopRemovesAndLeavesOutWhatItAdds)
{
    std::vector<FaceRef> faces;
    for (int i = 0; i < 4; i++)
        faces.push_back(OriginalSquare(2 * i, 0));
    auto cedit = Edit();
    std::vector<FaceRef> walked;
    for (auto& face : cedit->EnumFedefs<FaceDefinition>()) {
        walked.push_back(face);
        cedit->AddFaceEdgeDefinition(ContentEdit::Duplicate(*face));
        if (face == faces[0])
            cedit->RemoveFaceEdgeDefinition(faces[2]);
    }
    EXPECT_THAT(walked, ElementsAre(faces[0], faces[1], faces[3]));
}

TEST_F(ContentEditTest, FindsAllThatIsNearAlsoAmongManyAdded)
{
    for (int i = 0; i < 30; i++)
        OriginalSquare(i, 0);
    auto cedit = Edit();
    std::mt19937 random(3);
    for (int step = 0; step < 700; step++) {
        cedit->AddFaceEdgeDefinition(
            ContentEdit::TryCreateFaceDefinition(Square(random() % 30, 1 + random() % 20), {}));
        auto all = cedit->EnumFedefs<FaceDefinition>().Collect();
        cedit->RemoveFaceEdgeDefinition(all[random() % all.size()]);
        const Vector3d point{double(random() % 30) - 0.9e-5, 0.9e-5, double(random() % 20)};
        const auto near = cedit->EnumFedefs<FaceDefinition>(point);
        for (auto& face : cedit->EnumFedefs<FaceDefinition>())
            if (VertexBVH::MeasureInsideness(point, *face) >= 0)
                ASSERT_THAT(near, testing::Contains(face));
        for (auto& face : near)
            ASSERT_FALSE(cedit->FaceEdgeDefinitionIsRemoved(face));
    }
}

TEST_F(ContentEditTest, GivesNewIdsThatTheDefinitionNeverHad)
{
    std::vector<EdgeRef> edges;
    for (int i = 0; i < 6; i++)
        edges.push_back(Original(ContentEdit::NewEdgeDefinition({0, 0, 0}, {1.0 + i, 0, 0})));
    auto cedit = Edit();
    auto face = ContentEdit::TryCreateFaceDefinition(Square(0, 0), {});
    cedit->RemoveFaceEdgeDefinition(edges[2]);
    cedit->RemoveFaceEdgeDefinition(edges[4]);
    cedit->AddFaceEdgeDefinition(face);
    EXPECT_EQ(cedit->TryGetOriginalFedefById(3), edges[2]); // still found, but removed
    EXPECT_TRUE(cedit->FaceEdgeDefinitionIsRemoved(edges[2]));
    auto built =
        std::dynamic_pointer_cast<FacesEdgesTransaction>(cedit->BuildTransaction(cdef, {}));
    ASSERT_TRUE(built);
    EXPECT_THAT(built->removed_ids, ElementsAre(3, 5));
    EXPECT_THAT(built->added, ElementsAre(face));
    EXPECT_GT(face->entity_id, 6);
    EXPECT_FALSE(built->changes_gdefs);
}

TEST_F(ContentEditTest, RefusesADefinitionWhoseIdsAreNoIds)
{
    auto edge = Original(ContentEdit::NewEdgeDefinition({0, 0, 0}, {1, 0, 0}));
    Original(ContentEdit::NewEdgeDefinition({0, 0, 0}, {2, 0, 0}));
    for (int id : {0, -1, 2}) {
        edge->entity_id = id;
        EXPECT_THROW(Edit(), Transaction::Error) << id;
    }
    cdef->face_edge_definitions.reset();
    EXPECT_THROW(Edit(), Transaction::Error);
}

// A plain group leaves the model with its last placement, with all that stood only in it.
TEST_F(ContentEditTest, RemovesDefinitionsThatNothingPlacesAnyMore)
{
    auto definition = [&](int id) {
        auto made = FaceEdgeCollection::MakeNewComponentDefinition({}, {}, false);
        made->cdef_id = id;
        model.definitions.push_back(made);
        return made;
    };
    int next_group = 0;
    auto place = [&](const CDefRef& in, const CDefRef& what) {
        auto gdef = ContentEdit::NewGroupDefinition(what);
        gdef->group_id = ++next_group;
        in->AddSubgroup(gdef);
        return gdef;
    };
    auto outer = definition(1), inner = definition(2), shared = definition(3), part = definition(4);
    part->is_component_instance = true;
    auto placed = place(cdef, outer);
    place(outer, inner);
    place(outer, shared);
    place(outer, part);
    place(cdef, shared);
    model.definitions.push_back(cdef);

    auto removed_definitions = [&](ContentEdit& cedit) {
        std::vector<CDefRef> removed;
        struct Collect : NoModel {
            std::vector<CDefRef>* removed;
            void Th_SetFacesEdges(const CDefRef&, FaceEdgeList,
                                  std::optional<std::vector<GroupRef>>, std::vector<int>) override
            {
            }
            void Th_ReplaceComponentDefinition(const CDefRef& old_cdef, const CDefRef&,
                                               const std::string&) override
            {
                removed->push_back(old_cdef);
            }
        } collect;
        collect.removed = &removed;
        cedit.BuildTransaction(cdef, {})->Apply(collect);
        return removed;
    };
    auto cedit = Edit();
    cedit->RemoveGroupDefinition(placed);
    EXPECT_THAT(removed_definitions(*cedit), ElementsAre(outer, inner));

    // It moves into a new group: the definition of that one isn't in the model yet.
    cedit = Edit();
    cedit->RemoveGroupDefinition(placed);
    cedit->AddGroupDefinition(
        ContentEdit::NewGroupDefinition(FaceEdgeCollection::MakeNewComponentDefinition(
            {}, {ContentEdit::Replacement(*placed)}, false)));
    EXPECT_THAT(removed_definitions(*cedit), IsEmpty());
}

// ── Builders ──

TEST_F(ContentEditTest, MakesFacesWhoseOutlineRunsRoundTheirNormal)
{
    auto face = ContentEdit::TryCreateFaceDefinition(
        Loop(std::vector<Vector3d>{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}), {});
    ASSERT_TRUE(face);
    EXPECT_EQ(face->plane.normal, (Vector3d{0, 0, -1}));
    EXPECT_EQ(face->plane.distance, 0);
    EXPECT_EQ(ContentEdit::SignedArea(*face, face->loop), 1);
    EXPECT_EQ(face->mat1, material);
    EXPECT_FALSE(ContentEdit::TryCreateFaceDefinition(
        Loop(std::vector<Vector3d>{{0, 0, 0}, {1, 1, 1}, {3, 3, 3}}), {}));
}

TEST_F(ContentEditTest, KeepsAllOfAFaceThatIsCopiedMovedMirroredOrTurnedOver)
{
    auto wood = std::make_shared<SourceMaterial>();
    const std::vector<uint16_t> flags{Loop::EDGE_SMOOTH, 0, Loop::EDGE_CURVE | 5 << 8, 0};
    const uint32_t up = Loop::PackNormal({0, -1, 0});
    const std::vector<uint32_t> normals{up, up, 0, up};
    auto face = ContentEdit::NewFaceDefinition(Loop(Square(0, 0).Vertices(), flags, normals), {},
                                               {{0, -1, 0}, 0}, wood);
    face->custom_mesh = std::make_unique<FaceDefinition::CustomMesh>();
    face->custom_mesh->points = {{0, 0, 0}, {0, 0, 1}, {1, 0, 1}};
    face->custom_mesh->triangles = {1, 2, 3};
    const double area = ContentEdit::SignedArea(*face, face->loop);

    const Matrix4x4d turn = Matrix4x4d::GetTranslationRotationMatrix(
        {3, 4, 5}, Quaterniond::AngleAxis(30, Vector3d::one));
    const Matrix4x4d mirror = Matrix4x4d::GetTranslationScalingMatrix(Vector3d::zero, {-1, 1, 1});
    for (auto& transform : {Matrix4x4d::identity, turn, mirror}) {
        FaceRef copy = face;
        ASSERT_TRUE(ContentEdit::TryDuplicateIfNotCollapse(copy, transform));
        EXPECT_EQ(copy->entity_id, ContentEdit::NEWID);
        EXPECT_EQ(copy->mat1, wood);
        EXPECT_TRUE(copy->loop.HasCustomNormals());
        EXPECT_TRUE(copy->custom_mesh);
        EXPECT_NEAR(ContentEdit::SignedArea(*copy, copy->loop), area, 1e-12);
        EXPECT_TRUE(copy->EdgeIsPartOfCurve(
            {transform.MultiplyPoint({1, 0, 1}), transform.MultiplyPoint({1, 0, 0})}));
        EXPECT_GT(Vector3d::Dot(copy->plane.normal, transform.MultiplyVector({0, -1, 0})), 0.99);
    }

    auto reversed = ContentEdit::Reverse(*face);
    EXPECT_EQ(reversed->plane.normal, (Vector3d{0, 1, 0}));
    EXPECT_EQ(reversed->mat2, wood);
    EXPECT_EQ(ContentEdit::SignedArea(*reversed, reversed->loop), area);
    EXPECT_EQ(reversed->loop.CustomNormal(3), (engine::Vector3{0, 1, 0}));
    EXPECT_EQ(reversed->custom_mesh->triangles[0], 3);

    FaceRef flat = face;
    EXPECT_FALSE(ContentEdit::TryDuplicateIfNotCollapse(
        flat, Matrix4x4d::GetTranslationScalingMatrix(Vector3d::zero, {0, 1, 1})));
    EXPECT_EQ(flat, face);
}

TEST_F(ContentEditTest, LaysTexturesAlongAndLetsThemStretchWithTheFace)
{
    auto brick = std::make_shared<SourceMaterial>();
    brick->has_texture = true;
    brick->width_inches = brick->height_inches = 10;
    auto face = ContentEdit::NewFaceDefinition(Square(0, 0), {}, {{0, -1, 0}, 0}, brick);
    ASSERT_TRUE(face->uv1);
    EXPECT_NE(*face->uv2, *face->uv1); // which would be mirrored there
    auto coordinates = [](const FaceDefinition& fdef, const Vector3d& p) {
        auto& uv = *fdef.uv1;
        return uv[0] + float(p.x) * uv[1] + float(p.y) * uv[2] + float(p.z) * uv[3];
    };
    const Vector3d corner{1, 0, 1};
    FaceRef moved = face;
    ContentEdit::TryDuplicateIfNotCollapse(
        moved, Matrix4x4d::GetTranslationMatrix({7, 8, 9})); // the texture stands still
    EXPECT_EQ(*moved->uv1, *face->uv1);
    // A transform that flattens the body keeps the texture of the faces that stay.
    for (double height : {2.0, 0.0}) {
        FaceRef stretched = face;
        const auto stretch =
            Matrix4x4d::GetTranslationScalingMatrix(Vector3d::zero, {2, height, 1});
        ASSERT_TRUE(ContentEdit::TryDuplicateIfNotCollapse(stretched, stretch));
        const auto before = coordinates(*face, corner),
                   after = coordinates(*stretched, stretch.MultiplyPoint(corner));
        EXPECT_NEAR(before.x, after.x, 1e-5) << height;
        EXPECT_NEAR(before.y, after.y, 1e-5) << height;
    }
}

TEST_F(ContentEditTest, LaysTexturesUprightAndInTheirOwnSize)
{
    auto brick = std::make_shared<SourceMaterial>();
    brick->has_texture = true;
    brick->width_inches = 20;
    const std::vector<Vector3d> wall{{0, 0, 0}, {0, 2, 0}, {3, 2, 0}, {3, 0, 0}};
    auto face = ContentEdit::NewFaceDefinition(Loop(wall), {}, {{0, 0, -1}, 0}, brick);
    ASSERT_TRUE(face->uv1);
    const float inches = 39.37008f; // a metre
    EXPECT_EQ(*face->uv1, (FaceUV{{{0, 0, 1}, {inches, 0, 0}, {0, inches, 0}, {}}}));

    // So do those that have the default position, which is an infinite one, when they are turned.
    auto standard = std::make_shared<FaceUV>(*face->uv1);
    (*standard)[0] = engine::Vector3(INFINITY);
    FaceRef turned =
        ContentEdit::NewFaceDefinition(Loop(wall), {}, {{0, 0, -1}, 0}, brick, {}, standard);
    const auto quarter = Matrix4x4d::GetMatrixFrom3x3({0, 0, 1}, {0, 1, 0}, {-1, 0, 0});
    ASSERT_TRUE(ContentEdit::TryDuplicateIfNotCollapse(turned, quarter));
    EXPECT_EQ(*turned->uv1, (FaceUV{{{0, 0, 1}, {}, {0, inches, 0}, {inches, 0, 0}}}));
}

TEST_F(ContentEditTest, PicturesCanBeReadFromBothSides)
{
    const double slanted = std::sqrt(0.5);
    for (const Vector3d& normal : {Vector3d{0, 0, -1},
                                   {0, 0, 1},
                                   {1, 0, 0},
                                   {-1, 0, 0},
                                   {0, slanted, slanted}, // a roof
                                   {0, 1, 0},
                                   {0, -1, 0}}) {
        const auto face = ContentEdit::NewFaceDefinition(Square(0, 0), {}, {normal, 0});
        for (bool on_front : {true, false}) {
            const FaceUV at = *PicturePosition(*face, on_front);
            const Vector3d right(at[1].x, at[2].x, at[3].x), up(at[1].y, at[2].y, at[3].y);
            const Vector3d away = Vector3d::Cross(right, up); // from who looks at that side
            EXPECT_LT(Vector3d::Dot(away, on_front ? normal : -normal), 0) << normal.ToString();
            EXPECT_GE(up.y, 0) << normal.ToString();
        }
    }
}

TEST_F(ContentEditTest, AFaceThatIsTurnedOverKeepsItsPictures)
{
    auto photo = std::make_shared<SourceMaterial>();
    photo->has_texture = true;
    const auto fitted = std::make_shared<FaceUV>(FaceUV{{{3, 4, 1}, {20, 0, 0}, {}, {0, 30, 0}}});
    for (bool says_where : {false, true}) {
        const auto face = ContentEdit::NewFaceDefinition(Square(0, 0), {}, {{0, -1, 0}, 0});
        face->mat1 = face->mat2 = photo; // was a colour
        face->uv1 = says_where ? fitted : nullptr;
        const auto turned = ContentEdit::Reverse(*face);
        for (bool on_front : {true, false})
            EXPECT_EQ(*PicturePosition(*turned, on_front), *PicturePosition(*face, !on_front));
    }
}

TEST_F(ContentEditTest, TakesFittedPicturesAlongWhileBricksStandStill)
{
    auto brick = std::make_shared<SourceMaterial>();
    brick->has_texture = true;
    const auto face = ContentEdit::NewFaceDefinition(Square(1, 1), {}, {{0, -1, 0}, 0}, brick);
    auto with = [&](const FaceUV& uv) {
        const FaceRef other = ContentEdit::Duplicate(*face);
        other->uv1 = std::make_shared<FaceUV>(uv);
        return other;
    };
    auto moved = [](FaceRef fdef, const Matrix4x4d& transform, const NativeFrame& frame = {}) {
        EXPECT_TRUE(ContentEdit::TryDuplicateIfNotCollapse(fdef, transform, frame));
        return fdef;
    };
    const FaceRef turned_over = ContentEdit::Reverse(
        *ContentEdit::NewFaceDefinition(Square(1, 1), {}, {{0, -1, 0}, 0}, {}, brick));
    FaceUV shifted = *face->uv1, fitted = *face->uv1;
    shifted[0].x += 3;
    for (engine::Vector3& vector : fitted)
        vector.x *= 1.5f;
    const Matrix4x4d turn = Matrix4x4d::GetTranslationRotationMatrix(
        {2, 0, 1}, Quaterniond::AngleAxis(30, Vector3d::up));
    const Matrix4x4d place = Matrix4x4d::GetTranslationScalingMatrix({5, 0, 6}, {2, 2, 2}) * turn;
    const NativeFrame opened{place, Matrix4x4d::Inverse(place)};
    const FaceUV in_group = *FaceDefinition::TransformUV(face->uv1, opened.inverse);
    const FaceUV fitted_in_group = *FaceDefinition::TransformUV(with(fitted)->uv1, opened.inverse);
    struct Case {
        const char* what;
        FaceRef face;
        bool goes_along;
        NativeFrame frame = {};
    } cases[] = {{"bricks", face, false},
                 {"bricks on a face that was turned", moved(face, turn), false},
                 {"bricks on a face that was turned over", turned_over, false},
                 {"a shifted picture", with(shifted), true},
                 {"a fitted picture", with(fitted), true},
                 {"bricks of a group", with(in_group), false, opened},
                 {"bricks that were laid while it was open", face, false, opened},
                 {"a fitted picture in a group", with(fitted_in_group), true, opened}};
    const auto way = Matrix4x4d::GetTranslationMatrix({0.3, 0, 0.2});
    for (const Case& c : cases) {
        const FaceUV &before = *c.face->uv1, after = *moved(c.face, way, c.frame)->uv1;
        const engine::Vector3 corner(c.face->loop[0]),
            now(c.goes_along ? way.MultiplyPoint(c.face->loop[0]) : c.face->loop[0]);
        auto at = [](const FaceUV& uv, engine::Vector3 p) {
            return uv[0] + p.x * uv[1] + p.y * uv[2] + p.z * uv[3];
        };
        EXPECT_LT(glm::distance(at(before, corner), at(after, now)), 1e-3) << c.what;
    }
}

TEST_F(ContentEditTest, CopiesAGroupOrReplacesItWithAllItHas)
{
    auto gdef = ContentEdit::NewGroupDefinition(cdef);
    gdef->locked = gdef->no_casts_shadows = true;
    gdef->group_layer = 3;
    gdef->animation = std::make_shared<GroupDefinition::Animation>();
    gdef->dyn_comp_attrs = std::make_shared<DynCompAttrs>(std::vector<std::string>{"name", "door"});
    gdef->original_matrix = Matrix4x4d::GetTranslationMatrix({1, 0, 0});
    const auto step = Matrix4x4d::GetTranslationMatrix({0, 2, 0});
    auto other = ContentEdit::Duplicate(*gdef, step), same = ContentEdit::Replacement(*gdef, step);
    for (auto& copy : {other, same}) {
        EXPECT_EQ(copy->original_matrix, Matrix4x4d::GetTranslationMatrix({1, 2, 0}));
        EXPECT_EQ(copy->group_layer, 3);
        EXPECT_EQ(copy->group_id, ContentEdit::NEWID);
        const bool all = copy == same;
        EXPECT_EQ(copy->locked, all);
        EXPECT_EQ(copy->no_casts_shadows, all);
        EXPECT_EQ(bool(copy->animation), all);
        EXPECT_EQ(bool(copy->dyn_comp_attrs), all);
    }
}

// ── Loops ──

// Corners by number, with "-" behind those whose edge isn't drawn.
TEST(LoopSurgery, KeepsWhichEdgesAreNotDrawn)
{
    auto loop = [](const std::string& text, double z) {
        std::vector<LoopVertex> vertices;
        for (char c : text)
            if (c == '-')
                vertices.back().eh = true;
            else
                vertices.push_back({{double(c - '0'), 0, z}});
        return FaceDefinitionLoop::Build(vertices);
    };
    auto text = [](const Loop& loop) {
        std::string text;
        for (auto& [v, hidden] : FaceDefinitionLoop::GetLoopVertices(loop))
            text += char('0' + int(v.x)) + std::string(hidden ? "-" : "");
        return text;
    };
    const Loop square = loop("01-23-", 0), other = loop("4567", 1);
    const std::vector<Vector3d> eight{{8, 0, 0}}, both{{8, 0, 0}, {9, 0, 0}};
    EXPECT_EQ(text(ContentEdit::Reverse(square)), "32-10-");
    EXPECT_EQ(text(ContentEdit::DupInsertNewVertex(square, 0, eight[0])), "8-01-23-");
    EXPECT_EQ(text(ContentEdit::DupInsertNewVertex(square, 2, eight[0])), "01-8-23-");
    EXPECT_EQ(text(ContentEdit::DupInsertNewVertex(square, 4, eight[0])), "01-23-8-");
    EXPECT_EQ(text(ContentEdit::DupReplaceVertices(square, 3, 2, both)), "1-289");
    EXPECT_EQ(text(ContentEdit::DupReplaceVertices(square, 1, 4, eight)), "1-23-08");
    EXPECT_EQ(text(ContentEdit::DupMergeLoops(square, 0, other, 1, eight, 0)), "01-23-08567458");
    EXPECT_EQ(text(ContentEdit::DupMergeLoops(square, 0, other, 1, {}, 1)), "1-23-06745");
    EXPECT_FALSE(ContentEdit::Duplicate(other).HasCustomEdgeFlags());
    EXPECT_EQ(ContentEdit::Duplicate(square).EdgeFlags(1),
              Loop::EDGE_NOT_DRAWN | Loop::EDGE_SMOOTH);
}
