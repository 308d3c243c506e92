// A picture wrapped around the viewer: its lower edge at _YStart × 180 − 90 degrees of elevation,
// 180 / _YScale degrees high. A greater yaw (−_Rotation) turns it to the right.
pass SKY
cull off
depth test
--vertex
layout(location = 0) in vec4 position;
out vec3 way;
void main()
{
    vec4 place = e_object_to_world * position;
    way = place.xyz - e_camera_position;
    gl_Position = e_view_projection * place;
}
--fragment
uniform vec4 _TopColor, _BottomColor;
uniform float _YScale, _YStart, _Rotation;
uniform sampler2D _MainTex;
in vec3 way;
out vec4 result;
const float PI = 3.14159265;
void main()
{
    vec3 d = normalize(way);
    float u = atan(d.x, d.z) / (2.0 * PI) + 0.5 + _Rotation / 360.0;
    float v = (asin(clamp(d.y, -1.0, 1.0)) / PI + 0.5 - _YStart) * _YScale;
    vec3 picture = textureLod(_MainTex, vec2(u, v), 0.0).rgb;
    result = vec4(v < 0.0 ? _TopColor.rgb : v > 1.0 ? _BottomColor.rgb : picture, 1.0);
}
