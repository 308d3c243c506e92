#pragma once
// Divides the triangles of faces at the middle of their longest edges until they can bend. The
// neighbour beyond such an edge is divided with it, so that no gap opens between the two.

#include <array>
#include <functional>
#include <unordered_map>
#include <vector>

#include "core/HeapQ.h"
#include "core/Vector3d.h"

class FaceDivision {
public:
    using Triangle = std::array<int, 3>; // places
    struct Limits {
        float longest = 0; // 0: nothing is divided
        int most_steps = 0;
        std::function<engine::Vector2(const Vector3d&)> flatten; // lengths are measured there
        std::function<bool(const Vector3d&, const Vector3d&, const Vector3d&)> matters;
    };
    explicit FaceDivision(Limits limits) : limits(std::move(limits)) {}

    int AddPlace(const Vector3d& place);
    void AddTriangle(const Triangle& corners);
    void Divide();

    struct Part {
        Triangle corners;
        bool divided = false; // others have taken its place
    };
    const std::vector<Part>& Parts() const { return parts; } // in order of making
    size_t CountPlaces() const { return places.size(); }
    const Vector3d& Place(int number) const { return places[size_t(number)]; }

private:
    static constexpr int AMBIGUOUS = -1;
    float Length2(int from, int to) const; // as measured
    void RecordEdge(int from, int to, int part);

    Limits limits;
    std::vector<Vector3d> places;
    std::vector<engine::Vector2> flat;
    std::vector<Part> parts;
    HeapQ<int> too_long;                            // parts, the longest first
    std::unordered_map<uint64_t, int> part_at_edge; // that has the directed edge
};
