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
    const auto& groups = geometry->topggeom->children;
    ASSERT_FALSE(groups.empty());
    int found = 0;
    teleporter.TeleportDown();
    for (int frame = 0; frame < 300; ++frame) {
        if (frame % 10 == 0)
            geometry->bkgnd_thread->RNativeOpenGroup(groups.at(size_t(frame / 10) % groups.size()));
        else if (frame % 10 == 5)
            geometry->bkgnd_thread->RNativeCloseGroup(1);
        // All round, over lawns, streets and houses.
        MoveTo({frame % 40 - 20.0, 1.5, frame % 31 - 15.0});
        manager->objects[1]->transform->SetRotation(
            glm::angleAxis(glm::radians(float(frame * 37 % 360)), Vector3(0, 1, 0)));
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
