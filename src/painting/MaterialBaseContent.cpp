/*
 * Shows a page's materials as a grid built on demand, and lets a hand or the bucket's laser choose
 * among them. UpdateMatList fetches the materials and gives the list one entry for every material;
 * the list calls BuildSphere back for those it needs. Hands come in through SetState, the laser
 * through static methods that find the shown page, and both end in DoHighlight and DoClicked. The
 * frames follow from current_index, selected_index and selected_from, so these must be set before
 * UpdateSphereBorders compares an item with them.
 */
#include "painting/MaterialBaseContent.h"

#include "engine/physics/Physics.h"
#include "engine/platform/Numbers.h"
#include "link/NetworkConn.h"
#include "model/Model.h"
#include "painting/EditMaterialDialog.h"
#include "painting/MaterialsDialog.h"
#include "tools/framework/PopupDialogTool.h"
#include "vrui/PopupMenu.h"

using namespace engine;

ENGINE_COMPONENT(MaterialSphereContent)

namespace {

// Of the frame that follows a hand.
constexpr Color TOUCHED{1, 0.55f, 0, 1}, PRESSED{0.85f, 0.3f, 0, 1};
constexpr float REACH = 10; // metres of a laser

Ref<RectTransform> Rectangle(const Component& component)
{
    return component.transform.As<RectTransform>();
}
Transform& ModelRoot()
{
    return *SceneLoader::Get<Model>()->transform;
}

} // namespace

// ── The grid ──

void MaterialBaseContent::OnStart()
{
    list = object->Above<MaskVerticalLazyList>().at(0);
    // An update that came before `list` was set has returned early, so the page is filled here.
    UpdateMatList();
}

MaterialBaseContent::Material MaterialBaseContent::PageCurrentMaterial() const
{
    return SceneLoader::Get<Materials>()->GetSelectedMaterial();
}

// Looks up by address, not by name: another object with the same name gives -1.
int MaterialBaseContent::IndexOf(const Material& material) const
{
    const auto found = indices.find(material.get());
    return found == indices.end() ? -1 : found->second;
}

// A page with less than a row spreads what it has.
MaterialBaseContent::Grid MaterialBaseContent::MakeGrid() const
{
    const float width = Rectangle(*this)->Area().width;
    // At least one column, so that a very narrow page doesn't lead to a division by zero below.
    const int columns = std::max(ToInt(width / gridMin.x), 1);
    const auto count = int(materials.size());
    // With gridMin.x 125 and a width of 500 there are 4 columns. Two materials then get 125 * 3 /
    // 2 = 187.5 each and stand at 93.75 and 281.25, while four or more get 500 / 4 = 125.
    if (count > 0 && count < columns)
        return {columns, gridMin.x * float(count + 1) / float(count)};
    return {columns, width / float(columns)};
}

void MaterialBaseContent::UpdateMatList()
{
    if (!list || !Running())
        return;
    materials = PageFetchMats();
    indices.clear();
    for (size_t i = 0; i < materials.size(); ++i)
        indices[materials[i].get()] = int(i);
    // The current index and the grid come before the list is filled, because BuildSphere reads
    // both through UpdateSphereBorders and PlaceItem.
    current_index = IndexOf(PageCurrentMaterial());
    grid = MakeGrid();
    // The old entries hold indices into the former materials, so they go before new ones are
    // added.
    list->ClearItemsList();
    for (int i = 0; i < int(materials.size()); ++i) {
        // The whole division gives the row, so all materials of a row share one range. With 4
        // columns, rows of 125 and no extraY, index 5 is in row 1, from 125 to 250.
        const float top = extraY + gridMin.y * float(i / grid.columns);
        list->AddItem(top, top + gridMin.y,
                      [this, i](Ref<RectTransform> parent, float, float) { // both go together
                          return BuildSphere(parent, i);
                      });
    }
}

