#pragma once
// Lets the face shaders draw a face's edges on its triangles. Every vertex gets a tag of red, green
// and blue bits and an alpha; interpolated over a triangle, one of the three nears 0 exactly along
// the visible sides. A vertex that needs two different tags is duplicated.
//
// The two ends of a visible side never cover red, green and blue between them; those of every other
// side do.

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/scene/Value.h"
#include "geometry/EdgeColor.h"

struct VisibleEdge { // a side of a face, by the numbers of its vertices in the face
    int a, b;
    EdgeColor color;
};

struct TColor {
    static constexpr uint16_t A_MASK = 0xFF, R = 0x100, G = 0x200, B = 0x400, DEFINED = 0x800;
    static constexpr uint16_t RGB = R | G | B;
    uint16_t rgba = 0; // 0: unspecified

    bool IsUnspec() const { return rgba == 0; }
    bool AllOfRGB() const { return (rgba & RGB) == RGB; }
    bool AnyOfRGB() const { return (rgba & RGB) != 0; }
    bool Partial() const { return AnyOfRGB() && !AllOfRGB(); }
    bool CoversRGBWith(TColor other) const { return ((rgba | other.rgba) & RGB) == RGB; }
    TColor RGBComplement() const { return {uint16_t(rgba ^ RGB)}; }
    TColor WithAlpha(uint8_t a) const { return {uint16_t((rgba & ~A_MASK) | a)}; }
    uint8_t Alpha() const { return uint8_t(rgba); }
    bool operator==(const TColor&) const = default;
};

class StemPacker {
public:
    // The face's vertices, wherever they are kept.
    class BaseVertexColorComputer {
    public:
        virtual ~BaseVertexColorComputer() = default;
        virtual int DuplicateVertex(int vertex) = 0; // returns the copy's number
        virtual void SetVertexTColor(int vertex, TColor color) = 0;
        // A visible edge lies opposite to that corner of the triangulation; its colour goes to the
        // vertex where the side starts.
        virtual void SetEdgeRendering(int start_vertex, int corner, EdgeColor color) = 0;
        virtual engine::Vector3 GetVertexPos(int vertex) const = 0;
    };

    // Reorders the triangulation (3 vertex numbers a triangle) and points it at duplicates.
    // Triangles keep their orientation.
    void ComputeVertexColorsForVisibleEdges(std::span<const VisibleEdge> edges,
                                            std::vector<int>& triangulation, int vertex_count,
                                            BaseVertexColorComputer& computer);

private:
    struct Corners { // of one triangle: what each shall be tagged with
        int vertex[3];
        TColor tag[3];
    };
    struct Side {
        uint64_t key;
        EdgeColor color;
    };
    struct VertexUsage {
        int count_triangles = 0, xor_triangles = 0, pending_next = -1;
    };
    // Kept from call to call for their memory.
    std::vector<Side> sides;
    std::vector<std::array<int, 2>> next_on_edge; // of each vertex; -1: none
    std::vector<TColor> tags;
    std::vector<VertexUsage> usage;
    std::vector<int> ordered;
    std::vector<bool> taken;

    void CollectSides(std::span<const VisibleEdge> edges);
    const EdgeColor* FindSide(int a, int b) const;
    bool SideVisible(int a, int b) const;
    void OrderTriangles(std::vector<int>& triangulation, int vertex_count);
    Corners TwoSides(int a, int b, int c, bool reversed) const;
    Corners OneSide(int a, int b, int c, bool reversed,
                    const BaseVertexColorComputer& computer) const;
    bool EdgePasses(int c, engine::Vector3 along, const engine::Vector3 (&ways)[2],
                    const BaseVertexColorComputer& computer) const;
};
