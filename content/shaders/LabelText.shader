// Letters in the model: as on a dialog, but with an edge round them, so that they can be read before
// light and dark things.
queue 3010
default _EdgeColor 1 1 1 0.85
default _Edge 0.22 0 0 0

pass TEXT
cull off
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
layout(location = 2) in vec4 color;
layout(location = 3) in vec4 uv;
out vec4 tint;
out vec2 at;
void main()
{
    tint = color;
    at = uv.xy;
    gl_Position = e_view_projection * (e_object_to_world * position);
}
--fragment
uniform sampler2D _MainTex;
uniform vec4 _EdgeColor, _Edge; // as wide as that part of the distance field's band
in vec4 tint;
in vec2 at;
out vec4 result;
void main()
{
    float distance = texture(_MainTex, at).r;
    vec2 texels = fwidth(at) * vec2(textureSize(_MainTex, 0));
    float pixel = max(max(texels.x, texels.y), 0.001) / 16.0;
    float letter = clamp((distance - 0.5) / pixel + 0.5, 0.0, 1.0);
    // Light is mixed, not paint: without this, thin dark letters fade to grey.
    letter = 1.0 - pow(1.0 - letter, 2.2);
    float edge = clamp((distance - 0.5 + _Edge.x) / pixel + 0.5, 0.0, 1.0) * _EdgeColor.a;
    float cover = max(letter, edge);
    if (cover == 0.0)
        discard;
    result = vec4(mix(_EdgeColor.rgb, tint.rgb, letter), tint.a * cover);
}
