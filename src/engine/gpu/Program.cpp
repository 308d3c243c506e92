/*
 * Turns one variant of a shader pass into a linked GL program and notes what has to be fed into
 * it. GetProgram looks in the pass's own cache first; on a miss, Compiler puts together the text
 * of each stage, compiles and links it, and the driver is then asked which uniforms and blocks are
 * left. Texture units and block bindings are settled once here, so the program has to be current
 * before its uniforms are looked through. A variant that fails stays in the cache with name 0.
 */
#include "engine/gpu/Program.h"

#include <regex>

#include "engine/frame/Log.h"

namespace engine {

namespace {

struct SuppliedName {
    const char* name;
    Supplied value;
};
// FindValues compares these with a uniform's name after cutting off "[0]", so arrays stand here
// without brackets. A uniform that the engine is to fill needs its line here as well as its
// declaration in the source below.
constexpr SuppliedName SUPPLIED[] = {
    {"e_view_projection", Supplied::ViewProjection},
    {"e_view", Supplied::View},
    {"e_projection", Supplied::Projection},
    {"e_camera_position", Supplied::CameraPosition},
    {"e_object_to_world", Supplied::ObjectToWorld},
    {"e_world_to_object", Supplied::WorldToObject},
    {"e_target_size", Supplied::TargetSize},
    {"e_light_count", Supplied::LightCount},
    {"e_light_directions", Supplied::LightDirections},
    {"e_light_colors", Supplied::LightColors},
    {"e_probe", Supplied::Probe},
    {"e_receive_shadows", Supplied::ReceiveShadows},
    {"e_fog", Supplied::Fog},
    {"e_fog_color", Supplied::FogColor},
    {"e_first_group", Supplied::FirstGroup},
};

// Put before the shader's own source in every stage. ES has no default precision for floats in
// fragment shaders nor for array and buffer samplers, so it must come before their first use.
// Uniforms that a program doesn't use aren't active after linking, and FindValues never meets
// them.
constexpr char PRELUDE[] = R"(
precision highp float;
precision highp int;
precision highp sampler2D;
precision highp sampler2DArray;
precision highp samplerBuffer;
precision highp isamplerBuffer;
precision highp usamplerBuffer;
uniform mat4 e_view_projection;
uniform mat4 e_view;
uniform mat4 e_projection;
uniform vec3 e_camera_position;
uniform vec4 e_target_size;      // width, height, 1 / width, 1 / height
uniform int e_light_count;       // the strongest first
uniform vec3 e_light_directions[4];
uniform vec3 e_light_colors[4];
uniform vec4 e_probe[7];         // light from around, see e_light_from in Lighting.glsl
uniform float e_receive_shadows;
uniform vec4 e_fog;              // mode, start, end, density
uniform vec4 e_fog_color;
)";

// How far a fragment is on the way from the near plane, 0, to the far one, 1.
constexpr char REVERSED_DEPTH[] = R"(
#define E_REVERSED_DEPTH
#define e_depth (1.0 - gl_FragCoord.z)
)";
constexpr char USUAL_DEPTH[] = "#define e_depth gl_FragCoord.z\n";

constexpr char PLACES[] = R"(
uniform mat4 e_object_to_world;
uniform mat4 e_world_to_object;
)";

// A mat4 input takes four locations in a row, here 8 to 11, so no other vertex input may use
// these. The inverse is worked out in the shader wherever the macro is used.
constexpr char INSTANCED_PLACES[] = R"(
layout(location = 8) in mat4 e_object_to_world;
#define e_world_to_object inverse(e_object_to_world)
)";

// A large dispatch can be run in slices, with numbers that go on across them. With 64 threads in a
// group and e_first_group 100, local thread 5 of the slice's group 2 gets e_thread (2 + 100) * 64
// + 5 = 6533.
constexpr char GROUPS[] = R"(
uniform uint e_first_group; // of this slice of the dispatch
#define e_group (gl_WorkGroupID.x + e_first_group)
#define e_thread (e_group * gl_WorkGroupSize.x + gl_LocalInvocationID.x)
)";

