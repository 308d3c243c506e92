#pragma once

// For the start of the program: whoever edits a local model can open and save it from now on.
void OfferModelFiles();
