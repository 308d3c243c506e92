#include "engine/scene/Template.h"

// Works from the start on, whether or not the dialog is open.
ENGINE_FOLDER("settings", {"ComponentRecords", "LayersWatch"})
