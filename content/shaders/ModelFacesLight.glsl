uniform int MVSMEnableShadows; // the bit of a pair that receives them, or 0
uniform vec4 MVSMDarkerAreas;
uniform vec4 MRevLightDirection, MAmbientLightingFactors;
uniform vec4 MEdgeWidth, AlternateStemColor;
uniform vec4 MLightColor0, MSHAr, MSHAg, MSHAb, MSHBr, MSHBg, MSHBb, MSHC;
uniform vec4 MFastSSAOScreenInfo;
uniform vec4 MFastSSAOSamples[20];
uniform sampler2D MCameraDepthTextureF;

float from_probe(vec4 a, vec4 b, float c, vec3 n)
{
    return dot(a, vec4(n, 1.0)) + b.x * n.x * n.y + b.z / 3.0 * n.y * n.z + 3.0 * b.y * n.z * n.z +
           b.w * n.z * n.x + c * (n.x * n.x - n.y * n.y);
}

// Corners are darker: of 20 places around the pixel, how many lie in front of this surface, but near.
float not_occluded()
{
    if (MFastSSAOScreenInfo.x <= 0.0)
        return 1.0;
    float here = distance(world, e_camera_position);
    vec2 slope = vec2(dFdx(1.0 / here), dFdy(1.0 / here)); // even over a plane
    vec2 at = gl_FragCoord.xy * e_target_size.zw;
    // Neighbouring pixels look in other directions, so that no bands appear.
    float turn = 6.2831853 * fract(52.9829189 * fract(dot(gl_FragCoord.xy, vec2(0.06711056, 0.00583715))));
    mat2 turned = mat2(cos(turn), sin(turn), -sin(turn), cos(turn));
    float hidden = 0.0;
    for (int i = 0; i < 20; i++) {
        vec2 step = turned * MFastSSAOSamples[i].xy * 4.0, there = at + step * e_target_size.zw;
        if (there != clamp(there, 0.0, 1.0))
            continue; // nothing is known beyond the picture
        float depth = textureLod(MCameraDepthTextureF, there, 0.0).r;
        float surface = 1.0 / max(1.0 / here + dot(slope, step), 1e-6);
        float nearer = (surface - depth) / (here * MFastSSAOScreenInfo.y * 40.0);
        hidden += smoothstep(0.1, 0.5, nearer) * (1.0 - smoothstep(4.0, 12.0, nearer));
    }
    return 1.0 - MFastSSAOScreenInfo.x * hidden / 20.0;
}

