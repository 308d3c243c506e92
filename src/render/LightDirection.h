#pragma once
// Tells each vertex of a big mesh how much it faces the sun, which is all the light that the faster
// shading needs. And light probes, in the form in which shaders want them.

#include "render/ComputeBuffersUVQ.h"

class LightDirectionRecomputer {
public:
    LightDirectionRecomputer(engine::Ref<engine::ComputeProgram> program, const char* kernel);

    static engine::Vector4 ComputeMRevLightDirection(engine::Vector3 direction)
    {
        return engine::Vector4(direction * -127.95f, 0);
    }
    void Recompute(const ComputeBuffersUVQ& buffers, engine::Vector3 light_direction);
    // The normal of each vertex, read back; with the kernel "ReextractMesh2".
    std::vector<engine::Vector3> ReextractMesh2(const ComputeBuffersUVQ& buffers);

private:
    engine::Ref<engine::ComputeProgram> program;
    int kernel;

    void Dispatch(int threads);
};

// Runs a kernel for so many threads, now.
void DispatchBig(engine::Ref<engine::ComputeProgram> program, int kernel, int threads);

namespace MLightProbeUtility {
std::array<float, 27> GetSphericalHarmonicsL2(engine::Vector3 position, float extra_factor);
void SetSHCoefficients(const std::array<float, 27>& sh, engine::Properties& block);
} // namespace MLightProbeUtility
