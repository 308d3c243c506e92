#pragma once

// Lets the desktop link, navigation and the tools reach the sessions and the cloud. Called once at
// the start, when the model and the toolbox are there.
void OfferCloudRoom();
