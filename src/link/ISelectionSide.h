#pragma once
// The selection, as the desktop link sees it. The room of snapping and selection implements and
// offers this (core/Offered.h). Main thread.

#include <memory>
#include <vector>

#include "core/Vector3d.h"
#include "engine/gpu/Shader.h"
#include "geometry/SymEdge.h"
#include "wire/KBase.h"

class FaceDefinition;
class GroupDefinition;
class NativeTransform;

class ISelectionSide {
public:
    virtual ~ISelectionSide() = default;

    virtual bool IsEmpty() const = 0;
    // One record for each thing selected, as the desktop picks it.
    virtual RecordList PickMessages(const NativeTransform& nat) const = 0;
    // The desktop's own selection in the opened group.
    virtual void SetSelection(const std::vector<int>& ids, const std::vector<Vector3d>& points) = 0;
    // That of the headset's own engine.
    virtual void SetSelection(const std::vector<std::shared_ptr<FaceDefinition>>& faces,
                              const std::vector<SymEdge>& edges,
                              const std::vector<std::shared_ptr<GroupDefinition>>& groups) = 0;
    virtual void UpdateComplete(bool orient_anim_only) = 0; // the model has changed
    // 0 lines, 1 faces; 2 and 3 the same for what will be removed.
    virtual engine::Ref<engine::Material> BlinkMaterial(int slot) const = 0;
};
