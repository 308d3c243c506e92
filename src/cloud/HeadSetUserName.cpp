#include "cloud/HeadSetUserName.h"

#include "cloud/MultiPlayer.h"

using namespace engine;

ENGINE_COMPONENT(HeadSetUserName)

void HeadSetUserName::MakeDialog()
{
    auto dialog = Instantiate(dialogPrefab);
    username_dialog = Owned(dialog->object);
    username_text = dialog->object->Below<Text>().at(0);
    username_text->style.rich = false; // names come from others
    username_text->style.wrap = false;
    username_text->style.dots = true;
    for (auto& part : dialog->object->Below<SceneObject>(true)) {
        if (part->name == "Micro On")
            micro_on = part;
        if (part->name == "Micro Off")
            micro_off = part;
    }
    username_rendertexture = Owned(RenderTexture::Create({.width = int(picture_size.x),
                                                          .height = int(picture_size.y),
                                                          .depth_bits = 24,
                                                          .mipmaps = true,
                                                          .srgb = true}));
    username_rendertexture->wrap_u = username_rendertexture->wrap_v = Wrap::Clamp;
    username_rendertexture->filter = Filter::Trilinear;
    dialog->renderTexture = username_rendertexture.Get();
    username_material = Owned(Material::Create(unlitUserNameShader));
    username_material->Set("_MainTex", Ref<Texture>(username_rendertexture.Get()));
    object->Get<MeshRenderer>()->materials = {username_material.Get()};
}

void HeadSetUserName::SetUserName(const std::string& username, int flags)
{
    if (username == current_text && flags == current_flags)
        return;
    current_text = username;
    current_flags = flags;
    if (!username_dialog)
        MakeDialog();
    object->SetActive(true);
    username_text->text = username;
    FitName();
    constexpr int MICRO = MultiPlayer::FLAG_KNOWN | MultiPlayer::FLAG_MUTE;
    micro_on->SetActive((flags & MICRO) == MultiPlayer::FLAG_KNOWN);
    micro_off->SetActive((flags & MICRO) == MICRO);
    username_dialog->Get<Dialog>()->ScheduleRendering();
}

void HeadSetUserName::FitName()
{
    constexpr int LARGEST = 60, SMALLEST = 36, STEP = 4;
    constexpr Vector2 ONE_LINE{1e6f, 1e6f};
    const float room = username_text->transform.As<RectTransform>()->Area().width;
    int& letters = username_text->style.size;
    letters = LARGEST;
    while (letters > SMALLEST && username_text->Preferred(ONE_LINE).x > room)
        letters -= STEP;
}

void HeadSetUserName::OnDestroyed()
{
    username_dialog = {};
    username_material = {};
    username_rendertexture = {};
}
