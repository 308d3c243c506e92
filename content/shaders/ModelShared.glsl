// What all shaders of the model agree on: where animated things are, how near two things in one plane
// are, and what a section plane leaves. Takes Nearer.glsl before it.

layout(std140) uniform CBufZozeRevezu {
    vec4 shared_table[826];
};
const int ANIM_MATRICES = 58;

// 0 and 1: not animated.
vec3 animated(vec3 p, uint animation)
{
#ifndef H_ANIM_NO_BRANCH
    if (animation > 1u) {
        int at = ANIM_MATRICES + 3 * int(animation);
        vec4 one = vec4(p, 1.0);
        return vec3(dot(shared_table[at], one), dot(shared_table[at + 1], one), dot(shared_table[at + 2], one));
    }
#endif
    return p;
}

// The larger the level, the nearer: faces have up to 28, lines more.
vec4 on_level(vec4 clip, float level)
{
#ifndef E_REVERSED_DEPTH
    clip.z -= clip.w * level * 2.4e-7; // two steps of a depth buffer with 24 bits
#endif
    return nearer(clip, level * 1e-5);
}

// Lines lie on slanted faces, whose depth changes within a pixel.
vec4 line_on_top(vec4 clip)
{
    return on_level(nearer(clip, 0.002), 32.0);
}

#ifdef CUTPLANE_ENABLED
uniform vec4 CutPlane_PlanePos, CutPlane_StemPlanePos;
#endif
