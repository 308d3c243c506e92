#include "vrui/DistanceKeypad.h"

#include "engine/NotBuilt.h"

using namespace engine;

void DistanceKeypad::OpenKeypad(Ref<Controller>, float, double, NumberRecognized, char, bool,
                                std::optional<std::string>)
{
    throw NotBuilt("DistanceKeypad::OpenKeypad");
}
void DistanceKeypad::CloseKeypad() {}
bool DistanceKeypad::SetClickZone(Controller&, bool, IDistanceLabel&, double, NumberRecognized,
                                  char, bool)
{
    throw NotBuilt("DistanceKeypad::SetClickZone");
}
bool DistanceKeypad::ControllerWasOverClickZone()
{
    return false;
}
