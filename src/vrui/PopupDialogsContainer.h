#pragma once
// The templates of all dialogs, and which of them is open: one of each type at most. A dialog type
// is the component on the root of its template.
//
//     auto keypad = PopupDialogsContainer::OpenDialog<TextKeypad>({.ctrl = ctrl});

#include <vector>

#include "core/RunState.h"
#include "engine/gpu/Shader.h"
#include "vrui/PopupDialog.h"

class PopupDialogsContainer : public engine::DataAsset {
public:
    std::vector<engine::Ref<PopupDialog>> dialogPrefabs;
    engine::Ref<engine::Material> defaultPanelMat, transparentPanelMat;
    engine::Ref<engine::SceneObject> bullePrefab; // the bubble of a hint

    // Replaces an open T. Throws when there is no template for T.
    template <class T>
    static engine::Ref<T> OpenDialog(const DialogPlace& place, bool force_non_modal = false)
    {
        CloseDialog<T>();
        const std::string& name = engine::inner::ClassOf<T>().type.name;
        auto dialog = Make([](engine::SceneObject& root) { return bool(root.Get<T>()); }, name);
        Show(dialog, place, force_non_modal, name);
        return Slot<T>::open->link = dialog->object->template Get<T>();
    }
    template <class T>
    static engine::Ref<T> GetDialog() // none when it has been closed, by whatever road
    {
        auto open = Slot<T>::open->link;
        return open ? open : engine::Ref<T>();
    }
    template <class T>
    static void CloseDialog() // at once, not at the end of the frame
    {
        if (auto open = GetDialog<T>())
            engine::DestroyNow(open->object);
        Slot<T>::open->link = nullptr;
    }
    // A see-through panel lets the model show while a tool is at work.
    template <class T>
    static void ReplaceMaterialWithTransparent(bool transparent)
    {
        if (auto open = GetDialog<T>())
            ReplacePanels(*open->object, transparent);
    }

private:
    template <class T>
    struct Slot {
        engine::Ref<T> link;
        inline static RunState<Slot> open;
    };
    static engine::Ref<PopupDialog> Make(bool (*is_wanted)(engine::SceneObject& root),
                                         const std::string& type_name);
    static void Show(engine::Ref<PopupDialog> dialog, const DialogPlace& place,
                     bool force_non_modal, const std::string& type_name);
    static void ReplacePanels(engine::SceneObject& dialog, bool transparent);
};
BOOST_DESCRIBE_STRUCT(PopupDialogsContainer, (),
                      (dialogPrefabs, defaultPanelMat, transparentPanelMat, bullePrefab))
