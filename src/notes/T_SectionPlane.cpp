#include "notes/T_SectionPlane.h"

#include "core/Offered.h"
#include "engine/scene/Template.h"
#include "notes/MeasuringLines.h"
#include "tools/framework/IUpperTools.h"

using namespace engine;

ENGINE_COMPONENT(T_SectionPlane)

namespace {

constexpr int ANYWHERE = SnapCodes::ACCEPT_ANYGROUP | SnapCodes::ACCEPT_REFERENTIAL;
constexpr Color GREY{0.5f, 0.5f, 0.5f, 1};

SectionPlane& Plane()
{
    return SectionPlane::Current();
}

} // namespace

void T_SectionPlane::InitializeTool()
{
    Plane().markers = {starPlaneMovingPrefab, starPlaneFixedPrefab, starPlaneSelectPrefab};
    MeasuringLines::Offer();
}

// Hands find things where they stand at rest, so an open door would be found where it isn't.
void T_SectionPlane::SwitchToToolOnController(Controller&)
{
    if (auto animations = Offered<IAnimations>())
        animations->DeactivateAnimations(true, false);
}

bool T_SectionPlane::HandleHover(Controller& ctrl)
{
    Pick closest = FindClosest(ctrl, ANYWHERE | SnapCodes::ACCEPT_SECTIONPLANE);
    AutoAdjust(closest, {.hovering = true, .max_inputpoints = 1, .follow_ctrl = &ctrl});
    OverlayPointer(closest->GetPoint(), GetRot(ctrl));
    auto existing = std::dynamic_pointer_cast<SelectSectionPlane>(closest);
    if (existing)
        FlashFlat(ctrl, closest, Selection::DELETE_COLOR);
    else
        closest->FlashSnatchIcon(true);
    CustomHintAndInputPoint(ctrl, closest,
                            existing ? "move/remove section plane"
                                     : "section plane" + closest->GetText(" on "));
    if (!PressDown(ctrl))
        return false;
    if (!existing)
        Plane().EraseSectionPlane();
    auto initial = std::make_shared<InputPoint>();
    initial->SetPosition(closest->GetPoint());
    use.Begin({.initial_input_point = initial, .existing = existing});
    return true;
}

void T_SectionPlane::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    Plane().DisplayCutPlaneCurrentlyModified();
    AddOtherInputPoints(other_ctrl);
    const Pick closest = FindClosest(follow_ctrl, ANYWHERE);
    if (use->existing)
        MoveExisting(follow_ctrl, closest);
    else
        PlaceNew(follow_ctrl, closest);
}

void T_SectionPlane::MoveExisting(Controller& follow_ctrl, Pick closest)
{
    AutoAdjust(closest, {.follow_ctrl = &follow_ctrl}, use->initial_input_point);
    Vector3d delta = closest->GetPoint() - use->initial_input_point->GetPosition();
    if (delta.magnitude() < Selection::Current().DistanceVertexMin()) {
        delta = {};
        if (!use->existing_moved) {
            use->existing->Flash({});
            return;
        }
    }
    use->existing_moved = true;
    CustomHintAndInputPoint(follow_ctrl, closest, "");
    use->existing->MoveHandleDrag(delta);
}

void T_SectionPlane::PlaceNew(Controller& follow_ctrl, Pick closest)
{
    const Vector3d start = use->initial_input_point->GetPosition();
    AutoAdjust(closest,
               {.force_ip_overlay = true,
                .thick_ip_overlay = true,
                .fixed_distance_origin = start,
                .follow_ctrl = &follow_ctrl},
               use->initial_input_point);
    const Vector3d back = start - closest->GetPoint();
    const double distance = back.magnitude();
    if (distance < Selection::Current().DistanceFaceMin()) {
        OverlayPointer(start, {1, 0, 0, 0}, Selection::Current().smallSpherePrefab,
                       Selection::GetMaterial(GREY));
        Plane().EraseSectionPlane();
        CustomHintSticky(follow_ctrl, closest, "");
        return;
    }
    const Vector3d normal = back / distance; // what lies ahead of the hand goes
    Plane().Display({start, normal, Look(Vector3(normal))});
    closest->FlashSnatchIcon(true);
    CustomHintSticky(follow_ctrl, closest, "fix orientation" + closest->GetText(" towards "));
}

void T_SectionPlane::HandleAccept()
{
    if (!use->existing)
        Plane().FixAndSend();
    else if (use->existing_moved)
        use->existing->MoveHandleAccept();
    else
        Plane().EraseSectionPlane();
}

void T_SectionPlane::HandleCancel()
{
    if (!use)
        return;
    if (use->existing)
        use->existing->MoveHandleCancel(); // nothing if it hasn't moved
    else if (!Plane().TryGetSectionPlane())
        Plane().EraseSectionPlane();
}

std::vector<PopupMenuItem> T_SectionPlane::ToolMenuCommands(Controller&)
{
    std::vector<PopupMenuItem> items;
    if (!Plane().TryGetSectionPlane()) // else every tool's menu has that line
        items = {{"remove section plane", PopupMenuItem::Action()}, PopupMenuItem::separator()};
    items.emplace_back("cut faces cast shadows?", PopupMenuItem::ECheckbox::Centered,
                       PopupMenuItem::Action());
    std::vector<std::string> columns;
    for (const char* mode : {"no", "yes", "half-strength"}) {
        const bool current = int(Plane().GetShadowMode()) == int(columns.size());
        columns.push_back((current ? "✓" : "") + std::string(mode));
    }
    items.emplace_back(columns, [](int column) { Plane().SetShadowMode(column); });
    return items;
}
