#include "render/StemPacker.h"

#include <algorithm>
#include <cmath>

using namespace engine;

namespace {

constexpr TColor NONE{0x800}, ALL{0xF00};
constexpr TColor RED{0x900}, GREEN{0xA00}, BLUE{0xC00};
constexpr TColor NOT_GREEN{0xD00}, NOT_RED{0xE00};
constexpr size_t FEW_SIDES = 8; // searched one by one

uint64_t UnorderedPair(int a, int b)
{
    return uint64_t(uint32_t(std::min(a, b))) << 32 | uint32_t(std::max(a, b));
}

uint8_t RoundToByte(float x)
{
    return uint8_t(std::nearbyint(x));
}

} // namespace

void StemPacker::CollectSides(std::span<const VisibleEdge> edges)
{
    sides.clear();
    for (const VisibleEdge& edge : edges)
        sides.push_back({UnorderedPair(edge.a, edge.b), edge.color});
    if (sides.size() > FEW_SIDES)
        std::stable_sort(sides.begin(), sides.end(),
                         [](const Side& a, const Side& b) { return a.key < b.key; });
}

// Of several entries for one side the last one counts.
const EdgeColor* StemPacker::FindSide(int a, int b) const
{
    uint64_t key = UnorderedPair(a, b);
    if (sides.size() <= FEW_SIDES) {
        for (size_t i = sides.size(); i-- > 0;)
            if (sides[i].key == key)
                return &sides[i].color;
        return nullptr;
    }
    auto after = std::upper_bound(sides.begin(), sides.end(), key,
                                  [](uint64_t key, const Side& side) { return key < side.key; });
    return after != sides.begin() && after[-1].key == key ? &after[-1].color : nullptr;
}

bool StemPacker::SideVisible(int a, int b) const
{
    const EdgeColor* color = FindSide(a, b);
    return color && IsAlwaysVisible(*color);
}

// Takes triangles from the rim inwards and lists them from the back, so that read from the front
// most of them bring a vertex that no earlier one has tagged.
void StemPacker::OrderTriangles(std::vector<int>& triangulation, int vertex_count)
{
    int triangles = int(triangulation.size()) / 3;
    usage.assign(vertex_count, {});
    for (int i = 0; i < triangles * 3; ++i) {
        VertexUsage& vertex = usage[triangulation[i]];
        ++vertex.count_triangles;
        vertex.xor_triangles ^= i / 3;
    }
    int pending = -1;
    auto push = [&](int v) {
        usage[v].pending_next = pending;
        pending = v;
    };
    for (int v = 0; v < vertex_count; ++v)
        if (usage[v].count_triangles == 1)
            push(v);

    ordered.resize(triangles * 3);
    taken.assign(triangles, false);
    int first_left = 0;
    for (int slot = triangles - 1; slot >= 0; --slot) {
        int triangle = -1;
        while (pending >= 0 && triangle < 0) {
            const VertexUsage& vertex = usage[pending];
            pending = vertex.pending_next;
            if (vertex.count_triangles == 1)
                triangle = vertex.xor_triangles;
        }
        if (triangle < 0) {
            while (taken[first_left])
                ++first_left;
            triangle = first_left;
        }
        taken[triangle] = true;
        for (int k = 0; k < 3; ++k) {
            int v = triangulation[triangle * 3 + k];
            ordered[slot * 3 + k] = v;
            usage[v].xor_triangles ^= triangle;
            if (--usage[v].count_triangles == 1)
                push(v);
        }
    }
    triangulation.swap(ordered);
}

// The side a-b is the one that is not visible.
StemPacker::Corners StemPacker::TwoSides(int a, int b, int c, bool reversed) const
{
    TColor ca = tags[a], cb = tags[b], cc = tags[c];
    if (ca.Partial()) {
        if (!cb.Partial() || !ca.CoversRGBWith(cb))
            cb = ca.RGBComplement();
    } else if (cb.Partial()) {
        ca = cb.RGBComplement();
    } else if (cc.rgba & TColor::R) {
        ca = NOT_GREEN;
        cb = GREEN;
    } else {
        ca = NOT_RED;
        cb = RED;
    }
    if (cc.IsUnspec() || ca.CoversRGBWith(cc) || cb.CoversRGBWith(cc))
        cc = {uint16_t(ca.rgba & cb.rgba)};
    if (reversed)
        return {{a, c, b}, {ca, cc, cb}};
    return {{a, b, c}, {ca, cb, cc}};
}

// Whether an edge that runs the same way passes c, the corner opposite to the visible side. `ways`
// lead from c to that side's ends. Where the triangle opens widely, the edge must lie there.
bool StemPacker::EdgePasses(int c, Vector3 along, const Vector3 (&ways)[2],
                            const BaseVertexColorComputer& computer) const
{
    constexpr float WIDELY = 0.5f, SAME_WAY = 0.85f; // cosines
    bool passes = false;
    for (Vector3 direction : {along, -along}) {
        if (std::max(glm::dot(ways[0], direction), glm::dot(ways[1], direction)) < WIDELY)
            continue;
        passes = std::any_of(next_on_edge[c].begin(), next_on_edge[c].end(), [&](int next) {
            return next >= 0 &&
                   glm::dot(Normalized(computer.GetVertexPos(next) - computer.GetVertexPos(c)),
                            direction) > SAME_WAY;
        });
        if (!passes)
            return false;
    }
    return passes;
}

