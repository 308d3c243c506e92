#include "settings/SettingsEntityInfo.h"

#include "geometry/ContentCount.h"
#include "settings/SettingsComponents.h"
#include "tools/snapping/Selection.h"

using namespace engine;

ENGINE_COMPONENT(AttributeRow)
ENGINE_COMPONENT(SettingsEntityInfo)

void SettingsEntityInfo::OnCreated()
{
    on_new_model = Model::Begins().Add([page = Ref(this)] {
        if (page)
            page->LetGo();
    });
}
void SettingsEntityInfo::OnDestroyed()
{
    Model::Begins().Remove(on_new_model);
    LetGo();
}
void SettingsEntityInfo::LetGo()
{
    if (counting)
        counting->Interrupt();
    counting.reset();
    viewCDefButton->on_click.RemoveAdded(); // it holds a definition
}

// ── When ──

void SettingsEntityInfo::PreparePanel()
{
    if (counting)
        counting->Interrupt();
    counting.reset(); // of the model as it was
    Display({});
}

void SettingsEntityInfo::OnLateFrame()
{
    if (!pageActive)
        return;
    const bool is_new =
        Selection::Current().currently_selected.Version() != displayed_selection_version;
    if (is_new || is_busy) {
        PreparePanel();
    } else if (auto counted = counting ? counting->TryGetAnswer() : std::nullopt) {
        counting.reset();
        Display(std::move(*counted));
    }
}

void SettingsEntityInfo::Display(Counted counted)
{
    const auto geometry = Selection::geometry();
    if (!geometry)
        return;
    const auto access = geometry->TryReadAccess();
    is_busy = !access;
    if (is_busy)
        return; // what shows stays
    const auto& selected = Selection::Current().currently_selected;
    displayed_selection_version = selected.Version();
    ContentCounts counts;
    counts.counted = std::move(counted);
    const auto opened = access->CurrentCDef();
    const EntityTexts texts =
        EntityTexts::Of(selected.ToArray(), opened, opened == geometry->topggeom->gdef->cdef,
                        counts, entityInfoText->style.size);
    if (counts.missing.empty())
        Show(texts);
    else
        CountLater(std::move(counts.missing));
}

void SettingsEntityInfo::CountLater(std::vector<ContentCounts::Definition> definitions)
{
    using Count = BkgndThread::Compute<Counted>;
    counting.emplace([geometry = Selection::geometry(),
                      definitions = std::move(definitions)](const Count& count) {
        Counted counted;
        for (const auto& cdef : definitions) {
            if (count.Interrupted())
                break;
            const auto access = geometry->WaitReadAccess(); // others write between two of them
            counted[cdef] = CountContent(*cdef);
        }
        return counted;
    });
}

// ── What ──

void SettingsEntityInfo::Show(const EntityTexts& texts)
{
    const int group_id = texts.group ? texts.group->group_id : 0;
    const bool same_group = group_id != 0 && group_id == prev_group_id;
    prev_group_id = group_id;
    titleText->text = texts.title;
    list->ClearItemsList();
    const float width = entityInfoText->transform.As<RectTransform>()->Area().width;
    const float height = Measure(texts.text, entityInfoText->style, width).y;
    list->AddItem(0, height,
                  [sample = entityInfoText, text = texts.text](Ref<RectTransform> parent,
                                                               float ytop, float ybottom) {
                      auto shown = Instantiate(sample->object, parent);
                      auto place = shown->transform.As<RectTransform>();
                      place->SetAnchors({0, 1}, {1, 1});
                      place->SetOffsets({0, -ybottom}, {0, -ytop});
                      shown->Get<Text>()->text = text;
                      shown->SetActive(true);
                      return shown;
                  });
    if (texts.group && !texts.group->cdef->is_image)
        AddBoxes(*texts.group);
    PrepareButton(texts.group);
    if (!same_group)
        view->SetPosition({0, 1});
}

void SettingsEntityInfo::AddBoxes(const GroupDefinition& gdef)
{
    constexpr float BEFORE_BOX = 24, LEVEL = 30;
    for (const auto& box : gdef.EnumStarredDynComp()) {
        list->AddGap(BEFORE_BOX);
        list->AddLine<ListLine>(boxTitle,
                                [title = box.title](ListLine& line) { line.words->text = title; });
        for (const auto& item : box.items)
            list->AddLine<AttributeRow>(boxRow, [item](AttributeRow& row) {
                auto place = row.key->transform.As<RectTransform>();
                place->SetOffsets(place->OffsetMin() + Vector2(LEVEL * float(item.extra_ident), 0),
                                  place->OffsetMax());
                row.key->text = item.key;
                row.value->text = item.value.value_or("");
                row.frame->SetActive(item.value.has_value());
                row.object->Add<HintInPopupDialog>()->hint = HintAtCutText(*row.value);
            });
    }
}

void SettingsEntityInfo::PrepareButton(const std::shared_ptr<GroupDefinition>& group)
{
    using Listed = SettingsComponents::Listed;
    const auto listed = group ? SettingsComponents::CanGoToComponentDefinition(*group->cdef)
                              : Listed::NotAComponent;
    viewCDefButton->on_click.RemoveAdded();
    viewCDefButton->object->SetActive(listed != Listed::NotAComponent);
    viewCDefButton->interactable = listed == Listed::Yes;
    viewCDefButton->object->Get<HintInPopupDialog>()->override_hint =
        listed == Listed::No ? "Component definition not present in the list\n"
                               "(it can occur e.g. for subcomponents)"
                             : "";
    if (listed == Listed::Yes)
        viewCDefButton->on_click.Add(
            [cdef = group->cdef] { SettingsComponents::GoToComponentDefinition(*cdef); });
}
