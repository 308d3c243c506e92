#pragma once
// How freehand strokes look, and how hands find them: ribbons that turn to the eye, one material
// for each colour, and the leaves of a spatial index of their segments. The strokes of a model and
// those of a session with others are both made of this.
//
//     NoteRibbons::BrokenLineRenderer ribbons(mesh); // empties the mesh
//     ribbons.AddBrokenLine(points, NoteRibbons::CurrentNoteScale());
//     ribbons.MakeMesh();
//     NoteRibbons::CreateRendererLine(mesh, color, parent);
//
// Points are metres in the model. Main thread.

#include <span>

#include "core/BVH.h"
#include "core/Vector3d.h"
#include "engine/gpu/Mesh.h"

struct NoteRibbons {
    static constexpr engine::Color DELETE_COLOR{0.3f, 0.3f, 0.3f, 1}; // will be erased

    // What a stroke drawn now is to be enlarged by, so that it is equally wide in the room at every
    // scale of the model.
    static float CurrentNoteScale();
    static engine::Ref<engine::Material> GetNoteMaterial(engine::Color color); // shared
    static bool IsNoteMaterial(const engine::Material& material);
    // A new object below the parent that shows the mesh. The mesh stays the caller's.
    static engine::Ref<engine::SceneObject>
    CreateRendererLine(engine::Ref<engine::Mesh> mesh, engine::Color color,
                       engine::Ref<engine::Transform> parent);

    // Fills one mesh. Each point becomes two vertices, and their texture coordinates say how the
    // shader moves them apart: the direction there, as long as the ribbon is wide.
    class BrokenLineRenderer {
    public:
        static constexpr float DEFAULT_SCALE = 0.0015f; // the width at scale 1
        static constexpr int ALL_SEGMENTS = -1;

        explicit BrokenLineRenderer(engine::Ref<engine::Mesh> mesh); // empties it
        // Returns the first vertex, for HideBrokenLine; -1 for fewer than two points. Scale 0: as
        // wide as a stroke drawn now. One segment alone gets the directions of the whole line.
        int AddBrokenLine(std::span<const engine::Vector3> points, float scale_adjustment,
                          int keep_only_segment = ALL_SEGMENTS);
        void MakeMesh(); // after adding
        // Collapses a line that was added. Nothing happens for one that isn't there.
        void HideBrokenLine(size_t point_count, int first_vertex);
        bool IsEmpty() const { return VertexCount() == 0; }
        size_t VertexCount() const { return mesh->vertices.size(); }

        struct Skeleton {
            std::vector<engine::Vector3> vertices;
            std::vector<uint32_t> indices; // two a segment
        };
        static Skeleton GetSkeletonLine(const engine::Mesh& mesh); // without what is hidden

    private:
        engine::Ref<engine::Mesh> mesh;
    };

    // A segment in a spatial index. Its box is all it keeps, with the corners at which it begins
    // and ends.
    class BVHNodeSegment : public BVHNodeBase {
    public:
        // Check that both are finite: the index refuses others.
        BVHNodeSegment(engine::Vector3 pt1, engine::Vector3 pt2);
        struct Segment {
            engine::Vector3 pt1, pt2;
        };
        Segment GetSegment() const;
        engine::Vector3 GetClosestPoint(engine::Vector3 position) const;

    private:
        bool pt1_x_max, pt1_y_max, pt1_z_max;
    };
    // For searches in an index that holds such segments alone.
    static float SqrDistance(const BVH::Child& node, engine::Vector3 position);
};
