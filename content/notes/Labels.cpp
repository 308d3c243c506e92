// Text labels with their leaders, the text tool, and the dialog in which one types.

#include "content/OverlayIds.h"
#include "content/tools/drawing/Pointers.h"
#include "content/tools/framework/Toolbox.h"
#include "content/vrui/Parts.h"
#include "notes/T_Text.h"
#include "notes/TextNoteEdit.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;
using namespace pointers;
using namespace parts;

// ── In the model ──

ENGINE_MATERIAL("Notes/Letters", "LabelText", [](Material&) {})
ENGINE_MATERIAL("Notes/Pale letters", "LabelText",
                [](Material& m) { m.Set("_EdgeColor", Color{1, 1, 1, 0}); })
ENGINE_MATERIAL("Notes/Leader", "LabelLeader", [](Material&) {})
ENGINE_MATERIAL("Notes/Pale leader", "OverlayThickEdge",
                [](Material& m) { m.Set("_Pixels", Vector4(1, 0, 0, 0)); })

ENGINE_TEMPLATE("Notes/Label", [](SceneObject& root) {
    // Reach of the two spheres that let a hand find the ends of a label.
    constexpr float REACH = 0.01f; // metres
    // The text is scaled by 0.01, so those 9 units are 0.09 in the axes of the label.
    constexpr int LINE = 77;       // a line is 9 units of its parent high
    root.layer = TextNotes::TEXT_NOTE_LAYER;
    // Two colliders of one kind on one object can be told apart only by their order, so keep it.
    for (int end = 0; end < 2; ++end) { // the text's foot, the leader's end
        auto sphere = root.Add<SphereCollider>();
        sphere->trigger = true;
        sphere->radius = REACH;
    }
    auto text = SceneObject::Create("Text", root.transform);
    // A child doesn't take over the layer of its parent. The text has a collider and needs it too;
    // the letters have none.
    text->layer = TextNotes::TEXT_NOTE_LAYER;
    text->transform->SetLocalScale(Vector3(0.01f));
    text->Add<BoxCollider>()->trigger = true;
    auto letters = SceneObject::Create("Letters", text->transform);
    letters->transform->SetLocalScale(Vector3(0.1f));
    auto mesh = letters->Add<TextMesh>();
    // Whatever the person types is shown as it is: tags aren't read as formatting, and lines break
    // only where the text has a break.
    mesh->style = {.size = LINE, .align = Align::UpperLeft, .rich = false, .wrap = false};
    mesh->color = {0, 0, 0, 1};
    letters->Add<MeshRenderer>()->materials = {Resource<Material>("Notes/Letters")};
    text->Add<TextNoteDisplay>()->mesh = mesh;
})

ENGINE_TEMPLATE("Notes/Dot", [](SceneObject& root) {
    root.Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
    root.Add<MeshRenderer>()->materials = {Resource<Material>("Overlays/Solid")};
})

ENGINE_TEMPLATE("Model_TextNotes", [](SceneObject& root) {
    const char* materials[] = {"Notes/Leader", "Notes/Pale leader", "Overlays/Selected edge",
                               "Overlays/Selected edge"};
    // The index picks the material and is added to the overlay id, so the four ids from
    // OV_LABEL_EDGES on belong to these edges. The last two look the same but stay separate
    // overlays.
    for (int highlighted = 0; highlighted < 4; ++highlighted) {
        auto edges = root.Add<O_InstancedThickEdges>();
        edges->overlay_id = OV_LABEL_EDGES + highlighted;
        edges->material = Resource<Material>(materials[highlighted]);
    }
    auto notes = root.Add<TextNotes>();
    notes->textNotePrefab = Resource<SceneObject>("Notes/Label");
    // Asks for the renderer in the template, not for its object.
    notes->dotPrefab = Resource<MeshRenderer>("Notes/Dot");
    notes->fontMat = Resource<Material>("Notes/Letters");
    notes->grayedFontMat = Resource<Material>("Notes/Pale letters");
    notes->loudspeakerInactive = Resource<O_Pointer>("Notes/Loudspeaker");
    notes->loudspeakerOnText = Resource<O_Pointer>("Notes/Loudspeaker with voice");
    notes->loudspeakerHighlightMat = Resource<Material>("Pointers/Orange");
})

// ── The tool ──

namespace {

// A capital A beside the point; with it a pen or an arrow for what the hand will do.
const std::vector<Wire> LETTER{{{-0.009f, -0.011f}, {0, 0.011f}, {0.009f, -0.011f}},
                               {{-0.0055f, -0.003f}, {0.0055f, -0.003f}}};
// Takes the first sign by value and adds to that copy, so that LETTER stays a bare A for the next
// pointer.
std::vector<Wire> With(std::vector<Wire> sign, const std::vector<Wire>& more)
{
    sign.insert(sign.end(), more.begin(), more.end());
    return sign;
}
const std::vector<Wire> PEN{{{0.01f, -0.012f}, {0.02f, 0.006f}},
                            {{0.01f, -0.012f}, {0.0135f, -0.011f}}};
const std::vector<Wire> ARROWS{{{-0.018f, -0.017f}, {0.018f, -0.017f}},
                               {{-0.013f, -0.021f}, {-0.018f, -0.017f}, {-0.013f, -0.013f}},
                               {{0.013f, -0.021f}, {0.018f, -0.017f}, {0.013f, -0.013f}}};

} // namespace

