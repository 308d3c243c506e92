#include "model/Model.h"

#include "core/Offered.h"
#include "core/Options.h"
#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "engine/gpu/Camera.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "geometry/ILoadingScreen.h"
#include "geometry/ILocalEngine.h"
#include "geometry/IModelFeed.h"
#include "geometry/NativeTransform.h"
#include "model/DisplayOptions.h"
#include "model/IModelWatcher.h"
#include "model/ITextLabels.h"
#include "render/Materials.h"
#include "render/SkyboxPicker.h"
#include "render/TableauChanger.h"
#include "render/VSM_Quorvane.h"
#include "render/ZozeRevezu.h"

using namespace engine;

ENGINE_COMPONENT(Model)

void Model::OnCreated()
{
    if (auto sun = SceneObject::Find("Static Lighting/Directional Light"))
        sun_light_transform = sun->transform;
    if (sun_light_transform)
        initial_fixed_sun_rotation = current_fixed_sun_rotation =
            DisplayOptions::Current().option_sun_direction = sun_light_transform->Rotation();
    Offer<IModelRoot>(this);
}

void Model::OnDestroyed()
{
    TakeBack<IModelRoot>(this);
    Geometry::SetCurrent(nullptr);
    if (geometry)
        geometry->bkgnd_thread->RShutdown();
}

void Model::OnStart()
{
    materials = SceneLoader::Get<Materials>();
    if (auto referential = transform->Find("Referential")) {
        referentialObject = referential->object;
        referentialObject->SetActive(false);
    }
}

Ref<ZozeRevezu> Model::Renderer() const
{
    return huge_sketch;
}

// ── A new model ──

Event<>& Model::Begins()
{
    static RunState<Event<>> begins;
    return *begins;
}
Event<>& Model::EditingSwitched()
{
    static RunState<Event<>> switched;
    return *switched;
}
void Model::DisableEditing(bool disabled)
{
    if (std::exchange(editing_disabled, disabled) != disabled)
        EditingSwitched()();
}

void Model::SetPseudoOpaqueAlpha()
{
    const float alpha = std::clamp(float(GetOptionPseudoOpaqueAlpha()) / 100, 0.0f, 1.0f);
    if (huge_sketch && huge_sketch->SetPseudoOpaqueAlpha(alpha))
        SceneLoader::Get<VSM_Quorvane>()->RecomputeIncremental();
    SceneLoader::OneShotEvent([] {
        if (auto labels = Offered<ITextLabels>())
            labels->UpdatePseudoOpaqueAlpha();
    });
}

