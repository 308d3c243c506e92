#include "settings/SettingsOutliner.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/platform/Numbers.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "navigation/IClickableComponents.h"
#include "settings/EntityTexts.h"
#include "tools/selecting/T_Select.h"
#include "vrui/PopupDialogCanvas.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(OutlinerLine)
ENGINE_COMPONENT(SettingsOutliner)

constexpr float LONGEST_CLICK = 0.7f; // seconds

static void Shift(Text& text, float left_edge, float right_edge)
{
    auto place = text.transform.As<RectTransform>();
    place->SetOffsets(place->OffsetMin() + Vector2(left_edge, 0),
                      place->OffsetMax() + Vector2(right_edge, 0));
}

static Color Halfway(Color a, Color b)
{
    return {(a.r + b.r) / 2, (a.g + b.g) / 2, (a.b + b.b) / 2, (a.a + b.a) / 2};
}

void SettingsOutliner::OnCreated()
{
    on_new_model = Model::Begins().Add([page = Ref(this)] {
        if (page)
            page->LetGo();
    });
}
void SettingsOutliner::OnDestroyed()
{
    Model::Begins().Remove(on_new_model);
}
void SettingsOutliner::LetGo()
{
    StopDragging();
    highlights.clear();
    ll->ClearItemsList();
    tree.Clear();
    shown_current = nullptr;
}

void SettingsOutliner::OnFrame()
{
    const auto geometry = Selection::geometry();
    if (update_pending || (geometry && shown_current && geometry->current_ggeom() != shown_current))
        DoUpdate();
    if (!highlights.empty())
        if (auto components = Offered<IClickableComponents>())
            for (const Highlight& highlight : highlights)
                if (highlight.ctrl)
                    components->HighlightAnimationGroup(*highlight.ctrl, highlight.state->ggeom,
                                                        IClickableComponents::Highlight::Outliner);
}

// ── Lines ──

void SettingsOutliner::DoUpdate()
{
    const auto geometry = Selection::geometry();
    if (!geometry || !geometry->topggeom)
        return;
    const auto access = geometry->TryReadAccess();
    update_pending = !access;
    if (update_pending)
        return; // what shows stays
    shown_current = access->CurrentGroup();
    if (!tree.Update(*access, geometry->topggeom))
        return;
    StopDragging();
    highlights.clear(); // the hands enter the new lines
    marked = nullptr;
    ll->ClearItemsList();
    for (size_t i = 0; i < tree.Lines().size(); ++i)
        ll->AddLine<OutlinerLine>(genericItemGraphic, [page = Ref(this), i](OutlinerLine& line) {
            if (page)
                page->Fill(line, i);
        });
}

void SettingsOutliner::Fill(OutlinerLine& line, size_t index)
{
    constexpr float LEVEL = 40, DEEPEST = 480; // further in there is no room for names
    const OutlinerTree::Line& look = tree.Lines().at(index);
    const auto state = look.state;
    std::string words = look.on_path ? "<b>" + state->rich_name + "</b>" : state->rich_name;
    if (tree.IsTop(*state)) {
        words = look.has_children ? "<b>Model</b>" : "<b>Model</b> (no groups/components)";
        Shift(*line.words, -line.branch->transform.As<RectTransform>()->Area().width, 0);
    } else if (look.has_children) {
        line.branch->text = look.is_open ? "▼" : "▷";
    }
    line.words->text = look.in_reach ? "<color=#22f>" + words + "</color>" : words;
    const float inset = std::min(LEVEL * float(look.depth), DEEPEST);
    Shift(*line.words, inset, 0);
    Shift(*line.branch, inset, inset);

    const Ref<SettingsOutliner> page = this;
    const Ref<OutlinerLine> self = &line;
    if (state->simple_click_closes == 0)
        line.menu->onPointerDown = [page, state] { page->ShowGroupMenu(state->ggeom); };
    else
        Destroy(std::exchange(line.menu, {})->object);
    line.onPointerEnter = [page, self, index] { page->Enter(self, index); };
    line.onPointerExit = [page, self, index] { page->Exit(self, index); };
    line.onPointerDown = [page, self, index](Vector3 at) { page->Press(self, index, at); };
    line.onDrag = [page, index](Vector3 at) { page->Drag(index, at); };
    line.onEndDrag = [page, self, index] { page->EndDrag(self, index); };
    SetItemBkgndState(self, index, ItemBkgndState::Off);
}

