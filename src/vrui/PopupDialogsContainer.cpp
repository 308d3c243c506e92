#include "vrui/PopupDialogsContainer.h"

#include "core/SceneLoader.h"
#include "engine/gpu/Mesh.h"

using namespace engine;

Ref<PopupDialog> PopupDialogsContainer::Make(bool (*is_wanted)(SceneObject& root),
                                             const std::string& type_name)
{
    for (auto& prefab : SceneLoader::Get<PopupDialogsContainer>()->dialogPrefabs)
        if (prefab && is_wanted(*prefab->object))
            return Instantiate(prefab);
    throw std::logic_error("PopupDialogsContainer.dialogPrefabs does not contain " + type_name);
}

void PopupDialogsContainer::Show(Ref<PopupDialog> dialog, const DialogPlace& place,
                                 bool force_non_modal, const std::string& type_name)
{
    if (force_non_modal)
        dialog->isModal = false;
    dialog->ShowDialog(place, PopupDialog::AutoClose::None, type_name);
}

void PopupDialogsContainer::ReplacePanels(SceneObject& dialog, bool transparent)
{
    auto container = SceneLoader::Get<PopupDialogsContainer>();
    auto from = container->defaultPanelMat, to = container->transparentPanelMat;
    if (!transparent)
        std::swap(from, to);
    for (auto& renderer : dialog.Below<MeshRenderer>(true))
        std::replace(renderer->materials.begin(), renderer->materials.end(), from, to);
}
