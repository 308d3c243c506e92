#include "painting/EditMaterialDialog.h"

#include "core/Options.h"
#include "engine/platform/Numbers.h"
#include "link/NetworkConn.h"
#include "painting/MaterialPicture.h"
#include "painting/MaterialsDialog.h"
#include "painting/T_Bucket.h"

using namespace engine;

ENGINE_COMPONENT(EditMaterialDialog)

namespace {

// The one to edit; none: that of the paint bucket.
RunState<std::shared_ptr<SourceMaterial>> wanted;

Materials& Table()
{
    return *SceneLoader::Get<Materials>();
}
const NetworkConn& Link()
{
    return *SceneLoader::Get<NetworkConn>();
}
Ref<EditMaterialDialog> Editor()
{
    return PopupDialogsContainer::GetDialog<EditMaterialDialog>();
}

std::string Percent(float value)
{
    return std::to_string(ToInt(value * 100)) + " %";
}

} // namespace

// ── Opening ──

Ref<EditMaterialDialog> EditMaterialDialog::OpenMaterialEditor(Ref<Controller> ctrl,
                                                               const Material& material,
                                                               Ref<Transform> before)
{
    constexpr float CLOSER = 0.006f;
    *wanted = material;
    if (const auto open = Editor()) {
        Invalidate();
        return open;
    }
    return PopupDialogsContainer::OpenDialog<EditMaterialDialog>(
        {.ctrl = ctrl, .move_closer = CLOSER, .in_front_of = before});
}
void EditMaterialDialog::CloseMaterialEditor()
{
    PopupDialogsContainer::CloseDialog<EditMaterialDialog>();
}

void EditMaterialDialog::PickAnotherMaterial()
{
    *wanted = nullptr;
    Invalidate();
}

void EditMaterialDialog::Invalidate()
{
    if (const auto editor = Editor())
        editor->Canvas()->InvokeAfterMouseUp([editor] {
            if (!editor)
                return;
            editor->ProperlyUpdateMaterial();
            editor->LoadPropertiesIntoDialog();
        });
}

Ref<PopupDialogCanvas> EditMaterialDialog::Canvas() const
{
    return object->Below<PopupDialogCanvas>().at(0);
}

void EditMaterialDialog::OnStart()
{
    const auto canvas = Canvas();
    canvas->onMovedOrResized = [editor = Ref(this)] { editor->MovingEditMaterialDialog(); };
    canvas->get_custom_rotation_for_hints = [canvas] {
        const auto dock = MaterialsDialog::DockOfEditor();
        return (dock ? dock->Canvas() : canvas)->transform->Rotation();
    };
    wheel = colorWheel->Below<ColorWheel>(true).at(0);
    attachIconGameObj->SetActive(false);
    LoadPropertiesIntoDialog();
}
void EditMaterialDialog::OnDestroyed()
{
    MaterialsDialog::DetachEditMaterials();
}

// ── What it shows ──

EditMaterialDialog::State::State(const SourceMaterial& material)
    : color(material.color), no_teleport(material.NoWalk()),
      special_passthrough(material.SpecialPassthrough()),
      custom_metal_rough(material.metal_settings || material.rough_settings)
{
    const Vector2 finish = material.GetUniformRoughMetal();
    rough = finish.x;
    metal = finish.y;
}

void EditMaterialDialog::LoadPropertiesIntoDialog()
{
    Material next = *wanted;
    if (!next || !MaterialCommands::IsInModel(next))
        next = Table().GetSelectedMaterial();
    if (next == naming)
        return; // typing goes on
    naming = nullptr;
    material = next;
    sent = shown = State(*material);
    RefreshDialog();
}

void EditMaterialDialog::RefreshDialog()
{
    const bool active = IsActive();
    materialNameField->interactable = active;
    materialNameField->SetSilently(material->display_name);
    materialNameField->onClick = [editor = Ref(this)] { editor->ShowKeyboard(); };
    panelKeyboard->SetActive(false);
    cancelName->on_click.RemoveAdded();
    cancelName->on_click.Add([editor = Ref(this)] { editor->OnPressedCancel(); });
    nonNameGameObj->SetActive(!material->is_default_material);
    aboutDefault->SetActive(material->is_default_material);
    RefreshFlagsAndFinish();
    RefreshColors();
    RefreshTexture();
}

