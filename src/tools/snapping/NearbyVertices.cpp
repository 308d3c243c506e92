#include "tools/snapping/NearbyVertices.h"

#include <deque>

#include "core/BkgndThread.h"
#include "engine/gpu/Camera.h"
#include "engine/gpu/CommandBuffer.h"
#include "link/IUserSide.h"
#include "tools/framework/TextOnController.h"
#include "tools/snapping/SnappingTool.h"

using namespace engine;
using EMode = NearbyVertices::EMode;

namespace {

constexpr int RESULT_COUNT_MAX = NearbyVertices::RESULT_COUNT_MAX;
constexpr int CACHE_LENGTH = 12;
constexpr double SAME = 1e-6;                  // metres
constexpr float HOVER_ENDS = 1, LOCK_ENDS = 2; // seconds without anything to hold on to

// One neighbourhood: searched once, then shown and stepped through.
struct Neighbourhood {
    const Vector3d center;
    const int accept_subgroups;
    const EMode mode;

    // ── The search ──
    bool started = false;
    std::shared_ptr<BkgndThread::Compute<std::vector<Vector3d>>> compute;
    std::vector<Vector3d> points;

    // ── What shows ──
    int i_left = -1, i_right = -1, i_skipped = -1; // in `points`; -1: none
    bool show_all = false;
    std::optional<Matrix4x4> previous_matrix; // of the last upload; none: upload anew
    int shown = 0;
    Owned<GpuBuffer> gb_pos;

    Neighbourhood(const Vector3d& center, int accept_subgroups, EMode mode)
        : center(center), accept_subgroups(accept_subgroups), mode(mode)
    {
    }

    void Start()
    {
        if (std::exchange(started, true))
            return;
        const auto geometry = Selection::geometry();
        const float radius = float(Selection::Current().DistanceVertexMin());
        compute = std::make_shared<BkgndThread::Compute<std::vector<Vector3d>>>(
            [geometry, center = center, groups = accept_subgroups, mode = mode, radius] {
                auto access = geometry->WaitBVHAccess();
                return NearbyVertices::Th_FindPoints(*access, center, groups, mode, radius);
            });
    }
    bool TryGetAnswer()
    {
        if (compute) {
            auto answer = compute->TryGetAnswer();
            if (!answer)
                return false;
            points = std::move(*answer);
            compute = nullptr;
        }
        return started;
    }

    // Which of them lie next to the point, seen along the axis that points to the right.
    void UpdateAxis(const Vector3d& point, Vector3 axis, const Selection::SelectAlongEdge* edge)
    {
        int left = -1, right = -1, skipped = -1;
        float nearest_left = -std::numeric_limits<float>::infinity();
        float nearest_right = std::numeric_limits<float>::infinity();
        for (int i = int(points.size()); i-- > 0;) {
            const Vector3d& candidate = points[size_t(i)];
            const Vector3 away(candidate - point);
            if (edge ? candidate.IsBetweenPoints(edge->p1, edge->p2, SAME)
                     : glm::dot(away, away) < float(SAME * SAME)) {
                skipped = i;
                continue;
            }
            const float to_right = glm::dot(axis, away);
            if (to_right < 0 && to_right > nearest_left) {
                nearest_left = to_right;
                left = i;
            } else if (to_right >= 0 && to_right < nearest_right) {
                nearest_right = to_right;
                right = i;
            }
        }
        if (left != i_left || right != i_right || skipped != i_skipped)
            previous_matrix.reset();
        i_left = left;
        i_right = right;
        i_skipped = skipped;
    }

    std::optional<Vector3d> TryGetNextPoint(bool to_right) const
    {
        const int next = to_right ? i_right : i_left;
        const int index = next >= 0 ? next : i_skipped;
        return index >= 0 ? std::optional(points[size_t(index)]) : std::nullopt;
    }

    void Flash();
};

struct CtrlNV { // of one hand
    enum State { Off, HoverVertex, Locked } state = Off;
    int accept_subgroups = 0;
    EMode mode = EMode::Vertex;
    Vector3d hover_vertex_or_edge;
    Timed::Time hover_most_recent;
    Vector3d cur_locked_point;
    std::shared_ptr<Neighbourhood> nv;
    float scroll_x = 0; // sideways, not yet a step
    std::optional<float> prev_touchpad_x;
    Timed::Time end_joystick_tick = Timed::Time::NegativeInfinity;

