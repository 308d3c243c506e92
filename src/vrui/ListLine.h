#pragma once
// A line of a scrolling list: lights up under the hand, shows its knobs only there, and acts on a
// press. Words that are cut off stand whole beside the hand. A list makes its lines from a sample,
// which parts::AddListLine builds into the template:
//
//     list->ClearItemsList();
//     for (const Model::Scene& scene : scenes)
//         list->AddLine(sample, [scene](ListLine& line) {
//             line.words->text = scene.name;
//             line.onPointerDown = [scene] { GoTo(scene); };
//         });

#include "vrui/DialogWidgets.h"

class ListLine : public GraphicWithClick {
public:
    // ── Set in the template ──
    engine::Ref<engine::Text> words;
    std::vector<engine::Ref<engine::SceneObject>> onlyTouched; // knobs, mostly
    engine::Ref<engine::SceneObject> mask; // covers it while a tool works for it; none: it has none
    engine::Color resting{1, 1, 1, 0}, touched{1, 1, 1, 1};

    void SetColors(engine::Color resting, engine::Color touched);
    bool IsTouched() const { return is_touched; }

    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;
    void OnEnabled() override;

private:
    void Touch(bool on);
    void TellCutWords();
    bool is_touched = false;
};
BOOST_DESCRIBE_STRUCT(ListLine, (GraphicWithClick), (words, onlyTouched, mask, resting, touched))
