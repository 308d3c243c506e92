#include "painting/T_Bucket.h"

#include "core/MessageBox.h"
#include "core/Options.h"
#include "engine/platform/Numbers.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "painting/MaterialBaseContent.h"
#include "tools/framework/GrayTool.h"
#include "tools/snapping/SelectionQueries.h"
#include "vrui/HtmlToRichText.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Bucket)

namespace {

constexpr int STROKE_PULSE = 400; // microseconds

// A stored number other than 0; `otherwise` for what is no number.
bool ReadSwitch(const char* key, const char* by_default, bool otherwise)
{
    const auto number = ParseInt(MessageBox::ReadRegistry(key, by_default));
    return number ? *number != 0 : otherwise;
}

constexpr const char *WHOLE_GROUPS = "unity_paint_whole_groups",
                     *CONTIGUOUS = "unity_paint_contiguous";
struct PaintOptions {
    Option<bool> whole_groups{[] { return ReadSwitch(WHOLE_GROUPS, "1", true); }};
    Option<bool> contiguous{[] { return ReadSwitch(CONTIGUOUS, "0", false); }};
};
RunState<PaintOptions> options;

Materials& Table()
{
    return *SceneLoader::Get<Materials>();
}

// Three points, each with its place in the texture.
std::vector<double> TexturePlace(const Materials::SourceUV& source)
{
    std::vector<double> place;
    const Vector3d& origin = source.Points()[0];
    const Vector2 uv = source.GetUV(Vector3(origin));
    for (const Vector3d& point : source.Points()) {
        const std::vector<double> at = KApplyGeometry::Vec3a(point);
        place.insert(place.end(), at.begin(), at.end());
        const Vector2 change = source.ChangeAlong(Vector3(point - origin));
        place.insert(place.end(), {double(uv.x) + change.x, double(uv.y) + change.y, 0});
    }
    return place;
}

RecordList SelectedEdges()
{
    RecordList edges;
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    for (const Picks::Pick& edge : Selection::Current().currently_selected)
        SelectionQueries::AddPickMsg(nat, edges, edge);
    return edges;
}

} // namespace

// ── Options ──

bool T_Bucket::GetWholeGroupsOption()
{
    return options->whole_groups();
}
void T_Bucket::SetWholeGroupsOption(bool on)
{
    options->whole_groups.Set(on);
    MessageBox::WriteRegistry(WHOLE_GROUPS, on ? "1" : "0");
}
bool T_Bucket::GetContiguousOption()
{
    return options->contiguous();
}
void T_Bucket::SetContiguousOption(bool on)
{
    options->contiguous.Set(on);
    MessageBox::WriteRegistry(CONTIGUOUS, on ? "1" : "0");
}

// ── Life ──

void T_Bucket::InitializeTool()
{
    KApplyGeometry::SetIcon("Paint", paintBucketEmptyPrefab);
    on_new_model = Model::Begins().Add([this] {
        pointed_at.clear();
        ForgetPicture(); // it is the old model's
    });
}
void T_Bucket::OnDestroyed()
{
    Model::Begins().Remove(on_new_model);
}

void T_Bucket::ActionTakeMaterial(const std::shared_ptr<SourceMaterial>& material,
                                  std::shared_ptr<Materials::SourceUV> source_uv)
{
    if (!material->for_image)
        Table().SetSelectedMaterial(material, std::move(source_uv));
    UpdateMaterialInPaintBucket();
}

// ── What a hand is at ──

std::shared_ptr<SourceMaterial> T_Bucket::FaceSide::OwnMaterial() const
{
    return face->GetSourceMaterial(on_front);
}
std::shared_ptr<SourceMaterial> T_Bucket::FaceSide::VisibleMaterial() const
{
    const auto own = OwnMaterial();
    return own->is_default_material ? group->material : own;
}
std::shared_ptr<Materials::SourceUV> T_Bucket::FaceSide::SourceUV() const
{
    if (!in_opened_group || !OwnMaterial()->has_texture)
        return nullptr;
    auto source = std::make_shared<Materials::SourceUV>(face, on_front, group);
    source->Active(); // it keeps what it finds now: opening a group moves the face
    return source;
}

T_Bucket::FaceSide T_Bucket::SideOf(const Controller& ctrl, const Pick& pick)
{
    const auto on_face = FaceIn(pick);
    const auto group = std::dynamic_pointer_cast<Selection::SelectGroup>(pick);
    if (!on_face || !on_face->face || (group && !group->IsSubgroup(true)))
        return {};
    const auto geometry = Selection::geometry();
    return {on_face->face, group ? group->ggeom : geometry->current_ggeom(), !group,
            OnFront(ctrl, pick)};
}

std::vector<std::shared_ptr<GroupGeometry>> T_Bucket::FaceSide::Places() const
{
    if (in_opened_group)
        return {};
    return {group};
}

