uniform usamplerBuffer MCompactVertices, MNormals;
uniform vec4 MRevLightDirection;
layout(location = 3) in vec3 front_uvq_in;
layout(location = 4) in vec3 back_uvq_in;
flat out uint pair;
out vec3 front_uvq, back_uvq, local, world, normal;
out vec4 stem;
out float light;
invariant gl_Position;

void main()
{
    uvec4 vertex = texelFetch(MCompactVertices, gl_VertexID);
    uint word = vertex.w, normal_word = texelFetch(MNormals, gl_VertexID).x;
    uint animation = normal_word >> 9 & 127u;
    vec3 p = uintBitsToFloat(vertex.xyz), n = unpack_normal(normal_word);
    local = animated(p, animation);
    normal = animation > 1u ? animated(p + n, animation) - local : n;
    world = (e_object_to_world * vec4(local, 1.0)).xyz;
    gl_Position = on_level(e_view_projection * vec4(world, 1.0), float(word >> 19 & 31u));

    pair = word & 511u;
    front_uvq = front_uvq_in;
    back_uvq = back_uvq_in;
    stem = vec4(uvec4(word >> 9, word >> 10, word >> 11, 0u) & 1u);
    stem.a = float(word >> 12 & 127u);
    // How much it faces the sun is stored, for things at rest.
    light = animation > 1u ? dot(normalize(normal), MRevLightDirection.xyz) : float(word >> 24) - 128.0;
}