    void Forget()
    {
        state = Off;
        nv = nullptr;
    }
    void Step(Controller& ctrl, bool to_right);
    void ReadTouchpad(Controller& ctrl);
    void SendMovedEvent(Controller& ctrl);
};

struct Everything {
    std::deque<CtrlNV> ctrl_nvs;
    std::deque<std::shared_ptr<Neighbourhood>> cache; // the oldest first
    Owned<GpuBuffer> index_buffer;                    // two triangles for each point
    Ref<TextOnController> texts;
};
RunState<Everything> all;

std::shared_ptr<Neighbourhood> GetNeighbourhood(const Vector3d& center, int groups, EMode mode)
{
    for (const auto& known : all->cache)
        if (known->center == center && known->accept_subgroups == groups && known->mode == mode)
            return known;
    if (all->cache.size() == CACHE_LENGTH)
        all->cache.pop_front();
    all->cache.push_back(std::make_shared<Neighbourhood>(center, groups, mode));
    return all->cache.back();
}

Ref<GpuBuffer> IndexBuffer()
{
    auto& buffer = all->index_buffer;
    if (!buffer.Get()) {
        std::vector<uint16_t> indices;
        for (int i = 0; i < RESULT_COUNT_MAX; ++i)
            for (int corner : {0, 1, 3, 0, 3, 2})
                indices.push_back(uint16_t(4 * i + corner));
        buffer = Owned<GpuBuffer>(GpuBuffer::Create(int(indices.size()), 2, INDEX));
        buffer->Write(indices.data(), 0, int(indices.size()));
    }
    return buffer.Get();
}

void Neighbourhood::Flash()
{
    static const Prop CBufPoints("CBufPoints"), RWorldSpaceCameraPos("RWorldSpaceCameraPos");
    const Matrix4x4& matrix = Selection::GetModel()->transform->LocalToWorld();
    if (previous_matrix != matrix) {
        std::vector<Vector4> uploaded;
        auto add = [&](int index) {
            const Vector3 place(matrix * Vector4(Vector3(points[size_t(index)]), 1));
            uploaded.emplace_back(place, index == i_left ? -1 : index == i_right ? 1 : 0);
        };
        if (show_all) {
            for (int i = 0; i < int(points.size()); ++i)
                if (i != i_skipped)
                    add(i);
        } else {
            for (int index : {i_left, i_right})
                if (index >= 0)
                    add(index);
        }
        if (!gb_pos.Get())
            gb_pos =
                Owned<GpuBuffer>(GpuBuffer::Create(RESULT_COUNT_MAX, sizeof(Vector4), CONSTANT));
        shown = int(uploaded.size());
        if (shown > 0)
            gb_pos->Write(uploaded.data(), 0, shown);
        previous_matrix = matrix;
    }
    if (shown == 0)
        return;
    const size_t graphic_mode = mode == EMode::Edge ? 1 : 0;
    Properties block;
    block.SetConstants(CBufPoints, gb_pos.Get(), 0, RESULT_COUNT_MAX * int(sizeof(Vector4)));
    block.Set(RWorldSpaceCameraPos,
              graphic_mode == 1 ? Vector4(UserHead()->Position(), 1) : Vector4(0, -1024, 0, 1));
    DrawOptions options;
    options.block = &block;
    Vertices vertices;
    vertices.count = 6 * shown;
    vertices.indices = IndexBuffer();
    vertices.index_bytes = 2;
    DrawProcedural(Topology::Triangles, vertices, {Vector3(0), Vector3(500)},
                   Selection::Current().looks.nearbyVerticesMaterials.at(graphic_mode), options);
}

// ── Stepping ──

void CtrlNV::Step(Controller& ctrl, bool to_right)
{
    ctrl.HapticPulse(500);
    const auto next = state != Off && nv ? nv->TryGetNextPoint(to_right) : std::nullopt;
    if (!next)
        return;
    cur_locked_point = *next;
    if (std::exchange(state, Locked) != Locked) {
        nv->show_all = true;
        nv->previous_matrix.reset();
    }
}

void CtrlNV::SendMovedEvent(Controller& ctrl)
{
    const float x = ctrl.touchpadPosition().x;
    if (!ctrl.touchpadTouched() && x != 0) {            // a stick
        constexpr double FIRST = 0.45, REPEATED = 0.15; // seconds
        const Timed::Time now = Timed::time();
        if (std::abs(x) < 0.6f) {
            end_joystick_tick = Timed::Time::NegativeInfinity;
        } else if (std::abs(x) > 0.82f && now > end_joystick_tick) {
            end_joystick_tick =
                now + (end_joystick_tick == Timed::Time::NegativeInfinity ? FIRST : REPEATED);
            scroll_x = 0;
            Step(ctrl, x > 0);
        }
        return;
    }
    constexpr float STEP = 0.33f, TAKEN = 0.396f; // a small way back doesn't step again
    if (std::abs(scroll_x) <= STEP)
        return;
    const bool to_right = scroll_x > 0;
    scroll_x += to_right ? -TAKEN : TAKEN;
    Step(ctrl, to_right);
}

void CtrlNV::ReadTouchpad(Controller& ctrl)
{
    if (!all->texts)
        if (auto texts = SceneObject::Find("TextOnController"))
            all->texts = texts->Get<TextOnController>();
    if (all->texts)
        all->texts->SetVerticalOnly(ctrl); // its wheel must not turn as well
    const Vector2 position = ctrl.touchpadPosition();
    if (ctrl.touchpadTouched() && !ctrl.touchpadPressed()) {
        scroll_x += position.x - prev_touchpad_x.value_or(position.x);
        prev_touchpad_x = position.x;
        SendMovedEvent(ctrl);
        return;
    }
    prev_touchpad_x.reset();
    if (!ctrl.touchpadTouched() && glm::dot(position, position) >= 1e-6f) {
        scroll_x += position.x * Frame::Delta() * 2.4f;
        SendMovedEvent(ctrl);
    } else {
        scroll_x = 0;
        end_joystick_tick = Timed::Time::NegativeInfinity; // it has sprung back
    }
}

bool AcceptClosest(const Picks::Select& closest, EMode& mode)
{
    if (closest.IfCorner())
        return true;
    if (auto group = closest.IfGroup()) {
        if (mode == EMode::Edge || !group->item_select || !group->item_select->IfCorner())
            return false;
        mode = EMode::Vertex;
        return true;
    }
    return mode == EMode::Edge && closest.IfEdge();
}

} // namespace

