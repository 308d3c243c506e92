#pragma once

#include "vrui/SettingsDialog.h"

// Offers the select tool's menu lines and its "save" to the rooms below.
void OfferSelecting();

// Some room has built it.
bool HasSettingsPage(SettingsPage page);
