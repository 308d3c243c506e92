// Work on the model's buffers that is done on the GPU.
--common
#include "ModelFaces.glsl"
uniform int MStop; // so many threads have something to do

// How much each vertex faces the sun, into its upper byte.
kernel RecomputeLightDirection
--compute
layout(local_size_x = 64) in;
uniform vec4 MRevLightDirection;
uniform usamplerBuffer MNormals;
buffer MRWCompactVertices { uvec4 vertices[]; };

void main()
{
    int i = int(e_thread);
    if (i >= MStop)
        return;
    float faces = dot(unpack_normal(texelFetch(MNormals, i).x), MRevLightDirection.xyz);
    vertices[i].w = (vertices[i].w & 0xFFFFFFu) | uint(128.0 + faces) << 24;
}

// The normals as plain vectors, to be read back.
kernel ReextractMesh2
--compute
layout(local_size_x = 64) in;
uniform usamplerBuffer MNormals;
buffer MOutput2 { float normals[]; };

void main()
{
    int i = int(e_thread);
    if (i >= MStop)
        return;
    vec3 n = unpack_normal(texelFetch(MNormals, i).x);
    normals[3 * i] = n.x;
    normals[3 * i + 1] = n.y;
    normals[3 * i + 2] = n.z;
}

// ---- outlines ----

kernel SetLocalCameraPos
--compute
layout(local_size_x = 1) in;
uniform mat4 MWorldToLocalMatrix;
buffer RWMLocalCameraPos { vec4 written[]; };

void main()
{
    written[0] = MWorldToLocalMatrix * vec4(e_camera_position, 1.0);
}

// Keeps each candidate of whose two faces the eye sees different sides. If these are more than one
// draw reaches, there are several, each with arguments of its own. A candidate belongs to the draw
// in which it would lie if all were kept, so that none overflows.
kernel SelectProfileEdges
--compute
layout(local_size_x = 64) in;
layout(std140) uniform CBufZozeRevezu { vec4 shared_table[826]; };
const int ANIM_INVERSES = 442;
layout(std140) uniform CBuf_MLocalCameraPos { vec4 eye[128]; };
uniform usamplerBuffer MEdgeVertices;
buffer RWMArgsIndices { uint arguments[]; };
buffer RWMSelectedProfiles { uint selected[]; };
uniform int MEdgesBefore, MDrawBits; // a draw has 1 << MDrawBits edges: to divide takes long

void main()
{
    int i = int(e_thread);
    if (i >= MStop)
        return;
    uvec4 a = texelFetch(MEdgeVertices, 3 * i), b = texelFetch(MEdgeVertices, 3 * i + 1);
    uvec4 c = texelFetch(MEdgeVertices, 3 * i + 2);
    vec3 v1 = uintBitsToFloat(a.xyz), e = uintBitsToFloat(uvec3(b.yz, c.x));
    float alpha = uintBitsToFloat(b.x), beta = uintBitsToFloat(c.y);

    // Edges that are animated are stored at rest, so the eye goes where it is from there.
    vec3 seen_from = eye[0].xyz;
    uint animation = c.z >> 8 & 255u;
    if (animation > 1u) {
        int at = ANIM_INVERSES + 3 * int(animation);
        vec4 one = vec4(seen_from, 1.0);
        seen_from = vec3(dot(shared_table[at], one), dot(shared_table[at + 1], one), dot(shared_table[at + 2], one));
    }
    vec3 to_eye = seen_from - v1, size = abs(e);
    vec2 seen; // along the edge, as the records were made
    if (size.x > size.y && size.x > size.z)
        seen = (to_eye - e * (to_eye.x / e.x)).yz;
    else if (size.y > size.z)
        seen = (to_eye - e * (to_eye.y / e.y)).zx;
    else
        seen = (to_eye - e * (to_eye.z / e.z)).xy;
    if (!(abs(seen.y + alpha * seen.x) - beta * abs(seen.x - alpha * seen.y) > 0.0))
        return;

    int draw = MEdgesBefore + i >> MDrawBits;
    uint at = (uint(draw << MDrawBits) + atomicAdd(arguments[5 * draw], 8u) / 8u) * 7u;
    vec3 v2 = v1 + e;
    selected[at] = a.x;
    selected[at + 1u] = a.y;
    selected[at + 2u] = a.z;
    selected[at + 3u] = floatBitsToUint(v2.x);
    selected[at + 4u] = floatBitsToUint(v2.y);
    selected[at + 5u] = floatBitsToUint(v2.z);
    selected[at + 6u] = c.z;
}

