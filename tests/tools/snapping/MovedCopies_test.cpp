// Copies in place of what a tool moves. They need a loaded model with its geometry thread.
#include "tools/snapping/SnapTest.h"

using namespace engine;

namespace {

class MovedCopies : public SnapTest {
protected:
    void SetUp() override
    {
        SnapTest::SetUp();
        // The pattern for copies: its holder has no mesh yet, only a material on the renderer
        // beside it.
        source = SceneObject::Create("Copy");
        source->Add<MeshRenderer>()->materials = {
            Material::Create(Resource<Shader>("UnlitTransparent"))};
        look = source->Add<MeshHolder>();
    }
    Ref<SceneObject> Transfer(const ToolBase::Transfer& how)
    {
        return ToolBase::TransferTemporarilyAllContent({Root().geometry->topggeom}, look, how);
    }
    int Hidden()
    {
        int hidden = 0;
        // Held during the whole loop, because the flags belong to geometry that a background
        // thread also works on.
        auto access = Root().geometry->WaitReadAccess();
        // Entries of the list may be null and count as not hidden.
        for (const auto& one : *Root().geometry->topggeom->RenderedGeometries())
            hidden += one && one->hidden_flag != 0;
        return hidden;
    }

    // Compares only the extents, to within a millimetre. A mesh of the right size in the wrong
    // place would pass.
    bool LooksAsLargeAsTheModel(Ref<MeshHolder> holder)
    {
        const Geometry& geometry = *Root().geometry;
        const Vector3 size = Root()
                                 .geometry->WaitReadAccess()
                                 ->ComputeBounds(*geometry.topggeom->gdef->cdef)
                                 .extents;
        return glm::distance(holder->mesh->bounds.extents, size) < 0.001f;
    }

    Ref<SceneObject> source;
    Ref<MeshHolder> look;
};

TEST_F(MovedCopies, ShowWhatIsHiddenUntilTheUseEnds)
{
    Load(peers::MakeBox());
    const Ref<SceneObject> copy = Transfer({});
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->name, "Shadow");
    // The originals are hidden as soon as the transfer returns, while the copy's mesh may come
    // some frames later. At least six, one for each face of the box.
    EXPECT_GE(Hidden(), 6);
    EXPECT_TRUE(FramesUntil([&] { return bool(copy->Get<MeshHolder>()->mesh); }));
    EXPECT_TRUE(LooksAsLargeAsTheModel(copy->Get<MeshHolder>()));
    ToolBase::ShowAllGeometry();
    EXPECT_EQ(Hidden(), 0);
}

TEST_F(MovedCopies, TooMuchIsLeftAloneOrShownAsItsBox)
{
    Load(peers::MakeBox());
    ToolBase::Transfer how;
    // Less than the box needs, so the transfer gives no copy. It must then hide nothing either, or
    // the box would vanish with nothing in its place.
    how.total_size_limit = 3;
    EXPECT_FALSE(Transfer(how));
    EXPECT_EQ(Hidden(), 0);
    // The limit of 3 still holds in how, so this is the same refusal, but now with a cube to show
    // and an order to hide the originals anyway.
    how.force_hide = true;
    how.use_cube_if_too_complex = Root().geometry->topggeom;
    const Ref<SceneObject> cube = Transfer(how);
    ASSERT_TRUE(cube);
    EXPECT_GE(Hidden(), 6);
    EXPECT_TRUE(LooksAsLargeAsTheModel(cube->Below<MeshHolder>().at(0)));
    ToolBase::ShowAllGeometry();
}

TEST_F(MovedCopies, EndTheirMeshWithThemselvesAndNotWithWhatIsMadeFromThem)
{
    Load(peers::MakeBox());
    const Ref<SceneObject> copy = Transfer({});
    ASSERT_TRUE(FramesUntil([&] { return bool(copy->Get<MeshHolder>()->mesh); }));
    const Ref<Mesh> mesh = copy->Get<MeshHolder>()->mesh;
    const Ref<SceneObject> ghost = Instantiate(copy);
    // The ghost shares the mesh and does not get one of its own, so its end must not take the mesh
    // away from the copy.
    EXPECT_EQ(ghost->Get<MeshHolder>()->mesh, mesh);
    DestroyNow(ghost);
    // A few frames pass so that an end that comes late would show as well.
    Frames(2);
    EXPECT_TRUE(mesh);
    DestroyNow(copy);
    Frames(2);
    // The reference turns false once the mesh itself is destroyed, although this variable still
    // refers to it.
    EXPECT_FALSE(mesh);
    ToolBase::ShowAllGeometry();
}

TEST_F(MovedCopies, DoNotHoldUpANewModel)
{
    Load(peers::MakeBox());
    // Nobody calls ShowAllGeometry here, so the box is still hidden and its copy in use when the
    // next model comes.
    Transfer({});
    Load(peers::MakeSquare()); // in the same frame
    EXPECT_EQ(Hidden(), 0);
}

} // namespace
