// The same letters, seen through everything, with a light edge that keeps them apart from dark things.
queue 3001

pass CANVAS
cull off
blend alpha
depth off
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
in vec4 tint;
in vec2 at;
out vec4 result;
void main()
{
    float distance = texture(_MainTex, at).r;
    // One texel is 1/16 of the band, so this is the width of a pixel in the field's own measure.
    vec2 texels = fwidth(at) * vec2(textureSize(_MainTex, 0));
    float pixel = max(max(texels.x, texels.y), 0.001) / 16.0;
    float cover = clamp((distance - 0.5) / pixel + 0.5, 0.0, 1.0);
    float edge = clamp((distance - 0.32) / pixel + 0.5, 0.0, 1.0) * 0.7;
    if (edge == 0.0)
        discard;
    result = vec4(mix(vec3(1.0), tint.rgb, cover), tint.a * mix(edge, 1.0, cover));
}
