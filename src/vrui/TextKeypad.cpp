#include "vrui/TextKeypad.h"

#include "engine/NotBuilt.h"

using namespace engine;

void TextKeypad::OpenKeypad(Ref<Controller>, const std::string&, const std::string&, TextEntered,
                            Ref<Transform>)
{
    throw NotBuilt("TextKeypad::OpenKeypad");
}