Ref<SceneObject> MaterialBaseContent::BuildSphere(Ref<Transform> parent, int index)
{
    auto item = Instantiate(itemSample, parent);
    // Index and material are set first: the thumbnail, the place and the frames are derived from
    // them.
    item->materialIndex = index;
    item->srcmat = materials.at(size_t(index));
    const Thumbnail look = GetMaterialThumbnail(*item->srcmat);
    item->color = look.color;
    item->materialTexture = look.texture;
    PlaceItem(*item);
    item->object->SetActive(true);
    UpdateSphereBorders(*item);
    return item->object;
}

// Moves the middle of the item to its cell and keeps its size. With 4 columns of 125, rows of 125
// and no extraY, index 5 is in column 1 of row 1, so its middle is at (187.5, -187.5).
void MaterialBaseContent::PlaceItem(MaterialSphere& item) const
{
    auto rectangle = Rectangle(item);
    const Rect area = rectangle->Area();
    const Vector2 half{area.width / 2, area.height / 2},
        middle{grid.width * (float(item.materialIndex % grid.columns) + 0.5f),
               -extraY - gridMin.y * (float(item.materialIndex / grid.columns) + 0.5f)};
    // Both anchors are in the top left corner, so the offsets count from there and the item
    // doesn't stretch with its parent. Rows go down, hence the negative y.
    rectangle->SetAnchors({0, 1}, {0, 1});
    rectangle->SetOffsets(middle - half, middle + half);
}

void MaterialBaseContent::OnResized()
{
    if (!list)
        return;
    const Grid before = std::exchange(grid, MakeGrid());
    // Another number of columns puts materials into other rows, so the ranges in the list are
    // wrong and all is built anew.
    if (before.columns != grid.columns)
        return UpdateMatList();
    if (before == grid)
        return;
    // If just the width has changed, the rows stay, and moving the existing objects is enough.
    // Those built later read the new grid in PlaceItem.
    for (auto& [index, object] : list->EnumCurrentlyRealizedGameObjects())
        PlaceItem(*object->Get<MaterialSphere>());
}

Ref<MaterialSphere> MaterialBaseContent::ItemAt(int index) const
{
    const auto object = list->TryGetGameObject(index);
    return object ? object->Get<MaterialSphere>() : Ref<MaterialSphere>();
}

void MaterialBaseContent::PageUpdateMat(const Material& material)
{
    PageUpdateMat(IndexOf(material));
}
void MaterialBaseContent::PageUpdateMat(int index)
{
    // -1 is a material that this page doesn't have; there is nothing to rebuild then.
    if (list && index >= 0)
        list->RebuildItem(index);
}

void MaterialBaseContent::UpdateCurrentMaterial()
{
    if (!list || !Running())
        return;
    const int before = std::exchange(current_index, IndexOf(PageCurrentMaterial()));
    // Rebuilt even if the index is the same, since the material may have a new look. The return
    // below then keeps the page from scrolling while a material is being edited.
    PageUpdateMat(current_index);
    if (before == current_index)
        return;
    // current_index has already moved on, so the former item finds that it must give up its frame.
    UpdateSphereBorders(before);
    list->ScrollToBringItemIntoView(current_index);
}

// ── Hands ──

void MaterialBaseContent::SetState(int index, EState state)
{
    switch (state) {
    case EState::Left:
        // A hand may enter the next sphere before it leaves the last one. After Entered 5, a late
        // Left 4 finds 5 selected and changes nothing.
        if (index == selected_index) {
            selected_index = -1;
            UpdateSphereBorders(index);
        }
        break;
    case EState::Entered:
        DoHighlight(index, From::Hand);
        break;
    case EState::Pressed:
        DoHighlight(index, From::PressingHand);
        break;
    case EState::Clicked:
        DoHighlight(index, From::Hand);
        DoClicked(index);
        SwitchToBucketTool(PopupDialogCanvas::most_recent_ctrl());
    }
}

void MaterialBaseContent::DoHighlight(int index, From from)
{
    const int before = std::exchange(selected_index, index);
    selected_from = from;
    // Stops the countdown of the laser, which would otherwise clear the highlight of a hand that
    // has come since.
    far_frames = 0;
    UpdateSphereBorders(index);
    if (before != index)
        UpdateSphereBorders(before);
}

