#pragma once
// How the texture of a picked face lies, so that the paint bucket can let it run on over another
// one. Main thread; Active needs the geometry's read lock.

#include <array>
#include <optional>

#include "core/Vector3d.h"
#include "render/Materials.h"

class FaceDefinition;
class GroupGeometry;

class Materials::SourceUV {
public:
    SourceUV(std::shared_ptr<FaceDefinition> fdef, bool on_front,
             std::shared_ptr<GroupGeometry> ggeom);

    bool Active(); // false: its texture has no size, or the face no normal
    // Of a point of the model, in repeats of the texture. Active must have been true.
    engine::Vector2 GetUV(engine::Vector3 point) const;
    // By how much that changes on a way. Also exact where the places themselves are too far from
    // the origin for single precision.
    engine::Vector2 ChangeAlong(engine::Vector3 way) const;
    // Three points of its plane that say how the texture lies, a metre apart. They stay, whatever
    // becomes of the face after the first question.
    const std::array<Vector3d, 3>& Points() const { return points; }

private:
    engine::Vector2 InRepeats(engine::Vector4 of_model) const;

    const std::shared_ptr<FaceDefinition> fdef;
    const bool on_front;
    const std::shared_ptr<GroupGeometry> ggeom;
    std::shared_ptr<SourceMaterial> srcmat; // none until the first question, like the next one
    std::optional<engine::Matrix4x4> tex_uv;
    std::array<Vector3d, 3> points;
};
