#include "tools/transform/FaceDivision.h"

#include <algorithm>

using namespace engine;

static uint64_t Key(int from, int to)
{
    return uint64_t(uint32_t(from)) << 32 | uint32_t(to);
}

int FaceDivision::AddPlace(const Vector3d& place)
{
    places.push_back(place);
    flat.push_back(limits.flatten(place));
    return int(places.size()) - 1;
}

float FaceDivision::Length2(int from, int to) const
{
    const Vector2 along = flat[size_t(to)] - flat[size_t(from)];
    return glm::dot(along, along);
}

void FaceDivision::AddTriangle(const Triangle& given)
{
    Triangle corners = given; // the longest edge comes first
    const float l01 = Length2(given[0], given[1]), l12 = Length2(given[1], given[2]),
                l20 = Length2(given[2], given[0]);
    if (l20 >= l12 && l20 >= l01)
        corners = {given[2], given[0], given[1]};
    else if (l12 > l20 && l12 >= l01)
        corners = {given[1], given[2], given[0]};
    const int part = int(parts.size());
    parts.push_back({corners});
    if (!(limits.longest > 0))
        return;
    const float length2 = Length2(corners[0], corners[1]);
    if (length2 > limits.longest * limits.longest &&
        limits.matters(Place(corners[0]), Place(corners[1]), Place(corners[2])))
        too_long.Push(-length2, part);
    RecordEdge(corners[1], corners[2], part);
    RecordEdge(corners[2], corners[0], part);
    RecordEdge(corners[0], corners[1], part);
}

// Where two triangles claim one edge, neither is anybody's neighbour there.
void FaceDivision::RecordEdge(int from, int to, int part)
{
    const auto [entry, is_new] = part_at_edge.try_emplace(Key(from, to), part);
    if (is_new || entry->second == AMBIGUOUS)
        return;
    entry->second = parts[size_t(entry->second)].divided ? part : AMBIGUOUS;
}

void FaceDivision::Divide()
{
    int steps_left = limits.most_steps;
    while (!too_long.Empty()) {
        const size_t part = size_t(too_long.Pop());
        if (parts[part].divided)
            continue;
        if (--steps_left < 0)
            return;
        const auto [from, to, opposite] = parts[part].corners;
        const int middle = AddPlace((Place(from) + Place(to)) * 0.5);
        std::vector<Triangle> pieces{{from, middle, opposite}, {middle, to, opposite}};
        parts[part].divided = true;
        const auto beyond = part_at_edge.find(Key(to, from));
        if (beyond != part_at_edge.end() && beyond->second != AMBIGUOUS &&
            !parts[size_t(beyond->second)].divided) {
            Part& neighbour = parts[size_t(beyond->second)];
            const int corner =
                *std::find_if(neighbour.corners.begin(), neighbour.corners.end(),
                              [&, a = from, b = to](int one) { return one != a && one != b; });
            neighbour.divided = true;
            pieces.push_back({to, middle, corner});
            pieces.push_back({middle, from, corner});
        }
        for (const Triangle& piece : pieces)
            AddTriangle(piece);
    }
}
