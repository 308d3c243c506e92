#include "vrui/Menu.h"

using namespace engine;

uint64_t Menu::NewKey()
{
    static uint64_t last = uint64_t(1) << 63; // far above the ids of objects
    return ++last;
}

Ref<Dialog> Menu::MakePopup(Controller& controller, Ref<Object> requester) const
{
    return Dialog::MakePopup(
        requester ? requester.Id() : key, [this] { return CreateDialog(); }, controller);
}

Ref<Dialog> Menu::CreateDialog() const
{
    constexpr float OVERLAP = 2, BELOW = 35; // canvas units
    auto dialog =
        Instantiate(Resource<SceneObject>("PelmoraUI/New Menu")->Below<Dialog>(true).at(0));
    if (menu_items.empty())
        return dialog;
    const Ref<SceneObject> menu = dialog->object;
    auto root = dialog->transform.As<RectTransform>();
    const float height = root->Area().height, step = height - OVERLAP;
    const float total = step * float(menu_items.size()) + OVERLAP;
    root->SetSize(1, total);
    root->SetPivot({0.5f, -BELOW / total});
    const Ref<SceneObject> first = root->Child(0)->object;
    std::vector<Ref<SceneObject>> rows{first};
    while (rows.size() < menu_items.size())
        rows.push_back(Instantiate(first, root));
    for (size_t i = 0; i < rows.size(); ++i) {
        rows[i]->transform.As<RectTransform>()->SetInset(1, true, float(i) * step, height);
        rows[i]->transform->Find("Text")->object->Get<Text>()->text = menu_items[i].text;
        rows[i]->Get<Button>()->on_click.Add([menu, act = menu_items[i].onClick] {
            Destroy(menu);
            if (act)
                act();
        });
    }
    return dialog;
}