void MaterialBaseContent::DoClicked(int index)
{
    // The laser gives -1 between the spheres, and selected_index isn't reset when the page gets a
    // shorter list.
    if (index < 0 || index >= int(materials.size()))
        return;
    if (materials[size_t(index)] == PageCurrentMaterial())
        list->ScrollToBringItemIntoView(index);
    else
        TakeMaterial(materials[size_t(index)], false);
}

// ── Frames ──

void MaterialBaseContent::UpdateSphereBorders(int index)
{
    if (list)
        if (auto item = ItemAt(index))
            UpdateSphereBorders(*item);
}

void MaterialBaseContent::UpdateSphereBorders(MaterialSphere& item)
{
    const int index = item.materialIndex;
    // Acts just when the frame that is there and the one that should be there differ, so repeated
    // calls leave a right frame alone.
    if ((index == current_index) != bool(item.current_frame)) {
        if (item.current_frame)
            Destroy(item.current_frame->object);
        item.current_frame = nullptr;
        if (index == current_index) {
            item.current_frame = Instantiate(currentFrameSample, item.transform);
            item.current_frame->object->SetActive(true);
        }
    }
    // Unlike the other, this frame is made anew at every call, because its parts depend on who
    // points, on the press and on the connection.
    if (auto old = std::exchange(item.hand_frame, {})) {
        old->object->SetActive(false);
        Destroy(old->object);
    }
    // selected_from stays Laser after the highlight has gone, so the index is tested too.
    const bool far = selected_from == From::Laser && selected_index >= 0;
    // Two kinds of item go on: the selected one, and the default material unless a laser is at
    // some sphere. With a hand at 3, both 3 and the default one get a frame; with a laser at 3, 3
    // alone does.
    if (index != selected_index && (!item.srcmat->is_default_material || far))
        return; // that one keeps its plus
    item.hand_frame = Instantiate(handFrameSample, item.transform);
    FillHandFrame(item, *item.hand_frame);
    item.hand_frame->object->SetActive(true);
}

void MaterialBaseContent::FillHandFrame(MaterialSphere& item, MaterialFrame& frame)
{
    const bool selected = item.materialIndex == selected_index,
               makes_new = item.srcmat->is_default_material, by_hand = selected_from != From::Laser;
    // The bucket's material has its own frame already and gets no ring.
    frame.ring->object->SetActive(selected && selected_index != current_index);
    frame.ring->color = selected_from == From::PressingHand ? PRESSED : TOUCHED;
    frame.bubble->object->SetActive(selected);
    frame.knob->object->SetActive(!makes_new && selected && by_hand);
    // Holds the material itself rather than its index, which may mean another material after an
    // update of the list.
    frame.knob->onPointerDown = [page = Ref(this), material = item.srcmat] {
        StartTask(page, ShowMenu(page, material));
    };
    // On the default material the plus takes the place of the knob. It goes while the laser is at
    // that sphere, and while edits can't be sent.
    frame.plus->object->SetActive(makes_new && (by_hand || !selected) &&
                                  SceneLoader::Get<NetworkConn>()->IsConnectedForEdits());
    frame.plus->on_click.Add([material = item.srcmat] { DuplicateMaterial(material); });
    if (!selected)
        return;
    frame.name->text = item.srcmat->display_name;
    PlaceName(item, frame);
    // This runs after the present event, when a rebuild may have destroyed the item; hence the
    // test.
    SceneLoader::OneShotEvent([item = Ref(&item)] { // over its neighbours
        if (item)
            item->transform->SetSiblingIndex(-1);
    });
}

