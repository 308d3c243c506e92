// The templates behind all that tools draw. Pointers keep their size in the world; their lengths
// are metres.

#include "content/OverlayIds.h"
#include "content/tools/overlays/Assets.h"
#include "content/vrui/Solids.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/ui/Canvas.h"
#include "tools/overlays/O_Geometry.h"

using namespace engine;

namespace {

// Hangs one drawn piece under the parent. The size acts along the mesh's own axes, before the
// angles (in degrees) turn it: a rod is made long by its Y even when it ends up lying along Z. The
// shape is returned for callers that adjust it further, as Lock does.
Ref<SceneObject> AddShape(const Ref<Transform>& parent, const char* name, Ref<Mesh> mesh,
                          const char* material, Vector3 at = Vector3(0), Vector3 size = Vector3(1),
                          Vector3 angles = Vector3(0))
{
    auto shape = SceneObject::Create(name, parent);
    shape->transform->SetLocalPosition(at);
    shape->transform->SetLocalRotation(Euler(angles));
    shape->transform->SetLocalScale(size);
    shape->Add<MeshHolder>()->mesh = mesh;
    shape->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
    return shape;
}

// Since the height is 2, a Y scale is half the length: 0.012 gives a rod of 24 mm, while an X and
// Z scale of 0.0012 gives a thickness of 1.2 mm.
Ref<Mesh> Rod() // diameter 1, height 2 along Y
{
    static Ref<Mesh> kept;
    // Built at the first call and then shared by every user, so nobody may change this mesh; sizes
    // belong in the transform.
    if (!kept) {
        Solids solids;
        // The points on the rim stand twice, once for the flat end and once for the side, so that
        // the two surfaces don't share points at the sharp edge.
        solids.AddTurned({{0, -1}, {0.5f, -1}, {0.5f, -1}, {0.5f, 1}, {0.5f, 1}, {0, 1}},
                         Matrix4x4(1), 16);
        kept = solids.Finish("Rod");
    }
    return kept;
}
// Unlike Rod, makes a new mesh at each call: scaling one shared ring would change its thickness
// along with its radius.
Ref<Mesh> Ring(float radius, float thickness) // lies flat, round Y
{
    Solids solids;
    solids.AddRing(radius, thickness, Matrix4x4(1));
    return solids.Finish("Ring");
}

// Puts the overlay component on the root and gives it the id it is known by. T must have an
// overlay_id. The typed reference lets the caller fill further fields, as Text Hint does.
template <class T>
Ref<T> Mark(SceneObject& root, int id)
{
    auto overlay = root.Add<T>();
    overlay->overlay_id = id;
    return overlay;
}

void Ball(SceneObject& root, const char* material, float diameter)
{
    AddShape(root.transform, "Ball", Resource<Mesh>("Sphere"), material, Vector3(0),
             Vector3(diameter));
}
void Cross(SceneObject& root, const char* material)
{
    // One rod lies along each axis: unturned along Y, turned by 90 degrees round X along Z, and
    // turned round Z along X. All cross in the origin, so the marked point is the centre.
    for (Vector3 angles : {Vector3(0), Vector3(90, 0, 0), Vector3(0, 0, 90)})
        AddShape(root.transform, "Arm", Rod(), material, Vector3(0), {0.0012f, 0.012f, 0.0012f},
                 angles);
}
// The shackle of an open lock stands up and to the side.
void Lock(SceneObject& root, const char* material, bool open)
{
    // The body reaches from 0.0125 to 0.0275 above the origin, so the lock floats over the point
    // that it marks instead of covering it.
    AddShape(root.transform, "Body", Resource<Mesh>("Cube"), material, {0, 0.02f, 0},
             {0.02f, 0.015f, 0.006f});
    // The ring is made flat and stood up by the 90 degrees round X. Its own Z then points up or
    // down, which is why the stretch of 1.25 on Z makes the shackle taller. When closed, its
    // centre at 0.028 is just above the body's top at 0.0275, so the lower half disappears inside
    // the body.
    auto shackle = AddShape(root.transform, "Shackle", Ring(0.0065f, 0.0022f), "Pointers/Steel",
                            open ? Vector3(0.013f, 0.034f, 0) : Vector3(0, 0.028f, 0),
                            {1, 1, 1.25f}, {90, 0, 0});
    // Replaces the rotation from AddShape. The right factor acts first: it tilts the ring by 35
    // degrees within its own plane, and then the ring is stood up. The tilt can be seen because
    // the stretch has made the ring an oval.
    if (open)
        shackle->transform->SetLocalRotation(Euler({90, 0, 0}) * Euler({0, -35, 0}));
}

// One for each kind of snapped point; along +Z, or with +Z as the normal.
void SnapIcon(SceneObject& root, int kind, const char* material)
{
    // Every piece sits at the origin, which is the snapped point itself; the icon is placed by
    // moving its root.
    auto add = [&](const char* name, Ref<Mesh> mesh, Vector3 size, Vector3 angles = Vector3(0)) {
        AddShape(root.transform, name, mesh, material, Vector3(0), size, angles);
    };
    auto cube = Resource<Mesh>("Cube"), ball = Resource<Mesh>("Sphere");
    // The number is the one that SNAP_ICON adds to the overlay id and puts into the template's
    // name, so the cases can't be reordered without changing what an icon stands for.
    switch (kind) {
    case 0: // a free point
        add("Point", ball, Vector3(0.005f));
        break;
    case 1: // a corner
        add("Point", ball, Vector3(0.011f));
        break;
    case 2: // on an edge
        // A rod stands along Y; 90 degrees round X lay it along Z, the direction of the edge. It
        // is 22 mm long.
        add("Bar", Rod(), {0.005f, 0.011f, 0.005f}, {90, 0, 0});
        break;
    case 3: // its middle
        add("Bar", Rod(), {0.004f, 0.014f, 0.004f}, {90, 0, 0});
        // Wider than the bar, 10 mm against 4, or it would vanish inside it.
        add("Middle", ball, Vector3(0.01f));
        break;
    case 4: // on a face
        // Thin along Z, because Z is the face's normal here: the plate lies in the face.
        add("Plate", cube, {0.016f, 0.016f, 0.0015f});
        break;
    case 5: // its centre
        // The ring is made round Y, so it too is turned to have Z as its normal.
        add("Plate", Ring(0.008f, 0.0018f), Vector3(1), {90, 0, 0});
        add("Middle", ball, Vector3(0.006f));
        break;
    // Number 6 comes here, and so would any higher one. The two rods make an X across Z.
    default: // where two things meet
        for (float turn : {45.0f, -45.0f})
            add("Arm", Rod(), {0.0032f, 0.011f, 0.0032f}, {0, 0, turn});
        break;
    }
}

} // namespace

