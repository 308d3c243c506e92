#pragma once

// For the start of the program: whoever edits a local model can open and save it from now on, and
// the desktop's lists of files arrive.
void OfferModelFiles();
