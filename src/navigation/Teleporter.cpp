#include "navigation/Teleporter.h"

#include <mutex>

#include "core/BkgndThread.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/physics/Physics.h"
#include "engine/platform/Numbers.h"
#include "geometry/SourceMaterial.h"
#include "model/Model.h"
#include "navigation/IClickableComponents.h"
#include "navigation/IScan.h"
#include "render/CustomSceneData.h"
#include "tools/snapping/ISectionPlane.h"
#include "vrui/Controller.h"

using namespace engine;

ENGINE_COMPONENT(Teleporter)

namespace {

struct ArcShape {
    float gravity; // as a part of the real one, for t²: a half is the real curve
    float speed;
};
constexpr std::array<ArcShape, 4> SHAPES{{{0.575f, 0.5f}, {0.5f, 1}, {0.69f, 2.5f}, {0.016f, 4}}};
constexpr float MAX_AGE_ANSWER = 0.667f; // seconds, while the model is being changed
constexpr float STILL_UPRIGHT = 0.9f;    // height of the model's up

// Bright at both edges, darker in the middle.
Ref<Texture> BeamTexture()
{
    constexpr int HEIGHT = 64;
    Image image{1, HEIGHT, Format::RGB24, {}};
    for (int i = 0; i < HEIGHT; i++) {
        const double s = double(i) / (HEIGHT - 1);
        const double level = RoundEven(std::clamp(1 - 2.2 * s * (1 - s), 0.0, 1.0) * 255);
        image.pixels.insert(image.pixels.end(), 3, uint8_t(level));
    }
    auto texture = Texture::Create(image, true, false);
    texture->wrap_u = texture->wrap_v = Wrap::Clamp;
    return texture;
}

Parabola::VertexConfirmation WhatThePlaneLeaves()
{
    constexpr double ON_THE_PLANE = -2e-5;
    auto section = Offered<ISectionPlane>();
    const auto plane = section ? section->TryGetSectionPlane() : std::nullopt;
    if (!plane)
        return {};
    return [plane = *plane](Vector3 point) {
        return plane.SignedDistanceToPoint(Vector3d(point)) > ON_THE_PLANE;
    };
}

} // namespace

// Shared with the jobs that it schedules.
struct Teleporter::LineCaster {
    BkgndThread::Dispatcher jobs;

    std::mutex lock; // guards the next three: the last answer
    GeomCastHit hit;
    LineCastResult result = LineCastResult::NoResult;
    Timed::Time asked_at;
};

void Teleporter::OnStart()
{
    model = SceneLoader::Get<Model>();
    arc = object->Add<TeleportArc>();
    set_gravity_setting(DEFAULT_GRAVITY_SETTING);
    auto reticle = [&](Ref<O_PointerWithScale> reticle_template) {
        auto made = Instantiate(reticle_template, model->transform);
        made->object->SetActive(false);
        return made;
    };
    invalid_reticle = reticle(invalidReticlePrefab);
    destination_reticle = reticle(destinationReticlePrefab);
    animation_reticle = reticle(animationReticlePrefab);
    teleportMaterial = teleportMaterial->Copy();
    teleportMaterial->Set("_MainTex", BeamTexture());
}

void Teleporter::set_gravity_setting(int setting)
{
    const ArcShape& shape = SHAPES.at(size_t(setting));
    _gravity_setting = setting;
    _half_gravity = shape.gravity * Physics::gravity;
    _speed_multiplier = shape.speed;
}

Teleporter::Beam Teleporter::BeamOriginAndDirection(const Controller& controller) const
{
    static const Vector3 BEAM_DIR = Euler({-25, 0, 0}) * Vector3(0, 3, 10);
    Vector3 offset(0);
    if (controller.controllerModel() == Controller::Model::Knuckles)
        offset = {controller.index() == 0 ? 0.0116f : -0.0116f, -0.0138f, -0.0214f};
    return {controller.transform->PointToWorld(offset),
            controller.Hotspot()->DirectionToWorld(BEAM_DIR) * _speed_multiplier};
}

// ── One aim ──

void Teleporter::TeleportDown()
{
    dispatcher = nullptr;
    choosing_destination = true;
}

std::optional<Vector3> Teleporter::TeleportUp()
{
    const bool chosen = choosing_destination && destination_valid;
    CancelArc();
    return chosen ? std::optional(destination_position) : std::nullopt;
}

void Teleporter::CancelArc()
{
    if (!choosing_destination)
        return;
    arc->Hide();
    dispatcher = nullptr;
    for (auto& reticle : {invalid_reticle, destination_reticle, animation_reticle})
        reticle->object->SetActive(false);
    destination_valid = choosing_destination = destination_visible = false;
}

bool Teleporter::FindsFloor() const
{
    return model->transform->Up().y > STILL_UPRIGHT;
}