// The three pointers share the A; the colour and the added wires show whether the hand will place,
// edit or move a label.
POINTER("Tools/Text Pointer", OV_TEXT_TOOL, AddSign(root, LETTER, "Pointers/Orange"))
POINTER("Tools/Text Pointer Edit", OV_TEXT_EDIT, AddSign(root, With(LETTER, PEN), "Pointers/Green"))
POINTER("Tools/Text Pointer Move", OV_TEXT_MOVE,
        AddSign(root, With(LETTER, ARROWS), "Pointers/Green"))

static const bool TEXT_TOOL = AddTool("Text", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Text Pointer");
    auto tool = icon.object->Add<T_Text>();
    // Adding a label is what the tool begins with, so it uses the same pointer as the icon.
    tool->textToolAddPointer = icon.toolPrefab;
    tool->textToolEditPointer = Resource<O_Pointer>("Tools/Text Pointer Edit");
    tool->textToolMovePointer = Resource<O_Pointer>("Tools/Text Pointer Move");
    tool->lineNewMat = Resource<Material>("Pointers/Black");
});

// ── The dialog ──

ENGINE_TEMPLATE("Dialogs/TextNoteEdit", [](SceneObject& root) {
    // BELOW is the height of all that lies under the field, from the bottom up: margin, keys, gap,
    // buttons, gap.
    constexpr float BUTTON = 250, BELOW = MARGIN + KEYBOARD.y + GAP + BUTTON_HEIGHT + GAP;
    constexpr float PADDING = 24; // of the field, above and below its text
    // AROUND is the height of the dialog without its text. Whatever is added above or below the
    // field must be counted here, or the text no longer fits its field.
    constexpr float AROUND = TITLE_HEIGHT + GAP + BELOW + PADDING, TWO_LINES = 120;
    constexpr int LETTERS = 46; // as on the keys
    // Opens with room for two lines, the same height that the minimum size and the margins below
    // add up to, so the dialog doesn't jump when it is first laid out.
    auto panel = BeginDialog(root, {KEYBOARD.x + 2 * MARGIN, AROUND + TWO_LINES},
                             {.modal = true, .hides_overlays = false});
    AddTitleBar(panel, "Text");
    auto field = AddInputField(panel, "Input", "", true);
    // The field is tied to all four edges and so grows with the panel. At the start it is
    // TWO_LINES + PADDING = 144 units high.
    Fill(field->transform.As<RectTransform>(), MARGIN, BELOW, MARGIN, TITLE_HEIGHT + GAP);
    field->label->style.size = LETTERS;
    // The field is selected from the start, so that one can type at once.
    panel->object->Get<PopupDialogCanvas>()->initialSelection = field;
    // Measures the label of the field, and adds AROUND to its height for the panel. As TWO_LINES
    // is the minimum, an empty text doesn't make the dialog shrink.
    auto size = panel->object->Add<TextNoteEditText>();
    size->text = field->label;
    size->minimumSize = {0, TWO_LINES};
    size->margins = {0, AROUND};

    // Has to exist before the buttons, as their clicks are bound to it.
    auto dialog = root.Add<TextNoteEdit>();
    dialog->inputField = field;
    dialog->articulation = panel;
    // The left inset leaves just the room for both buttons: the panel is KEYBOARD.x + 2 * MARGIN
    // wide, and with MARGIN on the right 2 * BUTTON + GAP remain, 500 units and the gap.
    auto buttons = AtBottom(AddRect(panel, "Buttons"), MARGIN + KEYBOARD.y + GAP, BUTTON_HEIGHT,
                            KEYBOARD.x + MARGIN - 2 * BUTTON - GAP, MARGIN);
    auto [cancel, ok] = Columns<2>(buttons);
    AddButton(cancel, "Cancel", "Cancel")->on_click.Bind(dialog, [](TextNoteEdit& edit) {
        edit.ClickCancel();
    });
    AddButton(ok, "OK", "OK", ButtonLook::Main)->on_click.Bind(dialog, [](TextNoteEdit& edit) {
        edit.ClickOK();
    });

    auto board = AddRect(panel, "Keys");
    // Pivot and anchors are in the lower left corner, so the offsets are plain distances from it,
    // and the keys keep their size and their place there when the panel grows with its text.
    board->SetPivot({0, 0});
    board->SetAnchors({0, 0}, {0, 0});
    board->SetOffsets({MARGIN, MARGIN}, {MARGIN + KEYBOARD.x, MARGIN + KEYBOARD.y});
    AddKeyboard(board);
})
static const bool TEXT_NOTE_EDIT = AddDialog("Dialogs/TextNoteEdit");
