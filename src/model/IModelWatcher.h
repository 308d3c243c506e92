#pragma once
// What tools must know of the model. Whoever drives them implements and offers this
// (core/Offered.h).

class IModelWatcher {
public:
    virtual ~IModelWatcher() = default;
    virtual void StartupDeactivate() = 0; // a new model begins: no tool may hold on to the old one
    virtual void UpdateAllowedActions() = 0; // the person may do more, or less, than before
    virtual void ChangedTopLevelScalePositionRotation(bool scale, bool position) = 0;
};
