#pragma once
// What the geometry tells the user and the statistics. The desktop link implements and offers it
// (core/Offered.h); without one nobody is told.

#include <string>

#include "engine/scene/SceneObject.h"

class ILoadingScreen {
public:
    virtual ~ILoadingScreen() = default;

    // ── Any thread ──

    // Progress of the spatial index: batches done, and batches expected so far.
    virtual void Th_SetBVHTreeEstimate(int count, int estimated_total) = 0;
    virtual void Th_BVHTreeComplete() = 0;
    // A red box with an "OK", which doesn't keep the user from working.
    virtual void ShowWarningBox(const std::string& title, const std::string& text) = 0;

    // ── Main thread ──

    virtual void PingCounter(const std::string& name, double value) = 0;
    virtual void RefreshRenderingPage() = 0; // of the settings, if it is open

    // The place where a new model will stand. The object stays hidden until its size is known.
    virtual void StartLoadingModel(engine::Ref<engine::SceneObject> model) = 0;
    virtual void GotOriginalScale(engine::Vector3 origin, engine::Vector3 size) = 0;
    virtual bool Loading() = 0;
};
