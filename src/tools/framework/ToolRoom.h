#pragma once

// Lets dialogs, the desktop link and the model reach the tools. Called once at the start, when the
// toolbox is there.
void OfferToolRoom();