void Model::SetupEmptyModel(std::vector<Vector3d> min_max, float new_initial_scale,
                            bool new_tutorial, bool is_standalone, std::string new_remote_filename)
{
    if (min_max.size() < 2)
        throw BadRecord("a model without bounds");
    frameAroundGroups = false;
    if (auto watcher = Offered<IModelWatcher>())
        watcher->StartupDeactivate();
    if (geometry)
        geometry->bkgnd_thread->RShutdown();
    Begins()();
    MakeBoundingBoxValid(min_max[0], min_max[1]);
    tutorial = new_tutorial;
    initial_scale = new_initial_scale;
    remote_filename = std::move(new_remote_filename);
    model_guid.clear();
    materials->ClearMaterials();
    materials->keeps_what_leaves = is_standalone;
    all_scenes.clear();
    auto layer = std::make_shared<Layer>();
    layer->name = "Layer0";
    all_layers = {layer};
    all_layer_folders.clear();
    all_external_components.Clear();
    DisplayOptions::ClearShadowTime();
    can_paste = cloud_layers = false;
    saved_initial_cloud_shadow_info = nullptr;
    if (initial_scale == 0) {
        Vector3d origin, post_adjust;
        ComputeTopLevelScale(min_max[0], min_max[1], origin, post_adjust);
    }

    Ref<ZozeRevezu> old_sketch = huge_sketch;
    huge_sketch = Instantiate(largeSketchPrefab, transform);
    huge_sketch->actionAfterFirstPreCull.Add(
        [shadows = SceneLoader::Get<VSM_Quorvane>()](ZozeRevezu& renderer) {
            shadows->UpdateShadows(renderer);
        });
    if (geometry)
        geometry->Dispose();
    geometry = Geometry::Create(huge_sketch->Feed(), materials->default_material, tutorial);
    local_filename.clear();
    if (is_standalone)
        if (auto engine = Offered<ILocalEngine>())
            geometry->cgeometry = engine->NewState(geometry);
    Geometry::SetCurrent(geometry);
    linear_fog_info.reset();
    DisplayOptions::UpdateOptions(); // the new renderer knows neither edges nor sun yet
    SetPseudoOpaqueAlpha();
    if (auto screen = Offered<ILoadingScreen>())
        screen->StartLoadingModel(initial_scale == 0 ? huge_sketch->object : nullptr);

    // The old renderer lives until the new one has something to show.
    SceneLoader::OneShotEvent([model = Ref<Model>(this), old_sketch, min_max] {
        if (old_sketch)
            Destroy(old_sketch->object);
        if (!model)
            return;
        if (model->initial_scale == 0) {
            model->SetOriginalScale(min_max[0], min_max[1]);
            if (!SkyboxPicker::AlwaysHideWarehouse())
                TableauChanger::UpdateTableau(TableauChanger::Warehouse);
            return;
        }
        const float scale = model->initial_scale;
        const Vector3 first(min_max.size() > 2 ? min_max[2] : Vector3d::zero);
        Vector3 head{0};
        if (auto camera = Camera::Main())
            head = camera->transform->Position();
        model->transform->SetLocalScale(Vector3(scale));
        model->transform->SetRotation(Quaternion(1, 0, 0, 0));
        model->transform->SetPosition(Vector3(head.x, 0, head.z) - first * scale);
        TableauChanger::UpdateTableau(TableauChanger::Outside); // or walls would cut through it
        model->SetShadowInfo();
        model->MovedOrScaled(true, true);
    });
}

void Model::StartUpdate(std::vector<int> id_list, std::optional<std::vector<double>> path_group_id,
                        std::optional<std::vector<std::shared_ptr<SourceMaterial>>> new_materials)
{
    const bool hide = DisplayOptions::Current().option_hide_rest_of_model;
    geometry->bkgnd_thread->RStartUpdate(std::move(id_list), std::move(path_group_id),
                                         hide ? GroupGeometry::Visibility::Hidden
                                              : GroupGeometry::Visibility::Alternate,
                                         std::move(new_materials));
}

// ── Size and place ──

void Model::MakeBoundingBoxValid(Vector3d& min, Vector3d& max)
{
    if (max.x < min.x || max.y < min.y || max.z < min.z) {
        min = {-0.5, 0, -0.5};
        max = {0.5, 0.5, 0.5};
    }
    constexpr double LEAST = 0.1;
    for (int axis = 0; axis < 3; axis++) {
        if (max[axis] - min[axis] >= LEAST)
            continue;
        const double middle = (min[axis] + max[axis]) / 2;
        min[axis] = middle - LEAST / 2;
        max[axis] = middle + LEAST / 2;
    }
}

void Model::ComputeTopLevelScale(Vector3d min, Vector3d max, Vector3d& origin,
                                 Vector3d& post_adjust)
{
    constexpr float ROOM = 1.6f, REAL_SIZE_UP_TO = 1.3124999f;
    if (min.x > max.x)
        min = max = Vector3d::zero;
    origin = (min + max) / 2;
    const Vector3 size = glm::max(Vector3(max - min), Vector3(0.01f));
    const float height = size.y / ROOM * 3;
    float excess = std::max({size.x / ROOM, height, size.z / ROOM});
    post_adjust = Vector3d::zero;
    if (excess < REAL_SIZE_UP_TO)
        excess = 1;
    else
        post_adjust.y = 1 - 0.6f * height / excess;
    toplevel_scale = 1 / excess;
}

