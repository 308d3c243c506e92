#include "vrui/KeyboardManager.h"

#include "engine/NotBuilt.h"

using namespace engine;

ENGINE_COMPONENT(KeyboardManager)

void KeyboardManager::OnStart() {}
bool KeyboardManager::SendKeyPressFrom(Ref<SceneObject>)
{
    throw NotBuilt("KeyboardManager::SendKeyPressFrom");
}
