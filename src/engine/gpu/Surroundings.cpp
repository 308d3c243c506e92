/*
 * Blends the light probes around a place into nine numbers for each of three colors, and packs
 * these into the seven vectors that a shader gets.
 */
#include "engine/gpu/Painter.h"

namespace engine {

Surroundings& TheSurroundings()
{
    static Surroundings surroundings;
    return surroundings;
}

std::array<float, 27> Surroundings::ProbeAt(Vector3 place) const
{
    constexpr float PLAIN = 0.3f; // without probes: the same from everywhere
    std::array<float, 27> sum{};
    if (probes.empty()) {
        sum[0] = sum[9] = sum[18] = PLAIN;
        return sum;
    }
    // The nearer a probe, the more it counts; at its own place it counts alone.
    double weights = 0;
    std::array<double, 27> total{};
    for (const LightProbe& probe : probes) {
        const Vector3 way = probe.position - place;
        const double square = glm::dot(way, way);
        if (square < 1e-8)
            return probe.values;
        // The weight falls with the fourth power of the distance: probes 1 and 2 units away weigh
        // 1 and 1/16, so the nearer one makes up 16/17.
        const double weight = 1 / (square * square);
        weights += weight;
        for (int i = 0; i < 27; i++)
            total[i] += weight * probe.values[i];
    }
    for (int i = 0; i < 27; i++)
        sum[i] = float(total[i] / weights);
    return sum;
}

std::array<Vector4, 7> ProbeVectors(const Vector3* place)
{
    const std::array<float, 27> all =
        place ? TheSurroundings().ProbeAt(*place) : Surroundings().ProbeAt({});
    std::array<Vector4, 7> vectors{};
    for (int c = 0; c < 3; c++) {
        const float* k = &all[9 * c];
        // k[6] is split between two vectors: with k[0] = 1 and k[6] = 0.2, this w is 0.8 and the z
        // below 0.6.
        vectors[c] = Vector4(k[3], k[1], k[2], k[0] - k[6]);
        vectors[3 + c] = Vector4(k[4], k[5], 3 * k[6], k[7]);
        vectors[6][c] = k[8];
    }
    return vectors;
}

} // namespace engine