void Model::SetOriginalScale(Vector3d min, Vector3d max)
{
    MakeBoundingBoxValid(min, max);
    Vector3d origin, post_adjust;
    ComputeTopLevelScale(min, max, origin, post_adjust);
    if (tutorial && Vector3d::Distance(min, max) < 5) {
        toplevel_scale = 1;
        origin = post_adjust = Vector3d::zero;
        min = {-2, 0, -1.5};
        max = {2, 0, 1.5};
    }
    origin.y = min.y;
    transform->SetLocalScale(Vector3(toplevel_scale));
    transform->SetPosition({0, 0, 0});
    transform->SetRotation(Quaternion(1, 0, 0, 0));
    toplevel_position = Vector3(post_adjust) - transform->VectorToWorld(Vector3(origin));
    transform->SetPosition(toplevel_position);
    if (auto screen = Offered<ILoadingScreen>())
        screen->GotOriginalScale(Vector3(origin), Vector3(max - min));
    MovedOrScaled(true, true);
}

// ── Axes ──

static bool FitsSinglePrecision(const Matrix4x4d& m)
{
    for (int row = 0; row < 4; row++)
        for (int column = 0; column < 4; column++)
            if (!(std::abs(m(row, column)) <= std::numeric_limits<float>::max()))
                return false;
    return true;
}

void Model::SetAxesTransform(const std::optional<Matrix4x4d>& axes_transform_opt)
{
    if (axes_transform_opt && !FitsSinglePrecision(*axes_transform_opt)) {
        Log::Warning("The desktop's axes lie beyond all bounds, so the old ones stay");
        return;
    }
    Matrix4x4d m;
    {
        std::lock_guard hold(axes_transform_lock);
        if (axes_transform_opt)
            nonnative_axes_transform = *axes_transform_opt;
        m = nonnative_axes_transform;
    }
    if (nativeonly_edit_transform) {
        if (nonnative_axes_are_toplevel)
            m = Matrix4x4d::identity;
        m = m * *nativeonly_edit_transform;
        auto safe_inverse = [](double x, double y, double z) {
            const double length = Vector3d(x, y, z).magnitude();
            return length < 1e-8 ? 1 : 1 / length;
        };
        m = m * Matrix4x4d::GetTranslationScalingMatrix(Vector3d::zero,
                                                        {safe_inverse(m.m00, m.m10, m.m20),
                                                         safe_inverse(m.m01, m.m11, m.m21),
                                                         safe_inverse(m.m02, m.m12, m.m22)});
    }
    axes_transform = m;
    inv_axes_transform = Matrix4x4d::Inverse(m);
    const Vector3d x = ReferentialToVector(Vector3d::right), y = ReferentialToVector(Vector3d::up),
                   z = ReferentialToVector(Vector3d::forward);
    axes = {x, y, z, Vector3d::Cross(y, z), Vector3d::Cross(z, x), Vector3d::Cross(x, y)};

    if (!referentialObject)
        return;
    auto arrows = referentialObject->transform;
    arrows->SetLocalPosition(m.ExtractPosition());
    // Red, green and blue follow the desktop: its Y is our Z.
    constexpr int AXIS_OF_ARROW[] = {0, 2, 1};
    for (int i = 0; i < std::min(3, arrows->ChildCount()); i++) {
        Vector3d direction = axes[static_cast<size_t>(AXIS_OF_ARROW[i])];
        if (direction.sqrMagnitude() < 1e-15)
            direction = Vector3d::FromAxis(AXIS_OF_ARROW[i]);
        arrows->Child(i)->SetLocalRotation(Look(Vector3(direction)));
    }
}

void Model::SetEditTransform(const Matrix4x4d& mat)
{
    nonnative_edit_transform = mat;
    edit_transform = nativeonly_edit_transform ? mat * *nativeonly_edit_transform : mat;
    std::lock_guard hold(edit_transform_lock);
    edit_transform_f = static_cast<Matrix4x4>(edit_transform);
    edit_transform_f_inv = glm::inverse(edit_transform_f);
}