// The name stands above its material for a hand, which would cover it below, and below for a laser;
// but always inside what shows of the page.
void MaterialBaseContent::PlaceName(MaterialSphere& item, MaterialFrame& frame) const
{
    const auto page = Rectangle(*this);
    const Rect area = page->Area(), viewport = Rectangle(*list)->Area();
    FitToText& fit = *frame.bubble->object->Get<FitToText>();
    // No line is longer than the page without the margins, so the bubble fits in its width. The
    // height of 1e6 below leaves the number of lines open.
    fit.longest_line = area.width - 2 * fit.margin.x;
    const Vector2 size = frame.name->Preferred({fit.longest_line, 1e6f}) + 2.0f * fit.margin;

    const Vector2 at(item.transform->LocalPosition());
    // Centred on the sphere, but pushed inwards at the edges. On a page from 0 to 500, a bubble of
    // 200 over a sphere at 62.5 goes to 100. The max keeps the upper bound from falling below the
    // lower one, which std::clamp doesn't allow.
    const float x = std::clamp(at.x, area.x + size.x / 2,
                               std::max(area.x + area.width - size.x / 2, area.x + size.x / 2));
    // The page moves as it scrolls, so its position is taken off to get the viewport in the page's
    // own coordinates.
    const float lowest = viewport.y - page->LocalPosition().y, highest = lowest + viewport.height;
    // The frame is a fresh copy of the sample, so this is still the sample's distance; it must be
    // read before the bubble is moved below.
    const float away = -frame.bubble->LocalPosition().y; // from its middle
    const bool has_room_below = at.y - away - size.y >= lowest;
    // This is the bubble's upper edge. With the sphere at -187.5, a distance of 70 and a height of
    // 40, it is -257.5 below the sphere and -77.5 above it. If the view ends at -100, the latter
    // is lowered to -100.
    const float top =
        selected_from == From::Laser && has_room_below ? at.y - away : at.y + away + size.y;
    frame.bubble->SetLocalPosition(
        {x - at.x, std::min(top, highest) - at.y, frame.bubble->LocalPosition().z});
}

// ── The laser ──

std::optional<MaterialBaseContent::FarHit>
MaterialBaseContent::TryPickMaterialFromRay(Controller& ctrl, const Ray& ray)
{
    const auto page = MaterialsDialog::ShownPage();
    if (!page)
        return std::nullopt;
    // The ray comes in the model's coordinates. The model may be scaled, so the direction is
    // normalized again to make `time` and REACH lengths in the world.
    const Vector3 origin = ModelRoot().PointToWorld(ray.origin),
                  direction = Normalized(ModelRoot().VectorToWorld(ray.direction));
    const auto view = page->object->Above<ScrollView>().at(0);
    const Vector3 forward = view->transform->Forward();
    const float facing = glm::dot(forward, direction);
    // Leaves out rays that run along the panel, where the division would blow up, and those that
    // come from behind it.
    if (facing < 1e-5f)
        return std::nullopt;
    // The distance along the ray to the panel's plane: if the plane is 2 ahead and `facing` is
    // 0.5, it is 4.
    const float time = glm::dot(view->transform->Position() - origin, forward) / facing;
    Vector3 point = origin + direction * time;
    const Vector3 in_view = view->transform->PointToLocal(point);
    const Rect area = Rectangle(*view)->Area();
    if (time < 0 || in_view.x < area.x || in_view.y < area.y || in_view.x > area.x + area.width ||
        in_view.y > area.y + area.height)
        return std::nullopt;
    // Picking also scrolls, wherever in the view the laser is, even between the spheres.
    PopupDialogTool::HandleScrollingFromAfar(ctrl, *page->object->Above<PopupDialogCanvas>().at(0),
                                             view->object);
    FarHit hit;
    // Without a sphere, the hit keeps index -1 and the point on the plane. The mask lets the ray
    // meet the spheres' layer alone.
    if (const auto found =
            Physics::Raycast({origin, direction}, REACH, 1u << MaterialSphere::LAYER))
        if (const auto sphere = found->collider->object->Get<MaterialSphere>()) {
            hit.index = sphere->materialIndex;
            point = found->point;
        }
    hit.distance = glm::length(ModelRoot().VectorToLocal(point - origin));
    return hit;
}

void MaterialBaseContent::EnterTemporarilyFromAfar(int index)
{
    const auto page = MaterialsDialog::ShownPage();
    if (!page)
        return;
    // Called again and again while the laser stays, so the frames are rebuilt only when something
    // has changed.
    if (index != page->selected_index || page->selected_from != From::Laser)
        page->DoHighlight(index, From::Laser);
    // Must follow DoHighlight, which sets it to 0. OnFrame counts 2, 1, 0 and clears the highlight
    // unless this is called again in between.
    page->far_frames = 2;
}

