#include "cloud/VRModelChoice.h"

#include <map>

using namespace engine;

ENGINE_COMPONENT(VRModelChoice)

VRModelChoice::Choices VRModelChoice::GetModelChoices(const Transform& bodyAttach)
{
    return bodyAttach.object->Below<VRModelChoice>(true);
}

int VRModelChoice::DecodeModelChoiceIndex(const Choices& choices, int id)
{
    std::map<int, int> indices;
    for (size_t i = 0; i < choices.size(); ++i)
        indices[choices[i]->modelId] = int(i);
    while (!indices.contains(id)) {
        if (id <= 0)
            throw std::out_of_range("DecodeModelChoiceIndex: invalid id");
        id /= 16;
    }
    return indices[id];
}

void VRModelChoice::ShowModelChoice(const Choices& choices)
{
    for (auto& choice : choices)
        choice->object->SetActive(choice == Ref(this));
}

Ref<VRModelChoice> VRModelChoice::PickModelChoice(const Transform& bodyAttach, int id)
{
    const Choices choices = GetModelChoices(bodyAttach);
    auto picked = choices.at(size_t(DecodeModelChoiceIndex(choices, id)));
    picked->ShowModelChoice(choices);
    return picked;
}