bool NearbyVertices::FindClosest(Controller& ctrl, int ignore, Picks::Pick& closest)
{
    using C = SnapCodes;
    CtrlNV& own = ctrl.GetAdditionalData(all->ctrl_nvs);
    const double radius = Selection::Current().DistanceVertexMin();
    const double radius2 = radius * radius;
    const Vector3d hand = ToolBase::GetPos(ctrl);
    const int groups = ignore & (C::ACCEPT_SUBGROUP | C::ACCEPT_ANYGROUP);
    constexpr int EDGES = C::IGN_VERTEX | C::IGN_VERTEX_ALONE | C::PREFER_NEARBY_EDGES;
    EMode mode = ignore & EDGES ? EMode::Edge : EMode::Vertex;

    Vector3d position = hand;
    if (own.state == CtrlNV::Locked) {
        if (groups != own.accept_subgroups || mode != own.mode ||
            Vector3d::Distance2(hand, own.hover_vertex_or_edge) > 8 * radius2) {
            own.Forget();
        } else {
            ignore =
                groups | C::IGN_MIDPOINT | (mode == EMode::Edge ? C::ONLY_EDGE : C::ONLY_VERTEX);
            position = own.cur_locked_point;
        }
    }
    closest = SnappingTool::FindClosest(ctrl, ignore, position);

    const Timed::Time now = Timed::time();
    if (!AcceptClosest(*closest, mode)) {
        if (own.state != CtrlNV::Locked || now - own.hover_most_recent >= LOCK_ENDS)
            own.Forget();
        return false;
    }
    const Vector3d point = closest->GetPoint();
    const double away2 = Vector3d::Distance2(own.hover_vertex_or_edge, hand);
    const bool goes_on = own.state != CtrlNV::Off && groups == own.accept_subgroups &&
                         mode == own.mode && (away2 <= radius2 || own.state == CtrlNV::Locked) &&
                         now - own.hover_most_recent <= HOVER_ENDS;
    const bool is_new_center =
        !own.nv || (own.state == CtrlNV::HoverVertex && away2 > 0.5 * radius2);
    own.hover_most_recent = now;
    if (!goes_on) {
        own.state = CtrlNV::HoverVertex;
        own.accept_subgroups = groups;
        own.mode = mode;
        own.hover_vertex_or_edge = point;
        own.nv = nullptr;
        own.scroll_x = 0;
        own.prev_touchpad_x.reset();
        return true;
    }
    if (is_new_center) {
        own.hover_vertex_or_edge = point;
        own.nv = GetNeighbourhood(point, groups, mode);
        own.nv->show_all = false;
    }
    own.nv->Start();
    if (!own.nv->TryGetAnswer() || own.nv->points.empty())
        return true;

    const auto root = Selection::GetModel()->transform;
    const Vector3 head = root->PointToLocal(UserHead()->Position());
    const Vector3 up = root->VectorToLocal({0, 1, 0});
    const Vector3 axis = glm::cross(head - Vector3(point), up) - Vector3(1e-5f); // breaks ties
    own.nv->UpdateAxis(point, axis, closest->IfEdge());
    own.nv->Flash();
    own.ReadTouchpad(ctrl);
    return true;
}

