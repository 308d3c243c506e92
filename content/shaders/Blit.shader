// Brings a texture into a target.
default copy_from 0 0 0 0

pass BLIT
cull off
depth off
--vertex
layout(location = 0) in vec4 position;
layout(location = 3) in vec4 uv;
out vec2 at;
void main()
{
    at = uv.xy;
    gl_Position = e_view_projection * e_object_to_world * position;
}
--fragment
uniform sampler2D _MainTex;
in vec2 at;
out vec4 color;
void main()
{
    color = texture(_MainTex, at);
}

// Pixel by pixel, moved by `copy_from`.
pass COPY
cull off
depth off
--fragment
uniform sampler2D _MainTex;
uniform vec4 copy_from;
out vec4 color;
void main()
{
    color = texelFetch(_MainTex, ivec2(gl_FragCoord.xy) + ivec2(copy_from.xy), 0);
}

// For the window, which takes colours as they are: along the sRGB curve.
pass PRESENT
cull off
depth off
--fragment
uniform sampler2D _MainTex;
in vec2 at;
out vec4 color;
void main()
{
    vec3 light = clamp(texture(_MainTex, at).rgb, 0.0, 1.0);
    vec3 curve = 1.055 * pow(light, vec3(1.0 / 2.4)) - 0.055;
    color = vec4(mix(curve, light * 12.92, lessThanEqual(light, vec3(0.0031308))), 1.0);
}
