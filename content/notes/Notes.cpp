// The pen in its colours, the eraser, and the pen for straight lines. Strokes have their look in
// content/tools/overlays.

#include "content/OverlayIds.h"
#include "content/tools/drawing/Pointers.h"
#include "content/tools/framework/Toolbox.h"
#include "notes/NoteLines.h"
#include "notes/T_Note.h"

using namespace engine;
using namespace pointers;

namespace {

const Vector3 TOWARDS_HAND{-15, 0, 0}; // from Y to up and back

// Metres, as (radius, height) from the tip. The first part is drawn darker.
using Outline = std::vector<Vector2>;
const Outline TIP{{0, 0}, {0.0035f, 0.01f}};
const Outline BODY{{0.0035f, 0.01f}, {0.0055f, 0.014f}, {0.0055f, 0.014f},
                   {0.0055f, 0.05f}, {0.0055f, 0.05f},  {0, 0.05f}};

void AddPen(SceneObject& root)
{
    AddTurned(root, "Tip", TIP, "Pointers/Orange", TOWARDS_HAND);
    AddTurned(root, "Pen", BODY, "Pointers/Orange", TOWARDS_HAND);
}
void AddRuler(SceneObject& root) // beside the pen
{
    auto ruler = SceneObject::Create("Ruler", root.transform);
    ruler->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
    ruler->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Orange")};
    ruler->transform->SetLocalPosition({0, -0.002f, 0});
    ruler->transform->SetLocalScale({0.05f, 0.0015f, 0.009f});
}
void AddRubber(SceneObject& root)
{
    auto rubber = SceneObject::Create("Rubber", root.transform);
    rubber->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
    rubber->Add<MeshRenderer>()->materials = {Resource<Material>("Drawing/Rubber")};
    rubber->transform->SetLocalRotation(Euler({0, 0, -35}));
    rubber->transform->SetLocalScale({0.011f, 0.024f, 0.009f});
}

// Eight that differ at a glance, before white walls and dark ones; the eraser at the bottom.
const std::vector<Color> PALETTE{{0, 0, 0, 0},
                                 {1, 0, 0, 1},
                                 {1, 0.5f, 0, 1},
                                 {1, 0.9f, 0, 1},
                                 {0.05f, 0.7f, 0.15f, 1},
                                 {0, 0.65f, 1, 1},
                                 {0.15f, 0.15f, 0.85f, 1},
                                 {0.75f, 0.1f, 0.8f, 1}};

} // namespace

POINTER("Tools/Note Pointer", OV_NOTE_TOOL, AddPen(root))
POINTER("Tools/Note Pointer Straight", OV_NOTE_STRAIGHT, AddPen(root); AddRuler(root))
POINTER("Tools/Note Eraser", OV_NOTE_ERASER, AddRubber(root))

static const bool NOTE = AddTool("Note", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Note Pointer");
    auto tool = icon.object->Add<T_Note>();
    tool->allColors = PALETTE;
    tool->baseMat = Resource<Material>("Overlays/Lit");
    tool->eraseNotePointer = Resource<O_Pointer>("Tools/Note Eraser");
    tool->straightLinePointer = Resource<O_Pointer>("Tools/Note Pointer Straight");
});

ENGINE_TEMPLATE("Notes/NoteLines", [](SceneObject& root) { root.Add<NoteLines>(); })
ENGINE_FOLDER("notes", {"Notes/NoteLines", "Model_TextNotes"})
