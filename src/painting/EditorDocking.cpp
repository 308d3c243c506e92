// The material editor at the edge of the materials panel. A click on the tab opens it there; pulled
// out by the tab, it follows the hand and stays free. A free one docks when the two halves of the
// icon come together.

#include "painting/EditMaterialDialog.h"
#include "painting/MaterialsDialog.h"
#include "tools/snapping/Selection.h"

using namespace engine;

namespace {

// Factors for the distance at which hands snap to corners.
constexpr double DOCKS = 1.75, COMES_OFF = 2;
constexpr int ICONS_STAY = 2; // frames after the last move

Ref<EditMaterialDialog> Editor()
{
    return PopupDialogsContainer::GetDialog<EditMaterialDialog>();
}
double SnapDistance() // in the room
{
    const Selection& selection = Selection::Current();
    return selection.DistanceVertexMin() / selection.ScaleDistance(1);
}

} // namespace

Ref<PopupDialogCanvas> MaterialsDialog::Canvas() const
{
    return object->Below<PopupDialogCanvas>().at(0);
}

Ref<MaterialsDialog> MaterialsDialog::DockOfEditor()
{
    const auto dialog = PopupDialogsContainer::GetDialog<MaterialsDialog>();
    return dialog && dialog->edit_material_attached ? dialog : Ref<MaterialsDialog>();
}

void MaterialsDialog::OnDestroyed()
{
    if (edit_material_attached)
        SceneLoader::OneShotEvent([] { EditMaterialDialog::CloseMaterialEditor(); });
}

void MaterialsDialog::AttachEditMaterials()
{
    edit_material_attached = true;
    Canvas()->onMovedOrResized = [dialog = Ref(this)] { dialog->MoveAttachedEditDialog(); };
    MoveAttachedEditDialog();
    ShowOrHideTabEditButton();
}

void MaterialsDialog::DetachEditMaterials()
{
    if (const auto dialog = DockOfEditor()) {
        dialog->edit_material_attached = false;
        dialog->ShowOrHideTabEditButton();
    }
}

void MaterialsDialog::MoveAttachedEditDialog()
{
    const auto editor = Editor();
    if (!edit_material_attached || !editor)
        return;
    const auto canvas = editor->Canvas()->transform;
    canvas->SetRotation(tabEditAttachPt->Rotation());
    canvas->SetPosition(canvas->Position() + tabEditAttachPt->Position() -
                        editor->attachIconGameObj->transform->Position());
}

void MaterialsDialog::ShowOrHideTabEditButton()
{
    tabEditButton->object->SetActive(!edit_material_attached);
    attachIconGameObj->SetActive(false);
}

// ── The tab ──

void MaterialsDialog::ListenToTab()
{
    tabEditButton->onPointerDown = [dialog = Ref(this)](Vector3 pressed_at) {
        const Ref<Controller> ctrl = PopupDialogCanvas::most_recent_ctrl();
        GraphicWithDrag& tab = *dialog->tabEditButton;
        tab.onEndDrag = [dialog, ctrl] {
            EditMaterialDialog::OpenMaterialEditor(ctrl, nullptr, {});
            dialog->AttachEditMaterials();
        };
        tab.onDrag = [dialog, ctrl, pressed_at](Vector3 hand) {
            if (glm::distance(hand, pressed_at) >= SnapDistance())
                dialog->TearOffEditor(ctrl);
        };
    };
}

void MaterialsDialog::TearOffEditor(Ref<Controller> ctrl)
{
    EditMaterialDialog::CloseMaterialEditor();
    const auto canvas =
        EditMaterialDialog::OpenMaterialEditor(ctrl, nullptr, tabEditAutoDetachPt)->Canvas();
    canvas->GripDown(*ctrl);
    const Ref<GraphicWithDrag> tab = tabEditButton;
    SceneLoader::OneShotEvent([tab, canvas, ctrl] { // not while one of them runs
        if (!tab)
            return;
        tab->onEndDrag = nullptr;
        tab->onDrag = [canvas, ctrl](Vector3) {
            if (canvas && ctrl)
                canvas->GripDragNoCallback(*ctrl);
        };
    });
}

// ── The editor's side ──

void EditMaterialDialog::MovingEditMaterialDialog()
{
    const auto panel = PopupDialogsContainer::GetDialog<MaterialsDialog>();
    if (!panel)
        return;
    const double apart = glm::distance(attachIconGameObj->transform->Position(),
                                       panel->attachIconGameObj->transform->Position()),
                 snap = SnapDistance();
    if (MaterialsDialog::DockOfEditor()) {
        if (apart < COMES_OFF * snap)
            panel->MoveAttachedEditDialog();
        else
            MaterialsDialog::DetachEditMaterials();
    } else if (apart < DOCKS * snap) {
        panel->AttachEditMaterials();
    } else {
        ShowDockingIcons(true);
        attach_icon_fadeout = ICONS_STAY;
    }
}

void EditMaterialDialog::ShowDockingIcons(bool on)
{
    attachIconGameObj->SetActive(on);
    if (const auto panel = PopupDialogsContainer::GetDialog<MaterialsDialog>())
        panel->attachIconGameObj->SetActive(on);
}

void EditMaterialDialog::OnFrame()
{
    if (attach_icon_fadeout > 0 && --attach_icon_fadeout == 0)
        ShowDockingIcons(false);
}
