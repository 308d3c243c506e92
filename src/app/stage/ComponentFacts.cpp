#include "app/stage/ComponentFacts.h"

#include "engine/gpu/Store.h"
#include "engine/ui/Controls.h"

using namespace engine;

namespace {

void WriteNumbers(JsonWriter& out, const char* key, std::initializer_list<float> numbers)
{
    out.Key(key);
    out.Begin('[');
    for (float number : numbers)
        if (std::isfinite(number))
            out.Number(number);
        else
            out.Null();
    out.End(']');
}
void WriteColor(JsonWriter& out, Color color)
{
    WriteNumbers(out, "color", {color.r, color.g, color.b, color.a});
}
void WriteTexture(JsonWriter& out, Ref<Texture> texture)
{
    if (texture)
        WriteNumbers(out, "texture", {float(texture->Width()), float(texture->Height())});
}
void WriteText(JsonWriter& out, const std::string& text)
{
    out.Key("text");
    out.Text(text);
}

// As its first slot is drawn: the slot's own block, then the block of all, then the material.
template <class V>
std::optional<V> Drawn(Renderer& renderer, Prop name)
{
    for (int wanted : {0, -1})
        for (auto& [slot, block] : GpuAccess::Blocks(renderer))
            if (slot == wanted)
                if (auto value = block.template Get<V>(name))
                    return value;
    if (renderer.materials.empty() || !renderer.materials[0])
        return {};
    return renderer.materials[0]->template Get<V>(name);
}

template <class V>
void WriteValue(JsonWriter& out, Component& component)
{
    auto* control = dynamic_cast<ValueControl<V>*>(&component);
    if (!control)
        return;
    out.Key("value");
    json::Write(out, control->Value());
}

} // namespace

void WriteFacts(JsonWriter& out, Component& component)
{
    if (auto* text = dynamic_cast<Text*>(&component))
        WriteText(out, text->text);
    if (auto* text = dynamic_cast<TextMesh*>(&component)) {
        WriteText(out, text->text);
        WriteColor(out, text->color);
    }
    if (auto* graphic = dynamic_cast<Graphic*>(&component))
        WriteColor(out, graphic->Shown());
    if (auto* picture = dynamic_cast<Picture*>(&component))
        WriteTexture(out, picture->texture);
    if (auto* control = dynamic_cast<Control*>(&component)) {
        WriteValue<bool>(out, component);
        WriteValue<int>(out, component);
        WriteValue<float>(out, component);
        WriteValue<std::string>(out, component);
        out.Key("interactable");
        out.Bool(control->interactable);
    }
    if (auto* renderer = dynamic_cast<Renderer*>(&component)) {
        if (auto color = Drawn<Color>(*renderer, "_Color"))
            WriteColor(out, *color);
        WriteTexture(out, Drawn<Ref<Texture>>(*renderer, "_MainTex").value_or(nullptr));
    }
}

void WriteRectangle(JsonWriter& out, Transform& place)
{
    auto* rectangle = dynamic_cast<RectTransform*>(&place);
    if (!rectangle)
        return;
    Rect area = rectangle->Area();
    Vector3 center = place.PointToWorld({area.x + area.width / 2, area.y + area.height / 2, 0});
    WriteNumbers(out, "size", {area.width, area.height});
    WriteNumbers(out, "center", {center.x, center.y, center.z});
}
