// Texts that belong to no dialog: the program's version, the frames of each second, the last error.

#include "core/ConsoleScreen.h"
#include "core/FPSDisplay.h"
#include "core/QuorvaneVersion.h"
#include "engine/scene/Template.h"

using namespace engine;

namespace {

Ref<Text> AddLine(std::string name, Ref<Transform> canvas, float from_below)
{
    auto line = RectTransform::Create(std::move(name), canvas);
    auto place = line->transform.As<RectTransform>();
    place->SetInset(0, false, 10, 200);
    place->SetInset(1, false, from_below, 24);
    return line->Add<Text>();
}

} // namespace

ENGINE_TEMPLATE("FPSDisplay", [](SceneObject& root) {
    root.Add<Canvas>()->mode = CanvasMode::Screen;
    root.Add<FPSDisplay>()->text = AddLine("Frames", root.transform, 34);
    AddLine("Version", root.transform, 10)->object->Add<QuorvaneVersion>();
})
ENGINE_TEMPLATE("ConsoleScreen", [](SceneObject& root) { root.Add<ConsoleScreen>(); })

ENGINE_FOLDER("core", {"ConsoleScreen", "FPSDisplay"})
