#pragma once
// A text label of the model, in its definition's coordinates.

#include <string>

#include "core/Matrix4x4d.h"

class TextDefinition {
public:
    enum class Style : uint8_t { NoLeader = 0, NoArrow = 1, Dot = 2, Arrow = 3 };

    int entity_id = 0;
    std::string text;
    Vector3d v1, v2; // where the leader points, and where the text stands
    Style style = Style::NoLeader;
    bool has_sound = false; // a voice note is attached

    void TransformText(const Matrix4x4d& transform)
    {
        v1 = transform.MultiplyPoint(v1);
        v2 = transform.MultiplyPoint(v2);
    }
};
