// Packs what says how a surface takes the light into the two textures that faces are drawn with.

// The picture, with the part of the light around that reaches it as its alpha.
pass OCCLUSION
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
uniform sampler2D _MainTex, _OcclusionMap;
uniform float _OcclusionStrength;
in vec2 at;
out vec4 color;
void main()
{
    color = vec4(texture(_MainTex, at).rgb, mix(1.0, texture(_OcclusionMap, at).g, _OcclusionStrength));
}

// Red and green the normal, blue roughness, alpha metalness.
pass SURFACE
cull off
depth off
--fragment
uniform sampler2D _BumpMap, _RoughnessMap, _MetallicMap;
uniform vec4 _BumpScales;
uniform float _Roughness, _Metallic;
in vec2 at;
out vec4 surface;
void main()
{
    vec2 normal = (texture(_BumpMap, at).rg - 0.5) * _BumpScales.xy + 0.5;
    surface = vec4(normal, _Roughness * texture(_RoughnessMap, at).g, _Metallic * texture(_MetallicMap, at).g);
}