// The side a-b is the visible one.
StemPacker::Corners StemPacker::OneSide(int a, int b, int c, bool reversed,
                                        const BaseVertexColorComputer& computer) const
{
    // When c lies beyond the end of a-b, the tags alone would draw the edge on from there, the
    // farther the less c lies beside it: as a spike. The alphas then rise by 60 for each length of
    // the side, so that the shader can stop there.
    constexpr float STEEPEST = 0.5f; // the squared cosine: a shorter spike than the edge is wide
    float alpha_a = 0, alpha_b = 0, alpha_c = 0;
    Vector3 pa = computer.GetVertexPos(a), pb = computer.GetVertexPos(b);
    Vector3 pc = computer.GetVertexPos(c), d = pb - pa;
    float length2 = glm::dot(d, d), t = glm::dot(d, pc - pa) / length2;
    if (std::isfinite(t)) {
        if (t < -0.01f) {
            std::swap(a, b);
            std::swap(pa, pb);
            reversed = !reversed;
            t = 1 - t;
        }
        Vector3 beyond = pc - pb;
        if (t > 1.01f && (t - 1) * (t - 1) * length2 > STEEPEST * glm::dot(beyond, beyond)) {
            alpha_b = 60;
            alpha_c = 60 * t;
            if (alpha_c > 255) {
                alpha_a = std::min(60 - 60 * 255 / alpha_c, 58.0f);
                alpha_c = 255;
            }
        }
    }
    uint8_t aa = RoundToByte(alpha_a), ab = RoundToByte(alpha_b), ac = RoundToByte(alpha_c);

    TColor ca = tags[a], cb = tags[b];
    auto reusable = [](TColor tag, uint8_t alpha) {
        return !tag.IsUnspec() && !tag.AllOfRGB() && tag.Alpha() == alpha;
    };
    if (reusable(cb, ab)) {
        if (!reusable(ca, aa) || ca.CoversRGBWith(cb))
            ca = cb.WithAlpha(aa);
    } else {
        if (!reusable(ca, aa))
            ca = NOT_RED.WithAlpha(aa);
        cb = ca.WithAlpha(ab);
    }
    TColor cc = ALL.WithAlpha(ac);
    // An edge that passes c lies in the next triangle, and its width reaches into this one. Without
    // one of the colours that a and b share, c gets a line of its own, along a-b.
    const Vector3 ways[] = {Normalized(pa - pc), Normalized(pb - pc)};
    if (alpha_c == 0 && EdgePasses(c, Normalized(d), ways, computer))
        for (uint16_t color : {TColor::R, TColor::G, TColor::B})
            if (ca.rgba & cb.rgba & color) {
                cc.rgba &= uint16_t(~color);
                break;
            }
    if (reversed)
        return {{a, c, b}, {ca, cc, cb}};
    return {{a, b, c}, {ca, cb, cc}};
}

void StemPacker::ComputeVertexColorsForVisibleEdges(std::span<const VisibleEdge> edges,
                                                    std::vector<int>& triangulation,
                                                    int vertex_count,
                                                    BaseVertexColorComputer& computer)
{
    CollectSides(edges);
    if (triangulation.size() >= 9)
        OrderTriangles(triangulation, vertex_count);
    tags.assign(vertex_count, {});
    next_on_edge.assign(vertex_count, {-1, -1});
    for (const VisibleEdge& edge : edges)
        if (IsAlwaysVisible(edge.color))
            for (auto [from, to] : {std::pair(edge.a, edge.b), {edge.b, edge.a}})
                next_on_edge[from][next_on_edge[from][0] >= 0] = to;

    for (size_t p = 0; p + 2 < triangulation.size(); p += 3) {
        int l = triangulation[p], m = triangulation[p + 1], o = triangulation[p + 2];
        bool lm = SideVisible(l, m), mo = SideVisible(m, o), ol = SideVisible(o, l);
        Corners corners;
        switch (lm + mo + ol) {
        case 0:
            corners = {{l, m, o}, {ALL, ALL, ALL}};
            break;
        case 1:
            corners = lm   ? OneSide(l, m, o, false, computer)
                      : ol ? OneSide(l, o, m, true, computer)
                           : OneSide(o, m, l, true, computer);
            break;
        case 2:
            corners = !lm   ? TwoSides(l, m, o, false)
                      : !ol ? TwoSides(l, o, m, true)
                            : TwoSides(o, m, l, true);
            break;
        default:
            corners = {{l, m, o}, {RED, GREEN, BLUE}};
        }

        for (int k = 0; k < 3; ++k) {
            int v = corners.vertex[k], next = corners.vertex[(k + 1) % 3], used = v;
            TColor tag = corners.tag[k];
            if (tags[v].IsUnspec())
                tags[v] = tag;
            else if (tags[v] != tag)
                used = computer.DuplicateVertex(v);
            computer.SetVertexTColor(used, tag);
            if (const EdgeColor* color = FindSide(v, next))
                computer.SetEdgeRendering(used, int(p) + (k + 2) % 3, *color);
            triangulation[p + k] = used;
        }
    }
}
