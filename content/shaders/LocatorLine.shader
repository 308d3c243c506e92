// A line that shows from afar where somebody is.
queue 3010

pass LINE
blend alpha
depth test
--vertex
layout(location = 0) in vec4 position;
void main()
{
    gl_Position = e_view_projection * (e_object_to_world * position);
}
--fragment
uniform float _Alpha;
out vec4 result;
void main()
{
    result = vec4(1.0, 0.55, 0.1, _Alpha);
}