Geometry::ReadHandle T_Bucket::Access(const Controller& ctrl)
{
    const auto geometry = Selection::geometry();
    return PressDown(ctrl) ? geometry->WaitReadAccess() : geometry->TryReadAccess();
}

bool T_Bucket::HandleHover(Controller& ctrl)
{
    const Pick closest = FindClosest(ctrl, SnapCodes::ONLY_FACE | SnapCodes::ACCEPT_SUBGROUP);
    AlignmentHapticFeedback(*closest, ctrl, true);
    ctrl.GetAdditionalData(pointed_at) = {};
    if (closest->IsVoid())
        return HoverFromAfar(ctrl);
    HoverTouching(ctrl, closest);
    return false;
}

// ── The tip takes a material ──

void T_Bucket::HoverTouching(Controller& ctrl, const Pick& closest)
{
    const bool is_image = closest->IsSubgroup(false) && !closest->IsSubgroup(true);
    std::string hint = is_image ? "can't sample image, explode it first" : "";
    Quaternion turn = GetRot(ctrl);
    std::shared_ptr<SourceMaterial> material;
    std::shared_ptr<Materials::SourceUV> source_uv;
    if (const auto access = Access(ctrl)) {
        const FaceSide side = SideOf(ctrl, closest);
        ctrl.GetAdditionalData(pointed_at) = side;
        if (side.face) {
            material = side.VisibleMaterial();
            if (PressDown(ctrl))
                source_uv = side.SourceUV();
            const bool has_it = material == Table().GetSelectedMaterial();
            hint = (has_it ? "got '" : "sample material '") +
                   HtmlToRichText::Escape(material->display_name) + "'";
            PolygonBuilder shape;
            PaintedPlaces::Draw(shape, *side.face, side.on_front, side.Places());
            shape.BuildMesh(has_it ? copyMatNoop : copyMat);
            const Vector3 outwards = FrontNormal(closest) * (side.on_front ? 1.0f : -1.0f);
            turn = Between(turn * Vector3(0, 1, 0), outwards) * turn;
        }
    }
    CustomHintSticky(ctrl, closest, hint);
    OverlayDrawing::OverlayPointer(closest->GetPoint(), turn,
                                   is_image ? Selection::Current().cantUseToolPrefab
                                            : paintBucketWithArrow);
    if (material && PressDown(ctrl))
        ActionTakeMaterial(material, source_uv);
}

// ── The laser paints ──

bool T_Bucket::HoverFromAfar(Controller& ctrl)
{
    const Pick preset = PresetTarget();
    const Aim aim = AimLaser(ctrl, preset, false);
    DrawAim(ctrl, aim);
    if (!aim.target)
        return false;
    ctrl.GetAdditionalData(pointed_at) = SideOf(ctrl, aim.target);
    if (Selection::Current().IsTogetherWithSelection(*aim.target))
        overlay_selection_color() = aim.highlight->Get<Color>("g_vOutlineColor").value_or(Color{});
    else
        DrawHighlight(aim);
    if (!PressDown(ctrl))
        return false;
    MixColors();
    if (std::dynamic_pointer_cast<Selection::SelectAlongEdge>(preset)) {
        SendStroke({}, SelectedEdges());
        return false;
    }
    Stroke begun = BeginStroke(aim);
    if (preset)
        SendStroke(begun);
    else
        stroke.Begin(std::move(begun));
    return !preset;
}

void T_Bucket::MixColors()
{
    const auto paint = Table().GetSelectedMaterial();
    for (auto [own, from] : {std::pair{&face_color_mat, paintingFaceMat},
                             std::pair{&group_color_mat, paintingGroupMat}}) {
        if (!own->Get())
            *own = Owned(from->Copy());
        Color color = paint->color;
        color.a = from->Get<Color>("_Color").value_or(Color{}).a;
        (*own)->Set("_Color", color);
    }
}

T_Bucket::Stroke T_Bucket::BeginStroke(const Aim& aim) const
{
    Stroke begun;
    const auto access = Selection::geometry()->WaitBVHAccess();
    const bool contiguous = GetContiguousOption();
    const Selection& selection = Selection::Current();
    if (selection.IsTogetherWithSelection(*aim.target))
        for (const Pick& one : selection.currently_selected)
            begun.on_selection |=
                begun.met.Add(one, aim.on_front, {.contiguous = contiguous}, *access);
    begun.met.Add(aim.target, aim.on_front, {aim.inside_groups, contiguous}, *access);
    return begun;
}

void T_Bucket::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    const Aim aim = AimLaser(follow_ctrl, nullptr, true);
    DrawAim(follow_ctrl, aim);
    if (aim.target)
        if (const auto access = Selection::geometry()->TryBVHAccess())
            if (stroke->met.Add(aim.target, aim.on_front,
                                {aim.inside_groups, GetContiguousOption()}, *access))
                follow_ctrl.HapticPulse(STROKE_PULSE);
    DrawStroke(stroke->met);
    overlay_selection_color() = {0, 0, 0, 0};
}

