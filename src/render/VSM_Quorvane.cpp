#include "render/VSM_Quorvane.h"

#include <cmath>

#include "core/Offered.h"
#include "core/Options.h"
#include "engine/scene/Template.h"
#include "render/IModelRoot.h"
#include "render/ZozeRevezu.h"

using namespace engine;

ENGINE_COMPONENT(VSM_Quorvane)

void VSM_Quorvane::OnStart()
{
    auto below = object->Below<ShadowVSM>();
    shadowvsm = below.at(0);
}

void VSM_Quorvane::RecomputeIncremental()
{
    if (recompute != Recompute::Full)
        recompute = Recompute::IncrInvalid;
}

void VSM_Quorvane::RecomputeIncrementalIfFar()
{
    if (MovedFar())
        RecomputeIncremental();
}

bool VSM_Quorvane::MovedFar() const
{
    auto root = Offered<IModelRoot>();
    Ref<Transform> model = root->RootTransform();
    float scale = model->LocalScale().y * model_scale;
    if (scale < 0.6666667f || scale > 1.5f)
        return true;
    if (glm::distance(model->PointToWorld(model_center), ORIGIN) > 1.5f)
        return true;
    Quaternion then = model->Rotation() * model_orientation;
    float d = std::min(std::abs(glm::dot(then, root->SunLightTransform()->Rotation())), 1.0f);
    return d <= 0.999999f && glm::degrees(2 * std::acos(d)) > 1.5f;
}

void VSM_Quorvane::CaptureModelCoordinates()
{
    auto root = Offered<IModelRoot>();
    Ref<Transform> model = root->RootTransform();
    model_center = model->PointToLocal(ORIGIN);
    model_orientation = glm::inverse(model->Rotation()) * root->SunLightTransform()->Rotation();
    model_scale = 1 / model->LocalScale().y;
}

ShadowVSM::ShadowParameters VSM_Quorvane::GetShadowParameters(ZozeRevezu& renderer)
{
    CaptureModelCoordinates();
    ShadowVSM::ShadowParameters parameters;
    parameters.position = model_center;
    parameters.rotation = model_orientation;
    parameters.scale = model_scale;
    parameters.depthCommandBuffer = renderer.BuildShadowCommandBuffer();
    // The room's floor, y = 0 of the world, as the model's own coordinates have it.
    parameters.floor = Row(Offered<IModelRoot>()->RootTransform()->LocalToWorld(), 1);
    return parameters;
}

void VSM_Quorvane::UpdateShadows(ZozeRevezu& renderer)
{
    // The map is drawn in the model's frame; what isn't part of the model finds itself there.
    GlobalProperties().Set("VSM_WorldToModel",
                           Offered<IModelRoot>()->RootTransform()->WorldToLocal());
    if (!ShadowsAreEnabled())
        return DisableShadows();
    if (recompute != Recompute::No && !renderer.TryGetLocalBounds())
        return DisableShadows(); // as long as nothing casts any
    shadowvsm->ReleaseIfIdle();
    switch (recompute) {
    case Recompute::No:
        return;
    case Recompute::Full:
        recompute = Recompute::No;
        if (shadowvsm->UpdateShadowsFull(GetShadowParameters(renderer)))
            EnableShadows();
        else
            DisableShadows();
        return;
    case Recompute::Incr:
    case Recompute::IncrInvalid:
        break;
    }

    if (!recomputer || recomputer_renderer != Ref(&renderer)) {
        recompute = Recompute::Incr;
        recomputer = shadowvsm->UpdateShadowsIncrementalCascade(GetShadowParameters(renderer));
        recomputer_renderer = &renderer;
        if (!recomputer) {
            recompute = Recompute::No;
            return DisableShadows();
        }
    } else {
        // Uploads since the last step may have replaced the buffers that it draws.
        renderer.BuildShadowCommandBuffer();
    }
    if (recomputer->Step())
        return; // the next cascade in the next frame
    recomputer.reset();
    EnableShadows();
    if (recompute == Recompute::Incr)
        recompute = Recompute::No;
}

bool VSM_Quorvane::ShadowsAreEnabled()
{
    return ShadowsPercentageSetting() > 0;
}

void VSM_Quorvane::EnableShadows()
{
    ZozeRevezu::SetGlobalShadows(ShadowsPercentageSetting() / 100.0f);
}

void VSM_Quorvane::DisableShadows()
{
    ZozeRevezu::SetGlobalShadows(0);
    recomputer.reset();
    if (shadowvsm)
        shadowvsm->DestroyInternals();
}
