/*
 * Builds, on first use, a table of unit directions from pairs of angles, each with two
 * perpendicular texture axes, and finds the entry nearest to a given normal. ClosestDefaultNormal
 * returns an index into the table that DefaultNormals gives out, and answers for normals close to
 * an axis without a search.
 */
#include "render/DefaultNormals.h"

#include <cmath>
#include <numbers>

using namespace engine;

namespace {

// The order matters: ClosestDefaultNormal returns 2, 10 and 28 as plain numbers, which are {4, 0}
// for z, {0, 0} for x and {0, 4} for y.
constexpr struct {
    int azimuth, elevation; // in sixteenths of a turn
} DIRECTIONS[] = {
    {2, 0},  {3, 0},  {4, 0},  {5, 0},                                     //
    {2, 1},  {4, 1},  {10, 1}, {12, 1},                                    //
    {-2, 0}, {-1, 0}, {0, 0},  {1, 0},                                     //
    {-2, 1}, {0, 1},  {6, 1},  {8, 1},                                     //
    {0, 2},  {2, 2},  {4, 2},  {6, 2},  {8, 2}, {10, 2}, {12, 2}, {14, 2}, //
    {0, 3},  {4, 3},  {8, 3},  {12, 3},                                    //
    {0, 4},
};
static_assert(std::size(DIRECTIONS) == SharedTable::DEFAULT_NORMALS);

// Exact for the axes.
double SineOfSixteenths(int k)
{
    // A negative k leaves a negative remainder in C++, so 16 is added: -2 becomes 14.
    k = (k % 16 + 16) % 16;
    if (k % 8 == 0)
        return 0;
    if (k % 8 == 4)
        return k == 4 ? 1 : -1;
    return std::sin(2 * std::numbers::pi * k / 16);
}
double CosineOfSixteenths(int k)
{
    return SineOfSixteenths(k + 4);
}

} // namespace

const std::array<DefaultNormal, SharedTable::DEFAULT_NORMALS>& DefaultNormals()
{
    static const auto table = [] {
        std::array<DefaultNormal, SharedTable::DEFAULT_NORMALS> table;
        for (int i = 0; i < SharedTable::DEFAULT_NORMALS; ++i) {
            auto [h, v] = DIRECTIONS[i];
            Vector3 n(CosineOfSixteenths(h) * CosineOfSixteenths(v), SineOfSixteenths(v),
                      SineOfSixteenths(h) * CosineOfSixteenths(v));
            Vector3 across = glm::cross(n, Vector3(0, 1, 0));
            // Straight up is parallel to the y axis and leaves no cross product to normalise, so
            // the x axis steps in.
            if (glm::length(across) < 0.00001f)
                across = glm::cross(n, Vector3(1, 0, 0));
            Vector3 u = Normalized(across);
            table[i] = {n, u, Normalized(glm::cross(n, u))};
        }
        return table;
    }();
    return table;
}

int ClosestDefaultNormal(Vector3 n)
{
    // 0.9808 is about the cosine of 11.25 degrees, half of a sixteenth of a turn, so for a unit
    // normal no other entry is nearer.
    if (std::abs(n.y) >= 0.9808f)
        return 28;
    if (std::abs(n.z) >= 0.9808f)
        return 2;
    if (std::abs(n.x) >= 0.9808f)
        return 10;
    int best = 0;
    float best_dot = -1;
    const auto& table = DefaultNormals();
    for (int i = 0; i < SharedTable::DEFAULT_NORMALS; ++i) {
        float dot = std::abs(glm::dot(n, table[i].normal));
        if (dot > best_dot) {
            best_dot = dot;
            best = i;
        }
    }
    return best;
}