void SettingsOutliner::SetItemBkgndState(Ref<OutlinerLine> line, size_t index, ItemBkgndState state)
{
    if (!line || index >= tree.Lines().size())
        return;
    if (state != ItemBkgndState::Off) { // one line at a time
        const auto before = std::exchange(marked, line);
        const size_t index_before = std::exchange(marked_index, index);
        if (before && before != line)
            SetItemBkgndState(before, index_before, ItemBkgndState::Off);
    }
    const bool is_current = tree.Lines()[index].is_current;
    Color color = is_current ? highlightCurrentColor : Color{0, 0, 0, 0};
    if (state == ItemBkgndState::Hover)
        color = is_current ? Halfway(hoverColor, highlightCurrentColor) : hoverColor;
    else if (state != ItemBkgndState::Off)
        color = grabbedColor;
    if (state == ItemBkgndState::GrabLocked)
        color.a = 0.6f;
    line->background->color = color;
}

// ── Hands ──

void SettingsOutliner::Enter(Ref<OutlinerLine> line, size_t index)
{
    StopDragging();
    if (!line || index >= tree.Lines().size())
        return;
    SetItemBkgndState(line, index, ItemBkgndState::Hover);
    const auto& state = tree.Lines()[index].state;
    SetHighlightWithMostRecentCtrl(tree.IsTop(*state) ? nullptr : state);
    if (line->menu)
        line->menu->object->SetActive(true);
}

void SettingsOutliner::Exit(Ref<OutlinerLine> line, size_t index)
{
    StopDragging();
    SetHighlightWithMostRecentCtrl(nullptr);
    SetItemBkgndState(line, index, ItemBkgndState::Off);
    if (line && line->menu)
        line->menu->object->SetActive(false);
}

void SettingsOutliner::Press(Ref<OutlinerLine> line, size_t index, Vector3 world)
{
    StopDragging();
    const OutlinerTree::Line pressed = tree.Lines().at(index);
    const auto branch = line->branch->transform.As<RectTransform>();
    if (!line->branch->text.empty() &&
        branch->PointToLocal(world).x <= branch->Area().x + branch->Area().width) {
        auto& opened = pressed.state->opened;
        if (opened)
            opened.reset();
        else
            opened.emplace();
        update_pending = true;
        return;
    }
    const auto hub = SceneLoader::Get<NetworkConn>();
    const bool can_move = !pressed.on_path && hub->IsConnectedForEdits() &&
                          hub->CanExecute(*NewRecord<KHierarchyMove>());
    SetItemBkgndState(line, index, can_move ? ItemBkgndState::Grab : ItemBkgndState::GrabLocked);
    moving_info = {.line = index, .movable = can_move, .detect_simple_click = Timed::time()};
    if (can_move)
        ll->DontDestroy(line->object); // it gets the end of the drag
}

void SettingsOutliner::Drag(size_t index, Vector3 world)
{
    if (!moving_info || moving_info->line != index)
        return;
    auto& target = moving_info->target_parent;
    target = ScrollAtEdges(world) == 0 ? LineAt(world) : std::nullopt;
    if (target != index)
        moving_info->detect_simple_click = Timed::Time::NegativeInfinity;
    const bool shows = CanMove();
    floatingTargetRtr->object->SetActive(shows);
    if (!shows)
        return;
    const float half = floatingTargetRtr->Area().height / 2;
    const float y = -LineHeight() * float(*target + 1);
    floatingTargetRtr->SetOffsets({0, y - half}, {0, y + half});
    floatingTargetRtr->SetSiblingIndex(-1); // before all lines
}

float SettingsOutliner::ScrollAtEdges(Vector3 world)
{
    constexpr float SPEED = 8; // a second, for each unit outside
    const auto view = scrollRect->viewport;
    const float y = view->PointToLocal(world).y;
    const Rect area = view->Area();
    const float outside = std::min(y - area.y, 0.0f) + std::max(y - area.y - area.height, 0.0f);
    scrollRect->velocity = {0, -outside * SPEED};
    return outside;
}

float SettingsOutliner::LineHeight() const
{
    return genericItemGraphic->transform.As<RectTransform>()->Area().height;
}
std::optional<size_t> SettingsOutliner::LineAt(Vector3 world) const
{
    const auto content = scrollRect->content;
    const Rect area = content->Area();
    const float below_top = area.y + area.height - content->PointToLocal(world).y;
    const int line = ToInt(std::floor(below_top / LineHeight()));
    if (line < 0 || size_t(line) >= tree.Lines().size())
        return std::nullopt;
    return size_t(line);
}

// Not into itself, nor where it lies already.
bool SettingsOutliner::CanMove()
{
    MovingInfo& info = *moving_info;
    if (!info.movable || !info.target_parent || *info.target_parent == info.line)
        return false;
    const Group &moving = tree.Lines().at(info.line).state->ggeom,
                &target = tree.Lines().at(*info.target_parent).state->ggeom;
    if (moving->Parent() == target)
        return false;
    if (info.moving_cdefs.empty()) {
        const auto access = Selection::geometry()->WaitReadAccess();
        std::vector<std::shared_ptr<ComponentDefinition>> found{moving->gdef->cdef};
        while (!found.empty()) {
            const auto cdef = std::move(found.back());
            found.pop_back();
            if (info.moving_cdefs.insert(cdef).second)
                for (const auto& [id, gdef] : cdef->subgroups())
                    found.push_back(gdef->cdef);
        }
    }
    return !info.moving_cdefs.contains(target->gdef->cdef);
}

