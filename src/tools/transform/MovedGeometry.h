#pragma once
// What a tool moves: faces and free edges of the opened group, of which perhaps only some corners
// go along, and whole groups.
//
//     auto moved = MovedGeometry::Touching(selection.SelectionOrSingle(closest)); // on the press
//     moved.HideParts(AbstractGeometry::HIDDEN | AbstractGeometry::MARKED);
//     for (const MovedPart& part : moved.parts) Draw(part.PlacedFace(matrix));    // in each frame
//     RecordList edit = moved.PickRecords(nat, copying);                          // at the end
//
// Ids and corners are those of the press: an update may replace the model's faces meanwhile.
// Positions are in the model. Main thread.

#include "geometry/NativeTransform.h"
#include "tools/snapping/Picks.h"
#include "wire/KBase.h"

// Faces that move are seen through. Lines of the same colour would be too faint.
engine::Ref<engine::Material> LineMaterial(engine::Ref<engine::Material> of_faces);
void ShowSelectionAsCopied(); // in this frame, while a hand hovers

struct MovedPart {
    std::shared_ptr<FaceEdgeDefinition> original; // only to hide it; none: two points of the model
    int id = 0;
    std::shared_ptr<const FaceDefinition> face; // none: an edge
    SymEdge edge;
    std::vector<bool> moves; // one for each vertex of the definition, in its order
    // The line, of length 1, about which a face turns when some corners stay. None: it is moved
    // whole, or stretched in its plane.
    std::optional<Vector3d> hinge;

    bool MovesWhole() const;
    // What moves is placed by the matrix, the rest stays. None: nothing is left of the face.
    std::shared_ptr<const FaceDefinition> PlacedFace(const Matrix4x4d& matrix) const;
    SymEdge PlacedEdge(const Matrix4x4d& matrix) const;
    // Its outlines, and a spoke from the placed centre to each corner that moves. Copies leave the
    // edges out that would be stretched.
    void AddOutlines(O_InstancedEdgesBase& outlines, O_InstancedEdgesBase& spokes,
                     const Matrix4x4d& matrix, const Vector3d& center, bool copying) const;
};

// What a tool draws into that moves geometry, in one frame.
struct MovedBrushes {
    engine::Ref<O_InstancedEdgesBase> borders;     // of faces
    engine::Ref<O_InstancedEdgesBase> thin, thick; // lines in the colour of the faces
    engine::Ref<O_InstancedFaces> faces;

    MovedBrushes(engine::Ref<engine::Material> of_faces, engine::Ref<engine::Material> of_borders);
};

struct MovedGeometry {
    std::vector<MovedPart> parts;
    std::vector<std::shared_ptr<GroupGeometry>> groups; // children of the opened one
    FaceEdgeList beside; // faces at edges that are copied: marked with them, never hidden

    // Also the neighbours that share a corner with it. Locked groups are left out. Waits for the
    // geometry.
    static MovedGeometry Touching(const std::vector<Picks::Pick>& picks);
    // Picked faces, edges and groups alone, as they are copied.
    static MovedGeometry Only(const std::vector<Picks::Pick>& picks);

    // A hundred copies of a large selection would stop the picture. Those beyond the first ones, so
    // many that together they can be drawn, show as boxes.
    bool ShowsAsBox(size_t copy) const; // from 1
    void AddBox(O_InstancedEdgesBase& edges, const Matrix4x4d& matrix) const;

    bool IsEmpty() const { return parts.empty() && groups.empty(); }
    // Parts first, then groups; the record of the edit itself comes behind them.
    RecordList PickRecords(const NativeTransform& nat, bool copying) const;
    // Until the use ends (ToolBase::HideTemporarily). Corners that stay can be snapped to.
    void HideParts(int mask) const;
    // The faces that move whole. They are divided into triangles once, so that a frame only has to
    // place them.
    void DrawWholeFaces(O_InstancedFaces& faces, O_InstancedEdgesBase& borders,
                        const Matrix4x4d& place) const;
    // Also what moves in part, with spokes from the placed centre (MovedPart::AddOutlines).
    void Draw(const MovedBrushes& brushes, const Matrix4x4d& place, const Vector3d& center,
              bool copying) const;
    // The place that the parts leave, for the time until the edit is done.
    void OverlayLeaving(engine::Ref<engine::Material> material) const;

private:
    struct WholeFaces {                           // in the model, before they move
        std::vector<Vector3d> triangles, borders; // three and two points each

        explicit WholeFaces(const std::vector<MovedPart>& parts);
    };
    mutable std::shared_ptr<const WholeFaces> whole_faces; // none: not drawn yet
    void Measure();                                        // once all parts are known
    engine::Bounds bounds;                                 // of what moves of the parts
};
