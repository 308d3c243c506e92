#include "render/LightDirection.h"

#include "engine/gpu/Camera.h"

using namespace engine;

void DispatchBig(Ref<ComputeProgram> program, int kernel, int threads)
{
    if (threads <= 0 || kernel < 0)
        return;
    int width = program->GroupWidth(kernel);
    Owned<CommandBuffer> commands(CommandBuffer::Create("Dispatch"));
    commands->Dispatch(program, kernel, (threads + width - 1) / width);
    Execute(*commands.Get());
}

LightDirectionRecomputer::LightDirectionRecomputer(Ref<ComputeProgram> program, const char* name)
    : program(program), kernel(program->FindKernel(name))
{
}

void LightDirectionRecomputer::Recompute(const ComputeBuffersUVQ& buffers, Vector3 light_direction)
{
    program->Set("MRevLightDirection", ComputeMRevLightDirection(light_direction));
    program->Set("MRWCompactVertices", buffers.Shown().vertices.Get());
    program->Set("MNormals", buffers.Shown().normals.Get());
    Dispatch(buffers.vertex_count);
}

void LightDirectionRecomputer::Dispatch(int threads)
{
    program->Set("MStop", threads);
    DispatchBig(program, kernel, threads);
}

std::vector<Vector3> LightDirectionRecomputer::ReextractMesh2(const ComputeBuffersUVQ& buffers)
{
    std::vector<Vector3> normals(buffers.vertex_count);
    Owned<GpuBuffer> output(GpuBuffer::Create(int(normals.size()), sizeof(Vector3), STORAGE));
    program->Set("MOutput2", output.Get());
    program->Set("MNormals", buffers.Shown().normals.Get());
    Dispatch(buffers.vertex_count);
    output->Read(normals.data(), 0, int(normals.size()));
    return normals;
}

std::array<float, 27> MLightProbeUtility::GetSphericalHarmonicsL2(Vector3 position,
                                                                  float extra_factor)
{
    std::array<float, 27> sh = TheSurroundings().ProbeAt(position);
    for (float& value : sh)
        value *= extra_factor;
    return sh;
}

// The order within MSHB and MSHC is what the shaders expect, though unusual.
void MLightProbeUtility::SetSHCoefficients(const std::array<float, 27>& sh, Properties& block)
{
    static const Prop A[] = {"MSHAr", "MSHAg", "MSHAb"}, B[] = {"MSHBr", "MSHBg", "MSHBb"};
    static const Prop C{"MSHC"};
    for (int channel = 0; channel < 3; ++channel) {
        const float* s = &sh[channel * 9];
        block.Set(A[channel], Vector4(s[3], s[1], s[2], s[0] - s[6]));
        block.Set(B[channel], Vector4(s[4], s[6], 3 * s[5], s[7]));
    }
    block.Set(C, Vector4(sh[8], sh[26], sh[17], 1));
}
