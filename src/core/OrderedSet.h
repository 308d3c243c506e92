#pragma once

#include "core/OrderedMap.h" // they share their workings