// ES lets nobody bind a storage block but the source itself, so each gets a number there.
class StorageBindings {
public:
    // Writes a binding into each storage block that lacks one: as the first of its program,
    // "readonly buffer Points {" becomes "layout(std430, binding = 0) readonly buffer Points {".
    // In the pattern, group 2 is what stands in the layout's brackets, 3 the qualifiers and 4 the
    // block's name. A layout that is there already is kept and the binding added to it.
    std::string AddTo(const std::string& source)
    {
        // Most of the cost is in the regular expression, so text without the word is spared it.
        if (source.find("buffer") == source.npos)
            return source;
        static const std::regex block(
            R"((layout\s*\(([^)]*)\)\s*)?((?:(?:readonly|writeonly|coherent|restrict|volatile)\s+)*)\bbuffer\s+(\w+)\s*\{)");
        std::string out;
        auto from = source.cbegin();
        for (std::sregex_iterator at(source.begin(), source.end(), block), end; at != end; ++at) {
            const std::smatch& match = *at;
            out.append(from, match[0].first);
            // Moved on before the branch below, so that a block kept as it is isn't copied a
            // second time with the text that follows.
            from = match[0].second;
            if (match[2].str().find("binding") != std::string::npos) {
                out += match.str();
                continue;
            }
            const std::string layout = match[2].matched ? match[2].str() : "std430";
            out += "layout(" + layout + ", binding = " + std::to_string(Number(match[4])) + ") " +
                   match[3].str() + "buffer " + match[4].str() + " {";
        }
        out.append(from, source.cend());
        return out;
    }

private:
    // A name's number is its place in the list, and a name met before gets the same one again. A
    // block declared in both the vertex and the fragment stage thus has one binding.
    size_t Number(const std::string& name)
    {
        auto found = std::find(names.begin(), names.end(), name);
        if (found == names.end())
            found = names.insert(found, name);
        return found - names.begin();
    }
    std::vector<std::string> names;
};

// Gives the driver's message on one line for the error log, cut off at the size of the buffer.
// Line ends at the close are dropped before the others become semicolons, so none is left
// dangling.
std::string Log(GLuint name, bool program)
{
    char text[4000];
    GLsizei length = 0;
    if (program)
        glGetProgramInfoLog(name, sizeof text, &length, text);
    else
        glGetShaderInfoLog(name, sizeof text, &length, text);
    std::string log(text, length);
    while (!log.empty() && (log.back() == '\n' || log.back() == ' '))
        log.pop_back();
    std::replace(log.begin(), log.end(), '\n', ';');
    return log;
}

// Serves for a single variant: the stages share the program and the numbering of storage blocks.
// It only refers to shader and pass, which must outlive it.
class Compiler {
public:
    Compiler(const ShaderStore& shader, const ShaderPass& pass, uint64_t variant)
        : shader(shader), pass(pass), variant(variant)
    {
    }

    // Returns the linked program, or 0 once the reason has been logged. The && stops at the first
    // stage that fails, so a broken vertex shader is reported without its fragment shader being
    // tried.
    GLuint Compile()
    {
        program = glCreateProgram();
        bool works = true;
        if (!pass.compute.empty())
            works = Add(GL_COMPUTE_SHADER, "compute", pass.compute);
        else
            works = Add(GL_VERTEX_SHADER, "vertex", pass.vertex) &&
                    Add(GL_FRAGMENT_SHADER, "fragment", pass.fragment);
        if (works) {
            glLinkProgram(program);
            GLint linked = 0;
            glGetProgramiv(program, GL_LINK_STATUS, &linked);
            if (!linked)
                works = Fail("link", Log(program, true));
        }
        if (works)
            return program;
        glDeleteProgram(program);
        return 0;
    }

private:
    // Always returns false, so that a caller can log and give up in one statement. The keywords
    // that are on are part of the message: variant 5 names the first and the third.
    bool Fail(const std::string& stage, const std::string& why)
    {
        std::string words;
        for (size_t i = 0; i < shader.keywords.size(); i++)
            if (variant >> i & 1)
                words += " " + GpuAccess::PropName(shader.keywords[i]);
        engine::Log::Error("shader " + shader.name + ", pass " + pass.name + words + ", " + stage +
                           ": " + WithFileNames(why));
        return false;
    }

