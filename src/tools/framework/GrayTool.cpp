/*
 * Gives a toolbox icon its look while the toolbox is open, and lets the icons below a hovered one
 * appear level by level. EnsureSelected gives each icon of the tree a time; PotentiallyShow grows
 * the bar towards that time, then shows the icon and clears it. Sub-icons that aren't shown yet
 * can be ghosts: SetVisible collects their meshes, and DrawAllGhosts draws those near the hand,
 * grouped by mesh in state that all icons share. The other methods handle names and the icon's own
 * copy of its pointer.
 */
#include "tools/framework/GrayTool.h"

#include "core/Options.h"
#include "core/RunState.h"
#include "engine/frame/Log.h"
#include "engine/gpu/Camera.h"
#include "tools/framework/CustomizeController.h"
#include "tools/framework/ToolSelectionUI.h"

using namespace engine;

ENGINE_COMPONENT(GrayTool)

namespace {

// Sub-icons appear so many seconds after the hand has come to their tree, each level a little later
// than the one before. While it grows, a bar covers this part of the way from icon to icon.
constexpr double INITIAL_DELAY = 0.2, EXTENSION = 0.1;
constexpr float EXTENSION_MIN = 0.3f, EXTENSION_MAX = 0.7f, BAR_THICKNESS = 0.005f;

struct Shared {
    Ref<SceneObject> prefabs;
    std::map<uint64_t, std::pair<Ref<Mesh>, std::vector<Matrix4x4>>> draw_ghosts; // by mesh
};
RunState<Shared> shared;

ToolSelectionUI& Toolbox()
{
    return *SceneLoader::Get<ToolSelectionUI>();
}

} // namespace

// ── Names and pointers ──

void GrayTool::Prefabify(Ref<SceneObject> object)
{
    // One holder is made at the first call and serves all templates.
    if (!shared->prefabs) {
        shared->prefabs = SceneObject::Create("Prefabify");
        shared->prefabs->SetActive(false);
    }
    object->transform->SetParent(shared->prefabs->transform, Keep::Local);
}

Ref<O_Pointer> GrayTool::GetToolPrefabInstance()
{
    // The first call puts a copy in toolPrefab and keeps the template in original_prefab, which
    // also tells later calls that the copy exists.
    if (toolPrefab && !original_prefab) {
        original_prefab = toolPrefab;
        toolPrefab = Instantiate(toolPrefab);
        Prefabify(toolPrefab->object);
    }
    return toolPrefab;
}
bool GrayTool::HasPointer(const Ref<Object>& pointer_template) const
{
    // Once there is a copy, its id is no longer the template's, so the comparison needs the
    // original. The template may be given as the pointer or as its object.
    const Ref<O_Pointer>& own = original_prefab ? original_prefab : toolPrefab;
    return own && (own.Id() == pointer_template.Id() || own->object.Id() == pointer_template.Id());
}

void GrayTool::SetExtensionToolName(const std::string& ext)
{
    if (toolName.empty())
        return;
    // With "Brush" and the extension " (3D)", a call with " (2D)" cuts five characters and gives
    // "Brush (2D)". The new extension is remembered so that the next call can cut it.
    if (toolName.ends_with(extension_tool_name))
        toolName.resize(toolName.size() - extension_tool_name.size());
    toolName += extension_tool_name = ext;
}

std::string GrayTool::GetDisplayName()
{
    // Once a name has been given out, later changes to displayName have no effect.
    if (!_display_name_cache.empty())
        return _display_name_cache;
    if (displayName.empty()) {
        if (auto tool = object->Get<ToolBase>()) {
            std::string name = TypeOf(*tool).name;
            if (name.starts_with("T_"))
                name.erase(0, 2);
            // A class T_FreeDraw gives "Free Draw": each capital but the first gets a space before
            // it.
            for (char letter : name) {
                if (letter >= 'A' && letter <= 'Z' && !displayName.empty())
                    displayName += ' ';
                displayName += letter;
            }
        } else {
            Log::Error("no displayName for " + object->name);
            return _display_name_cache = "-";
        }
    }
    return _display_name_cache = displayName;
}

bool GrayTool::IsToolForEdits(bool includes_note)
{
    if (auto tool = object->Get<ToolBase>(); tool && tool->EditToolMode().needs_connection)
        return true;
    return includes_note && GetDisplayName() == "Note";
}

