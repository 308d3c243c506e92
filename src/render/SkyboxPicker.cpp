#include "render/SkyboxPicker.h"

#include <fstream>

#include "core/MessageBox.h"
#include "core/Offered.h"
#include "core/Options.h"
#include "core/RunState.h"
#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "engine/platform/Files.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/Text.h"
#include "engine/scene/Template.h"
#include "engine/xr/Xr.h"
#include "render/IModelRoot.h"

using namespace engine;

namespace {

constexpr int SMALLEST_SIDE = 9, LARGEST_SIDE = 16384;

struct State {
    Ref<Material> default_skybox_material; // the scene's own
    std::optional<Color> uniform_color;
    Owned<Material> uniform_material, overridden_skybox_material;
    Owned<Texture> custom_texture;
    std::string custom_skybox_filename;
    int default_skybox_mode = 0;
    double custom_skybox_rotation = 0, custom_skybox_pitch = 0,
           prev_model_transform_y = 0; // degrees
    bool passthrough_enabled = false, cameras_posted = false;
};
RunState<State> state;

void UpdateCameras()
{
    state->cameras_posted = false;
    TheDevice().SetBlend(state->passthrough_enabled ? Blend::Alpha : Blend::Opaque);
    // Where the device can't show the real room, there would be nothing but black.
    const bool through = state->passthrough_enabled && TheDevice().CurrentBlend() == Blend::Alpha;
    GlobalProperties().Set("RealRoomShows", through ? 1.0f : 0.0f);
    for (auto& rig : FindAll<XrRig>())
        if (rig->camera) {
            rig->camera->background = {0, 0, 0, 0};
            rig->camera->clear = through ? Clear::Color : Clear::Sky;
        }
}

void UpdateSkybox()
{
    State& s = *state;
    s.passthrough_enabled = false;
    if (!s.default_skybox_material)
        s.default_skybox_material = TheSurroundings().sky;
    Ref<Material> sky = s.default_skybox_material;
    if (s.overridden_skybox_material) {
        sky = s.overridden_skybox_material.Get();
    } else if (s.uniform_color) {
        if (!s.uniform_material && sky)
            s.uniform_material = Owned(Material::Create(Resource<Shader>("SkyPlain")));
        if (s.uniform_material) {
            s.uniform_material->Set("_Tint", *s.uniform_color);
            sky = s.uniform_material.Get();
        }
    } else if (s.default_skybox_mode == SkyboxPicker::SKY_WITHOUT_CLOUDS) {
        sky = Resource<Material>("Sky/Without clouds");
    } else if (s.default_skybox_mode == SkyboxPicker::PASSTHROUGH) {
        s.passthrough_enabled = true;
    }
    TheSurroundings().sky = sky;
    if (!std::exchange(s.cameras_posted, true))
        SceneLoader::OneShotEvent(UpdateCameras);
}

Vector4 MeanOfRow(const Image& image, int row)
{
    const auto stride = size_t(PixelBytes(image.format)); // with or without alpha
    Vector3 sum(0);
    for (int x = 0; x < image.width; x++) {
        const uint8_t* pixel = &image.pixels[size_t(row * image.width + x) * stride];
        sum += Vector3(pixel[0], pixel[1], pixel[2]);
    }
    sum /= 255.0f * float(image.width);
    return {ToLinear(sum.x), ToLinear(sum.y), ToLinear(sum.z), 1};
}

double ModelYaw()
{
    auto root = Offered<IModelRoot>();
    return root ? EulerDegrees(root->RootTransform()->LocalRotation()).y : 0;
}

} // namespace

void SkyboxPicker::SetDefaultSkybox(int mode)
{
    FreeSkybox();
    state->default_skybox_mode = mode;
    UpdateSkybox();
}

void SkyboxPicker::SetUniformColor(std::optional<Color> color)
{
    state->uniform_color = color;
    UpdateSkybox();
}

void SkyboxPicker::FreeSkybox()
{
    state->overridden_skybox_material = {};
    state->custom_texture = {};
}

