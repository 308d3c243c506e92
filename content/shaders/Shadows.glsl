// How much of the sun reaches a point: 1 all, 0 nothing. Point and normal stand in the frame in which
// the shadow map was drawn, the model's.
uniform sampler2D VSM_ShadowTex; // cascades above each other; mean depth and its deviation
uniform mat4 VSM_LightMatrix, VSM_LightMatrixNormal;
uniform float VSM_InvNumCascades; // 0: there is no map yet

float sun_reaches(vec3 p, vec3 n)
{
    if (VSM_InvNumCascades == 0.0)
        return 1.0;
    vec3 at = (VSM_LightMatrix * vec4(p, 1.0)).xyz;
    float reach = max(abs(at.x), abs(at.y)) * 2.04;
    float level = max(ceil(log2(max(reach, 1e-6))), 0.0);
    if ((level + 0.5) * VSM_InvNumCascades > 1.0)
        return 1.0; // beyond the last cascade
    // A step off the surface, so that it doesn't shade itself.
    float size = exp2(level);
    at += (VSM_LightMatrixNormal * vec4(n, 0.0)).xyz * size;
    vec2 uv = clamp(at.xy / size + 0.5, 0.002, 0.998);
    vec2 known = textureLod(VSM_ShadowTex, vec2(uv.x, (level + uv.y) * VSM_InvNumCascades), 0.0).rg;
    float behind = at.z - known.x;
    if (behind <= 0.0)
        return 1.0;
    float variance = max(known.y * known.y, 1e-6 * size * size);
    return clamp((variance / (variance + behind * behind) - 0.15) / 0.85, 0.0, 1.0);
}
