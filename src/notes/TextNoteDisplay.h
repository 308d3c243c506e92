#pragma once
// One text label of the model, as it stands in the picture. Its objects: the label, with a sphere
// round the text's foot and one round the leader's end; below it this component, with a box round
// the text; below that the letters. Dot and loudspeaker come and go beside this one. Positions are
// in the model. Main thread.

#include "engine/physics/Physics.h"
#include "engine/ui/Text.h"
#include "geometry/GroupGeometry.h"
#include "geometry/TextDefinition.h"
#include "tools/overlays/O_Pointer.h"

class TextNoteDisplay : public engine::Component {
public:
    enum class Highlighted : uint8_t {
        Plain = 0,
        Grayed = 1, // its group is shown pale
        Select = 2, // a tool is at it
        Delete = 3
    };

    // ── Set in the template ──
    engine::Ref<engine::TextMesh> mesh;

    // ── As the model has it ──
    int entity_id = 0;
    std::shared_ptr<GroupGeometry> entity_ggeom; // which holds it
    Vector3d d_arrowend, d_textpivot;
    TextDefinition::Style style = TextDefinition::Style::NoLeader;
    bool has_sound = false;

    engine::Vector3 arrowend() const { return engine::Vector3(d_arrowend); }
    engine::Vector3 textpivot() const { return engine::Vector3(d_textpivot); }
    bool HasLeader() const { return style != TextDefinition::Style::NoLeader; }
    bool IsGrayedOut() const { return highlighted_index == Highlighted::Grayed; }

    // ── How it shows ──
    // The side of its foot on which the text stands: below 0 it runs to the right, above 0 to the
    // left. 0: not chosen yet.
    float sideextra = 0;
    Highlighted highlighted_index = Highlighted::Plain;
    int highlight_end_frame = 0, mouse_over_end_frame = 0; // the last ones
    engine::Ref<engine::MeshRenderer> dotMeshRenderer;     // or none
    engine::Ref<O_Pointer> loudspeakerPointer;             // or none

    engine::Ref<engine::SceneObject> Root() const { return transform->Parent()->object; }
    engine::Ref<engine::Renderer> Letters() const { return mesh->object->Get<engine::Renderer>(); }
    void SetText(const std::string& text);
    engine::Vector2 TextSize(); // in this object's units, of which a line has 9
    void ActivateDot(bool active);
    void ActivateLoudspeaker(bool with_loudspeaker);
    void HighlightLoudspeaker(bool only_if_present); // in this frame and the next

private:
    std::optional<engine::Vector2> text_size; // none: not measured yet
    bool loudspeaker_lit = false;
};
BOOST_DESCRIBE_STRUCT(TextNoteDisplay, (engine::Component), (mesh))

// Remembers a label over frames: the one that stands there may be another one after an update. It
// keeps nothing of the model.
struct TextLabel {
    int entity_id = 0;
    std::weak_ptr<GroupGeometry> group;

    TextLabel() = default;
    explicit TextLabel(const TextNoteDisplay& display)
        : entity_id(display.entity_id), group(display.entity_ggeom)
    {
    }
    engine::Ref<TextNoteDisplay> Find() const; // none: it has gone
};
