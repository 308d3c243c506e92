// Where the ends of thick edges appear on the target, once for each camera.
kernel PROJECT
--compute
layout(local_size_x = 64) in;
uniform int edge_count;
uniform samplerBuffer EdgeBuffer; // two points an edge
layout(std140) uniform CBufModelTransformMatrix { mat4 to_world; };
buffer cb_projpos { vec4 projected[]; };

void main()
{
    int i = 2 * int(e_thread);
    if (i >= 2 * edge_count)
        return;
    mat4 seen = e_view_projection * to_world;
    vec4 a = seen * vec4(texelFetch(EdgeBuffer, i).xyz, 1.0);
    vec4 b = seen * vec4(texelFetch(EdgeBuffer, i + 1).xyz, 1.0);
    // An end behind the eye is brought before it, or the line would fold over.
    const float NEAR = 0.01;
    if (a.w < NEAR && b.w > NEAR)
        a = mix(b, a, (b.w - NEAR) / (b.w - a.w));
    else if (b.w < NEAR && a.w > NEAR)
        b = mix(a, b, (a.w - NEAR) / (a.w - b.w));
    projected[i] = a;
    projected[i + 1] = b;
}
