// The boxes that show which groups are animated.

#include "dyncomp/AnimationFinder.h"
#include "engine/frame/Frame.h"
#include "model/Model.h"
#include "tools/snapping/Selection.h"
#include "vrui/Controller.h"

using namespace engine;

namespace {

constexpr float OUTLINER_MARGIN = 0.015f; // metres at the hand
constexpr size_t BATCH = 500;             // boxes drawn at once

// From the cube of one metre about the origin to the group's box.
Matrix4x4 BoxMatrix(const Bounds& bounds, const Matrix4x4d& place, double expand = 0)
{
    const NotAlignedBounds box(bounds, place, expand);
    return {Vector4(2.0f * box.dx, 0), Vector4(2.0f * box.dy, 0), Vector4(2.0f * box.dz, 0),
            Vector4(box.center, 1)};
}

} // namespace

void AnimationFinder::SetupVisibility()
{
    if (std::exchange(updated_frame_num, Frame::Number()) == Frame::Number())
        return;
    draw_others = false;
    highlights = {};
}

void AnimationFinder::DrawOthers()
{
    SetupVisibility();
    draw_others = true;
    ComputeCDefsWithAnimation();
}

void AnimationFinder::DrawGroup(const Controller& ctrl, const Group& ggeom, DrawMode mode,
                                std::optional<Matrix4x4> move_rot_matrix)
{
    SetupVisibility();
    highlights.at(size_t(ctrl.index())) = {ggeom, mode};
    draw_move_rot_matrix = move_rot_matrix;
}

// Nothing is worked out again while nothing has changed: a model may have ten thousand of them.
void AnimationFinder::UpdateBoxes(const Geometry::ReadAccess& access, const CDefs& cdefs,
                                  const Matrix4x4& model_place)
{
    const auto tweaks = PositionTweaks::FetchPositionTweaks();
    const bool same = boxes.known && boxes.tweaks == tweaks;
    if (!same) {
        boxes = {.tweaks = tweaks, .known = true};
        for (const auto& cdef : cdefs) {
            const Bounds bounds = access.ComputeBounds(*cdef);
            for (const auto& ggeom : cdef->rendered_groups.All()) {
                if (!CanBeFound(*ggeom))
                    continue;
                boxes.groups.push_back(ggeom);
                boxes.in_model.push_back(
                    BoxMatrix(bounds, PositionTweaks::TweakMatrix(tweaks, ggeom)));
            }
        }
    }
    if (same && boxes.model_place == model_place)
        return;
    boxes.model_place = model_place;
    boxes.in_world.clear();
    for (const Matrix4x4& box : boxes.in_model)
        boxes.in_world.push_back(model_place * box);
}

// Those under a hand have their own look, and are left out.
void AnimationFinder::DrawBatches(Camera& camera, const Looks& looks) const
{
    const std::span<const Matrix4x4> all(boxes.in_world);
    std::vector<size_t> ends{all.size()};
    for (const Highlight& highlight : highlights)
        if (highlight.ggeom)
            for (size_t i = 0; i < boxes.groups.size(); ++i)
                if (boxes.groups[i] == highlight.ggeom)
                    ends.push_back(i);
    std::sort(ends.begin(), ends.end());
    size_t begin = 0;
    for (const size_t end : ends) {
        for (; begin < end; begin += BATCH)
            DrawInstanced(looks.cube, 0, all.subspan(begin, std::min(BATCH, end - begin)),
                          looks.others, {.camera = &camera});
        begin = end + 1;
    }
}

void AnimationFinder::DrawAnimationBoxes(Camera& camera, const Looks& looks)
{
    const auto geometry = Selection::geometry();
    if (updated_frame_num != Frame::Number() || !geometry)
        return;
    auto access = geometry->TryReadAccess();
    if (!access)
        return;
    Matrix4x4 model_place = Selection::GetModel()->transform->LocalToWorld();
    if (draw_others) {
        std::shared_ptr<const CDefs> cdefs;
        {
            std::lock_guard hold(lock);
            cdefs = cdefs_with_animations;
        }
        if (cdefs) {
            UpdateBoxes(*access, *cdefs, model_place);
            DrawBatches(camera, looks);
        }
    }
    if (draw_move_rot_matrix)
        model_place = model_place * *draw_move_rot_matrix;
    const auto tweaks = PositionTweaks::FetchPositionTweaks();
    for (const Highlight& highlight : highlights) {
        if (!highlight.ggeom)
            continue;
        const double expand = highlight.mode == DrawMode::Outliner
                                  ? Selection::Current().ScaleDistanceCtrl(OUTLINER_MARGIN)
                                  : 0;
        const Matrix4x4 box =
            BoxMatrix(access->ComputeBounds(*highlight.ggeom->gdef->cdef),
                      PositionTweaks::TweakMatrix(tweaks, highlight.ggeom), expand);
        Draw(looks.cube, 0, model_place * box, looks.by_mode.at(size_t(highlight.mode)),
             {.camera = &camera});
    }
}