void SettingsOutliner::EndDrag(Ref<OutlinerLine> line, size_t index)
{
    scrollRect->velocity = Vector2(0);
    const bool can_move = moving_info && CanMove();
    const auto info = std::exchange(moving_info, std::nullopt);
    Enter(line, index);
    if (!info || index >= tree.Lines().size())
        return;
    if (can_move)
        AcceptMove(*info);
    else if (Timed::time() - info->detect_simple_click <= LONGEST_CLICK)
        AcceptSimpleClick(index);
}

void SettingsOutliner::StopDragging()
{
    moving_info.reset();
    floatingTargetRtr->object->SetActive(false);
    ll->DontDestroy({});
}

// ── What they do ──

void SettingsOutliner::AcceptSimpleClick(size_t index)
{
    const auto state = tree.Lines()[index].state;
    const int closes = state->simple_click_closes;
    if (closes == 0) {
        SelectGroup(state->ggeom);
    } else if (closes > 0) {
        if (!Selection::geometry()->CurrentGroupIsTopLevel())
            T_Select::ActionOpenCloseGroup(nullptr, closes, false, false);
    } else if (const auto* around = tree.InCurrentGroup(index)) {
        T_Select::ActionOpenCloseGroup(around->state->ggeom, 0, false, false);
    }
}

// The lines stay as they are while a hand presses. Meanwhile an update may have sent a group anew,
// which keeps its id, or have taken it away: none.
static std::shared_ptr<GroupGeometry> AsItIsNow(const std::shared_ptr<GroupGeometry>& shown)
{
    std::vector<int> ids; // the innermost first
    for (auto level = shown->path.get(); level; level = level->above.get())
        ids.push_back(level->group_id);
    auto group = Selection::geometry()->topggeom;
    for (; group && !ids.empty(); ids.pop_back()) {
        const auto& inside = group->children;
        const auto next = std::ranges::find(inside, ids.back(),
                                            [](auto& child) { return child->gdef->group_id; });
        group = next == inside.end() ? nullptr : *next;
    }
    return group;
}

void SettingsOutliner::AcceptMove(const MovingInfo& info)
{
    constexpr int64_t FIRST_THAT_MOVES = 260000;
    if (!SceneLoader::Get<NetworkConn>()->CheckRubyVersion(FIRST_THAT_MOVES, "26.0")) {
        update_pending = true;
        return;
    }
    auto move = NewRecord<KHierarchyMove>();
    {
        const auto access = Selection::geometry()->WaitReadAccess();
        const Group group = AsItIsNow(tree.Lines().at(info.line).state->ggeom),
                    target = AsItIsNow(tree.Lines().at(info.target_parent.value()).state->ggeom);
        if (!group || !target)
            return;
        const Group parent = group->Parent();
        const ComponentDefinition &moved = *group->gdef->cdef, &around = *target->gdef->cdef;
        // What is opened on the headset alone stands in the model's coordinates meanwhile; the
        // desktop knows only the definitions' own ones.
        const Matrix4x4d place = around.ContentFrame().inverse * target->inverse_original() *
                                 parent->matrix() * group->gdef->original_matrix *
                                 moved.ContentFrame().transform;
        move->cdef1_id = parent->gdef->cdef->cdef_id.value();
        move->cdef2_id = around.cdef_id.value();
        move->id = group->gdef->group_id;
        move->center = KApplyGeometry::Matrix16a(place);
    }
    ExecuteOp::ExecuteOperations(ExecuteOp::GetNativeGroupTransform(),
                                 {move, KApplyGeometry::Named("Move in hierarchy")});
}

bool SettingsOutliner::SelectGroup(const Group& ggeom)
{
    Selection::Current().ClearSelection();
    Selection::Current().AddToSelection(ggeom);
    return Selection::Current().HasSelection();
}

void SettingsOutliner::ShowGroupMenu(const Group& ggeom)
{
    const auto ctrl = PopupDialogCanvas::most_recent_ctrl();
    if (!SelectGroup(ggeom) || !ctrl)
        return;
    StartTask(Ref<Component>(this),
              ShowMenuCoroutine(
                  ToolBase::FindTool<T_Select>()->SelectionToolMenuCommands(*ctrl, false), false));
}

void SettingsOutliner::SetHighlightWithMostRecentCtrl(const OutlinerTree::State& state)
{
    const auto ctrl = PopupDialogCanvas::most_recent_ctrl();
    std::erase_if(highlights, [&](const Highlight& one) { return !one.ctrl || one.ctrl == ctrl; });
    if (ctrl && state)
        highlights.push_back({ctrl, state});
}
