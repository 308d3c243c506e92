// The sign with a person's name: it turns to whoever looks, and stays readable from afar.
queue 3020

pass SIGN
cull off
blend premultiplied
depth test
--vertex
layout(location = 0) in vec4 position;
layout(location = 3) in vec4 uv;
out vec2 at;
void main()
{
    vec3 middle = vec3(e_object_to_world * vec4(0.0, 0.0, 0.0, 1.0));
    float width = length(vec3(e_object_to_world[0])), height = length(vec3(e_object_to_world[1]));
    float larger = max(1.0, distance(middle, e_camera_position) / 4.0); // than close up
    vec3 right = vec3(e_view[0][0], e_view[1][0], e_view[2][0]);
    vec3 up = vec3(e_view[0][1], e_view[1][1], e_view[2][1]);
    vec3 place = middle + larger * (right * position.x * width + up * (position.y + 0.5) * height);
    at = uv.xy;
    gl_Position = e_view_projection * vec4(place, 1.0);
}
--fragment
uniform sampler2D _MainTex;
in vec2 at;
out vec4 result;
void main()
{
    result = texture(_MainTex, at);
}
