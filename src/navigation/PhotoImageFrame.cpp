#include "navigation/PhotoImageFrame.h"

#include <deque>

#include "core/MessageBox.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "engine/gpu/Texture.h"
#include "engine/platform/Numbers.h"
#include "link/EditRecords.h"
#include "link/NetworkConn.h"
#include "navigation/T_Teleport.h"
#include "navigation/UserFigure.h"
#include "tools/framework/CustomizeController.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(PhotoImageFrame)
ENGINE_COMPONENT(SelfViewer)

namespace {

struct PhotoState {
    std::deque<Ref<PhotoImageFrame>> capture_previews; // one for each frame to come; some are none
    bool hide_next = false;
    int hidden_frame = -1; // of the program
    int _photo_counter = 0;
};
RunState<PhotoState> photo;

// As people write it in their own time; hours count to 12.
std::string LocalDate()
{
    const std::time_t now = std::chrono::system_clock::to_time_t(Clock::Date());
    std::tm local{};
    localtime_r(&now, &local);
    char text[32];
    std::strftime(text, sizeof text, "%y%m%d-%I%M%S", &local);
    return text;
}

} // namespace

// ── The person in their own photo ──

void SelfViewer::OnPreCull(Camera&)
{
    if (!selfHeadset)
        return;
    const Transform& head = *Pelmora::GetHeadTransform();
    Vector3 place = head.Position();
    if (mode & T_Photo::Video && (mode & T_Photo::PLACEMENT) != T_Photo::PLACEMENT)
        place += T_Teleport::GetPositionDelay();
    selfHeadset->object->SetActive(true);
    selfHeadset->transform->SetPosition(place);
    selfHeadset->transform->SetRotation(head.Rotation());
    selfHeadset->UpdateBodyPosition(head.Rotation(), 1, false);
    if (auto colors = Offered<CustomizeController>()) {
        selfHeadset->player_color = colors->GetControllersColor();
        selfHeadset->SetUserName(colors->MyUserName(), 0, -1);
    }
}

void SelfViewer::OnPostRender(Camera&)
{
    if (selfHeadset)
        selfHeadset->object->SetActive(false);
}

// ── Turns ──

void PhotoImageFrame::EnablePreviewCountdown(size_t delay)
{
    SceneLoader::Get<ToolSelectionUI>()->SetUpdateEvent(
        UpdateEventNum::PHOTOPREVIEW, [](const Controllers&) { GlobalPhotoPreviewEvent(); });
    auto& queue = photo->capture_previews;
    std::erase(queue, Ref(this));
    if (delay == 0) {
        queue.push_front(this);
        return;
    }
    if (queue.size() < delay)
        queue.resize(delay);
    queue.push_back(this);
}

void PhotoImageFrame::GlobalPhotoPreviewEvent()
{
    auto& queue = photo->capture_previews;
    if (queue.empty()) {
        SceneLoader::Get<ToolSelectionUI>()->SetUpdateEvent(UpdateEventNum::PHOTOPREVIEW, {});
        return;
    }
    const auto next = queue.front();
    queue.pop_front();
    if (next)
        next->DoCapturePreview();
}

void PhotoImageFrame::DoCapturePreview()
{
    constexpr size_t REST = 2;
    EnablePreviewCountdown(REST);
    localCamera->Render();
    is_current = true;
}

void PhotoImageFrame::OnEnabled()
{
    if (render_tex.Get())
        EnablePreviewCountdown(0);
}

void PhotoImageFrame::OnDisabled()
{
    is_current = false;
    std::replace(photo->capture_previews.begin(), photo->capture_previews.end(), Ref(this),
                 Ref<PhotoImageFrame>());
}

// ── Its picture ──

void PhotoImageFrame::Setup(bool video)
{
    const ImageResolutionSettings settings = PhotoSettings::GetImageResolutionSettings(video);
    if (render_tex.Get() && settings.width == resolution_settings.width &&
        settings.height == resolution_settings.height)
        return;
    Teardown();
    resolution_settings = settings;
    _cached_hfov = 0;
    render_tex = Owned(RenderTexture::Create({.width = settings.width,
                                              .height = settings.height,
                                              .depth_bits = 24,
                                              .samples = 4,
                                              .srgb = true}));
    capture_mat = Owned(Material::Create(unlitTextureShader));
    capture_mat->queue = 2996;
    capture_mat->Set("_MainTex", Ref<Texture>(render_tex.Get()));
    visualFrameRenderer->materials = behindRenderer->materials = {capture_mat.Get()};
    flashing_border_mat = Owned(borderRenderer->materials.at(0)->Copy());
    borderRenderer->materials = {flashing_border_mat.Get()};
    SetFlash(0, 0);
    localCamera->target = render_tex.Get();
    localCamera->SetEnabled(false);
    if (!self_viewer) {
        self_viewer = localCamera->object->Add<SelfViewer>();
        if (auto figure = Resource<UserFigure>("Avatars/User")) {
            self_viewer->selfHeadset = Instantiate(figure, localCamera->transform);
            self_viewer->selfHeadset->object->SetActive(false);
            self_viewer->selfHeadset->hide_vline = true;
        }
    }
    EnablePreviewCountdown(0);
}

void PhotoImageFrame::Teardown()
{
    SceneLoader::StopCustomCoroutine(std::exchange(border_coro, {}));
    is_current = false;
    render_tex = {};
    capture_mat = {};
    flashing_border_mat = {};
}

void PhotoImageFrame::OnDestroyed()
{
    Teardown();
}