void T_Bucket::HandleAccept()
{
    SendStroke(*stroke);
}

void T_Bucket::DrawStroke(const PaintStroke& met) const
{
    met.Draw(face_color_mat.Get(), group_color_mat.Get(), changeMat);
}

void T_Bucket::SendStroke(const Stroke& painted, const RecordList& edges)
{
    const auto paint = Table().GetSelectedMaterial();
    const auto source_uv = Table().GetSelectedMaterialSourceUV();
    auto record = NewRecord<KPaint>();
    if (source_uv && painted.met.HasFaces() && source_uv->Active())
        record->v_list = TexturePlace(*source_uv);
    else if (edges.empty() && !painted.met.Changes(paint))
        return;
    record->matname = paint->is_default_material ? "" : paint->name;
    record->matextfile = paint->external_file_name;
    record->matid = paint->external_file_name.empty() ? Table().GetSelectedMaterialIndex() : -3;

    RecordList records = painted.met.PickRecords();
    records.insert(records.end(), edges.begin(), edges.end());
    records.push_back(record);
    const bool keeps_selection = painted.on_selection && edges.empty();
    const auto apply = KApplyGeometry::Named("Paint");
    records.push_back(keeps_selection ? apply->KeepSelected() : apply);

    const TemporaryHiddenOverlays blinking; // the stroke alone, without laser and pointer
    DrawStroke(painted.met);
    ExecuteOp::ExecuteOperations(ExecuteOp::GetNativeGroupTransform(), std::move(records),
                                 ExecuteOp::BlinkSelected::Ignore,
                                 OverlayDrawing::GetMaterialColor(face_color_mat.Get()));
}

// ── The menu ──

std::vector<PopupMenuItem> T_Bucket::ToolMenuCommands(Controller& ctrl)
{
    const auto access = Selection::geometry()->WaitReadAccess();
    const FaceSide side = ctrl.GetAdditionalData(pointed_at);
    const auto here = side.face ? side.VisibleMaterial() : nullptr;
    const auto source_uv = side.face ? side.SourceUV() : nullptr;
    const auto current = here ? here : Table().GetSelectedMaterial();
    auto sample = [here, source_uv] {
        if (here)
            ActionTakeMaterial(here, source_uv);
    };
    auto sample_and_add = [sample, current] {
        sample();
        Table().AddQuickAccessMaterial(current);
    };
    const bool whole = GetWholeGroupsOption(), contiguous = GetContiguousOption();
    using Item = PopupMenuItem;
    const bool own_texture = side.face && side.in_opened_group && side.OwnMaterial()->has_texture;
    const char* position = "texture position...";
    if (side.face && !side.in_opened_group)
        position = "(face is in a subgroup)";
    else if (here && !own_texture && here->has_texture)
        position = "(texture comes from enclosing group)";
    auto move_texture = [bucket = Ref(this), hand = Ref(&ctrl), ray = LaserFinder::CtrlRay(ctrl),
                         side] {
        if (bucket && hand)
            bucket->EnterEditUVMode(*hand, ray, side);
    };
    return {
        Item(position, Item::ActionIf(own_texture, move_texture)),
        Item::separator(),
        Item(here ? "sample '" + HtmlToRichText::Escape(here->display_name) + "'"
                  : "sample material",
             Item::ActionIf(bool(here), sample)),
        Item(here ? "sample and add to quick palette"
                  : "add '" + HtmlToRichText::Escape(current->display_name) + "' to quick palette",
             Item::ActionIf(!current->is_default_material, sample_and_add), ABOUT_PALETTE),
        Item::separator(),
        Item(
            "paint faces inside groups", Item::BulletIf(!whole),
            [] { SetWholeGroupsOption(false); },
            "Paints faces inside groups without\nhaving to open the groups first"),
        Item(
            "paint whole groups", Item::BulletIf(whole), [] { SetWholeGroupsOption(true); },
            "Apply paint to the groups themselves.\nIt shows up on all the faces in the\n"
            "group that have the 'default' material\n(the normal SketchUp behavior)"),
        Item::separator(),
        Item(
            "paint contiguous surfaces", Item::CheckedIf(contiguous),
            [contiguous] { SetContiguousOption(!contiguous); },
            "Includes adjacent faces separated by a\nsoft edge (known as 'surfaces' in "
            "SketchUp)"),
    };
}

void T_Bucket::EnterEditUVMode(Controller& ctrl, Ray ray, const FaceSide& side)
{
    const Pick preset = PresetTarget();
    if (preset && !std::dynamic_pointer_cast<Selection::SelectAlongEdge>(preset))
        if (const Vector3 way = Vector3(preset->GetPoint()) - ray.origin;
            glm::dot(way, way) > 1e-10f)
            ray.direction = Normalized(way);
    if (!edit_uv)
        edit_uv = Instantiate(editUVTool);
    if (edit_uv->StartPickingUVs(ctrl, ray, side.face, side.on_front))
        StartUsingTool(*edit_uv, ctrl, false);
}