void EditMaterialDialog::RefreshFlagsAndFinish()
{
    const bool active = IsActive(), high_quality = HighQualitySetting();
    const Ref<EditMaterialDialog> editor(this);
    if (warn_about_finish != material)
        warn_about_finish = nullptr;
    const bool warn = warn_about_finish && !Link().CanEditMaterialPBR();
    metalRoughInfo->object->SetActive(warn || (shown.custom_metal_rough && !high_quality));
    metalRoughInfo->override_hint =
        !warn                          ? ""
        : Link().IsStandaloneEditing() ? NetworkConn::NOT_LOCALLY
                                       : "The Quorvane extension inside SketchUp\ndoes not support "
                                         "editing these settings.\nPlease update it";
    auto finish = [&](SliderWithText& slider, float State::* value) {
        slider.object->SetActive(shown.custom_metal_rough);
        slider.slider->interactable = active;
        slider.Connect(
            shown.*value,
            [editor, value](float now) {
                editor->shown.*value = now;
                editor->ChangingValues(true);
            },
            Percent);
        slider.UpdateSubcomponents();
        slider.labelText->color.a = active && high_quality ? 1.0f : 0.6f;
    };
    finish(*metalSlider, &State::metal);
    finish(*roughSlider, &State::rough);

    auto connect = [&](Toggle& toggle, bool State::* value, auto changed) {
        toggle.interactable = active;
        toggle.Connect(shown.*value, [editor, value, changed](bool now) {
            editor->shown.*value = now;
            changed(*editor);
        });
    };
    connect(*customMetalRoughToggle, &State::custom_metal_rough, [](EditMaterialDialog& dialog) {
        dialog.ChangingValues(true);
        dialog.RefreshFlagsAndFinish();
    });
    auto flag = [](EditMaterialDialog& dialog) { dialog.SendUpdateWhenMouseUp(); };
    connect(*noTeleportToggle, &State::no_teleport, flag);
    connect(*specialPassthroughToggle, &State::special_passthrough, flag);
    metalExtraInfo->object->SetActive( // the headset's own engine keeps them
        !Link().IsStandaloneEditing() &&
        !(Link().extra_support_flags & NetworkConn::ESF_MATERIAL_EXTRA));
    metalExtraInfo->override_hint =
        "The Quorvane extension inside SketchUp\ndoes not support any of "
        "these settings.\nPlease update it";
}

void EditMaterialDialog::RefreshColors()
{
    const bool active = IsActive();
    const Ref<EditMaterialDialog> editor(this);
    panelRGB->SetActive(!material->has_texture && !material->is_default_material);
    for (auto [slider, channel] : {std::pair{sliderR, &Color::r}, std::pair{sliderG, &Color::g},
                                   std::pair{sliderB, &Color::b}, std::pair{sliderA, &Color::a}}) {
        slider->slider->interactable = active;
        slider->Connect(
            shown.color.*channel,
            [editor, channel](float now) {
                editor->shown.color.*channel = now;
                editor->wheel->SetGammaColor(editor->shown.color);
                editor->ChangingValues(false);
            },
            Percent);
        slider->UpdateSubcomponents();
    }
    wheel->onColorChanging.RemoveAdded();
    wheel->SetInteractable(active);
    wheel->SetGammaColor(shown.color);
    wheel->onColorChanging.Add([editor] {
        Color color = editor->wheel->GammaColor();
        color.a = editor->shown.color.a;
        editor->shown.color = color;
        editor->sliderR->slider->SetSilently(color.r);
        editor->sliderG->slider->SetSilently(color.g);
        editor->sliderB->slider->SetSilently(color.b);
        editor->ChangingValues(false);
    });
}

