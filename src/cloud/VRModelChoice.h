#pragma once
// One of the body shapes from which people choose how others see them. All of them stand in each
// template that shows a body, and one of them shows. Main thread.

#include <string>
#include <vector>

#include "engine/scene/Template.h"

class VRModelChoice : public engine::Component {
public:
    using Choices = std::vector<engine::Ref<VRModelChoice>>;

    // ── Set in the template ──
    std::string description;
    int modelId = 0;       // what others know it by
    float twistFactor = 1; // how much the body turns in itself after a quick turn of the head

    static Choices GetModelChoices(const engine::Transform& bodyAttach); // in their order there
    // The index of that shape. One that isn't known here falls back to its number without the last
    // hexadecimal digit, in the end to 0; std::out_of_range when there is no such shape either.
    static int DecodeModelChoiceIndex(const Choices& choices, int id);
    void ShowModelChoice(const Choices& choices); // in place of the others
    static engine::Ref<VRModelChoice> PickModelChoice(const engine::Transform& bodyAttach, int id);
};
BOOST_DESCRIBE_STRUCT(VRModelChoice, (engine::Component), (description, modelId, twistFactor))
