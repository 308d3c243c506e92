// The toolbox. Its icons come with their tools, each from the room that builds it.

#include "engine/scene/Template.h"
#include "tools/framework/ToolSelectionUI.h"
#include "tools/framework/UnbuiltTool.h"

using namespace engine;

ENGINE_TEMPLATE("ToolSelectionUI", [](SceneObject& root) {
    root.Add<ToolSelectionUI>()->popupMenuPrefab = Resource<PopupMenu>("Dialogs/PopupMenu");

    auto teleport = SceneObject::Create("Teleport", root.transform); // every hand begins with it
    teleport->Add<GrayTool>()->toolName = "teleport";
    teleport->Add<UnbuiltTool>()->what = "teleporting";
})

ENGINE_FOLDER("tools/framework", {"ToolSelectionUI"})
