// For the thread checker as well: a hand aims in each frame while the model changes under it.

#include "navigation/NavigationTest.h"
#include "render/TableauChanger.h"

using namespace engine;

TEST_F(NavigationTest, AHandAimsWhileGroupsOpenAndClose) // which moves the corners of their faces
{
    Load(peers::MakeTown());
    TableauChanger::UpdateTableau(TableauChanger::Outside);
    PlaceModel(1);                     // the room has made it small
    Camera::Main()->SetEnabled(false); // pictures aren't asked for, and would take minutes
    Teleporter& teleporter = *SceneLoader::Get<Teleporter>();
    const auto geometry = Root().geometry;
    struct Inner { // with faces of its own, whose corners move
        std::shared_ptr<GroupGeometry> outer, group;
        Vector3 corner;
    };
    std::vector<Inner> groups;
    {
        auto access = geometry->WaitReadAccess();
        for (const auto& outer : geometry->topggeom->children)
            for (const auto& group : outer->children)
                if (const auto& faces = *group->RenderedGeometries(); !faces.empty())
                    groups.push_back(
                        {outer, group, Vector3(faces.front()->EnumVertices().front())});
    }
    ASSERT_GT(groups.size(), 10u);
    int found = 0;
    teleporter.TeleportDown();
    for (int frame = 0; frame < 300; ++frame) {
        const auto& [outer, group, corner] = groups[size_t(frame / 10) % groups.size()];
        if (frame % 10 == 0) {
            geometry->bkgnd_thread->RNativeOpenGroup(outer);
            geometry->bkgnd_thread->RNativeOpenGroup(group);
        } else if (frame % 10 == 5) {
            geometry->bkgnd_thread->RNativeCloseGroup(2);
        }
        // Level at that group, from all sides.
        const Quaternion towards = Euler({0, float(frame * 37 % 360), 0});
        const Vector3 from = corner - towards * Vector3(0, 0, 3);
        MoveTo({from.x, 1.5, from.z});
        manager->objects[1]->transform->SetRotation(towards * Euler({40, 0, 0}));
        Teleporter::TeleportAnim components{.check_anim_ggeom = frame % 2 == 0};
        teleporter.TeleportDrag(Hand(), components);
        found += teleporter.GetDestinationPosRot().has_value();
        Frames(1);
        if (frame % 10 == 8) // the next search finds the model at rest
            ASSERT_TRUE(inner::WaitUntilIdle(60));
    }
    teleporter.CancelArc();
    EXPECT_EQ(Root().transform->LocalScale().y, 1);
    EXPECT_GT(found, 0);
}
