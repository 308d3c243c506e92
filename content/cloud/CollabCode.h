#pragma once
// The panel for the code of a session. See CollabCode.cpp.

#include "cloud/CollabCode.h"
#include "content/vrui/Parts.h"

constexpr engine::Vector2 COLLAB_CODE{1370, 500};
engine::Ref<CollabCode> AddCollabCode(engine::Ref<engine::RectTransform> place); // of that size