    // "1:12(3): error" becomes "Lighting.glsl:12(3): error".
    std::string WithFileNames(const std::string& text)
    {
        // Only the file number, group 2, is replaced. The character before it must not be a digit,
        // or the tail of a longer number could pass for a file. A number beyond the list of files
        // stays as it is.
        static const std::regex place(R"((^|[^0-9])(\d{1,3}):(\d+\())");
        std::string out;
        auto from = text.cbegin();
        for (std::sregex_iterator at(text.begin(), text.end(), place), end; at != end; ++at) {
            const size_t file = std::stoul((*at)[2]);
            out.append(from, (*at)[2].first);
            out += file < shader.files.size() ? shader.files[file] : (*at)[2].str();
            from = (*at)[2].second;
        }
        return out.append(from, text.cend());
    }

    // Builds the text of one stage, compiles it and attaches it to the program. The version has to
    // be the first line, and the defines come before everything that may test them. Bindings are
    // added last, over the whole text, so that blocks in the common part get theirs too.
    bool Add(GLenum kind, const char* stage, const std::string& source)
    {
        std::string text = "#version 320 es\n";
        for (size_t i = 0; i < shader.keywords.size(); i++)
            if (variant >> i & 1)
                text += "#define " + GpuAccess::PropName(shader.keywords[i]) + " 1\n";
        for (const std::string& define : pass.defines)
            text += "#define " + define + "\n";
        text += PRELUDE;
        text += gl::ReversedDepth() ? REVERSED_DEPTH : USUAL_DEPTH;
        // The fragment stage of an instanced variant gets neither matrix: they come from a vertex
        // input, which only the vertex stage can read.
        if (kind == GL_COMPUTE_SHADER)
            text += GROUPS;
        else if (!(variant & INSTANCED))
            text += PLACES;
        else if (kind == GL_VERTEX_SHADER)
            text += INSTANCED_PLACES;
        text += shader.common;
        text += source;
        text = bindings.AddTo(text);

        const GLuint part = glCreateShader(kind);
        const char* start = text.c_str();
        glShaderSource(part, 1, &start, nullptr);
        glCompileShader(part);
        GLint compiled = 0;
        glGetShaderiv(part, GL_COMPILE_STATUS, &compiled);
        if (compiled)
            glAttachShader(program, part);
        else
            Fail(stage, Log(part, false));
        glDeleteShader(part); // lives on in the program
        return compiled;
    }

    const ShaderStore& shader;
    const ShaderPass& pass;
    uint64_t variant;
    StorageBindings bindings;
    GLuint program = 0;
};

// The types that take up a texture unit. FindValues gives no unit to a type that isn't listed, so
// a new kind of sampler has to be added here.
bool IsSampler(GLenum type)
{
    switch (type) {
    case GL_SAMPLER_2D:
    case GL_SAMPLER_2D_ARRAY:
    case GL_SAMPLER_BUFFER:
    case GL_INT_SAMPLER_BUFFER:
    case GL_UNSIGNED_INT_SAMPLER_BUFFER:
        return true;
    default:
        return false;
    }
}

