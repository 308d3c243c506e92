#pragma once
// The texts that stand in the model. The room of notes implements and offers this (core/Offered.h);
// without it none are shown. Main thread.

class ITextLabels {
public:
    virtual ~ITextLabels() = default;
    virtual void UpdateTextNotes() = 0; // builds them anew soon, once for any number of calls
    virtual void UpdatePseudoOpaqueAlpha() = 0; // of labels outside the opened group
};