// The body comes last and as __VA_ARGS__, because its commas would otherwise split it into several
// arguments; that lets Cannot Use pass a whole block. The lambda captures nothing, so a body can
// use root and names of file scope, but no local variables.
#define POINTER(path, id, ...)                                                                     \
    ENGINE_TEMPLATE(path, [](SceneObject& root) {                                                  \
        Mark<O_Pointer>(root, id);                                                                 \
        __VA_ARGS__;                                                                               \
    })

// What is filled when it is drawn

ENGINE_TEMPLATE("Overlays/Mesh", [](SceneObject& root) {
    // The holder and the renderer are left empty: mesh and materials have to be supplied before
    // anything shows.
    Mark<O_Mesh>(root, OV_EMPTY_MESH);
    root.Add<MeshHolder>();
    root.Add<MeshRenderer>();
})
ENGINE_TEMPLATE("Overlays/Geometry", [](SceneObject& root) {
    Mark<O_Geometry>(root, OV_GEOMETRY);
    root.Add<MeshHolder>();
    root.Add<MeshRenderer>();
})
ENGINE_TEMPLATE("Overlays/Edges", [](SceneObject& root) { Mark<O_InstancedEdges>(root, OV_EDGES); })
ENGINE_TEMPLATE("Overlays/Thick Edges",
                [](SceneObject& root) { Mark<O_InstancedThickEdges>(root, OV_THICK_EDGES); })
ENGINE_TEMPLATE("Overlays/Cylinders",
                [](SceneObject& root) { Mark<O_InstancedCylinders>(root, OV_CYLINDERS); })
ENGINE_TEMPLATE("Overlays/Faces", [](SceneObject& root) { Mark<O_InstancedFaces>(root, OV_FACES); })
ENGINE_TEMPLATE("Overlays/Selected Faces",
                [](SceneObject& root) { Mark<O_InstancedSelFaces>(root, OV_SELECTED_FACES); })
