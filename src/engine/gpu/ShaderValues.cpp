// The part of the painter that gives a shader its values before a draw.

#include "engine/gpu/ShaderValues.h"

namespace engine {

// Fills the uniforms whose values come from the painter and the draw, not from a material.
// Matrices go in untransposed, as GLM and GLSL both keep them column by column.
void Painter::SetSupplied(const Program::Value& value, const DrawSettings& settings)
{
    const GLint at = value.location;
    auto matrix = [&](const Matrix4x4& m) { glUniformMatrix4fv(at, 1, false, &m[0][0]); };
    // The count is the smaller of array and list, or GL would read past the end of a short list.
    // An empty list has no first element to point to, so it sets nothing.
    auto vectors = [&](const std::vector<Vector3>& list) {
        if (!list.empty())
            glUniform3fv(at, std::min(value.size, GLint(list.size())), &list[0].x);
    };
    switch (value.supplied) {
    case Supplied::ViewProjection:
        return matrix(view_projection);
    case Supplied::View:
        return matrix(view);
    case Supplied::Projection:
        return matrix(projection);
    case Supplied::CameraPosition:
        return glUniform3fv(at, 1, &position.x);
    case Supplied::ObjectToWorld:
        return matrix(settings.place);
    case Supplied::WorldToObject:
        return matrix(glm::inverse(settings.place));
    // A target of 200 by 100 gives (200, 100, 0.005, 0.01), which lets a shader multiply instead
    // of divide.
    case Supplied::TargetSize:
        return glUniform4f(at, target.width, target.height, 1.0f / target.width,
                           1.0f / target.height);
    case Supplied::LightCount:
        return glUniform1i(at, GLint(light_directions.size()));
    case Supplied::LightDirections:
        return vectors(light_directions);
    case Supplied::LightColors:
        return vectors(light_colors);
    // Without light probes the null place makes ProbeVectors return its plain light. GL reads
    // value.size vectors from this array, so the uniform may have 7 at most.
    case Supplied::Probe: {
        const std::array<Vector4, 7> probe =
            ProbeVectors(settings.light_probes ? &settings.center : nullptr);
        return glUniform4fv(at, value.size, &probe[0].x);
    }
    case Supplied::ReceiveShadows:
        return glUniform1f(at, settings.receive_shadows);
    case Supplied::Fog:
        return glUniform4fv(at, 1, &fog.x);
    case Supplied::FogColor:
        return glUniform4fv(at, 1, &fog_color.x);
    case Supplied::FirstGroup:
        return; // by Dispatch
    case Supplied::None:
        return;
    }
}

// A buffer that was set as a whole becomes a range with only `buffer` given; the callers take 0
// bytes as no limit.
static BufferRange RangeOf(const ShaderValue* found) // without a buffer: none is set
{
    if (const auto* range = found ? std::get_if<BufferRange>(found) : nullptr)
        return *range;
    const auto* buffer = found ? std::get_if<Ref<GpuBuffer>>(found) : nullptr;
    return {buffer ? *buffer : nullptr};
}

void Painter::SetTexture(const Program::Value& value, const ShaderValue* found)
{
    const bool is_buffer = value.type != GL_SAMPLER_2D && value.type != GL_SAMPLER_2D_ARRAY;
    if (is_buffer) {
        const BufferRange range = RangeOf(found);
        glActiveTexture(GL_TEXTURE0 + value.unit);
        // Unbinding keeps the sampler from reading the buffer that an earlier draw left on this
        // unit.
        if (!range.buffer.Id()) {
            glBindTexture(GL_TEXTURE_BUFFER, 0);
            return;
        }
        BufferStore& store = GpuAccess::Store(*range.buffer); // gone: the draw is skipped
        store.Allocate();
        // Texels as large as divides an element.
        const int stride = range.buffer->Stride();
        const int kind = value.type == GL_UNSIGNED_INT_SAMPLER_BUFFER ? 0
                         : value.type == GL_INT_SAMPLER_BUFFER        ? 1
                                                                      : 2;
        static constexpr GLenum FORMATS[4][3] = {{GL_RGBA32UI, GL_RGBA32I, GL_RGBA32F},
                                                 {GL_RGB32UI, GL_RGB32I, GL_RGB32F},
                                                 {GL_RG32UI, GL_RG32I, GL_RG32F},
                                                 {GL_R32UI, GL_R32I, GL_R32F}};
        // Picks the largest of 16, 12, 8 and 4 bytes that divides the stride, so that an element
        // starts at a whole texel. A stride of 48 gives row 0 and three texels, 24 gives row 1 and
        // two, 20 gives row 3 and five.
        const int row = stride % 16 == 0 ? 0 : stride % 12 == 0 ? 1 : stride % 8 == 0 ? 2 : 3;
        if (!store.view)
            glGenTextures(1, &store.view);
        glBindTexture(GL_TEXTURE_BUFFER, store.view);
        // Row 1 has texels of 16 - 4 * 1 = 12 bytes. A buffer texture reaches a limited number of
        // texels, so a longer range is cut down to its beginning.
        const int64_t texel = 16 - 4 * row, reached = texel * Gpu().max_buffer_texels;
        const int64_t bytes = range.bytes ? range.bytes : store.bytes - range.offset;
        const BufferStore::Viewed part{FORMATS[row][kind], range.offset, std::min(bytes, reached)};
        // The view keeps its format and range between draws, so it is pointed at the buffer again
        // only when one of them differs.
        if (std::exchange(store.viewed, part) != part)
            glTexBufferRange(GL_TEXTURE_BUFFER, part.format, store.name, part.offset, part.bytes);
        return;
    }
    // Temporary targets serve only names without a value. One that is set, even to an empty
    // reference, keeps them out.
    if (!found)
        if (auto temporary = temporaries.find(value.prop); temporary != temporaries.end()) {
            temporary->second.store->Bind(value.unit, temporary->second.filter, Wrap::Clamp,
                                          Wrap::Clamp);
            return;
        }
    const Ref<Texture>* set = found ? std::get_if<Ref<Texture>>(found) : nullptr;
    Ref<Texture> texture = set ? *set : nullptr;
    // Making one of these binds it: not to the unit of a texture that already waits there.
    glActiveTexture(GL_TEXTURE0 + value.unit);
    // An empty reference that still has an id gets grey, one without an id gets white, so the
    // sampler has a texture to read either way.
    if (!texture)
        texture = texture.Id() ? Texture::Grey() : Texture::White();
    GpuAccess::Store(*texture).Bind(value.unit, texture->filter, texture->wrap_u, texture->wrap_v);
}

// `NAME_size` and `NAME_bias` of a sampler NAME: its pixels as in e_target_size, its mip bias.
void Painter::SetCompanion(const Program::Value& value, const Values& values)
{
    const ShaderValue* found = values.Find(value.companion);
    const Ref<Texture>* texture = found ? std::get_if<Ref<Texture>>(found) : nullptr;
    // These stay when there is no texture: a size of 1 keeps the divisions below away from 0. A
    // texture of 256 by 128 gives (256, 128, 1/256, 1/128).
    Vector2 size(1);
    float bias = 0;
    if (texture && *texture) {
        size = Vector2((*texture)->Width(), (*texture)->Height());
        bias = (*texture)->mip_bias;
    } else if (auto temporary = temporaries.find(value.companion);
               !found && temporary != temporaries.end())
        size = Vector2(temporary->second.store->width, temporary->second.store->height);
    if (value.companion_is_size)
        glUniform4f(value.location, size.x, size.y, 1 / size.x, 1 / size.y);
    else
        glUniform1f(value.location, bias);
}

void Painter::SetValue(const Program::Value& value, const ShaderValue* found)
{
    // Whatever was set, as plain numbers: what isn't set counts as 0.
    static std::vector<float> numbers; // kept for its memory
    // The list is shared by all calls, so two of them must not run at once.
    numbers.clear();
    if (found)
        std::visit(
            [](const auto& set) {
                using V = std::decay_t<decltype(set)>;
                // Textures and buffers match no branch; they leave the list empty and so count as
                // 0.
                if constexpr (std::is_arithmetic_v<V>)
                    numbers.push_back(float(set));
                else if constexpr (std::is_same_v<V, Vector4>)
                    numbers.insert(numbers.end(), &set.x, &set.x + 4);
                else if constexpr (std::is_same_v<V, LinearColor>)
                    numbers.insert(numbers.end(), &set.linear.x, &set.linear.x + 4);
                else if constexpr (std::is_same_v<V, Matrix4x4>)
                    numbers.insert(numbers.end(), &set[0][0], &set[0][0] + 16);
                else if constexpr (std::is_same_v<V, std::vector<float>>)
                    numbers = set;
                else if constexpr (std::is_same_v<V, std::vector<Vector4>>)
                    for (const Vector4& each : set)
                        numbers.insert(numbers.end(), &each.x, &each.x + 4);
            },
            *found);
    // An int is also kept as it is, since 16777217 would come back from a float as 16777216.
    const int* whole = found ? std::get_if<int>(found) : nullptr;
    const GLint at = value.location;
    const GLsizei size = value.size;
    // Brings the list to exactly size * each numbers: missing ones become 0, surplus ones are
    // dropped. The pointer holds until the list changes again.
    auto floats = [&](int each) {
        // Lists of four numbers serve arrays of smaller vectors, too.
        if (each < 4 && found && (std::holds_alternative<std::vector<Vector4>>(*found))) {
            // Keeps the first `each` of every four: for a vec2, (1, 2, 3, 4) and (5, 6, 7, 8)
            // become 1, 2, 5, 6. This works in place because `to` never overtakes i.
            size_t to = 0;
            for (size_t i = 0; i < numbers.size(); i++)
                if (int(i % 4) < each)
                    numbers[to++] = numbers[i];
            numbers.resize(to);
        }
        numbers.resize(size_t(size) * each);
        return numbers.data();
    };
    static std::vector<int> integers;
    // Fractions are cut off toward 0: 2.9 becomes 2, and 0.5 sets a bool to false.
    auto ints = [&](int each) {
        const float* from = floats(each);
        integers.resize(size_t(size) * each);
        for (size_t i = 0; i < integers.size(); i++)
            integers[i] = int(from[i]);
        if (whole) // a float holds 24 bits only
            integers[0] = *whole;
        return integers.data();
    };
    // Negative numbers keep their bits, so -1 arrives as 4294967295.
    auto uints = [&](int each) { return reinterpret_cast<const GLuint*>(ints(each)); };
    switch (value.type) {
    case GL_FLOAT:
        return glUniform1fv(at, size, floats(1));
    case GL_FLOAT_VEC2:
        return glUniform2fv(at, size, floats(2));
    case GL_FLOAT_VEC3:
        return glUniform3fv(at, size, floats(3));
    case GL_FLOAT_VEC4:
        return glUniform4fv(at, size, floats(4));
    case GL_FLOAT_MAT4:
        // A matrix of zeros would collapse all points into one; the identity leaves them where
        // they are.
        if (!found)
            return glUniformMatrix4fv(at, 1, false, &Matrix4x4(1)[0][0]);
        return glUniformMatrix4fv(at, size, false, floats(16));
    case GL_INT:
    case GL_BOOL:
        return glUniform1iv(at, size, ints(1));
    case GL_INT_VEC2:
        return glUniform2iv(at, size, ints(2));
    case GL_INT_VEC3:
        return glUniform3iv(at, size, ints(3));
    case GL_INT_VEC4:
        return glUniform4iv(at, size, ints(4));
    case GL_UNSIGNED_INT:
        return glUniform1uiv(at, size, uints(1));
    case GL_UNSIGNED_INT_VEC2:
        return glUniform2uiv(at, size, uints(2));
    case GL_UNSIGNED_INT_VEC3:
        return glUniform3uiv(at, size, uints(3));
    case GL_UNSIGNED_INT_VEC4:
        return glUniform4uiv(at, size, uints(4));
    default:
        break;
    }
}

// Sets the uniforms first, then the buffers of the blocks. A supplied value can't be replaced
// through `values`, while a companion is worked out only when nothing is set under its own name.
// Null `settings` mean default ones.
void Painter::SetValues(const Program& program, const Values& values, const DrawSettings* settings,
                        const std::string& shader, const ShaderPass& pass)
{
    static const DrawSettings NOTHING;
    for (const Program::Value& value : program.values) {
        if (value.supplied != Supplied::None) {
            SetSupplied(value, settings ? *settings : NOTHING);
            continue;
        }
        const ShaderValue* found = values.Find(value.prop);
        if (value.unit >= 0)
            SetTexture(value, found);
        else if (!found && value.companion >= 0)
            SetCompanion(value, values);
        else
            SetValue(value, found);
    }
    // SetTexture leaves the unit of its last sampler active.
    glActiveTexture(GL_TEXTURE0);
    for (const Program::Block& block : program.blocks) {
        const ShaderValue* found = values.Find(block.prop);
        const GLenum kind = block.storage ? GL_SHADER_STORAGE_BUFFER : GL_UNIFORM_BUFFER;
        const BufferRange range = RangeOf(found);
        // A block has no substitute as a texture has, so the draw ends here with an exception.
        if (!range.buffer.Id())
            throw std::logic_error("shader " + shader + ", pass " + pass.name +
                                   ": no buffer is set for the block " +
                                   GpuAccess::PropName(block.prop));
        BufferStore& store = GpuAccess::Store(*range.buffer); // gone: the draw is skipped
        store.Allocate();
        // Asked once, at the first block of either kind; a GL context has to be current by then.
        static const int64_t most_storage = [] {
            GLint64 most = 0;
            glGetInteger64v(GL_MAX_SHADER_STORAGE_BLOCK_SIZE, &most);
            return most;
        }();
        // Measures the whole buffer, even if only a range of it is bound. The shift turns bytes
        // into whole MiB: 134217728 becomes 128.
        if (block.storage && store.bytes > most_storage)
            throw std::logic_error("shader " + shader + ", pass " + pass.name +
                                   ": the buffer for the block " + GpuAccess::PropName(block.prop) +
                                   " has " + std::to_string(store.bytes >> 20) +
                                   " MiB, the GPU reaches " + std::to_string(most_storage >> 20));
        if (range.bytes > 0)
            glBindBufferRange(kind, block.binding, store.name, range.offset, range.bytes);
        else
            glBindBufferBase(kind, block.binding, store.name);
    }
}

} // namespace engine
