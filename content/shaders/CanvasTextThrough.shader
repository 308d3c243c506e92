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
    vec2 size = vec2(textureSize(_MainTex, 0));
    float pixel = max(length(vec4(dFdx(at) * size, dFdy(at) * size)) * 0.7071, 0.001) / 16.0;
    // Far letters have strokes of a pixel and a half, which their light edge would swallow: both are
    // a little bolder than they are drawn.
    const float BOLDER = 0.4; // pixels
    float cover = clamp((distance - 0.5) / pixel + 0.5 + BOLDER, 0.0, 1.0);
    float edge = clamp((distance - 0.32) / pixel + 0.5 + BOLDER, 0.0, 1.0) * 0.85;
    if (edge == 0.0)
        discard;
    // As in CanvasText: light is mixed, not paint.
    float dark = 1.0 - dot(tint.rgb, vec3(0.2126, 0.7152, 0.0722));
    cover = mix(cover, 1.0 - pow(1.0 - cover, 2.2), dark);
    result = vec4(mix(vec3(1.0), tint.rgb, cover), tint.a * mix(edge, 1.0, cover));
}