Matrix4x4 Model::EditTransform() const
{
    std::lock_guard hold(edit_transform_lock);
    return edit_transform_f;
}

Matrix4x4 Model::EditTransformInverse() const
{
    std::lock_guard hold(edit_transform_lock);
    return edit_transform_f_inv;
}

void Model::UpdateAxesAndEditTransform()
{
    if (!geometry)
        return;
    {
        auto access = geometry->TryReadAccess();
        if (!access) {
            SceneLoader::OneShotEvent([model = Ref<Model>(this)] {
                if (model)
                    model->UpdateAxesAndEditTransform();
            });
            return;
        }
        auto group = access->CurrentGroup();
        const auto native = group->gdef->cdef->native_transform;
        if (!native) {
            if (!nativeonly_edit_transform)
                return;
            nativeonly_edit_transform.reset();
        } else {
            while (group && group->gdef->cdef->native_transform)
                group = group->Parent();
            nonnative_axes_are_toplevel = !group || !group->Parent();
            if (nativeonly_edit_transform == native->transform)
                return;
            nativeonly_edit_transform = native->transform;
        }
    }
    SetEditTransform(nonnative_edit_transform);
    SetAxesTransform({});
}

// ── The rest ──

std::vector<bool> Model::VisibleLayers() const
{
    std::vector<bool> visible;
    for (const auto& layer : all_layers)
        visible.push_back(layer->Visible());
    return visible;
}

void Model::SetUndoHistory(std::vector<std::string> history, int undone_ops)
{
    for (std::string& name : history)
        if (name.empty())
            name = "Non-VR operation";
    undo_history = std::move(history);
    undone_operations = std::clamp(undone_ops, 0, static_cast<int>(undo_history.size()));
}

void Model::SetConfig(const std::string& setting, const std::vector<double>& values,
                      Ref<Object> tutorial_tool, bool from_cloud)
{
    if (setting == "allowed_actions") {
        const bool was_read_only = allowed_actions[AA_READONLY];
        for (size_t i = 0; i < allowed_actions.size(); i++)
            allowed_actions[i] = i < values.size() && values[i] > 0;
        if (from_cloud)
            for (int action : {AA_TELEPORTING, AA_MOVE_ROTATE, AA_EDITING})
                allowed_actions[static_cast<size_t>(action)] = true;
        tutorialTool = tutorial_tool;
        if (auto watcher = Offered<IModelWatcher>())
            watcher->UpdateAllowedActions();
        if (allowed_actions[AA_READONLY] != was_read_only)
            EditingSwitched()();
        DisplayOptions::UpdateOptions();
    } else if (setting == "length_format") {
        if (values.empty())
            throw BadRecord("a length format without a value");
        if (values[0] < 0 || values[0] >= 4 || std::isnan(values[0])) {
            Log::Warning("There is no length format " + NumberText(values[0]));
            return;
        }
        length_format = static_cast<LengthFormat>(ToInt(values[0]));
        if (auto watcher = Offered<IModelWatcher>())
            watcher->ChangedTopLevelScalePositionRotation(false, false);
    } else if (setting != "snap_scale") {
        std::string text;
        for (double value : values)
            text += (text.empty() ? "" : ", ") + NumberText(value);
        Log::Warning("Unknown setting '" + setting + "' would be set to " + text);
    }
}

Ref<SceneObject> Model::NewGameObjStructure(std::string name, Ref<Transform> parent)
{
    auto made = SceneObject::Create(std::move(name), parent ? parent : transform);
    SetNoTransform(*made->transform);
    return made;
}

void Model::SetNoTransform(Transform& transform)
{
    transform.SetLocalPosition({0, 0, 0});
    transform.SetLocalRotation(Quaternion(1, 0, 0, 0));
    transform.SetLocalScale({1, 1, 1});
}
