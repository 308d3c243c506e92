// What the main scene loads of this room, in this order.

#include "engine/scene/Template.h"

ENGINE_FOLDER("vrui", {"PopupDialogsContainer", "InProgress", "Event System", "User Side"})
