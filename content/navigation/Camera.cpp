// The camera: its frame over the hand, its icon where it stands, and the tool.

#include "content/OverlayIds.h"
#include "content/tools/framework/Toolbox.h"
#include "content/vrui/Parts.h"
#include "content/vrui/Solids.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Template.h"
#include "navigation/PhotoDragCamera.h"
#include "navigation/PhotoImageFrame.h"
#include "tools/framework/LocalTool.h"
#include "tools/overlays/DrawMeshCamera.h"
#include "vrui/Dialog.h"
#include "vrui/Panels.h"

using namespace engine;

namespace {

// ── The frame: the picture, and below it a line with words ──

constexpr float WIDTH = 0.2f, HEIGHT = WIDTH * 9 / 16, BORDER = 0.004f, LINE = 0.016f; // metres
constexpr float UNIT = 0.0001f; // of the line's canvas

Ref<Text> AddWords(Ref<RectTransform> line, const char* name, const char* words, Align align,
                   Color color = {1, 1, 1, 1})
{
    auto text = parts::AddText(line, name, words, 96, align, color);
    parts::Fill(text->transform.As<RectTransform>(), 30, 0, 30, 0);
    text->style.wrap = false;
    text->raycast_target = false;
    return text;
}

void FillWords(SceneObject& visual, PhotoImageFrame& frame)
{
    constexpr Color GOOD{0.55f, 1, 0.62f, 1}, BAD{1, 0.5f, 0.45f, 1}, QUIET{0.75f, 0.8f, 0.87f, 1};
    auto canvas = RectTransform::Create("Words", visual.transform);
    canvas->transform->SetLocalScale(Vector3(UNIT));
    canvas->Add<Canvas>();
    auto line = parts::InMiddle(canvas->transform.As<RectTransform>(), {WIDTH / UNIT, LINE / UNIT});
    canvas->transform->SetLocalPosition({0, -(HEIGHT + LINE) / 2, -0.0012f});
    auto status = [&](const char* name, const char* words, Color color = {1, 1, 1, 1}) {
        return AddWords(line, name, words, Align::MiddleLeft, color)->object;
    };
    frame.textPhoto = status("Ready", "ready");
    frame.textVideo = status("Video", "video");
    frame.textPhotoLocation = status("Saved On Computer", "saved on the computer", GOOD);
    frame.textPhotoInGallery = status("Saved In Gallery", "saved in the gallery", GOOD);
    frame.textPhotoError = status("Failed", "photo failed", BAD);
    auto middle = [&](const char* name, const char* words) {
        return AddWords(line, name, words, Align::MiddleCenter, QUIET)->object;
    };
    frame.textRemote = middle("Remote", "fixed camera");
    frame.textHeadset = middle("Headset", "on headset");
    frame.textResolution = AddWords(line, "Resolution", "", Align::MiddleRight, QUIET);
    frame.textResolution->style.size = 66;

    auto above = RectTransform::Create("Field Of View", visual.transform);
    above->transform->SetLocalScale(Vector3(UNIT));
    above->Add<Canvas>();
    above->transform->SetLocalPosition({WIDTH / 2 - 0.002f, HEIGHT / 2 - 0.002f, -0.0012f});
    auto ground = RectTransform::Create("Ground", above->transform);
    ground->transform.As<RectTransform>()->SetPivot({1, 1});
    auto panel = ground->Add<RoundedPanel>();
    panel->color = parts::BUBBLE;
    panel->radius = 24;
    panel->raycast_target = false;
    ground->Add<FitToText>()->margin = {30, 10};
    frame.textFOV = AddWords(ground->transform.As<RectTransform>(), "fov", "", Align::MiddleCenter);
    frame.labelFOV = above;
}

} // namespace

ENGINE_MATERIAL("Navigation/Photo Border", "Unlit",
                [](Material& m) { m.Set("_Color", Color{0, 0, 0, 1}); })
ENGINE_MATERIAL("Navigation/Photo Line", "Unlit",
                [](Material& m) { m.Set("_Color", Color{0.07f, 0.08f, 0.1f, 1}); })

