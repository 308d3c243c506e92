flat in uint color;
flat in vec3 start;
in vec3 local;
uniform mediump sampler2DArray MDashedEdgePatterns;
uniform float MDashedEdgePatterns_bias;
uniform float MDashedEdgeScales[13];
out vec4 result;

void main()
{
#ifdef CUTPLANE_ENABLED
    if (dot(CutPlane_StemPlanePos, vec4(local, 1.0)) < 0.0)
        discard;
#endif
    float dash = 1.0;
#ifndef NO_DASHES
    if (color >= 243u) {
        int slice = int(color) - 243;
        float along = distance(local, start) * MDashedEdgeScales[slice];
        dash = texture(MDashedEdgePatterns, vec3(along, 0.5, float(slice)), MDashedEdgePatterns_bias).r;
        if (dash < 0.1)
            discard;
    }
#endif
    vec3 world = (e_object_to_world * vec4(local, 1.0)).xyz;
    result = vec4(e_with_fog(edge_color(color), world), dash);
#if defined(PASS_AS_SEEN) && !defined(NO_DASHES)
    // Room and sky behind the lines are only drawn later, so a faint dash can't be mixed with them:
    // it covers a part of the samples.
    gl_SampleMask[0] = (1 << max(int(dash * float(gl_NumSamples) + 0.5), 1)) - 1;
    if (gl_NumSamples > 1)
        result.a = 1.0;
#endif
#ifdef PASS_THROUGH_FACES
    result.a *= MEdgeWidth.w;
#ifdef H_WITH_FADEOUT
    vec3 far = local - MEdgeLocalCameraPos.xyz;
    result.a *= clamp(1.0 - dot(far, far) * MEdgeLocalCameraPos.w, 0.0, 1.0);
#endif
#endif
}
