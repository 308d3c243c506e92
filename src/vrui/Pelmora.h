#pragma once
// The way to the headset for everything above: head, controllers, fades, the play area. It starts
// at the first request. Main thread only.

#include <memory>

#include "vrui/PelmoraVRManager.h"

struct Pelmora {
    // 0 left, 1 right; empty without a headset, and once a controller object has been destroyed.
    static const std::vector<engine::Ref<Controller>>& GetControllers();
    static PelmoraVRManager& GetPelmoraVRManager();
    static engine::Ref<engine::Transform> GetHeadTransform();
    static engine::Ref<engine::Transform> GetCameraRigTransform();
    static std::vector<engine::Ref<engine::Camera>> GetAllCameras();
    static void TrySetDefaultCtrlModelActive(Controller& controller, bool active);
    // Stays until a fade to a transparent colour has ended.
    static void FadeToColor(engine::Color color, float time);
    static bool TryGetPlayAreaSize(engine::Vector2& size); // half the width and depth, in metres
    static std::optional<std::string> GetStartupErrorMessage();

    static void _EnsureStarted();
    static void InitControllers();
    static void _OnNewPosesApplied();
    static void _InitTests(); // builds the controllers afresh
    // For tests that bring a device manager of their own; before the first request.
    static void _UseManager(std::unique_ptr<PelmoraVRManager> manager);
};