void MaterialBaseContent::ClickOnTemporaryMaterial()
{
    const auto page = MaterialsDialog::ShownPage();
    // A hand's highlight has far_frames 0, so a click of the laser can't take the material that a
    // hand is at.
    if (page && page->far_frames > 0)
        page->DoClicked(page->selected_index);
}

void MaterialBaseContent::OnFrame()
{
    if (far_frames > 0 && --far_frames == 0)
        SetState(selected_index, EState::Left);
}

// ── The menu ──

Task MaterialBaseContent::ShowMenu(Ref<MaterialBaseContent> page, Material material)
{
    // Read before the wait, since another controller may be the most recent one a frame later.
    const Ref<Controller> ctrl = PopupDialogCanvas::most_recent_ctrl();
    co_await NextFrame();
    if (!ctrl)
        co_return;
    const bool own = IsInModel(material);
    const bool connected = SceneLoader::Get<NetworkConn>()->IsConnectedForEdits();
    const auto& panel = *PopupDialogsContainer::GetDialog<MaterialsDialog>();
    using Item = PopupMenuItem;
    const std::vector<Item> lines{
        Item("add to quick palette", panel.quickPaletteIcon, {0, 0, 0.75f, 1},
             Item::ActionIf(own, [material] { TakeMaterial(material, true); }), ABOUT_PALETTE),
        Item::separator(),
        Item("copy material", panel.duplicateIcon, {0, 0.75f, 0, 1},
             Item::ActionIf(connected, [material] { DuplicateMaterial(material); })),
        Item("delete material",
             Item::ActionIf(own && connected, [material] { DeleteMaterial(material); })),
        Item::separator(),
        Item("edit material...", panel.changeColorIcon, {0.75f, 0, 0, 1},
             Item::ActionIf(own && connected,
                            [page, material] {
                                // The page may have gone by the time the person picks this line.
                                if (page)
                                    StartTask(page, EditMaterial(page, material));
                            })),
    };
    PopupMenu::ShowPopup(ctrl, lines, 0, true, page->transform);
    page->object->Above<PopupDialogCanvas>().at(0)->HideCursor(*ctrl);
}

Task MaterialBaseContent::EditMaterial(Ref<MaterialBaseContent> page, Material material)
{
    EditMaterialDialog::CloseMaterialEditor();
    const Ref<Controller> ctrl = PopupDialogCanvas::most_recent_ctrl();
    co_await NextFrame();
    if (!ctrl)
        co_return;
    TakeMaterial(material, false);
    EditMaterialDialog::OpenMaterialEditor(ctrl, material, page->transform);
}

void MaterialBaseContent::GotMsgNewMat(const std::string& name)
{
    const auto made = SceneLoader::Get<Materials>()->GetSourceMaterialByName(name);
    // A name that the table doesn't know, or a missing panel, makes this do nothing.
    if (made && PopupDialogsContainer::GetDialog<MaterialsDialog>())
        TakeMaterial(made, true);
}

// ── The model's page ──

std::vector<MaterialBaseContent::Material> MaterialSphereContent::PageFetchMats()
{
    auto all = SceneLoader::Get<Materials>()->GetAllModelMaterials();
    // Empty entries must go, as BuildSphere dereferences what is left.
    std::erase_if(all, [](const Material& material) { return !material || material->for_image; });
    return all;
}

MaterialBaseContent::Thumbnail
MaterialSphereContent::GetMaterialThumbnail(const SourceMaterial& material) const
{
    constexpr float CLEAR = 0.005f;
    const Color color = material.color;
    // A material with alpha 0.001 would hardly show; it becomes grey with alpha 0.005, whatever
    // its colour or texture.
    if (color.a < CLEAR)
        return {{0.5f, 0.5f, 0.5f, CLEAR}, {}};
    if (material.has_texture && material.must_free_tex)
        return {{1, 1, 1, 1}, material.must_free_tex};
    return {color, {}};
}
