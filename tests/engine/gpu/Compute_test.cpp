/*
 * Runs shaders written in the tests on buffers and checks the results, either by reading a buffer
 * back or by looking at pixels of a small picture. Kernels are recorded into command buffers,
 * which Execute runs directly or a camera runs at the stage they are attached to. The cases cover
 * large dispatches and buffers, draws whose counts the GPU wrote, instancing, and the message of a
 * shader that doesn't compile.
 */
#include "Stage.h"

#include "engine/gpu/Store.h"

using namespace engine;

TEST_F(Gpu, AKernelRunsOverTenMillionElements)
{
    constexpr int COUNT = 10'000'000;
    Ref<ComputeProgram> program = MakeShader<ComputeProgram>("Test/Double", R"(
kernel Double
--compute
layout(local_size_x = 64) in;
layout(std430) buffer Numbers { uint numbers[]; };
uniform usamplerBuffer Source;
uniform int Count;
void main()
{
    if (e_thread < uint(Count))
        numbers[e_thread] += texelFetch(Source, int(e_thread)).x * 2u;
}
)");
    Owned numbers(GpuBuffer::Create(COUNT, 4, STORAGE)),
        source(GpuBuffer::Create(COUNT, 4, STORAGE));
    std::vector<uint32_t> values(COUNT);
    std::iota(values.begin(), values.end(), 0);
    source->Write(values.data(), 0, COUNT);
    program->Set("Numbers", numbers.Get());
    program->Set("Source", source.Get());
    program->Set("Count", COUNT);
    const int kernel = program->FindKernel("Double"), width = program->GroupWidth(kernel);
    EXPECT_EQ(width, 64);
    Owned commands(CommandBuffer::Create("kernel"));
    // Rounds up to whole groups: 10,000,000 / 64 = 156,250. At 65,535 groups, the least that
    // OpenGL guarantees for one dispatch, that takes three slices. e_thread must count on across
    // them, and the kernel skips threads past Count.
    commands->Dispatch(program, kernel, (COUNT + width - 1) / width); // in three slices
    program->Clear();                                                 // the values were copied
    Execute(*commands.Get());
    // Each run adds twice the source to numbers that began at zero, so after the second one
    // element i holds 4 × i.
    Execute(*commands.Get());
    numbers->Read(values.data(), 0, COUNT);
    // 65535 * 64 is the first element of the second slice, where a count that started again at 0
    // would show.
    for (uint32_t i : {0, 1, 65535 * 64, COUNT - 1})
        EXPECT_EQ(values[i], i * 4);
}

TEST_F(Gpu, ABufferOf200MiBIsReadAtItsEnd)
{
    // 209,715,200 / 24 gives 8,738,133 whole records, so the shader fetches texels 17,476,264 and
    // 17,476,265.
    constexpr int COUNT = 200 * 1024 * 1024 / 24, LAST = COUNT - 1;
    Owned records(GpuBuffer::Create(COUNT, 24, STORAGE));
    // A triangle's corners from the last record, whose texels have 12 bytes.
    const std::array<float, 6> corner{1, 0, 0, 0, 1, 0};
    records->Write(corner.data(), LAST, 1);
    Ref<Shader> shader = MakeShader<Shader>("Test/Records", R"(
pass RECORDS
cull off
--vertex
uniform usamplerBuffer Records;
uniform int Last;
flat out vec3 tint;
void main()
{
    tint = uintBitsToFloat(texelFetch(Records, Last * 2).xyz) + uintBitsToFloat(texelFetch(Records, Last * 2 + 1).xyz);
    gl_Position = vec4(gl_VertexID == 1 ? 3.0 : -1.0, gl_VertexID == 2 ? 3.0 : -1.0, 0.0, 1.0);
}
--fragment
flat in vec3 tint;
out vec4 color;
void main() { color = vec4(tint, 1.0); }
)");
    Ref<Material> material = Material::Create(shader);
    material->Set("Records", records.Get());
    material->Set("Last", LAST);
    DrawProcedural(Topology::Triangles, {.count = 3}, {{0, 0, 0}, {1, 1, 1}}, material);
    const Pixel yellow{255, 255, 0};
    EXPECT_EQ(Draw().Middle(), yellow);
}

