// How the paint bucket shows what is in it, and the spheres beside its icon in the toolbox: the
// materials that were used last.

#include "painting/MaterialPicture.h"
#include "painting/MaterialsDialog.h"
#include "painting/T_Bucket.h"
#include "tools/framework/ToolSelectionUI.h"

using namespace engine;

namespace {

const Prop MAIN_TEXTURE{"_MainTex"}, COLOR{"_Color"};
constexpr const char* PALETTE = "Quick Materials";

struct Shown {
    Ref<T_Bucket> bucket; // whose icon shows the material
    Ref<Material> paint;  // in it
    Ref<GrayTool> sphere; // template
};
RunState<Shown> shown;

Materials& Table()
{
    return *SceneLoader::Get<Materials>();
}

} // namespace

// ── The bucket ──

T_Bucket::Mat T_Bucket::GetMaterialForPointer(const SourceMaterial& material,
                                              Properties& values) const
{
    if (material.is_default_material)
        return defaultMatForPointer;
    Color color = material.color;
    if (const auto picture = CurrentPicture(material)) {
        values.Set(MAIN_TEXTURE, picture);
        color = {1, 1, 1, color.a};
    }
    values.Set(COLOR, color);
    return material.IsFullyOpaque() ? genericMatForPointerOpaque : genericMatForPointerTransparent;
}

void T_Bucket::ForgetPicture()
{
    if (shown->paint)
        shown->paint->Set(MAIN_TEXTURE, Texture::White());
}

void T_Bucket::UpdateMaterialInPaintBucket()
{
    const Ref<T_Bucket> bucket = shown->bucket;
    if (!bucket)
        return;
    const auto material = Table().GetSelectedMaterial();
    Properties values;
    const Mat look = bucket->GetMaterialForPointer(*material, values);
    shown->paint->shader = look->shader;
    shown->paint->queue = look->queue;
    shown->paint->CopyFrom(*look);
    const auto picture = values.Get<Ref<Texture>>(MAIN_TEXTURE);
    shown->paint->Set(MAIN_TEXTURE, picture ? *picture : Texture::White());
    if (const auto color = values.Get<Color>(COLOR))
        shown->paint->Set(COLOR, *color);
    const bool has_name = !material->is_default_material && !material->display_name.empty();
    bucket->object->Get<GrayTool>()->SetExtensionToolName(
        has_name ? " \"" + material->display_name + "\"" : "");
}

// ── The palette ──

Ref<GrayTool> T_Bucket::GetMatPrefab() const
{
    if (shown->sphere)
        return shown->sphere;
    auto sphere = SceneObject::Create(PALETTE);
    sphere->SetActive(false);
    sphere->Add<MeshHolder>()->mesh = GetMatSphereMesh(true);
    sphere->Add<MeshRenderer>()->materials = {tiledCheckerboard};
    auto icon = sphere->Add<GrayTool>();
    icon->displayName = PALETTE;
    GrayTool::Prefabify(sphere);
    return shown->sphere = icon;
}

void T_Bucket::ShowOnSphere(GrayTool& icon, const SourceMaterial& material, bool touched) const
{
    auto renderer = icon.object->Get<MeshRenderer>();
    Properties values;
    renderer->materials = {tiledCheckerboard, GetMaterialForPointer(material, values)};
    renderer->SetBlock(values, 1);
    if (touched)
        renderer->materials.push_back(selectedOutlineMaterial);
    else if (&material == Table().GetSelectedMaterial().get())
        renderer->materials.push_back(currentOutlineMaterial);
}

Ref<GrayTool> T_Bucket::AddSphere(const std::shared_ptr<SourceMaterial>& material, Vector3 place)
{
    auto icon = Instantiate(GetMatPrefab(), transform->Parent());
    icon->transform->SetLocalPosition(place);
    icon->toolName = material->display_name;
    icon->toolNameAlternatePosition = true;
    const Ref<T_Bucket> bucket(this);
    icon->onActivate = [icon, material, bucket] { // it gets its look when it first shows
        icon->onActivate = nullptr;
        bucket->ShowOnSphere(*icon, *material, false);
    };
    icon->onSelectMat = [icon, material, bucket](bool touched) {
        if (!icon->onActivate)
            bucket->ShowOnSphere(*icon, *material, touched);
    };
    icon->executeCmd = [material](Controller& ctrl) {
        ActionTakeMaterial(material);
        MaterialCommands::SwitchToBucketTool(&ctrl);
    };
    return icon;
}

void T_Bucket::PrepareMenuOptions(const AddGrayedToolDelegate& add_tool)
{
    constexpr Vector3 FIRST{0.13f, 0.06f, 0}; // from the bucket's icon, as the steps
    constexpr Vector3 PANEL_BUTTON{0, 0.09f, 0};
    constexpr float STEP_RIGHT = 0.076f, STEP_UP = 0.08f;
    const Ref<GrayTool> own = object->Get<GrayTool>();
    if (!shown->bucket) {
        shown->bucket = this;
        auto paint = own->GetToolPrefabInstance()->transform->Find("Bucket/Paint");
        shown->paint = paint->object->Get<MeshRenderer>()->materials.at(0);
    }
    UpdateMaterialInPaintBucket();

    std::vector<std::shared_ptr<SourceMaterial>> offered{Table().GetDefaultMaterial()};
    if (!SceneLoader::Get<ToolSelectionUI>()->DisableQuickMaterials())
        for (const auto& material : Table().GetQuickAccessMaterials())
            offered.push_back(material);
    Ref<GrayTool> left = own, below = own;
    for (size_t i = 0; i < offered.size(); ++i) {
        const size_t column = i % Materials::N_QUICK_ACCESS_WIDTH,
                     row = i / Materials::N_QUICK_ACCESS_WIDTH;
        const Vector3 step{STEP_RIGHT * float(column), STEP_UP * float(row), 0};
        auto sphere = AddSphere(offered[i], own->original_xyz() + FIRST + step);
        add_tool(sphere, column == 0 ? below : left);
        if (column == 0)
            below = sphere;
        left = sphere;
    }

    auto panel = Instantiate(tableauMaterialsPrefab, transform->Parent());
    panel->transform->SetLocalPosition(own->original_xyz() + PANEL_BUTTON);
    panel->executeCmd = [](Controller& ctrl) {
        PopupDialogsContainer::OpenDialog<MaterialsDialog>({.ctrl = &ctrl});
        MaterialCommands::SwitchToBucketTool(&ctrl);
    };
    add_tool(panel, own);
}