// Lists the uniforms outside blocks and hands out texture units in the order the driver names
// them: an array of three samplers gets 0, 1 and 2, the next sampler 3. The units are written into
// the program at once, which must be the current one.
void FindValues(Program& program)
{
    GLint count = 0;
    glGetProgramiv(program.name, GL_ACTIVE_UNIFORMS, &count);
    int units = 0;
    std::vector<std::string> names;
    for (GLint i = 0; i < count; i++) {
        char text[256];
        GLsizei length = 0;
        Program::Value value{};
        glGetActiveUniform(program.name, i, sizeof text, &length, &value.size, &value.type, text);
        value.location = glGetUniformLocation(program.name, text);
        if (value.location < 0) // stands in a block
            continue;
        // The driver reports an array by its first element, such as "e_probe[0]", while properties
        // and the table above use the bare name.
        std::string name(text, length);
        if (name.ends_with("[0]"))
            name.resize(name.size() - 3);
        for (const SuppliedName& supplied : SUPPLIED)
            if (name == supplied.name)
                value.supplied = supplied.value;
        value.prop = Prop(name).id;
        if (IsSampler(value.type)) {
            value.unit = units;
            std::vector<GLint> numbers(value.size);
            std::iota(numbers.begin(), numbers.end(), units);
            units += value.size;
            glUniform1iv(value.location, value.size, numbers.data());
        }
        program.values.push_back(value);
        names.push_back(name);
    }
    // A second round, since a sampler may be listed after its companion. Both endings are 5
    // characters long, so "_Map_size" and "_Map_bias" lead to "_Map". Names and values run in
    // step, and only what has a unit counts as a sampler.
    for (size_t i = 0; i < names.size(); i++)
        for (const char* ending : {"_size", "_bias"})
            if (names[i].ends_with(ending))
                for (size_t k = 0; k < names.size(); k++)
                    if (program.values[k].unit >= 0 &&
                        names[k] == names[i].substr(0, names[i].size() - 5)) {
                        program.values[i].companion = program.values[k].prop;
                        program.values[i].companion_is_size = std::string_view(ending) == "_size";
                    }
}

// Uniform blocks are bound to their own index, so index and binding are the same number. For
// storage blocks the binding is read back, as it was fixed in the source. One storage block is
// enough to set writes, even if it is readonly.
void FindBlocks(Program& program, GLenum kind)
{
    GLint count = 0;
    glGetProgramInterfaceiv(program.name, kind, GL_ACTIVE_RESOURCES, &count);
    for (GLint i = 0; i < count; i++) {
        char text[256];
        GLsizei length = 0;
        glGetProgramResourceName(program.name, kind, i, sizeof text, &length, text);
        Program::Block block{Prop(std::string(text, length)).id, GLuint(i),
                             kind == GL_SHADER_STORAGE_BLOCK};
        if (block.storage) {
            const GLenum wanted = GL_BUFFER_BINDING;
            GLint binding = 0;
            glGetProgramResourceiv(program.name, kind, i, 1, &wanted, 1, nullptr, &binding);
            block.binding = binding;
            program.writes = true;
        } else
            glUniformBlockBinding(program.name, i, i);
        program.blocks.push_back(block);
    }
}

} // namespace

// The entry is stored before compiling, so a variant that fails isn't tried again at each draw.
// Callers have to look at the name before they use the program.
Program& GetProgram(ShaderStore& shader, ShaderPass& pass, uint64_t variant)
{
    std::unique_ptr<Program>& program = pass.programs[variant];
    if (program)
        return *program;
    program = std::make_unique<Program>();
    program->name = Compiler(shader, pass, variant).Compile();
    if (!program->name)
        return *program;
    // glUniform1iv in FindValues sets the program in use. It is still in use on return, though
    // only when it was compiled in this call.
    glUseProgram(program->name);
    FindValues(*program);
    FindBlocks(*program, GL_UNIFORM_BLOCK);
    FindBlocks(*program, GL_SHADER_STORAGE_BLOCK);
    // Compute programs have no outputs of this sort and keep 0.
    if (pass.compute.empty())
        glGetProgramInterfaceiv(program->name, GL_PROGRAM_OUTPUT, GL_ACTIVE_RESOURCES,
                                &program->outputs);
    gl::Check("preparing shader", shader.name, pass.name);
    return *program;
}

} // namespace engine