ENGINE_TEMPLATE("Navigation/Photo Frame", [](SceneObject& root) {
    root.Add<O_Pointer>()->overlay_id = OV_PHOTO_FRAME;
    auto frame = root.Add<PhotoImageFrame>();
    auto eye = SceneObject::Create("Camera", root.transform);
    frame->localCamera = eye->Add<Camera>();
    frame->localCamera->SetEnabled(false);
    frame->localCamera->culling_mask =
        ~(1u << Dialog::UI_layer | 1u << Dialog::RENDER_layer | 1u << Controller::HINTS_LAYER);
    eye->Add<DrawMeshCamera>();

    // All of it lies behind the camera, and so high that the labels at the hand cover nothing.
    frame->visualFrame = SceneObject::Create("Frame", root.transform);
    const auto visual = frame->visualFrame->transform;
    visual->SetLocalPosition({0, 0.035f, -0.002f});
    auto quad = Resource<Mesh>("Quad");
    frame->borderRenderer =
        AddPart(visual, "Border", Resource<Mesh>("Cube"), "Navigation/Photo Border",
                {0, -LINE / 2, 0.0006f}, {WIDTH + 2 * BORDER, HEIGHT + LINE + 2 * BORDER, 0.001f})
            ->Get<MeshRenderer>();
    AddPart(visual, "Line", quad, "Navigation/Photo Line", {0, -(HEIGHT + LINE) / 2, -0.0004f},
            {WIDTH, LINE, 1});
    frame->visualFrameRenderer = AddPart(visual, "Picture", quad, "Navigation/Photo Line",
                                         {0, 0, -0.0004f}, {WIDTH, HEIGHT, 1})
                                     ->Get<MeshRenderer>();
    frame->behindRenderer = AddPart(visual, "Picture Behind", quad, "Navigation/Photo Line",
                                    {0, 0, 0.0016f}, {WIDTH, HEIGHT, 1}, {0, 180, 0})
                                ->Get<MeshRenderer>();
    frame->unlitTextureShader = Resource<Shader>("PhotoPreview");
    FillWords(*frame->visualFrame, *frame);
    PutOnLayer(*frame->visualFrame, Controller::HINTS_LAYER);
})

// ── Where it stands: a small camera that looks along +Z ──

#define HIGHLIGHT(name, ...)                                                                       \
    ENGINE_MATERIAL(name, "Silhouette", [](Material& m) {                                          \
        m.Set("g_vOutlineColor", Color __VA_ARGS__);                                               \
        m.Set("g_vMaskedOutlineColor", Color __VA_ARGS__);                                         \
    })
HIGHLIGHT("Navigation/Camera At Rest", {0.25f, 0.3f, 0.36f, 1})
HIGHLIGHT("Navigation/Camera Hovered", {0.05f, 0.62f, 0.95f, 1})
HIGHLIGHT("Navigation/Camera Dragged", {0.1f, 0.8f, 0.25f, 1})

ENGINE_MATERIAL("Navigation/Camera Body", "Lit",
                [](Material& m) { m.Set("_Color", Color{0.85f, 0.87f, 0.9f, 1}); })
ENGINE_MATERIAL("Navigation/Camera View", "UnlitTransparent",
                [](Material& m) { m.Set("_Color", Color{0.05f, 0.62f, 0.95f, 0.3f}); })

ENGINE_TEMPLATE("Navigation/Camera Icon", [](SceneObject& root) {
    root.Add<O_Pointer>()->overlay_id = OV_PHOTO_CAMERA;
    auto drag = root.Add<PhotoDragCamera>();
    drag->thinHighlightMaterial = Resource<Material>("Navigation/Camera At Rest");
    drag->hoverHighlightMaterial = Resource<Material>("Navigation/Camera Hovered");
    drag->dragHighlightMaterial = Resource<Material>("Navigation/Camera Dragged");
    root.Add<BoxCollider>()->size = {0.07f, 0.05f, 0.06f};
    root.Add<LocalTool>()->localToolPriority = 1;

    // It stands behind the place from which it sees, so it never sees itself.
    constexpr float BACK = -0.03f;
    Solids body;
    const auto box = [](Vector3 middle, Vector3 half) {
        std::vector<std::vector<Vector3>> sections;
        for (float z : {-half.z, -half.z, half.z, half.z}) {
            const bool cap = sections.empty() || sections.size() == 3;
            auto& ring = sections.emplace_back();
            for (auto [x, y] :
                 {std::pair(-1, -1), std::pair(1, -1), std::pair(1, 1), std::pair(-1, 1)})
                ring.push_back(middle + (cap ? Vector3(0, 0, z)
                                             : Vector3(half.x * float(x), half.y * float(y), z)));
        }
        return sections;
    };
    body.AddSkin(box({0, 0, BACK}, {0.03f, 0.02f, 0.011f}));
    body.AddSkin(box({-0.012f, 0.024f, BACK}, {0.009f, 0.005f, 0.008f}));
    body.AddTurned(
        {{0, 0}, {0.014f, 0}, {0.014f, 0}, {0.012f, 0.017f}, {0.012f, 0.017f}, {0, 0.015f}},
        Placed({0, 0, BACK + 0.011f}, {90, 0, 0}), 24);
    AddPart(root.transform, "Camera", body.Finish("Camera"), "Navigation/Camera Body");
})

static const bool PHOTO = AddTool("Photo", [](GrayTool& icon) {
    auto tool = icon.object->Add<T_Photo>();
    icon.toolPrefab = Resource<O_Pointer>("Tools/Empty Hand");
    tool->imageFramePrefab = Resource<O_Pointer>("Navigation/Photo Frame");
    tool->cameraIconPrefab = Resource<O_Pointer>("Navigation/Camera Icon");
});