void PhotoImageFrame::UpdateHorizontalFieldOfView(int degrees)
{
    if (degrees == _cached_hfov)
        return;
    _cached_hfov = degrees;
    const float half = std::tan(glm::radians(float(degrees)) / 2);
    localCamera->field_of_view = 2 * glm::degrees(std::atan(half / localCamera->Aspect()));
}

void PhotoImageFrame::ClearLocalPositionOfCamera()
{
    localCamera->transform->SetLocalPosition(Vector3(0));
    localCamera->transform->SetLocalRotation({1, 0, 0, 0});
}

void PhotoImageFrame::SetGlobalPositionOfCamera(Vector3 position, Quaternion rotation)
{
    localCamera->transform->SetPosition(position);
    localCamera->transform->SetRotation(rotation);
}

void PhotoImageFrame::SetActiveText(int mode, T_Photo::TextOverride text, int hfov)
{
    using Text = T_Photo::TextOverride;
    const bool video = mode & T_Photo::Video;
    const bool on_headset = (mode & T_Photo::PLACEMENT) == T_Photo::WorldSpace;
    Setup(video);
    self_viewer->mode = mode;
    self_viewer->SetEnabled(!on_headset);
    visualFrame->SetActive(true);

    const bool plain = text == Text::None;
    textPhoto->SetActive(plain && !video);
    textVideo->SetActive(plain && video);
    textRemote->SetActive(plain && mode & T_Photo::Fixed);
    textHeadset->SetActive(plain && on_headset);
    textResolution->object->SetActive(plain);
    labelFOV->SetActive(hfov > 0);
    textPhotoLocation->SetActive(text == Text::PictureFolder);
    textPhotoInGallery->SetActive(text == Text::PictureInGallery);
    textPhotoError->SetActive(text == Text::PhotoError);

    const auto& size = resolution_settings;
    textResolution->text = video
                               ? NumberText(size.height) + "p " + NumberText(size.framerate) + "fps"
                               : NumberText(size.width) + "x" + NumberText(size.height);
    textFOV->text = "fov: " + NumberText(hfov) + "°";
}

// ── Hiding ──

void PhotoImageFrame::DontShowUpNextFrame()
{
    photo->hide_next = true;
}

void PhotoImageFrame::HackHideFrame()
{
    if (std::exchange(photo->hide_next, false))
        photo->hidden_frame = Frame::Number();
    if (photo->hidden_frame == Frame::Number())
        visualFrame->SetActive(false);
}

void PhotoImageFrame::HideImageFramesTemporarily()
{
    for (auto& frame : FindAll<PhotoImageFrame>())
        frame->visualFrame->SetActive(false);
}

// ── A photo ──

std::optional<T_Photo::TextOverride> PhotoImageFrame::TakePhoto(bool viewpoint_onheadset)
{
    constexpr int QUALITY = 95;
    try {
        if (!is_current) // it has just begun to show
            localCamera->Render();
        auto jpeg = EncodeJpeg(ReadTexture(render_tex.Get(), Format::RGB24), QUALITY);

        NetworkConn& hub = *SceneLoader::Get<NetworkConn>();
        auto stored = T_Photo::TextOverride::PictureFolder;
        bool sent = false;
        if (!hub.IsViewingCloudModel() && !hub.IsStandaloneEditing() &&
            PhotoSettings::GetSavePhotosRemotely()) {
            auto record = NewRecord<KSavePhoto>();
            record->rawlength = int(jpeg.size());
            record->jpeg = jpeg;
            sent = hub.ExecuteDirectOperation(record);
        }
        if (!sent) {
            const std::string title =
                "Quorvane " + LocalDate() + "-" + NumberText(++photo->_photo_counter);
            if (!MessageBox::SaveImageToGallery(jpeg, title, "Quorvane screenshot"))
                throw std::runtime_error("the gallery didn't take it");
            stored = T_Photo::TextOverride::PictureInGallery;
        }
        FlashBorder(viewpoint_onheadset);
        StatEvent::Ping("T_PhotoPicture");
        return stored;
    } catch (const std::exception& failure) {
        Log::Warning(std::string("No photo: ") + failure.what());
        return std::nullopt;
    }
}

void PhotoImageFrame::SetFlash(float border, float picture)
{
    if (flashing_border_mat.Get())
        flashing_border_mat->Set("_Color", Color{border, border, border, 1});
    if (capture_mat.Get())
        capture_mat->Set("_Color", Color{1, 1, 1, picture});
}

void PhotoImageFrame::FlashBorder(bool viewpoint_onheadset)
{
    SetFlash(1, 1);
    SceneLoader::StopCustomCoroutine(border_coro);
    border_coro = SceneLoader::StartCustomCoroutine(Flash(this, viewpoint_onheadset));
}

Task PhotoImageFrame::Flash(Ref<PhotoImageFrame> frame, bool viewpoint_onheadset)
{
    constexpr float DURATION = 0.4f, VIEW_IS_BACK = 0.1f; // seconds; a part of them
    if (viewpoint_onheadset)
        Pelmora::FadeToColor({1, 1, 1, 0.5f}, 0.02f);
    co_await NextFrame();
    const Timed::Time start = Timed::time();
    bool faded_back = false;
    for (float done = 0; done < 1;) {
        done = std::min((Timed::time() - start) / DURATION, 1.0f);
        if (done >= VIEW_IS_BACK && !std::exchange(faded_back, true))
            Pelmora::FadeToColor({0, 0, 0, 0}, 0.2f);
        if (frame)
            frame->SetFlash(1 - done, std::pow(1 - done, 1.7f));
        if (done < 1)
            co_await NextFrame();
    }
}
