#pragma once
// All text labels of the open model. After each update it makes one object for each text of each
// placed group, using again those that are there. In each frame the texts turn to the eye, each on
// the side away from its leader, and the leaders are drawn.
//
// Main thread.

#include "core/SceneLoader.h"
#include "core/Timed.h"
#include "engine/frame/Event.h"
#include "model/ITextLabels.h"
#include "notes/TextNoteDisplay.h"
#include "tools/overlays/O_Instanced.h"

class TextNotes : public engine::Component, public ITextLabels, public IResourceWithStart {
public:
    using Highlighted = TextNoteDisplay::Highlighted;
    static constexpr int TEXT_NOTE_LAYER = 9; // of the colliders by which hands find labels
    static constexpr float SNAP_DISTANCE = 0.05f;

    // ── Set in the template; beside it four overlays for leaders, by Highlighted ──
    engine::Ref<engine::SceneObject> textNotePrefab;
    engine::Ref<engine::MeshRenderer> dotPrefab;
    engine::Ref<O_Pointer> loudspeakerInactive, loudspeakerOnText; // without and with a voice
    engine::Ref<engine::Material> loudspeakerHighlightMat;
    engine::Ref<engine::Material> fontMat, grayedFontMat;

    void UpdateTextNotes() override;
    void UpdatePseudoOpaqueAlpha() override;
    void ClearTextNotes();
    // After each time that labels came or went: look up again what you hold.
    static engine::Event<>& text_notes_updated();

    engine::Ref<TextNoteDisplay>
    GetTextNoteDisplayById(int id, const std::shared_ptr<GroupGeometry>& ggeom) const; // or none
    // The label at a place in the room, with the collider by which it was found.
    struct Pick {
        engine::Ref<TextNoteDisplay> display;
        engine::Ref<engine::Collider> collider;
    };
    std::optional<Pick> PickTextEntity(engine::Vector3 place_in_room);
    static void Highlight(TextNoteDisplay& display, bool for_erase); // for this frame and two more

    struct Scales {
        float text;   // as the person has chosen it
        float global; // from a label's own measure to the room's
    };
    static Scales FetchTextScale();
    static float GetClampedGlobalScale();
    // Where the two strokes of an arrow's head end that begin at the arrow's end.
    static std::pair<engine::Vector3, engine::Vector3> ComputeArrowEnd(engine::Vector3 textpivot,
                                                                       engine::Vector3 arrowend);

    void OnCreated() override;
    void Start() override; // with the main scene
    void OnDestroyed() override;

private:
    struct View; // what all labels of a frame have in common
    bool ClearIfEmpty();
    void _UpdateTextNotesNow();
    struct Placed { // one text in one place of its definition
        const TextDefinition* text;
        std::shared_ptr<GroupGeometry> group;
    };
    std::optional<size_t> TryFillAll(); // how many there are; none while the geometry is busy
    void ShareOut(const std::vector<Placed>& texts);
    void Fill(TextNoteDisplay& label, const Placed& placed);
    void _OrientTextNotes();
    void Orient(TextNoteDisplay& label, const View& view);
    void DrawLeader(TextNoteDisplay& label, const View& view, engine::Vector3 stub_end);
    void DrawGroup(const TextNoteDisplay& label);
    bool IsImmediatelyAfterUpdate() const;
    bool EnableCollidersOnTextNotes();

    std::vector<engine::Ref<TextNoteDisplay>> display;
    std::vector<engine::Ref<O_InstancedEdgesBase>> oielist; // by Highlighted
    std::array<engine::Color, 4> text_colors;               // likewise
    engine::Owned<engine::Material> grayed_mat;
    float display_scale = 1; // of a label's text in the template
    bool pending = false;    // an update is posted
    bool colliders_up_to_date = false;
    Timed::Time last_update;
    int framecount_latest_update = -1000;
    uint64_t model_begins = 0;
};
BOOST_DESCRIBE_STRUCT(TextNotes, (engine::Component),
                      (textNotePrefab, dotPrefab, loudspeakerInactive, loudspeakerOnText,
                       loudspeakerHighlightMat, fontMat, grayedFontMat))