Ref<GrayTool> GrayTool::SubMenuBase(int& depth)
{
    Ref<GrayTool> icon = this;
    // A top-level icon has depth 0, its children 1. The chain must not lead back to itself, or the
    // loop wouldn't end.
    for (depth = 0; icon->submenuFrom; ++depth)
        icon = icon->submenuFrom;
    return icon;
}
Ref<GrayTool> GrayTool::SubMenuBase()
{
    int depth;
    return SubMenuBase(depth);
}

void GrayTool::SerializeOverlay(ISerialization& ser)
{
    SerializeOverlayAt(*transform, ser);
}
void GrayTool::DeserializeOverlay(IDeserialization& deser, Vector3 scale)
{
    MoveTo(ReadPlace(deser), scale);
}

void GrayTool::OnEnabled()
{
    if (onActivate) {
        const ActivateDelegate act = onActivate; // it may take itself away
        act();
    }
}
void GrayTool::OnDestroyed()
{
    // The bar hangs below the toolbox, not below this icon, so it has to be destroyed separately.
    if (extension_tr)
        Destroy(extension_tr->object);
}

// ── Its look ──

void GrayTool::ToolBoxActivate()
{
    // Must be read before SetExtension(0) below wipes it; EnsureSelected uses it to bring the icon
    // back without a delay.
    has_prev_extension = current_extension == 1;
    time_full_extension = Timed::Time::Zero;
    SetVisible(fully_hidden                              ? EVisible::No
               : !submenuFrom || GetShowAllToolsOption() ? EVisible::Yes
                                                         : EVisible::Ghostly);
    if (!toolPrefab)
        UpdateMaterialColor(false);
    SetExtension(0);
}
void GrayTool::ToolBoxDeactivate()
{
    time_full_extension = Timed::Time::Zero;
    SetVisible(EVisible::No);
    SetExtension(0);
}

void GrayTool::SetVisible(EVisible visible)
{
    // A ghost's object is inactive as well; what is seen of it comes from DrawAllGhosts, through
    // the list filled below.
    object->SetActive(visible == EVisible::Yes);
    _ghostly_renderers.clear();
    if (visible != EVisible::Ghostly)
        return;
    for (auto& renderer : object->Below<MeshRenderer>(true)) {
        auto holder = renderer->object->Get<MeshHolder>();
        if (holder && holder->mesh && !renderer->materials.empty() && renderer->materials[0])
            _ghostly_renderers.push_back({holder->mesh, renderer->transform});
    }
}

void GrayTool::UpdateMaterialColor(bool selected)
{
    if (onSelectMat)
        onSelectMat(selected);
    else
        ColorizePointer::SetGrayedOutMaterials(object, !selected);
}
void GrayTool::UpdateMaterialColorOnTopLevelTools(const Icons& all_tools, const GrayTool* selected)
{
    for (auto& icon : all_tools)
        if (!icon->submenuFrom && !icon->toolPrefab)
            icon->UpdateMaterialColor(&*icon == selected);
}

void GrayTool::SetExtension(float fraction)
{
    if (fraction == current_extension || noExtension)
        return;
    current_extension = fraction;
    if (fraction <= EXTENSION_MIN) {
        if (extension_tr)
            Destroy(std::exchange(extension_tr, {})->object);
        return;
    }
    if (!extension_tr)
        extension_tr =
            Instantiate(Toolbox().grayToolConnectingLine, Toolbox().transform)->transform;
    // Needs a parent. Fractions this large come from EnsureSelected and PotentiallyShow, for icons
    // with submenuFrom. The bar starts at 0.3 of the way and ends at the fraction, at most at 0.7,
    // which leaves a gap at both icons.
    const Vector3 from = submenuFrom->transform->LocalPosition(),
                  way = transform->LocalPosition() - from;
    O_Cylinder::AdjustCylinderTransform(*extension_tr, from + way * EXTENSION_MIN,
                                        from + way * std::min(fraction, EXTENSION_MAX),
                                        BAR_THICKNESS, false);
}

// ── Its tree, while the hand is in it ──