TEST_F(Gpu, CountsComeFromABufferThatAKernelWrote)
{
    Ref<ComputeProgram> program = MakeShader<ComputeProgram>("Test/Count", R"(
kernel Fill
--compute
layout(local_size_x = 1) in;
buffer Line { uint words[]; };
void main()
{
    words[0] = 3u;
    words[1] = 1u;
    words[2] = 16u;
    words[16] = 0u; words[17] = 2u; words[18] = 1u;
}
)");
    Ref<Shader> shader = MakeShader<Shader>("Test/Corners", R"(
pass CORNERS
--vertex
layout(std140) uniform Tint { vec4 tints[2]; };
flat out vec4 tint;
void main()
{
    tint = tints[1];
    gl_Position = vec4(gl_VertexID == 1 ? 3.0 : -1.0, gl_VertexID == 2 ? 3.0 : -1.0, 0.0, 1.0);
}
--fragment
flat in vec4 tint;
out vec4 color;
void main() { color = tint; }
)");
    // The same buffer holds the arguments and the indices. Words 0 to 2 say 3 indices, 1 instance,
    // first index 16; words 3 and 4 stay zero, and 0, 2, 1 stand from word 16. That order runs
    // clockwise, as the front of a mesh does here, so the pass needs no "cull off".
    Owned line(GpuBuffer::Create(32, 4, STORAGE | INDEX | INDIRECT)),
        tint(GpuBuffer::Create(2, 16, CONSTANT));
    // The shader reads the second tint; white in the first would betray a wrong offset.
    const std::array<Vector4, 2> tints{Vector4(1), Vector4(0, 0, 1, 1)};
    tint->Write(tints.data(), 0, 2);
    program->Set("Line", line.Get());
    Owned commands(CommandBuffer::Create("indirect"));
    commands->Dispatch(program, 0, 1);
    commands->SetConstants("Tint", tint.Get(), 0, 32);
    commands->DrawProcedural(Topology::Triangles, {.indices = line.Get(), .arguments = line.Get()},
                             Matrix4x4(1), Material::Create(shader), 0);
    camera->Attach(Stage::AfterTransparent, commands.Get());
    EXPECT_EQ(Draw().Middle(), BLUE);
}

TEST_F(Gpu, OneCallDrawsAllInstances)
{
    std::vector<Matrix4x4> places;
    // Four half-sized quads around (±0.5, ±0.5), which leave a gap in the middle of the picture.
    for (int i = 0; i < 4; i++)
        places.push_back(glm::scale(glm::translate(Matrix4x4(1), {i % 2 - 0.5f, i / 2 - 0.5f, 0}),
                                    Vector3(0.5f)));
    // Drops what was counted before, so that the last check sees this picture alone.
    TakeDrawCounters();
    DrawInstanced(Resource<Mesh>("Quad"), 0, places, Paint("Unlit", {1, 0, 0}));
    const Picture picture = Draw();
    for (int x : {4, 12})
        for (int y : {4, 12})
            EXPECT_EQ(picture.At(x, y), RED);
    EXPECT_EQ(picture.Middle(), BLACK);
    EXPECT_EQ(TakeDrawCounters().draws, 1);
}

TEST_F(Gpu, ABrokenShaderIsOneLineThatNamesItsPass)
{
    std::vector<std::string> errors;
    auto token = Log::Listen([&](const LogLine& line) { errors.push_back(line.text); });
    Ref<Shader> shader = MakeShader<Shader>("Test/Broken", R"(
pass ODD
--vertex
void main() { gl_Position = nothing; }
--fragment
void main() {}
)");
    Add("Quad", Material::Create(shader));
    Draw();
    Draw();
    // Before the assertion, which may leave the test while the listener still refers to errors.
    Log::Unlisten(token);
    // Two pictures were drawn, but the failure is reported once.
    ASSERT_EQ(errors.size(), 1u);
    EXPECT_TRUE(
        errors[0].starts_with("shader Test/Broken, pass ODD, vertex: Test/Broken.shader:4("))
        << errors[0];
}