// The light that leaves the side, for its premultiplied colour.
vec3 lit(Side side)
{
    uint receives = pairs[pair].z & uint(MVSMEnableShadows);
    vec3 front = normalize(normal);
    vec3 n = gl_FrontFacing ? front : -front;
    vec3 color = side.color.rgb;
#ifdef H_HIGH_QUALITY
    uint surface = gl_FrontFacing ? pairs[pair].z : pairs[pair].w;
    float rough = float(surface >> 8 & 255u) / 255.0, metal = float(surface & 255u) / 255.0;
    if (side.has_pbr) {
        vec4 map = texture_in_slot(side.slot + 1u, side.uv, side.dx, side.dy);
        rough *= map.b;
        metal = max(metal, map.a);
        // The frame of the texture on the surface, from how both change across the screen.
        vec3 px = dFdx(local), py = dFdy(local);
        float hand = sign(dot(n, cross(px, py)));
        vec3 across = hand * cross(py, n), up = hand * cross(n, px);
        vec3 t = across * side.dx.x + up * side.dy.x, b = across * side.dx.y + up * side.dy.y;
        float size = max(dot(t, t), dot(b, b));
        vec2 lean = map.rg * 2.0 - 1.0;
        if (size > 0.0)
            n = normalize(n * sqrt(max(1.0 - dot(lean, lean), 0.01)) + (t * lean.x + b * lean.y) * inversesqrt(size));
    }
    vec3 sun = normalize(MRevLightDirection.xyz + vec3(0.0, 1e-9, 0.0));
    float direct = max(dot(n, sun), 0.0);
    if (receives != 0u && direct > 0.0)
        direct *= mix(MVSMDarkerAreas.x, 1.0, sun_reaches(local, n));
    vec3 world_n = normalize(mat3(e_object_to_world) * n);
    vec3 around = vec3(from_probe(MSHAr, MSHBr, MSHC.x, world_n), from_probe(MSHAg, MSHBg, MSHC.z, world_n),
                       from_probe(MSHAb, MSHBb, MSHC.y, world_n));
    // Under a sun of strength 1, in a room with probes of 0.55, a white surface is just white. In the
    // shade it has the brightness of the faster shading.
    around = max(around, 0.0) * 1.2 * (1.0 - MAmbientLightingFactors.z * (1.0 - direct) * 0.5);
    vec3 sunlight = MLightColor0.rgb * 0.42;
    vec3 eye = (e_world_to_object * vec4(e_camera_position, 1.0)).xyz;
    vec3 middle = normalize(sun + normalize(eye - local));
    float shine = exp2(10.0 * (1.0 - rough) + 1.0);
    float gloss = (1.0 - rough) * (shine + 8.0) / 32.0 * pow(max(dot(n, middle), 0.0), shine);
    vec3 reflects = mix(vec3(0.04) * side.color.a, color, metal);
    return color * (1.0 - 0.5 * metal) * (around + sunlight * direct) + reflects * sunlight * direct * gloss;
#else
    // The kernel has stored how much the surface faces the sun.
    float direct = MAmbientLightingFactors.y * max(gl_FrontFacing ? light : -light, 0.0);
    if (receives != 0u && direct > 0.0)
        direct *= mix(MVSMDarkerAreas.x, 1.0, sun_reaches(local, n));
    return color * (MAmbientLightingFactors.x + direct);
#endif
}

// How much of the pixel is taken by an edge on this triangle. Lines get thinner on small ones, or all that
// is far away would be black.
float edge_here()
{
    float edge = 0.0;
#ifdef H_SHOW_EDGES
    vec3 slope = max(sqrt(dFdx(stem.rgb) * dFdx(stem.rgb) + dFdy(stem.rgb) * dFdy(stem.rgb)), 1e-7);
    vec3 inside = stem.rgb / slope, size = 1.0 / slope; // pixels from each side, and to the corner beyond
    vec3 width = min(max(0.2 * size, 0.4), MEdgeWidth.x);
    vec3 taken = min(width - inside + 0.5, 2.0 * width);
    if (stem.a < 30.1) // beyond 30 lies past the end of its side; interpolation rounds
        edge = clamp(max(taken.r, max(taken.g, taken.b)), 0.0, 1.0);
#endif
#ifdef CUTPLANE_ENABLED
    float height = dot(CutPlane_PlanePos, vec4(local, 1.0));
    edge = max(edge, clamp(MEdgeWidth.y - height / max(fwidth(height), 1e-7) + 0.5, 0.0, 1.0));
#endif
    return edge;
}

// What lies level with a hand that carries something: strongest at its height.
uniform vec4 HighVisGravity3;
vec3 with_band(vec4 color)
{
    float strength = max(0.0, HighVisGravity3.z - abs(HighVisGravity3.x * world.y + HighVisGravity3.y));
    return mix(color.rgb, vec3(0.5, 0.16, 0.62) * color.a, 0.6 * smoothstep(0.0, 2.0, strength));
}

vec4 with_edge_and_fog(vec4 color, float edge)
{
    color.rgb = with_band(color);
    vec3 edge_color = (pairs[pair].z & 0x20000u) != 0u ? AlternateStemColor.rgb : vec3(0.0);
    color = mix(color, vec4(edge_color, 1.0), edge);
    vec3 solid = color.a > 0.0 ? color.rgb / color.a : vec3(0.0);
    return vec4(e_with_fog(solid, world) * color.a, color.a);
}
