#include "vrui/ComponentColors.h"

using namespace engine;

void ComponentColors::SetComponentColor(int slot, Color linear)
{
    if (cols_gamma_corrected.empty()) {
        cols_gamma_corrected.assign(SLOTS, Vector4(0, 0, 0, 1));
        cols_gamma_corrected.back().w = -1;
        modified = true;
    }
    Vector4 wanted(ToGamma(linear.r), ToGamma(linear.g), ToGamma(linear.b), 1);
    Vector4& stored = cols_gamma_corrected.at(size_t(slot));
    Vector4 difference = wanted - stored;
    if (glm::dot(difference, difference) < 1e-10f)
        return;
    stored = wanted;
    modified = true;
}

void ComponentColors::ApplyTo(Ref<Transform> controller)
{
    if (cols_gamma_corrected.empty())
        return;
    if (!rend) {
        for (auto& candidate : controller->object->Below<Renderer>())
            for (auto& material : candidate->materials)
                if (!rend && material && material->shader &&
                    material->shader->Tag("ControllerComponents") == "1")
                    rend = candidate;
        if (!rend)
            return;
        modified = true;
    }
    if (!modified)
        return;
    Properties block;
    block.Set("_Components", cols_gamma_corrected);
    rend->SetBlock(block);
    modified = false;
}
