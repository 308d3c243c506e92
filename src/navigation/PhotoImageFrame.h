#pragma once
// The frame of a camera: it shows what its own camera sees, and says what becomes of a photo. The
// pictures are drawn in turn, one in a frame of the program at most, however many frames there are;
// one that doesn't show waits for none. Main thread.

#include "engine/gpu/Camera.h"
#include "engine/ui/Text.h"
#include "navigation/T_Photo.h"
#include "wire/KBase.h"

class UserFigure;

// Shows the person themselves to a camera, while it draws. Stands on the camera's object.
class SelfViewer : public engine::Component {
public:
    int mode = 0; // T_Photo::Mode that it serves
    engine::Ref<UserFigure> selfHeadset;

    void OnPreCull(engine::Camera& camera) override;
    void OnPostRender(engine::Camera& camera) override;
};
BOOST_DESCRIBE_STRUCT(SelfViewer, (engine::Component), ())

class PhotoImageFrame : public engine::Component {
public:
    // ── Set in the template ──
    engine::Ref<engine::Camera> localCamera; // disabled: it draws when its turn comes
    engine::Ref<engine::SceneObject> visualFrame;
    engine::Ref<engine::Renderer> visualFrameRenderer; // shows the picture
    engine::Ref<engine::Renderer> behindRenderer; // the same, to whom the frame is turned away from
    engine::Ref<engine::Shader> unlitTextureShader; // the picture, below a flash
    engine::Ref<engine::SceneObject> textPhoto, textVideo, textRemote, textHeadset,
        textPhotoLocation, textPhotoInGallery, textPhotoError;
    engine::Ref<engine::Text> textResolution, textFOV;
    engine::Ref<engine::SceneObject> labelFOV; // with its ground
    engine::Ref<engine::Renderer> borderRenderer;

    // Each frame in which it shows. `hfov`: degrees; 0 says nothing.
    void SetActiveText(int mode, T_Photo::TextOverride text_override, int hfov);
    void UpdateHorizontalFieldOfView(int degrees);
    void ClearLocalPositionOfCamera(); // it looks out of the frame
    void SetGlobalPositionOfCamera(engine::Vector3 position, engine::Quaternion rotation);

    // A drag of the icon ends: the frame that it showed doesn't show once more.
    static void DontShowUpNextFrame();
    void HackHideFrame();
    static void HideImageFramesTemporarily();

    // The picture that it shows, to the desktop or into the gallery; says where it has gone. None:
    // it couldn't be stored.
    std::optional<T_Photo::TextOverride> TakePhoto(bool viewpoint_onheadset);

    void OnEnabled() override;
    void OnDisabled() override;
    void OnDestroyed() override;

private:
    static void GlobalPhotoPreviewEvent();
    void EnablePreviewCountdown(size_t delay); // in so many frames
    void DoCapturePreview();
    void Setup(bool video);
    void Teardown();
    void FlashBorder(bool viewpoint_onheadset);
    void SetFlash(float border, float picture); // 1: white
    static engine::Task Flash(engine::Ref<PhotoImageFrame> frame, bool viewpoint_onheadset);

    engine::Owned<engine::RenderTexture> render_tex;
    engine::Owned<engine::Material> capture_mat, flashing_border_mat;
    engine::Ref<SelfViewer> self_viewer;
    ImageResolutionSettings resolution_settings; // of render_tex
    bool is_current = false;                     // has drawn since it shows
    int _cached_hfov = 0;
    engine::TaskHandle border_coro;
};
BOOST_DESCRIBE_STRUCT(PhotoImageFrame, (engine::Component),
                      (localCamera, visualFrame, visualFrameRenderer, behindRenderer,
                       unlitTextureShader, textPhoto, textVideo, textRemote, textHeadset,
                       textPhotoLocation, textPhotoInGallery, textPhotoError, textResolution,
                       textFOV, labelFOV, borderRenderer))
