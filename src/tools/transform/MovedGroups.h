#pragma once
// The groups that a tool carries, as people see them meanwhile: their boxes, measured once, and
// copies of their faces in the tool's colour, which follow the hand by a matrix alone.
//
//     MovedGroups groups(moved.groups);                  // on the press; waits for the geometry
//     groups.Show(mesh_template, {.hide = true});
//     groups.Place(1, matrix);                           // in each frame, for copy 1, 2, …
//     groups.AddBoxes(*thick_edges, matrix);
//     groups.EndCopies(1);                               // those beyond go
//     groups.OverlayArriving(1, matrix);                 // blinks until the edit is done
//
// The copies go with this object. Positions are in the model. Main thread.

#include "tools/framework/ToolBase.h"

class MovedGroups {
public:
    MovedGroups() = default;
    explicit MovedGroups(std::vector<std::shared_ptr<GroupGeometry>> groups);

    bool IsEmpty() const { return groups.empty(); }
    const std::vector<NotAlignedBounds>& Boxes() const { return boxes; } // at their old places

    // In place of earlier copies. The originals are hidden or marked as ToolBase::Transfer says.
    void Show(engine::Ref<engine::MeshHolder> mesh_template, const ToolBase::Transfer& how);
    void Place(size_t copy, const Matrix4x4d& matrix);
    void EndCopies(size_t copies);
    // In place of `Place`, which can't follow a matrix that stretches along turned axes: the one
    // copy, by so much along the axes of a frame that is turned like this.
    void Stretch(engine::Vector3 position, engine::Quaternion frame, engine::Vector3 factors);
    // None while there is no copy, or too much to copy.
    engine::Ref<engine::SceneObject> FirstCopy() const;

    void AddBoxes(O_InstancedEdgesBase& edges, const Matrix4x4d& matrix) const;
    void OverlayLeaving() const; // the boxes of the old places
    // The copy's faces, as long as all copies together aren't too many; else its boxes.
    void OverlayArriving(size_t copy, const Matrix4x4d& matrix) const;

private:
    std::vector<std::shared_ptr<GroupGeometry>> groups;
    std::vector<NotAlignedBounds> boxes;
    std::vector<engine::Owned<engine::SceneObject>> copies;
    engine::Owned<engine::SceneObject> stretched; // holds the copy
};
