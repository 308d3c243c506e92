#pragma once
// The camera. A frame over the hand shows what it sees, the trigger takes a photo. The camera
// itself is in that hand, on the headset, or stays somewhere in the model or in the room; then it
// has an icon that either hand may drag. Each hand has a camera of its own.
//
// Main thread.

#include <deque>

#include "navigation/PhotoSettings.h"
#include "tools/framework/ToolBase.h"

class PhotoImageFrame;

class T_Photo : public ToolBase {
public:
    // Where the camera is: two bits, and a third for what it takes.
    enum Mode { Video = 1, Fixed = 2, WorldSpace = 4 };
    static constexpr int PLACEMENT =
        Fixed | WorldSpace; // 0: in the hand; WorldSpace: on the headset
    // What the frame says in place of its usual texts.
    enum class TextOverride {
        None = 0,
        PictureFolder = 1, // sent to the desktop
        VideoFolder = 2,
        Recording = 3,
        RecError = 4,
        PhotoError = 5,
        PictureInGallery = 6,
    };
    struct Pose { // in the model, or in the room
        Vector3d position;
        engine::Quaternion rotation{1, 0, 0, 0};
    };

    // ── Set in the template ──
    engine::Ref<O_Pointer> cameraIconPrefab; // with a PhotoDragCamera
    engine::Ref<O_Pointer> imageFramePrefab; // with a PhotoImageFrame

    bool HandleHover(Controller& ctrl) override; // false: nothing is dragged
    void MoveScrollWheel(Controller& ctrl, bool up) override;
    bool HandleCustomJoystick(Controller& ctrl, bool side_effects, float& sensitivity) override;
    void HandleClickToolBoxButton() override;
    Modes EditToolMode() const override { return {false, false}; }
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

    static int mode();
    static void SetMode(int mode);

    // ── Where a hand's camera is, in the model ──
    static Pose FetchCurrentImageFrameLocation(const Controller& ctrl); // the frame, above the hand
    static void SavePosition(const Controller& ctrl, const Pose& pose);
    // `from_world`: from now on the place in the room counts, or that in the model; none: as
    // before.
    static Pose FetchSavedPosition(const Controller& ctrl, std::optional<bool> from_world = {});

    // The frame of that hand's camera, for this frame of the picture, and the camera's icon.
    engine::Ref<PhotoImageFrame>
    AddImageFrameOverlay(Controller& ctrl, const Pose& pose,
                         engine::Ref<engine::Material> highlight_material);

    // Also the menu of the icon.
    static std::vector<PopupMenuItem> CommonMenuCommands(Controller& ctrl);
    static void ConfigureResolutionSettings(Controller& ctrl);
};
BOOST_DESCRIBE_STRUCT(T_Photo, (ToolBase), (cameraIconPrefab, imageFramePrefab))
