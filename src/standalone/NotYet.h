#pragma once

#include "standalone/IUpperSides.h"

IModelFiles& ModelFiles(); // those that are offered, or a stand-in