bool SkyboxPicker::SetCustomSkybox(const std::filesystem::path& filename)
{
    std::ifstream file(filename, std::ios::binary);
    std::vector<uint8_t> bytes{std::istreambuf_iterator<char>(file), {}};
    if (!file)
        return false;
    auto size = ImageSize(bytes);
    if (!size || std::max(size->first, size->second) < SMALLEST_SIDE ||
        std::max(size->first, size->second) > LARGEST_SIDE)
        return false;
    auto image = DecodeImage(bytes, std::max(Gpu().max_texture_size, 1024));
    if (!image)
        return false;
    FreeSkybox();
    state->default_skybox_mode = DEFAULT_SKY; // it takes the place of any other choice
    state->custom_skybox_filename = filename.string();
    state->custom_texture = Owned(Texture::Create(*image, false));
    Texture& texture = *state->custom_texture.Get();
    texture.wrap_u = Wrap::Repeat;
    texture.wrap_v = Wrap::Clamp;
    state->overridden_skybox_material = Owned(Material::Create(Resource<Shader>("SkyPanorama")));
    Material& material = *state->overridden_skybox_material.Get();
    float scale = float(size->first) * 0.5f / float(size->second);
    material.Set("_TopColor", MeanOfRow(*image, 0)); // shows below the picture
    material.Set("_BottomColor", MeanOfRow(*image, image->height - 1));
    material.Set("_YScale", scale);
    state->custom_skybox_pitch = -90 / double(scale); // the horizon in the picture's middle
    material.Set("_YStart", (1 - 1 / scale) * 0.5f);
    material.Set("_Rotation", 0.0f);
    material.Set("_MainTex", state->custom_texture.Get());
    state->custom_skybox_rotation = 0;
    UpdateSkybox();
    return true;
}

void SkyboxPicker::MoveCustomSkyboxFile(const std::filesystem::path& to)
{
    ReplaceFile(state->custom_skybox_filename, to);
    state->custom_skybox_filename = to.string();
}

SkyboxPicker::Orientation SkyboxPicker::GetCustomSkyboxOrientation(bool save_reg)
{
    if (!CustomSkybox())
        return {};
    double yaw = state->custom_skybox_rotation;
    if (save_reg && CustomSkyboxTurnsWithModel())
        yaw -= ModelYaw();
    return {yaw, state->custom_skybox_pitch};
}

void SkyboxPicker::SetCustomSkyboxOrientation(double yaw, double pitch)
{
    if (!CustomSkybox())
        return;
    state->custom_skybox_rotation = yaw;
    state->custom_skybox_pitch = pitch;
    state->overridden_skybox_material->Set("_Rotation", float(-yaw));
    state->overridden_skybox_material->Set("_YStart", float((pitch + 90) / 180));
}

void SkyboxPicker::FixCustomSkyboxOrientation()
{
    double y = ModelYaw();
    if (CustomSkybox() && CustomSkyboxTurnsWithModel()) {
        state->custom_skybox_rotation += y - state->prev_model_transform_y;
        state->overridden_skybox_material->Set("_Rotation", float(-state->custom_skybox_rotation));
    }
    state->prev_model_transform_y = y;
}

// A picture is stored as "yaw,pitch path", another sky as its number.
void SkyboxPicker::LoadFromRegistry()
{
    std::string text = Preferences::Get("unity_skybox").value_or("");
    size_t blank = text.find(' ', 1);
    if (blank == std::string::npos) {
        if (!text.empty())
            SetDefaultSkybox(ParseInt(text).value_or(0));
        return;
    }
    std::vector<double> numbers;
    for (std::string_view piece : Split(std::string_view(text).substr(0, blank), ",")) {
        auto number = ParseNumber(piece);
        if (!number || !std::isfinite(*number))
            return;
        numbers.push_back(*number);
    }
    std::string file = text.substr(blank + 1);
    if (numbers.size() >= 2 && !file.empty() && SetCustomSkybox(file))
        SetCustomSkyboxOrientation(numbers[0], numbers[1]);
    else
        SetDefaultSkybox(0);
}

void SkyboxPicker::SaveInRegistry()
{
    std::string text;
    if (CustomSkybox()) {
        Orientation at = GetCustomSkyboxOrientation(true);
        text = NumberText(at.yaw) + "," + NumberText(at.pitch) + " " + CustomSkyboxFilename();
    } else if (DefaultSkyboxMode() != 0) {
        text = NumberText(double(DefaultSkyboxMode()));
    }
    MessageBox::WriteRegistry("unity_skybox", text);
}

bool SkyboxPicker::CustomSkybox()
{
    return bool(state->overridden_skybox_material);
}
bool SkyboxPicker::CustomSkyboxTurnsWithModel()
{
    return GetOptionSunTurnsWithModel();
}
std::string SkyboxPicker::CustomSkyboxFilename()
{
    return state->custom_skybox_filename;
}
int SkyboxPicker::DefaultSkyboxMode()
{
    return state->default_skybox_mode;
}
bool SkyboxPicker::AlwaysHideWarehouse()
{
    return state->passthrough_enabled;
}