kernel DivideCountBy4
--compute
layout(local_size_x = 1) in;
buffer RWMArgsIndices { uint arguments[]; };

void main()
{
    arguments[5u * e_group] /= 4u;
}

// ---- high-quality edges ----

kernel InitializeMHashTable
--compute
layout(local_size_x = 64) in;
buffer RWMHashTable { uvec4 table[]; };

void main()
{
    if (int(e_thread) < MStop)
        table[e_thread] = uvec4(0u);
}

// Lists the visible sides of all triangles as pairs of vertices, the one with the colour last. A side
// that two triangles share is listed once.
kernel ExtractRealEdgeIndices
--compute
layout(local_size_x = 64) in;
uniform usamplerBuffer MCompactVertices, MNormals;
buffer MTriangles { uint triangles[]; }; // more than texels may be
uniform int MEdgeRenderingAccess, MEdgeRenderingRoom; // first word of border bytes; words to fill
uniform int MEdgeRenderingMinValue; // 1: edges that always show, 2: hidden ones too
buffer RWMArgsIndices { uint lines[]; };
buffer RWMHashTable { uint table[]; };

uint mixed(uint hash, uint value)
{
    hash = (hash ^ value) * 0x9E3779B1u;
    return hash ^ hash >> 15;
}

uint hash_point(uvec3 p, uint hash)
{
    p = floatBitsToUint(uintBitsToFloat(p) + 0.0); // both zeros are equal
    return mixed(mixed(mixed(hash, p.x), p.y), p.z);
}

// Two edges in one place differ if their colours do, or how they move.
bool first_of_its_kind(uint a, uint b, uint look)
{
    uvec3 pa = texelFetch(MCompactVertices, int(a)).xyz, pb = texelFetch(MCompactVertices, int(b)).xyz;
    // Sums are the same in either direction.
    uint place = hash_point(pa, 7u) + hash_point(pb, 7u) + look;
    uint known_as = mixed(hash_point(pa, 77u) + hash_point(pb, 77u), look) | 1u;
    place = mixed(place, 1u);
    for (uint i = 0u; i < 64u; i++) {
        uint there = atomicCompSwap(table[(place + i) & 0xFFFFFu], 0u, known_as);
        if (there == 0u)
            return true;
        if (there == known_as)
            return false;
    }
    return true; // the table is nearly full: rather twice than not at all
}

void add_side(uint from, uint to, uint flags, bool flipped)
{
    if ((flags & uint(MEdgeRenderingMinValue)) == 0u)
        return;
    uint colored = flipped ? from : to, other = flipped ? to : from;
    uint word = texelFetch(MNormals, int(colored)).x;
    uint color = word >> 16 & 255u, animation = word >> 9 & 127u;
    if (!first_of_its_kind(from, to, animation > 1u ? animation << 8 | color : color))
        return;
    uint at = atomicAdd(lines[0], 2u) + 16u;
    if (at + 2u > uint(MEdgeRenderingRoom)) {
        atomicAdd(lines[0], 0xFFFFFFFEu);
        return;
    }
    lines[at] = other;
    lines[at + 1u] = colored;
}

void main()
{
    int i = int(e_thread);
    if (i >= MStop)
        return;
    uint v1 = triangles[3 * i], v2 = triangles[3 * i + 1], v3 = triangles[3 * i + 2];
    if (v1 == v2 && v2 == v3)
        return; // hidden
    uint borders = triangles[MEdgeRenderingAccess + i / 4] >> 8 * (i & 3);
    bool flipped = (borders & 64u) != 0u;
    add_side(v1, v2, borders & 3u, flipped);
    add_side(v2, v3, borders >> 2 & 3u, flipped);
    add_side(v3, v1, borders >> 4 & 3u, flipped);
}