ENGINE_TEMPLATE("Overlays/Cylinder", [](SceneObject& root) {
    Mark<O_Cylinder>(root, OV_CYLINDER);
    // Shares the rod of height 2, so a cylinder of length 0.3 needs a Y scale of 0.15.
    root.Add<MeshHolder>()->mesh = Rod();
    root.Add<MeshRenderer>()->materials = {Resource<Material>("Overlays/Solid")};
})
ENGINE_TEMPLATE("Overlays/Snap Distance", [](SceneObject& root) {
    Mark<O_SnapDistance>(root, OV_SNAP_DISTANCE);
    root.Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
    root.Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Bubble")};
})
ENGINE_TEMPLATE("Overlays/Text Hint", [](SceneObject& root) {
    // Turns canvas units into metres: the letter size of 34 gives about 24 mm, and the canvas of
    // 1000 by 60 units measures 0.7 by 0.042 m.
    constexpr float LETTER_UNIT = 0.0007f; // metres
    constexpr float ABOVE_LINE = 27;       // a length doesn't lie on what it measures
    auto hint = Mark<O_TextHint>(root, OV_TEXT_HINT);
    hint->colors = {{0.1f, 0.35f, 0.9f, 1}, // a hand is at it
                    {0, 0, 0, 1},
                    {0.05f, 0.45f, 0.1f, 1},
                    {0.5f, 0, 0.5f, 1},
                    {0.3f, 0.3f, 0.3f, 1}};
    auto canvas = RectTransform::Create("Text", root.transform);
    canvas->Add<Canvas>();
    canvas->transform->SetLocalScale(Vector3(LETTER_UNIT));
    canvas->transform.As<RectTransform>()->SetOffsets({-500, -30}, {500, 30});
    // Two lines with the same place and style, one seen through things and one not. The loop goes
    // over pointers to the fields so that it can store each new Text in the hint.
    for (Ref<Text>* text : {&hint->ui_seethrough_text, &hint->ui_text}) {
        auto line = RectTransform::Create("Line", canvas->transform);
        auto place = line->transform.As<RectTransform>();
        // Stretched over the whole canvas; with equal offsets at both corners the line moves up by
        // 27 units, about 19 mm, and keeps its size.
        place->SetAnchors({0, 0}, {1, 1});
        place->SetOffsets({0, ABOVE_LINE}, {0, ABOVE_LINE});
        *text = line->Add<Text>();
        (*text)->style = {34, Align::MiddleCenter, false, false, false, false};
        (*text)->raycast_target = false;
    }
    // Given to this line alone. The other keeps its usual material, so the two can look different
    // where something stands in front.
    hint->ui_seethrough_text->material = Resource<Material>("Overlays/Text through all");
})
ENGINE_MATERIAL("Overlays/Text through all", "CanvasTextThrough", [](Material&) {})

// Markers

#define SPHERE(path, id, material, diameter)                                                       \
    ENGINE_TEMPLATE(path, [](SceneObject& root) {                                                  \
        Mark<O_PointerWithMat>(root, id);                                                          \
        Ball(root, material, diameter);                                                            \
    })
SPHERE("Overlays/Small Sphere", OV_SMALL_SPHERE, "Overlays/Lit", 0.012f)
SPHERE("Overlays/Very Small Sphere", OV_VERY_SMALL_SPHERE, "Overlays/Lit", 0.007f)
POINTER("Overlays/Tiny Sphere", OV_TINY_SPHERE, Ball(root, "Pointers/Steel", 0.005f))
POINTER("Overlays/Input Point", OV_INPUT_POINT, Ball(root, "Pointers/Violet", 0.009f))
POINTER("Overlays/Guide Point", OV_TAPE_MEASURE_POINT, Ball(root, "Pointers/Yellow", 0.012f))
POINTER("Overlays/Cross", OV_CROSS, Cross(root, "Pointers/Black"))
POINTER("Overlays/Cross Transparent", OV_CROSS_TRANSPARENT, Cross(root, "Pointers/Faint"))
POINTER("Overlays/Cannot Use", OV_CANNOT_USE, {
    AddShape(root.transform, "Ring", Ring(0.018f, 0.005f), "Pointers/Signal", {0, 0.03f, 0},
             Vector3(1), {90, 0, 0});
    AddShape(root.transform, "Bar", Rod(), "Pointers/Signal", {0, 0.03f, 0},
             {0.005f, 0.017f, 0.005f}, {0, 0, 45});
})
POINTER("Overlays/Lock", OV_LOCK, Lock(root, "Pointers/Orange", false))
POINTER("Overlays/Lock Open", OV_LOCK_UNLOCKED, Lock(root, "Pointers/Orange", true))
POINTER("Overlays/Red Lock", OV_LOCK_RED, Lock(root, "Pointers/Signal", false))
POINTER("Overlays/Red Lock Open", OV_LOCK_RED_UNLOCKED, Lock(root, "Pointers/Signal", true))

#define SNAP_ICON(number)                                                                          \
    POINTER("Overlays/Snap " #number, OV_SNAP_ICON + number,                                       \
            SnapIcon(root, number, "Pointers/Green"))                                              \
    POINTER("Overlays/Snap In Group " #number, OV_SNAP_ICON_IN_GROUP + number,                     \
            SnapIcon(root, number, "Pointers/Orange"))