void EditMaterialDialog::RefreshTexture()
{
    const bool active = IsActive(),
               shows = material->has_texture && material->external_file_name.empty();
    const Ref<EditMaterialDialog> editor(this);
    loadTexture->interactable = active;
    removeTexture->interactable = active && material->has_texture;
    loadTexture->on_click.RemoveAdded();
    removeTexture->on_click.RemoveAdded();
    loadTexture->on_click.Add([editor] {
        const Ref<Controller> ctrl = PopupDialogCanvas::most_recent_ctrl();
        if (!editor->IsActive() || !ctrl)
            return;
        MaterialCommands::EditTexture({}, editor->browserPlace, editor->material);
        editor->Canvas()->HideCursor(*ctrl);
    });
    removeTexture->on_click.Add([editor] {
        if (MaterialCommands::SetTextureFileName(editor->material, "") && editor)
            editor->removeTexture->interactable = false;
    });

    const auto picture = shows ? CurrentPicture(*material) : Ref<Texture>();
    textureRawImage->texture = picture;
    textureRawImage->object->SetActive(bool(picture));
    constexpr float THINNEST = 1.0f / 32;
    const int width = material->pixels_width, height = material->pixels_height;
    const float aspect = width >= 1 && height >= 1 ? float(width) / float(height) : 1;
    const auto rectangle = textureRawImage->transform.As<RectTransform>();
    rectangle->SetSize(0, std::clamp(aspect, THINNEST, 1.0f)); // of the box, which is 1 wide
    rectangle->SetSize(1, std::clamp(1 / aspect, THINNEST, 1.0f));
}

// ── Changes ──

void EditMaterialDialog::ChangingValues(bool metal_or_rough)
{
    if (!MaterialCommands::IsInModel(material))
        return;
    if (metal_or_rough) {
        material->metal_settings = material->rough_settings = shown.custom_metal_rough;
        material->uniform_rough_metal = {shown.rough, shown.metal};
        warn_about_finish = material;
    }
    material->color = shown.color;
    Table().UpdateSolidColor(*material, true);
    SendUpdateWhenMouseUp();
}

void EditMaterialDialog::SendUpdateWhenMouseUp()
{
    Canvas()->InvokeAfterMouseUp([editor = Ref(this)] {
        if (editor)
            editor->ProperlyUpdateMaterial();
    });
}

void EditMaterialDialog::ProperlyUpdateMaterial()
{
    if (!MaterialCommands::IsInModel(material))
        return;
    const Color &a = sent.color, &b = shown.color;
    const Vector4 way{a.r - b.r, a.g - b.g, a.b - b.b, a.a - b.a};
    MaterialCommands::Changes changes;
    changes.pbr =
        sent.custom_metal_rough != shown.custom_metal_rough ||
        (sent.custom_metal_rough && (sent.metal != shown.metal || sent.rough != shown.rough));
    changes.color = glm::dot(way, way) >= 1e-10f || changes.pbr;
    changes.extra = sent.no_teleport != shown.no_teleport ||
                    sent.special_passthrough != shown.special_passthrough;
    if (!changes.color && !changes.extra)
        return;
    sent = shown;
    if (changes.extra) {
        material->SetExtraFlag(SourceMaterial::EXTRA_NOWALK, shown.no_teleport);
        material->SetExtraFlag(SourceMaterial::EXTRA_PASSTHROUGH, shown.special_passthrough);
    }
    Table().UpdateSolidColor(*material);
    T_Bucket::UpdateMaterialInPaintBucket();
    if (IsActive())
        MaterialCommands::ExecuteMaterialChanges(material, changes);
}

// ── The name ──

void EditMaterialDialog::ShowKeyboard()
{
    if (!IsActive())
        return;
    materialNameField->onClick = nullptr;
    panelRGB->SetActive(false);
    textureRawImage->object->SetActive(false);
    nonNameGameObj->SetActive(false);
    panelKeyboard->SetActive(true);
    naming = material;
    SceneLoader::OneShotEvent([field = materialNameField] {
        if (!field)
            return;
        Select(field->object);
        field->Focus(true);
        field->SelectAll();
    });
}

void EditMaterialDialog::OnPressedEnter(Ref<InputField> field)
{
    const std::string name = materialNameField->Value();
    if (naming && naming->display_name != name && MaterialCommands::IsInModel(naming) &&
        MaterialCommands::ExecuteRenameMaterial(naming, name)) {
        T_Bucket::UpdateMaterialInPaintBucket();
        MaterialsDialog::UpdateCurrentMaterial();
    }
    OnPressedCancel();
}

void EditMaterialDialog::OnPressedCancel()
{
    naming = nullptr;
    Canvas()->EndTyping();
    LoadPropertiesIntoDialog();
}