void GrayTool::EnsureSelected(const Icons& all_tools, bool again)
{
    int depth;
    const Ref<GrayTool> base = SubMenuBase(depth);
    Icons tree;
    for (auto& icon : all_tools)
        if (icon->submenuFrom && icon->SubMenuBase() == base)
            tree.push_back(icon);
    // With the hand on a sub-icon, its whole tree is made visible right away.
    if (depth > 0)
        for (auto& icon : tree) {
            if (icon->fully_hidden)
                continue;
            if (!icon->toolPrefab)
                icon->UpdateMaterialColor(&*icon == this);
            icon->SetVisible(EVisible::Yes);
            icon->SetExtension(1);
        }
    // Has to follow the loop above, which may just have made this very icon visible.
    if (toolPrefab) // the hand shows its pointer instead
        SetVisible(marked_inaccessible ? EVisible::Yes : EVisible::No);
    for (auto& icon : tree) {
        if (icon->fully_hidden)
            continue;
        // No waiting for a tree that stood in full before, or when all tools are to show: the time
        // is now, so PotentiallyShow finishes at once.
        if ((again && icon->has_prev_extension) || GetShowAllToolsOption()) {
            icon->time_full_extension = Timed::time();
            icon->PotentiallyShow();
        } else {
            int level;
            icon->SubMenuBase(level);
            // Level 1 is complete after 0.3 seconds and level 2 after 0.4. As a bar grows during
            // the last 0.1, each level starts when the one before is done.
            icon->time_full_extension = Timed::time() + (INITIAL_DELAY + EXTENSION * level);
            ToolSelectionUI::RefreshSoon();
        }
    }
}

void GrayTool::PotentiallyShow()
{
    if (time_full_extension == Timed::Time::Zero)
        return;
    const float rest = time_full_extension - Timed::time();
    if (rest <= 0) {
        const bool hovered = Toolbox().HoveredIcon() == this;
        SetExtension(1);
        UpdateMaterialColor(hovered);
        // A hovered icon with a pointer stays hidden, as in EnsureSelected, unless it is marked
        // inaccessible.
        SetVisible(hovered && toolPrefab && !marked_inaccessible ? EVisible::No : EVisible::Yes);
        time_full_extension = Timed::Time::Zero;
        return;
    }
    ToolSelectionUI::RefreshSoon();
    // With 0.05 seconds left the fraction is 0.5. Up to 0.3 SetExtension shows no bar yet.
    if (rest < float(EXTENSION))
        SetExtension(1 - rest / float(EXTENSION));
}

void GrayTool::DestroyGrayTool()
{
    SetExtension(0);
    Destroy(object);
}

// ── Ghosts ──

void GrayTool::DrawAllGhosts(const Icons& all_gray_tools, Vector3 global_ctrl_pos)
{
    constexpr float NEAR = 0.25f, GLOW = 9.64f; // toolbox units; per metre
    if (GetShowAllToolsOption())
        return;
    const float size = float(GetToolboxSize()) * 0.01f;
    auto& draw = shared->draw_ghosts;
    // Lists are emptied but their entries stay for one more call. An entry that is still empty by
    // then, or has lost its mesh, is removed.
    for (auto mesh = draw.begin(); mesh != draw.end();) {
        if (mesh->second.second.empty() || !mesh->second.first) {
            mesh = draw.erase(mesh); // nobody has used it in the last frame
        } else {
            mesh->second.second.clear();
            ++mesh;
        }
    }
    for (auto& icon : all_gray_tools) {
        if (icon->_ghostly_renderers.empty() ||
            glm::distance(icon->transform->Position(), global_ctrl_pos) > NEAR * size)
            continue;
        for (const Ghost& ghost : icon->_ghostly_renderers)
            if (ghost.place && ghost.mesh) {
                // Icons with the same mesh share an entry, and so a single instanced draw.
                auto& [mesh, places] = draw[ghost.mesh.Id()];
                mesh = ghost.mesh;
                places.push_back(ghost.place->LocalToWorld());
            }
    }
    Properties block;
    // Grows as the toolbox shrinks, so that the limit of NEAR always lies at the same scaled
    // distance: 0.25 * 9.64 = 2.41.
    const float k = GLOW / size;
    block.Set("MControllerPosition", Vector4(global_ctrl_pos * k, k));
    for (auto& [id, ghosts] : draw)
        if (!ghosts.second.empty())
            DrawInstanced(ghosts.first, 0, ghosts.second, Toolbox().toolGhostMaterial,
                          {.block = &block});
}
