/*
 * Puts labels one by one into a fresh LabelsApart and checks where each ends up as seen from the
 * head. Place() gives the shift for a label, and the object remembers those before it, so the
 * order of the labels matters. Each shifted label is projected to a flat box, which is compared
 * with the boxes of all earlier ones: it may neither overlap them nor have its middle within their
 * reach.
 */
#include "tools/overlays/LabelsApart.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {

constexpr Vector3 HEAD{0, 0, -1};

struct Box {
    Vector2 from, to;
};
// The corners go round from the lower left, so 0 and 2 are opposite; SeenFromTheHead relies on
// this.
LabelsApart::Corners LabelAt(Vector3 middle, Vector2 half)
{
    return {middle + Vector3(-half.x, -half.y, 0), middle + Vector3(half.x, -half.y, 0),
            middle + Vector3(half.x, half.y, 0), middle + Vector3(-half.x, half.y, 0)};
}
Box SeenFromTheHead(const LabelsApart::Corners& label, Vector3 moved)
{
    auto see = [&](Vector3 corner) {
        const Vector3 at = corner + moved - HEAD;
        // Dividing by the depth projects onto a plane one unit before the head: a label at z = 1
        // is 2 away and looks half as large. Depth must be above 0.
        return Vector2(at) / at.z;
    };
    return {see(label[0]), see(label[2])};
}
// A hand at the middle of `b` would click `a`.
bool Takes(const Box& a, const Box& b)
{
    // The reach of `a` is twice its half size to each side: a lying label with half size 0.04 by
    // 0.01 takes clicks up to 0.08 and 0.02 from its middle.
    const Vector2 middle = (b.from + b.to) * 0.5f, half = (a.to - a.from) * 0.5f;
    const Vector2 away = glm::abs(middle - (a.from + a.to) * 0.5f);
    return away.x < 2 * half.x && away.y < 2 * half.y;
}
bool Cover(const Box& a, const Box& b)
{
    // Strict comparisons, so boxes that merely touch don't cover each other.
    return a.from.x < b.to.x && b.from.x < a.to.x && a.from.y < b.to.y && b.from.y < a.to.y;
}

} // namespace

TEST(LabelsApart, LabelsOfShortSidesCanBeReadAndClicked)
{
    constexpr Vector2 LYING{0.04f, 0.01f}, STANDING{0.01f, 0.04f};
    struct {
        const char* what;
        std::vector<std::pair<Vector3, Vector2>> labels; // the middle, and half of the size
    } const cases[] = {
        {"an arc", {{{0, 0.02f, 0}, STANDING}, {{0, 0, 0}, LYING}}},
        {"a rectangle", {{{0, 0, 0}, LYING}, {{0.02f, 0.01f, 0}, STANDING}}},
        {"a box", {{{0, 0, 0}, LYING}, {{0.02f, 0, 0.02f}, LYING}, {{0.02f, 0.02f, 0}, STANDING}}},
        {"one behind the other", {{{0, 0, 0}, LYING}, {{0, 0, 1}, LYING}}},
        {"the same place", {{{0, 0, 0}, LYING}, {{0, 0, 0}, LYING}, {{0, 0, 0}, LYING}}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        LabelsApart apart;
        std::vector<Box> seen;
        for (const auto& [middle, half] : one.labels) {
            const auto label = LabelAt(middle, half);
            const Vector3 moved = apart.Place(label, HEAD);
            // The shift allowed grows with the distance, as it looks smaller from afar: 0.12 at z
            // = 0, but 0.24 at z = 1.
            EXPECT_LT(glm::length(moved), 0.12f * (middle.z - HEAD.z));
            seen.push_back(SeenFromTheHead(label, moved));
            for (size_t i = 0; i + 1 < seen.size(); ++i) {
                EXPECT_FALSE(Cover(seen[i], seen.back())) << i;
                EXPECT_FALSE(Takes(seen[i], seen.back())) << i;
            }
        }
        EXPECT_EQ(apart.Place(LabelAt({0.5f, 0, 0}, LYING), HEAD), Vector3(0)); // has room
        EXPECT_EQ(apart.Place(LabelAt({0, 0, -2}, LYING), HEAD), Vector3(0));   // behind the head
    }
}
