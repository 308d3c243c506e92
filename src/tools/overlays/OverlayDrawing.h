#pragma once
// How tools show what they are about to do. Between BeginDrawing and EndDrawing, which the tool
// driver calls each frame, every call here takes the next overlay of the list and fills it; what
// isn't drawn again disappears. So a tool just draws, and who draws the same each frame creates
// nothing.
//
// Positions are in the model. A look is named where it is given, and may be left out:
//
//     OverlayEdge(a, b, mat, {.thickness = THICK_LINE});
//
// What is drawn in a loop goes into one overlay, however much it is:
//
//     auto lines = ManyLines(mat, THICK_LINE);
//     for (const SymEdge& edge : edges)
//         lines->Add(edge.v1, edge.v2);
//
// Main thread.

#include <functional>
#include <optional>
#include <span>

#include "core/NotAlignedBounds.h"
#include "geometry/FaceDefinition.h"
#include "tools/overlays/O_Instanced.h"
#include "tools/overlays/O_Pointer.h"
#include "tools/overlays/O_Shapes.h"
#include "tools/overlays/PolygonBuilder.h"

struct LineLook {
    float thickness = 0;      // metres in the world; 0: one pixel
    bool use_uv = false;      // for dashes
    bool for_removal = false; // shows what the edit will take away
    // Of a loop:
    bool closed = true;                       // the last point is joined to the first
    std::optional<Matrix4x4d> transform = {}; // from its points to their places
};
struct FaceLook {
    engine::Ref<engine::Material> mat2 = {}; // drawn over the first one
    // True shows only the side that the normal points to, false only the other one.
    std::optional<bool> sides = {};
    std::optional<engine::Matrix4x4> tex_uv = {}; // from a point to its place in the texture
    std::optional<Matrix4x4d> transform = {};
};
struct BoxLook {
    engine::Ref<engine::Material> mat2 = {};
    bool edges = true, single_sided = false;
};
struct LabelLook {
    bool highlighted = false, darker = false;
    std::optional<Vector3d> centre = {};
    bool from_near_headset = false;
};

class OverlayDrawing {
public:
    using Mat = engine::Ref<engine::Material>;
    static constexpr float THIN_LINE = 0, HALFTHICK_LINE = 0.0025f, THICK_LINE = 0.005f,
                           THICKER_LINE = 0.006f, EXTRATHICK_LINE = 0.01f, EXTRATHICK_FACE = 0.007f;

    // ── The list that is drawn into ──
    static OverlayList* GetOverlays(); // none while there are no tools
    static void SetOverlays(std::unique_ptr<OverlayList> overlays);
    static void BeginDrawing(); // a new frame
    static void EndDrawing();   // runs what was put off to the end, then finishes the list
    static void AtEndOfDrawing(std::function<void()> draw);
    // What is drawn while it lives goes into a list of its own, which then goes.
    class TemporaryHiddenOverlays {
    public:
        TemporaryHiddenOverlays();
        ~TemporaryHiddenOverlays();
        TemporaryHiddenOverlays(const TemporaryHiddenOverlays&) = delete;

    private:
        std::unique_ptr<OverlayList> prev_overlays;
    };
    // Draws into another list until it ends: the selection's.
    class DrawInto {
    public:
        explicit DrawInto(std::unique_ptr<OverlayList>& list);
        ~DrawInto();
        DrawInto(const DrawInto&) = delete;

    private:
        std::unique_ptr<OverlayList>& list;
    };

    // ── Meshes ──
    static engine::Mesh& OverlayMesh(Mat mat, Mat mat2 = {}, bool for_removal = false);
    template <class T>
    static engine::Ref<T> OverlayInstanced(engine::Ref<T> overlay_template, Mat mat,
                                           bool for_removal = false)
    {
        auto overlay = Next().NextOverlay(overlay_template);
        overlay->overlay_for_removal = for_removal;
        overlay->material = mat;
        overlay->StartAdding();
        return overlay;
    }

    // ── Lines ──
    static void OverlayEdge(const Vector3d& p1, const Vector3d& p2, Mat mat,
                            const LineLook& look = {});
    static void OverlayEdge(O_InstancedEdgesBase& edges, const Vector3d& p1, const Vector3d& p2)
    {
        edges.Add(p1, p2);
    }
    static void OverlayHiddenEdge(const Vector3d& p1, const Vector3d& p2);
    static void OverlayHiddenEdges(std::span<const SymEdge> edges); // one overlay for all
    static void OverlayLoop(std::span<const Vector3d> loop, Mat mat, const LineLook& look = {});
    static void OverlayLoop(O_InstancedEdgesBase& edges, std::span<const Vector3d> loop);
    static void OverlayRay(const engine::Ray& ray, float length, Mat mat);
    static void OverlaySquareOnPlane(const Vector3d& center, const Vector3d& normal,
                                     double edge_size, Mat mat, const LineLook& look = {});
    // A guide, in the colour of the model's axes along which it runs; in a plane of two axes a
    // small rectangle shows which.
    static void OverlayEdgeForAlignment(const Vector3d& g1, const Vector3d& g2, float thickness,
                                        bool thick_dashed = false, bool force_gray = false);
    struct Alignment {
        int code; // 1 for x, 2 for y, 4 for z, added up
        int dim;  // how many of them
    };
    static Alignment AlignmentOfEdge(const Vector3d& direction);
    static Alignment AlignmentOfEdge_Ref(const Vector3d& direction); // along the axes already

