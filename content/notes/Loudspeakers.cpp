// The loudspeaker beside a label: with waves before it if the label has a voice.

#include "content/OverlayIds.h"
#include "content/vrui/Solids.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Template.h"
#include "notes/T_Loudspeaker.h"
#include "notes/TextNotes.h"

using namespace engine;

namespace {

// Metres in the label's own measure; it stands upright, its mouth to the right.
void AddLoudspeaker(SceneObject& root, int id, bool with_voice)
{
    // Both spheres reach just past the drawing: the cone runs from x = -0.010 to 0.003, and the
    // outer wave, of radius 0.0085 at x = 0.00995, lies about 0.0131 from the origin. If a part
    // moves or grows, this has to follow.
    constexpr float REACH = 0.014f;
    root.Add<O_Pointer>()->overlay_id = id;
    root.layer = TextNotes::TEXT_NOTE_LAYER;
    auto sphere = root.Add<SphereCollider>();
    sphere->trigger = true;
    sphere->radius = REACH;
    root.Add<T_Loudspeaker>();
    auto touch = SceneObject::Create("Touch", root.transform); // for hands with other tools
    touch->Add<SphereCollider>()->radius = REACH;
    touch->Add<LocalToolForLoudspeaker>();

    auto add = [&](const char* name, Ref<Mesh> mesh) {
        auto part = SceneObject::Create(name, root.transform);
        part->Add<MeshHolder>()->mesh = mesh;
        part->Add<MeshRenderer>()->materials = {
            Resource<Material>(with_voice ? "Pointers/Green" : "Pointers/Steel")};
        return part;
    };
    // Solids are turned around Y; -90 degrees about Z lays that axis along +X, so height 0.007 in
    // the outline ends up at x = 0.003.
    const Matrix4x4 mouth_right = Placed({-0.004f, 0, 0}, {0, 0, -90});
    Solids cone;
    // Corners off the axis stand twice. Change both points of a pair together, or a sloping band
    // appears between them.
    cone.AddTurned({{0, -0.006f},
                    {0.004f, -0.006f},
                    {0.004f, -0.006f},
                    {0.004f, 0},
                    {0.004f, 0},
                    {0.009f, 0.007f},
                    {0.009f, 0.007f},
                    {0, 0.007f}},
                   mouth_right, 24);
    add("Loudspeaker", cone.Finish("Loudspeaker"));
    if (!with_voice)
        return;
    // The larger wave also stands further out: 0.0075 for the first, 0.00995 for the second.
    for (float radius : {0.005f, 0.0085f}) {
        Solids wave;
        wave.AddRing(radius, 0.0014f, Placed({0.004f + radius * 0.7f, 0, 0}, {0, 0, -90}));
        add("Wave", wave.Finish("Wave"));
    }
}

} // namespace

// The voiced one takes the id right after OV_LOUDSPEAKER, so that number must not go to another
// overlay.
ENGINE_TEMPLATE("Notes/Loudspeaker",
                [](SceneObject& root) { AddLoudspeaker(root, OV_LOUDSPEAKER, false); })
ENGINE_TEMPLATE("Notes/Loudspeaker with voice",
                [](SceneObject& root) { AddLoudspeaker(root, OV_LOUDSPEAKER + 1, true); })
