#include "tools/overlays/SelectionAssets.h"

#include "core/Offered.h"
#include "core/Options.h"
#include "render/MaterialCache.h"

using namespace engine;

namespace {

struct MaterialCaches {
    const SelectionAssets::Looks& looks = SelectionAssets::Current().looks;
    MaterialCache regular{looks.defaultMaterial}, transparent{looks.defaultTransparentMaterial};
    MaterialCache tint{looks.selectedTintMaterial,
                       [alpha = Alpha(looks.selectedTintMaterial)](Material& copy, Color color) {
                           copy.Set("_Color", Color{color.r, color.g, color.b, alpha});
                       }};
    MaterialCache outline{looks.selectedOutlineMaterial, [](Material& copy, Color c) {
                              copy.Set("g_vOutlineColor", c);
                              copy.Set(
                                  "g_vMaskedOutlineColor",
                                  Color{0.7f * c.r, 0.7f * c.g, 0.7f * c.b, 0.7f * (c.a - 1) + 1});
                          }};
    MaterialCache selected_face{looks.selectedFaceMaterial};
    MaterialCache selected_face_remote{looks.selectedFaceRemoteMaterial};
    MaterialCache selected_edge{looks.selectedEdgeMaterial}, replay{looks.replayMaterial};
    MaterialCache thickdashedline{looks.thickDashedLineMaterial}, unlit{looks.unlitMaterial};
    MaterialCache tool_transfer{looks.toolTransferTempMaterial},
        group_flash{looks.groupFlashMaterial};

    static float Alpha(Ref<Material> material)
    {
        return material ? material->Get<Color>("_Color").value_or(Color{1, 1, 1, 1}).a : 1;
    }
};
RunState<MaterialCaches> caches;

} // namespace

SelectionAssets& SelectionAssets::Current()
{
    return *Offered<SelectionAssets>();
}

void SelectionAssets::ChangedTopLevelScale(float model_scale)
{
    constexpr double DEFAULT = 0.022;
    double snap_distance = GetSnapScale();
    if (!(snap_distance > 0))
        snap_distance = DEFAULT;
    correction_model_scale = 1 / double(model_scale);
    correction_model_scale_ctrl = correction_model_scale * snap_distance / 0.05;
}

Ref<Material> SelectionAssets::GetMaterial(Color col)
{
    return col.a >= 0.99f ? caches->regular.Get(col) : caches->transparent.Get(col);
}
Ref<Material> SelectionAssets::GetTintMaterial(Color col)
{
    return caches->tint.Get(col);
}
Ref<Material> SelectionAssets::GetSilhouetteMaterial(Color col)
{
    return caches->outline.Get(col);
}
Ref<Material> SelectionAssets::GetUnlitMaterial(Color col)
{
    return caches->unlit.Get(col);
}
Ref<Material> SelectionAssets::GetMaterialReplay(Color col)
{
    return caches->replay.Get(col);
}
Ref<Material> SelectionAssets::GetThickDashedLineMaterial(Color col)
{
    return caches->thickdashedline.Get(col);
}
Ref<Material> SelectionAssets::GetSelectedFaceMaterial(Color col)
{
    return caches->selected_face.Get(col);
}
Ref<Material> SelectionAssets::GetSelectedFaceRemoteMaterial(Color col)
{
    return caches->selected_face_remote.Get(col);
}
Ref<Material> SelectionAssets::GetSelectedEdgeMaterial(Color col)
{
    return caches->selected_edge.Get(col);
}
Ref<Material> SelectionAssets::GetToolTransferTempMaterial(Color col)
{
    return caches->tool_transfer.Get(col);
}
Ref<Material> SelectionAssets::GetGroupFlashMaterial(Color col)
{
    return caches->group_flash.Get(col);
}