SNAP_ICON(0)
SNAP_ICON(1)
SNAP_ICON(2)
SNAP_ICON(3)
SNAP_ICON(4)
SNAP_ICON(5)
SNAP_ICON(6)

void FillSelectionAssets(SelectionAssets& s)
{
    // Takes the type to load from the field itself, so a field and its template can't be paired
    // with the wrong type by hand. The field may still be null: decltype looks at the type of
    // *field without evaluating it. Names are given without their "Overlays/".
    auto overlay = [](auto& field, const char* name) {
        field =
            Resource<std::remove_reference_t<decltype(*field)>>(std::string("Overlays/") + name);
    };
    overlay(s.emptyMeshPrefab, "Mesh");
    overlay(s.instancedEdgesPrefab, "Edges");
    overlay(s.instancedThickEdgesPrefab, "Thick Edges");
    overlay(s.instancedCylindersPrefab, "Cylinders");
    overlay(s.instancedFacesPrefab, "Faces");
    overlay(s.instancedSelFacesPrefab, "Selected Faces");
    overlay(s.cylinderPrefab, "Cylinder");
    overlay(s.snapDistancePrefab, "Snap Distance");
    overlay(s.textHintPrefab, "Text Hint");
    overlay(s.smallSpherePrefab, "Small Sphere");
    overlay(s.verySmallSpherePrefab, "Very Small Sphere");
    overlay(s.tinySpherePrefab, "Tiny Sphere");
    overlay(s.inputPointPrefab, "Input Point");
    overlay(s.inputPointFromTapeMeasurePrefab, "Guide Point");
    overlay(s.crossPointerPrefab, "Cross");
    overlay(s.crossTransparentPointerPrefab, "Cross Transparent");
    overlay(s.cantUseToolPrefab, "Cannot Use");
    overlay(s.lockPrefab, "Lock");
    overlay(s.lockUnlockedPrefab, "Lock Open");
    overlay(s.lockRedPrefab, "Red Lock");
    overlay(s.lockRedUnlockedPrefab, "Red Lock Open");
    // The place in the list is the ruler's variant, 0 with a scale and 1 a bare circle, as in
    // Frames.cpp. These lists are appended to and not cleared, so fill an asset once.
    for (const char* ruler : {"Ruler With Scale", "Ruler Circle"})
        overlay(s.rulerPrefabs.emplace_back(), ruler);
    // The index in both lists is the kind that SnapIcon draws. A new kind needs a SNAP_ICON line
    // as well as its number here, in the same place.
    for (const char* number : {"0", "1", "2", "3", "4", "5", "6"}) {
        // The joined string is a temporary that lives until the end of the statement, long enough
        // for overlay to copy the characters into its own path.
        overlay(s.snatchIconPrefabs.emplace_back(), (std::string("Snap ") + number).c_str());
        overlay(s.snatchIconGroupPrefabs.emplace_back(),
                (std::string("Snap In Group ") + number).c_str());
    }

    // Takes the full path, unlike overlay above, because one of the materials lies outside
    // "Overlays/".
    auto material = [](const char* name) { return Resource<Material>(name); };
    SelectionAssets::Looks& looks = s.looks;
    // Looks set in one chain hold the same material, so a change made to one at run time shows in
    // the other. Where they have to differ, give them separate materials.
    looks.defaultMaterial = looks.unlitMaterial = material("Overlays/Solid");
    looks.defaultTransparentMaterial = looks.toolTransferTempMaterial =
        material("Overlays/See-through");
    looks.selectedTintMaterial = looks.groupFlashMaterial = material("Overlays/Tint");
    looks.selectedOutlineMaterial = material("PelmoraUI/Silhouette Material");
    looks.selectedFaceMaterial = looks.selectedFaceRemoteMaterial =
        material("Overlays/Selected face");
    looks.selectedEdgeMaterial = material("Overlays/Selected edge");
    looks.groupBoundingBoxMaterial = material("Overlays/Group box");
    looks.hiddenEdgeMaterial = material("Overlays/Hidden edge");
    looks.thickDashedLineMaterial = material("Overlays/Thick dashes");
    looks.replayMaterial = material("Overlays/Lit");
    looks.noteMaterial = material("Overlays/Stroke");
    // The same shader that the tools dialog names in removeMaterialsWithShader, so a change of the
    // silhouette's shader concerns both.
    looks.silhouetteShader = Resource<Shader>("Silhouette");
    // Lines before faces, first the plain pair and then the removed pair; keep this order, since
    // the entries have no names.
    looks.blinkMaterials = {material("Overlays/Blink lines"), material("Overlays/Blink faces"),
                            material("Overlays/Blink removed lines"),
                            material("Overlays/Blink removed faces")};
}