void Teleporter::TeleportDrag(const Controller& controller, TeleportAnim& anim)
{
    if (!choosing_destination)
        return;
    const Beam beam = BeamOriginAndDirection(controller);
    arc->startPos = beam.origin;
    arc->projectileVelocity = beam.direction;
    destination_valid = destination_visible = false;

    GeomCastHit hit;
    auto result = LineCastResult::NoResult;
    if (FindsFloor())
        result = DrawArc(hit, anim.check_anim_ggeom);
    else
        arc->Hide();

    Color color = invalidArcColor;
    bool clickable = false;
    if (result == LineCastResult::HitOk) {
        color = validArcColor;
        destination_valid = true;
        destination_position = model->transform->PointToWorld(hit.w_point);
    } else if (result == LineCastResult::HitAnim) {
        color = animationArcColor;
        anim.anim_ggeom = hit.anim_ggeom;
        clickable = hit.anim_ggeom && IsClickable(*hit.anim_ggeom);
    }
    destination_visible = destination_valid || clickable || result == LineCastResult::HitStop ||
                          result == LineCastResult::HitNoWalk;
    if (destination_visible)
        PlaceReticles(hit);
    destination_reticle->object->SetActive(result == LineCastResult::HitOk);
    invalid_reticle->object->SetActive(result == LineCastResult::HitStop);
    animation_reticle->object->SetActive(clickable);
    arc->SetColor(color);
}

// Also those that don't show: the desktop is told where the invalid one is.
void Teleporter::PlaceReticles(const GeomCastHit& hit)
{
    Vector3 point, normal;
    hit.Model2GlobalCoords(*model->transform, point, normal);
    const Quaternion flat = Look(normal) * Euler({90, 0, 0}); // on the face
    for (auto& reticle : {invalid_reticle, animation_reticle}) {
        reticle->transform->SetPosition(point);
        reticle->transform->SetRotation(flat);
    }
    animation_reticle->transform->SetLocalScale(
        Vector3(1 / std::sqrt(model->transform->WorldScale().y)));
    destination_reticle->transform->SetPosition(point);
    destination_reticle->transform->SetLocalRotation({1, 0, 0, 0});
    destination_reticle->transform->SetLocalScale(Vector3(0.5f));
}

// ── The search, one frame behind the hand ──

Parabola Teleporter::InTheModel() const
{
    const Transform& root = *model->transform;
    return {root.PointToLocal(arc->startPos), root.VectorToLocal(arc->projectileVelocity),
            root.VectorToLocal(_half_gravity).y, WhatThePlaneLeaves()};
}

LineCastResult Teleporter::PostLineCast(bool check_anim_ggeom, const Parabola& parabola,
                                        GeomCastHit& hit)
{
    if (!dispatcher)
        dispatcher = std::make_shared<LineCaster>();
    const float real_A = model->transform->VectorToLocal(Physics::gravity * 0.5f).y;
    const bool ground = !CustomSceneData::custom_scene_ready();
    const auto offered = Offered<IScan>();
    const auto scan = offered ? offered->Box() : std::nullopt;
    if (model->geometry)
        dispatcher->jobs.Schedule([caster = dispatcher, geometry = model->geometry, parabola,
                                   real_A, check_anim_ggeom, ground, scan, now = Timed::time()] {
            GeomCastHit found;
            auto result = LineCastResult::NoResult;
            {
                // Corners move in place while a group opens.
                auto access = geometry->TryBVHAccess();
                if (!access)
                    return;
                result = Th_FindProjectileCollision(*geometry, *access, parabola, real_A,
                                                    check_anim_ggeom, ground, scan, found);
            }
            std::lock_guard hold(caster->lock);
            caster->hit = std::move(found);
            caster->result = result;
            caster->asked_at = now;
        });

    std::lock_guard hold(dispatcher->lock);
    if (Timed::time() - dispatcher->asked_at > MAX_AGE_ANSWER)
        return LineCastResult::NoResult;
    hit = dispatcher->hit;
    if (dispatcher->result == LineCastResult::HitOk && hit.material && hit.material->NoWalk())
        return hit.anim_ggeom ? LineCastResult::HitAnim : LineCastResult::HitNoWalk;
    return dispatcher->result;
}

LineCastResult Teleporter::DrawArc(GeomCastHit& hit, bool check_anim_ggeom)
{
    const Parabola parabola = InTheModel();
    auto result = PostLineCast(check_anim_ggeom, parabola, hit);
    if (result == LineCastResult::NoResult) {
        arc->Hide();
        return result;
    }
    arc->arcHitTime = result == LineCastResult::Miss ? TeleportArc::NOTHING_HIT : hit.hit_time;
    if (CustomSceneData::custom_scene_ready()) {
        GeomCastHit around;
        bool walkable = false;
        if (CustomSceneHit(*model->transform, parabola, arc->arcHitTime, around, walkable)) {
            hit = around;
            arc->arcHitTime = hit.hit_time;
            result = walkable ? LineCastResult::HitOk : LineCastResult::HitStop;
        }
    }
    arc->initial_beam_thickness = 1;
    arc->final_beam_thickness = model->transform->LocalScale().y;
    arc->current_half_gravity = _half_gravity;
    arc->floor_point.reset();
    if (result == LineCastResult::HitOk)
        arc->floor_point = model->transform->PointToWorld(hit.w_point);
    arc->DrawArc();
    return result;
}

// ── For others ──

Ref<Overlay> Teleporter::GetCurrentOverlay() const
{
    if (choosing_destination)
        for (auto& reticle : {destination_reticle, invalid_reticle, animation_reticle})
            if (reticle->object->ActiveSelf())
                return reticle;
    return {};
}

std::optional<Teleporter::Place> Teleporter::GetDestinationPosRot() const
{
    if (!choosing_destination || !destination_visible)
        return std::nullopt;
    return Place{invalid_reticle->transform->LocalPosition(),
                 invalid_reticle->transform->LocalRotation()};
}

Ref<TeleportArc> Teleporter::TryCurrentArcIfActive() const
{
    return arc && arc->BeamIsEnabled() ? arc : nullptr;
}
