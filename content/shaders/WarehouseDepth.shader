// Depth of a model that has become the room, as the sun sees it: from -64 to 64 over the shadow
// camera's range. Alpha tells how much of a pixel is covered.
default _Color 1 1 1 1
default _MainTexSize 1 1 0 0

--common
uniform vec4 _Color, _MainTexSize;

pass SOLID
cull off
--vertex
layout(location = 0) in vec4 position;
layout(location = 3) in vec4 uvq;
out vec3 at;
void main()
{
    at = vec3(uvq.xy * _MainTexSize.xy, uvq.z == 0.0 ? 1.0 : uvq.z);
    gl_Position = e_view_projection * e_object_to_world * position;
}
--fragment
uniform sampler2D _MainTex;
in vec3 at;
out vec4 result;
void main()
{
#ifdef PASS_CLEAR
    if (_Color.a * texture(_MainTex, at.xy / at.z).a < 0.5)
        discard;
#endif
    result = vec4((e_depth - 0.5) * 128.0, 0.0, 0.0, 1.0);
}

pass CLEAR
cull off