    // ── Markers and labels ──
    using EMirror = O_Pointer::EMirror;
    template <class T>
    static engine::Ref<T> OverlayPointer(const Vector3d& position, engine::Quaternion rotation,
                                         engine::Ref<T> pointer, EMirror mirror = EMirror::None)
    {
        auto overlay = Next().NextOverlay(pointer);
        overlay->SetPosition(position, rotation, mirror);
        return overlay;
    }
    static engine::Ref<O_PointerWithMat> OverlayPointer(const Vector3d& position,
                                                        engine::Quaternion rotation,
                                                        engine::Ref<O_PointerWithMat> pointer,
                                                        Mat mat, EMirror mirror = EMirror::None);
    static engine::Ref<O_PointerWithColor> OverlayPointer(const Vector3d& position,
                                                          engine::Quaternion rotation,
                                                          engine::Ref<O_PointerWithColor> pointer,
                                                          engine::Color color,
                                                          EMirror mirror = EMirror::None);
    static void OverlaySphereAtRadius(const Vector3d& center, double radius);
    static engine::Ref<O_TextHint> OverlayTextHint(const Vector3d& p1, const Vector3d& p2,
                                                   const std::string& text,
                                                   const LabelLook& look = {});

    // ── Faces ──
    static void OverlayFace(const FaceDefinition& face, Mat mat, const FaceLook& look = {});
    template <class Faces>
        requires requires(Faces f, engine::Vector3 v) { f.Add(v, v, v); }
    static void OverlayFace(Faces& faces, const FaceDefinition& face)
    {
        ForEachTriangle(face, [&](engine::Vector3 a, engine::Vector3 b, engine::Vector3 c) {
            faces.Add(a, b, c);
        });
    }
    // With its borders, much darker.
    static void OverlayGeneralPolygon(const FaceDefinition& face, Mat mat, Mat mat2 = {},
                                      const LineLook& border = {});
    static void OverlayGeneralPolygon(O_InstancedFaces& faces, O_InstancedEdgesBase& edges,
                                      const FaceDefinition& face);
    static void OverlayGeneralPolygonBorder(const FaceDefinition& face, Mat mat,
                                            const LineLook& look = {});
    static void OverlayGeneralPolygonBorder(O_InstancedEdgesBase& edges,
                                            const FaceDefinition& face);
    static void OverlayPolygon(std::span<const Vector3d> border, const AffineSpace::Plane& plane,
                               Mat mat, std::optional<bool> sides = {});
    static void OverlayConvexPolygon(std::span<const Vector3d> border, const Vector3d& normal,
                                     Mat mat, const BoxLook& look = {});
    // The border goes into the edges, if there are any.
    static void OverlayConvexPolygon(O_InstancedFaces& faces, std::span<const Vector3d> border,
                                     engine::Ref<O_InstancedEdgesBase> edges = {});
    static void OverlayRectangle(O_InstancedFaces& faces, engine::Vector3 p1, engine::Vector3 p2,
                                 engine::Vector3 p3, engine::Vector3 p4,
                                 engine::Ref<O_InstancedEdgesBase> edges = {});
    struct UVCorner {
        Vector3d place;
        engine::Vector2 uv;
    };
    static void OverlayUVRectangle(const std::array<UVCorner, 4>& corners, Mat mat);

    // ── Boxes ──
    static void OverlayBox(const NotAlignedBounds& box, Mat mat, const BoxLook& look = {});
    static void OverlayBox(O_InstancedFaces& faces, const NotAlignedBounds& box);
    static void OverlayUVBox(const NotAlignedBounds& box, Mat mat);
    static void OverlayBoxEdges(const NotAlignedBounds& box, Mat mat, const LineLook& look = {});
    static void OverlayBoxEdges(O_InstancedEdgesBase& edges, const NotAlignedBounds& box);
    static void OverlayBoxEdges(O_InstancedBoxEdges& boxes, const NotAlignedBounds& box)
    {
        boxes.Add(box);
    }

    // ── Many at once ──
    // Thickness in metres of the world, as in LineLook.
    static engine::Ref<O_InstancedEdgesBase> ManyLines(Mat mat, float thickness = THIN_LINE,
                                                       bool for_removal = false);
    // As selected edges look: some pixels wide, however far away they are.
    static engine::Ref<O_InstancedThickEdges> ManyBoldLines(engine::Color color);
    static engine::Ref<O_InstancedFaces> ManyFaces(Mat mat);
    // Flat pieces with their edges, which are much darker: they cost two overlays.
    class ManyPolygons {
    public:
        explicit ManyPolygons(Mat mat, bool for_removal = false);
        void Add(std::span<const Vector3d> border); // convex
        void Add(const FaceDefinition& face);       // of any shape
        void AddEdge(const Vector3d& p1, const Vector3d& p2);
        void Draw(); // once, at the end

    private:
        Mat mat;
        bool for_removal;
        PolygonBuilder faces;
        std::vector<std::pair<Vector3d, Vector3d>> edges;
    };

    // ── Materials ──
    static engine::Color GetMaterialColor(Mat mat); // grey if it has none
    static Mat EdgeOfPolygonMaterial(Mat mat);      // much darker
    // Of bold lines that stand back behind others in this colour.
    static engine::Color DarkerLineColor(engine::Color color);

private:
    static OverlayList& Next();
    using OnTriangle = std::function<void(engine::Vector3, engine::Vector3, engine::Vector3)>;
    static void ForEachTriangle(const FaceDefinition& face, const OnTriangle& see);
};