void NearbyVertices::ClearCache()
{
    all->cache.clear();
    all->ctrl_nvs.clear();
}

std::vector<Vector3d> NearbyVertices::Th_FindPoints(const Geometry::BVHAccess& access,
                                                    const Vector3d& center, int accept_subgroups,
                                                    EMode mode, float radius)
{
    constexpr float INFINITE = std::numeric_limits<float>::infinity();
    // On an edge the point shall be neither an end nor where the hand is anyway.
    const double most = 1.5 * radius;
    const Vector3d tweaked = center + Vector3d(0.03391, 0.02312, 0.017398) * most;

    struct Near {
        double distance2;
        Vector3d point;
    };
    std::vector<Near> nearest; // sorted, each point once
    auto add = [&](const Vector3d& point, double at_most) {
        const double distance2 = Vector3d::Distance2(center, point);
        if (!(distance2 < at_most))
            return;
        auto place =
            std::lower_bound(nearest.begin(), nearest.end(), distance2 - SAME,
                             [](const Near& one, double value) { return one.distance2 < value; });
        auto before = nearest.end();
        for (; place != nearest.end() && place->distance2 < distance2 + SAME; ++place) {
            if (Vector3d::Distance2(place->point, point) < SAME * SAME)
                return; // of another face
            if (before == nearest.end() && place->distance2 > distance2)
                before = place;
        }
        nearest.insert(before == nearest.end() ? place : before, {distance2, point});
        if (nearest.size() > RESULT_COUNT_MAX)
            nearest.pop_back();
    };

    const Vector3 f_center(center);
    access.Locate(radius * radius, [&](const BVH::Child& node, float at_most) -> float {
        if (!node.IsLeaf())
            return node.bbox().SqrDistance(f_center);
        const AbstractGeometry& geometry = AsGeometry(node);
        const GroupGeometry& group = *geometry.group_geom;
        auto limit = [&] {
            return nearest.size() < RESULT_COUNT_MAX ? double(at_most) : nearest.back().distance2;
        };
        if (mode == EMode::Vertex) {
            const bool accepted = accept_subgroups == 0 ? group.is_active_self()
                                  : accept_subgroups == SnapCodes::ACCEPT_SUBGROUP
                                      ? group.is_active_rec()
                                      : true;
            if (accepted)
                geometry.ForEachVertex([&](const Vector3d& vertex) { add(vertex, limit()); });
        } else if (group.is_active_self()) {
            geometry.Definition().ForEachEdge(
                [&](const SymEdge& edge) {
                    if (center.DistanceToSegment2(edge.v1, edge.v2) >= limit())
                        return;
                    const double from1 = Vector3d::Distance(tweaked, edge.v1) + most;
                    const double from2 = Vector3d::Distance(tweaked, edge.v2) + most;
                    add(Vector3d::LerpUnclamped(edge.v1, edge.v2, from1 / (from1 + from2)),
                        std::numeric_limits<double>::infinity());
                },
                false);
        }
        return nearest.size() < RESULT_COUNT_MAX ? INFINITE : float(nearest.back().distance2);
    });
    std::vector<Vector3d> points;
    for (auto one = nearest.rbegin(); one != nearest.rend(); ++one)
        points.push_back(one->point);
    return points;
}
