/*
 * Overwrites the Text on its own object with QUORVANE_VERSION at start.
 */
#include "core/QuorvaneVersion.h"

#include "engine/scene/Template.h"
#include "engine/ui/Text.h"

using namespace engine;

ENGINE_COMPONENT(QuorvaneVersion)

void QuorvaneVersion::OnStart()
{
    object->Get<Text>()->text = QUORVANE_VERSION;
}
