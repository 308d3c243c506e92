// Letters from their distance fields: crisp at every size, with an edge one pixel wide.
queue SEE_THROUGH
default _Fogged 0

--common
#include "Lighting.glsl"

pass CANVAS
cull off
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
layout(location = 2) in vec4 color;
layout(location = 3) in vec4 uv;
out vec3 world;
out vec4 tint;
out vec2 at;
void main()
{
    vec4 place = e_object_to_world * position;
    world = place.xyz;
    tint = color;
    at = uv.xy;
    gl_Position = e_view_projection * place;
}
--fragment
uniform sampler2D _MainTex;
uniform float _Fogged; // 1: fog covers them, as what they stand on
in vec3 world;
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
    if (cover == 0.0)
        discard;
    // Light is mixed, not paint: without this, thin dark letters on a light ground fade to grey.
    float dark = 1.0 - dot(tint.rgb, vec3(0.2126, 0.7152, 0.0722));
    cover = mix(cover, 1.0 - pow(1.0 - cover, 2.2), dark);
    vec3 seen = _Fogged > 0.0 ? e_with_fog(tint.rgb, world) : tint.rgb;
    result = vec4(seen, tint.a * cover);
}
