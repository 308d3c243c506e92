#include "engine/gpu/Texture.h"

#include <glm/gtc/packing.hpp>

#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "engine/frame/Steps.h"
#include "engine/gpu/Memory.h"
#include "engine/gpu/MemoryThread.h"
#include "engine/gpu/Store.h"

namespace engine {

PixelFormat GlFormat(Format format, bool srgb)
{
    switch (format) {
    case Format::R8:
        return {GL_R8, GL_RED, GL_UNSIGNED_BYTE, 1};
    case Format::RGB24:
    case Format::RGBA32:
    case Format::ARGB32: // three bytes a pixel can't be drawn to, and are slower to read
        return {GLenum(srgb ? GL_SRGB8_ALPHA8 : GL_RGBA8), GL_RGBA, GL_UNSIGNED_BYTE, 4};
    case Format::RFloat:
        return {GL_R32F, GL_RED, GL_FLOAT, 1};
    case Format::RGHalf:
        return {GL_RG16F, GL_RG, GL_HALF_FLOAT, 2};
    case Format::RGFloat:
        return {GL_RG32F, GL_RG, GL_FLOAT, 2};
    case Format::ARGBHalf:
        return {GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT, 4};
    case Format::ARGBFloat:
        return {GL_RGBA32F, GL_RGBA, GL_FLOAT, 4};
    }
    throw std::invalid_argument("no such pixel format");
}

namespace {

int LevelCount(int width, int height)
{
    int levels = 1;
    for (int side = std::max(width, height); side > 1; side /= 2)
        levels++;
    return levels;
}

// The bytes as the graphics library takes them; `held` keeps them when they had to be rewritten.
const uint8_t* UploadBytes(const Image& image, std::vector<uint8_t>& held)
{
    if (image.format != Format::RGB24 && image.format != Format::ARGB32)
        return image.pixels.data();
    const size_t count = size_t(image.width) * image.height;
    held.resize(count * 4);
    const uint8_t* from = image.pixels.data();
    uint8_t* to = held.data();
    if (image.format == Format::RGB24)
        for (size_t i = 0; i < count; i++, from += 3, to += 4) {
            std::copy_n(from, 3, to);
            to[3] = 255;
        }
    else
        for (size_t i = 0; i < count; i++, from += 4, to += 4) {
            std::copy_n(from + 1, 3, to);
            to[3] = from[0];
        }
    return held.data();
}

void CheckImage(const Image& image)
{
    if (image.width <= 0 || image.height <= 0)
        throw std::invalid_argument("a texture needs at least one pixel");
    const int most = Gpu().max_texture_size;
    if (image.width > most || image.height > most)
        throw std::invalid_argument(
            "a texture of " + std::to_string(image.width) + " x " + std::to_string(image.height) +
            " pixels is too large: the GPU takes " + std::to_string(most) + " a side");
    if (image.pixels.size() != size_t(image.width) * image.height * PixelBytes(image.format))
        throw std::invalid_argument("an image's bytes don't match its size");
}

void SetSize(TextureStore& store, const Image& image, int levels, bool srgb)
{
    store.width = image.width;
    store.height = image.height;
    store.levels = levels;
    store.format = image.format;
    store.srgb = srgb && PixelBytes(image.format) >= 3 &&
                 GlFormat(image.format, true).inside == GL_SRGB8_ALPHA8;
}

void Upload(TextureStore& store, const Image& image, bool mipmaps, bool srgb)
{
    gl::Use();
    CheckImage(image);
    const int levels = mipmaps ? LevelCount(image.width, image.height) : 1;
    const bool same = store.name && store.width == image.width && store.height == image.height &&
                      store.levels == levels && store.format == image.format;
    const PixelFormat format = GlFormat(image.format, srgb);
    if (!same) {
        store.Free();
        SetSize(store, image, levels, srgb);
        glGenTextures(1, &store.name);
        glBindTexture(GL_TEXTURE_2D, store.name);
        glTexStorage2D(GL_TEXTURE_2D, levels, format.inside, image.width, image.height);
    }
    std::vector<uint8_t> held;
    glBindTexture(GL_TEXTURE_2D, store.name);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, image.width, image.height, format.outside, format.type,
                    UploadBytes(image, held));
    if (levels > 1)
        glGenerateMipmap(GL_TEXTURE_2D);
    gl::TheCounters().uploaded += image.pixels.size();
    if (same)
        gl::CheckDraw("uploading a texture");
    else
        gl::Check("uploading a new texture");
}

Ref<Texture> OnePixel(const char* name, uint8_t value)
{
    Image image{1, 1, Format::RGBA32, {value, value, value, 255}};
    Ref<Texture> texture = Texture::Create(image, false);
    texture->name = name;
    return texture;
}

} // namespace

// ── The GPU's side ──

namespace {

// The memory of render textures that have gone, for the next ones of the same kind: each cascade of
// a shadow map and each dialog's picture makes its own, and drivers take long to hand out memory.
struct Spare {
    TextureStore::Memory memory;
    std::array<int, 7> kind;
    int since; // this frame
};
constexpr int FRAMES_KEPT = 10;
std::vector<Spare>& Spares()
{
    static auto* spares = new std::vector<Spare>;
    return *spares;
}

// What another thread is looking for. It becomes a spare, whether or not anybody still wants it.
struct Coming {
    TextureStore::Memory memory;
    std::array<int, 7> kind;
    std::future<void> found;
};
std::vector<Coming>& AllComing()
{
    static auto* all = new std::vector<Coming>;
    return *all;
}

std::array<int, 7> KindOf(const TextureStore& store)
{
    return {store.width,        store.height,       int(store.format),    store.srgb,
            store.info.samples, store.info.mipmaps, store.info.depth_bits};
}

void Release(const TextureStore::Memory& memory)
{
    gl::Release(gl::Kind::Texture, memory.name);
    gl::Release(gl::Kind::Renderbuffer, memory.samples);
    gl::Release(gl::Kind::Renderbuffer, memory.depth);
    gl::Release(gl::Kind::Framebuffer, memory.framebuffer);
}

const bool FORGETS = AddHook(Hook::Begin, [] {
    std::erase_if(Spares(), [](const Spare& spare) {
        const bool old = Frame::Number() - spare.since > FRAMES_KEPT;
        if (old)
            Release(spare.memory);
        return old;
    });
});

} // namespace

void TextureStore::Free()
{
    const Memory memory = std::exchange(static_cast<Memory&>(*this), {});
    if (is_target && memory.framebuffer)
        Spares().push_back({memory, KindOf(*this), Frame::Number()});
    else
        Release(memory);
    drawn = must_resolve = must_rebuild_mipmaps = false;
    filter = wrap_u = wrap_v = -1;
}

void TextureStore::Allocate()
{
    if (name || !is_target)
        return;
    gl::Use();
    levels = info.mipmaps ? LevelCount(width, height) : 1;
    auto& spares = Spares();
    auto spare = std::ranges::find(spares, KindOf(*this), &Spare::kind);
    if (spare == spares.end()) {
        TakeMemory();
    } else {
        static_cast<Memory&>(*this) = spare->memory;
        spares.erase(spare);
    }

    // It may hold anything; pictures must not depend on it.
    GLint before = 0;
    glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &before);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);
    const bool discards = glIsEnabled(GL_RASTERIZER_DISCARD);
    glDisable(GL_RASTERIZER_DISCARD);
    glDisable(GL_SCISSOR_TEST);
    glColorMask(true, true, true, true);
    glDepthMask(true);
    const float nothing[4] = {};
    const float far = gl::FarDepth();
    glClearBufferfv(GL_COLOR, 0, nothing);
    if (depth)
        glClearBufferfv(GL_DEPTH, 0, &far);
    must_resolve = samples != 0;
    must_rebuild_mipmaps = info.mipmaps;
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, before);
    if (discards)
        glEnable(GL_RASTERIZER_DISCARD);
    gl::Check("making a render texture");
}

namespace {

int SamplesOf(const TargetInfo& info)
{
    static const int most = [] {
        GLint found = 1;
        glGetIntegerv(GL_MAX_SAMPLES, &found);
        return found;
    }();
    return std::min(info.samples, most);
}

// Makes the things of a render texture, still without storage.
TextureStore::Memory NewThings(const TargetInfo& info)
{
    TextureStore::Memory memory;
    glGenTextures(1, &memory.name);
    glBindTexture(GL_TEXTURE_2D, memory.name);
    glGenFramebuffers(1, &memory.framebuffer);
    for (auto [wanted, name] :
         {std::pair(SamplesOf(info) > 1, &memory.samples), {info.depth_bits > 0, &memory.depth}})
        if (wanted) {
            glGenRenderbuffers(1, name);
            glBindRenderbuffer(GL_RENDERBUFFER, *name);
        }
    return memory;
}

// The function that gives it to them, on any thread that has a context.
std::function<void()> StorageFor(const TextureStore::Memory& memory, const TextureStore& store)
{
    const int count = SamplesOf(store.info), bits = store.info.depth_bits;
    const bool floats = bits > 24 || (bits > 16 && gl::ReversedDepth());
    const GLenum depth = floats      ? GL_DEPTH_COMPONENT32F
                         : bits > 16 ? GL_DEPTH_COMPONENT24
                                     : GL_DEPTH_COMPONENT16;
    return [=, color = GlFormat(store.format, store.srgb).inside, width = store.width,
            height = store.height, levels = store.levels] {
        glBindTexture(GL_TEXTURE_2D, memory.name);
        glTexStorage2D(GL_TEXTURE_2D, levels, color, width, height);
        glBindTexture(GL_TEXTURE_2D, 0);
        auto give = [&](GLuint name, int samples, GLenum format) {
            if (!name)
                return;
            glBindRenderbuffer(GL_RENDERBUFFER, name);
            glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, format, width, height);
            glBindRenderbuffer(GL_RENDERBUFFER, 0);
        };
        give(memory.samples, count, color);
        give(memory.depth, count > 1 ? count : 0, depth);
    };
}

void Attach(const TextureStore::Memory& memory)
{
    GLint before = 0;
    glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &before);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, memory.framebuffer);
    if (memory.samples)
        glFramebufferRenderbuffer(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER,
                                  memory.samples);
    else
        glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                               memory.name, 0);
    if (memory.depth)
        glFramebufferRenderbuffer(GL_DRAW_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER,
                                  memory.depth);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, before);
}

const bool ARRIVES = AddHook(Hook::Begin, [] {
    std::erase_if(AllComing(), [](Coming& coming) {
        if (coming.found.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
            return false;
        try {
            coming.found.get();
            Attach(coming.memory);
            Spares().push_back({coming.memory, coming.kind, Frame::Number()});
        } catch (...) {
            Log::Exception();
            Release(coming.memory);
        }
        return true;
    });
});

} // namespace

void TextureStore::TakeMemory()
{
    static_cast<Memory&>(*this) = NewThings(info);
    StorageFor(*this, *this)();
    Attach(*this);
}

bool HasMemory(RenderTexture& target)
{
    gl::Use();
    TextureStore& store = GpuAccess::Store<Texture>(target);
    if (store.name)
        return true;
    constexpr int64_t LARGE = 4 << 20;              // bytes; less is found at once
    const int64_t samples = 1 + store.info.samples; // and depth, which is as large
    const bool small = samples * store.width * store.height * PixelBytes(store.format) < LARGE;
    if (small || std::ranges::count(Spares(), KindOf(store), &Spare::kind)) {
        store.Allocate();
        return true;
    }
    if (!std::ranges::count(AllComing(), KindOf(store), &Coming::kind)) {
        store.levels = store.info.mipmaps ? LevelCount(store.width, store.height) : 1;
        const TextureStore::Memory memory = NewThings(store.info);
        AllComing().push_back(
            {memory, KindOf(store), gl::LookForMemory(StorageFor(memory, store))});
    }
    return false;
}

void TextureStore::MakeReadable()
{
    if (!is_target)
        return;
    Allocate();
    if (std::exchange(must_resolve, false)) {
        GLint draw = 0, read = 0;
        glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &draw);
        glGetIntegerv(GL_READ_FRAMEBUFFER_BINDING, &read);
        GLuint into = 0;
        glGenFramebuffers(1, &into);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, into);
        glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, name, 0);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
        glDisable(GL_SCISSOR_TEST);
        glBlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT,
                          GL_NEAREST);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, draw);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, read);
        glDeleteFramebuffers(1, &into);
        gl::CheckDraw("resolving the samples of a render texture");
    }
    if (std::exchange(must_rebuild_mipmaps, false)) {
        glBindTexture(GL_TEXTURE_2D, name);
        glGenerateMipmap(GL_TEXTURE_2D);
        gl::CheckDraw("rebuilding the mipmaps of a render texture");
    }
}

void TextureStore::Bind(int unit, Filter wanted, Wrap u, Wrap v)
{
    MakeReadable();
    glActiveTexture(GL_TEXTURE0 + unit);
    glBindTexture(target, name);
    if (filter != int(wanted)) {
        filter = int(wanted);
        const bool levelled = levels > 1;
        GLint small = GL_NEAREST;
        if (wanted == Filter::Point)
            small = levelled ? GL_NEAREST_MIPMAP_NEAREST : GL_NEAREST;
        else if (wanted == Filter::Bilinear)
            small = levelled ? GL_LINEAR_MIPMAP_NEAREST : GL_LINEAR;
        else
            small = levelled ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR;
        glTexParameteri(target, GL_TEXTURE_MIN_FILTER, small);
        glTexParameteri(target, GL_TEXTURE_MAG_FILTER,
                        wanted == Filter::Point ? GL_NEAREST : GL_LINEAR);
    }
    auto wrap = [&](GLenum axis, int& last, Wrap now) {
        if (last != int(now))
            glTexParameteri(target, axis, now == Wrap::Repeat ? GL_REPEAT : GL_CLAMP_TO_EDGE);
        last = int(now);
    };
    wrap(GL_TEXTURE_WRAP_S, wrap_u, u);
    wrap(GL_TEXTURE_WRAP_T, wrap_v, v);
    glActiveTexture(GL_TEXTURE0);
}

// ── Textures ──

Texture::Texture() : store(std::make_unique<TextureStore>()) {}
Texture::~Texture() = default;

Ref<Texture> Texture::Create(const Image& image, bool mipmaps, bool srgb)
{
    gl::Use();
    CheckImage(image);
    auto* texture = GpuAccess::Make<Texture>();
    Upload(*texture->store, image, mipmaps, srgb);
    return texture;
}

Ref<Texture> Texture::CreateArray(const std::vector<std::vector<Image>>& layers)
{
    gl::Use();
    if (layers.empty() || layers[0].empty())
        throw std::invalid_argument("a texture array needs at least one layer and one level");
    const std::vector<Image>& first = layers[0];
    for (const std::vector<Image>& layer : layers) {
        if (layer.size() != first.size())
            throw std::invalid_argument("the layers of a texture array have as many levels each");
        for (size_t level = 0; level < layer.size(); level++) {
            const Image& image = layer[level];
            CheckImage(image);
            if (image.width != std::max(first[0].width >> level, 1) ||
                image.height != std::max(first[0].height >> level, 1) ||
                image.format != first[0].format)
                throw std::invalid_argument(
                    "the layers of a texture array share their sizes and format, "
                    "each level half as large as the last");
        }
    }
    auto* texture = GpuAccess::Make<Texture>();
    TextureStore& store = *texture->store;
    SetSize(store, first[0], static_cast<int>(first.size()), false);
    store.target = GL_TEXTURE_2D_ARRAY;
    store.layers = static_cast<int>(layers.size());
    const PixelFormat format = GlFormat(store.format, false);
    glGenTextures(1, &store.name);
    glBindTexture(store.target, store.name);
    glTexStorage3D(store.target, store.levels, format.inside, store.width, store.height,
                   store.layers);
    std::vector<uint8_t> held;
    for (int layer = 0; layer < store.layers; layer++)
        for (int level = 0; level < store.levels; level++) {
            const Image& image = layers[layer][level];
            glTexSubImage3D(store.target, level, 0, 0, layer, image.width, image.height, 1,
                            format.outside, format.type, UploadBytes(image, held));
            gl::TheCounters().uploaded += image.pixels.size();
        }
    gl::Check("uploading a texture array");
    return texture;
}

Ref<Texture> Texture::White()
{
    static Ref<Texture> white;
    return white ? white : white = OnePixel("White", 255);
}

Ref<Texture> Texture::Grey()
{
    static Ref<Texture> grey;
    return grey ? grey : grey = OnePixel("Grey", 128);
}

void Texture::Replace(const Image& image)
{
    if (store->is_target || store->layers)
        throw std::logic_error("only a plain texture takes another image");
    Upload(*store, image, store->levels > 1, store->srgb);
}

int Texture::Width() const
{
    return store->width;
}

int Texture::Height() const
{
    return store->height;
}

// ── Render textures ──

Ref<RenderTexture> RenderTexture::Create(TargetInfo info)
{
    inner::RequireMainThread("a render texture");
    if (info.width <= 0 || info.height <= 0)
        throw std::invalid_argument("a render texture needs at least one pixel");
    auto* texture = GpuAccess::Make<RenderTexture>();
    texture->wrap_u = texture->wrap_v = Wrap::Clamp;
    TextureStore& store = GpuAccess::Store<Texture>(*texture);
    store.is_target = true;
    store.info = info;
    store.width = info.width;
    store.height = info.height;
    store.format = info.format;
    store.srgb = info.srgb;
    return texture;
}

bool RenderTexture::Supports(Format format)
{
    gl::Use();
    gl::CheckFrame();  // or an older error would count as the answer
    GLint samples = 0; // a format that can be drawn to offers some
    glGetInternalformativ(GL_RENDERBUFFER, GlFormat(format, false).inside, GL_NUM_SAMPLE_COUNTS, 1,
                          &samples);
    return glGetError() == GL_NO_ERROR && samples > 0;
}

TargetInfo RenderTexture::Info() const
{
    return store->info;
}

bool RenderTexture::Lost() const
{
    return !store->drawn;
}

void RenderTexture::Discard()
{
    store->Free();
}

// ── Reading back ──

Image ReadTexture(Ref<Texture> source, Format as)
{
    gl::Use();
    gl::Barrier();
    TextureStore& store = GpuAccess::Store(*source);
    store.MakeReadable();

    GLint before = 0;
    glGetIntegerv(GL_READ_FRAMEBUFFER_BINDING, &before);
    GLuint from = 0;
    glGenFramebuffers(1, &from);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, from);
    if (store.layers)
        glFramebufferTextureLayer(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, store.name, 0, 0);
    else
        glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, store.name,
                               0);

    const size_t count = size_t(store.width) * store.height;
    const bool bytes_inside = GlFormat(store.format, false).type == GL_UNSIGNED_BYTE;
    std::vector<uint8_t> bytes;
    std::vector<float> floats;
    if (bytes_inside) {
        bytes.resize(count * 4);
        glReadPixels(0, 0, store.width, store.height, GL_RGBA, GL_UNSIGNED_BYTE, bytes.data());
    } else {
        floats.resize(count * 4);
        glReadPixels(0, 0, store.width, store.height, GL_RGBA, GL_FLOAT, floats.data());
    }
    glBindFramebuffer(GL_READ_FRAMEBUFFER, before);
    glDeleteFramebuffers(1, &from);
    gl::Check("reading a texture", source->name);

    Image image{store.width, store.height, as, {}};
    if (bytes_inside && as == Format::RGBA32) {
        image.pixels = std::move(bytes);
        return image;
    }
    const int size = PixelBytes(as);
    image.pixels.resize(count * size);
    auto real = [&](size_t i) { return bytes_inside ? bytes[i] / 255.0f : floats[i]; };
    auto byte = [&](size_t i) {
        if (bytes_inside)
            return bytes[i];
        const float value = floats[i] > 0 ? std::min(floats[i], 1.0f) : 0; // no number gives 0
        return uint8_t(value * 255 + 0.5f);
    };
    for (size_t i = 0; i < count; i++) {
        uint8_t* to = image.pixels.data() + i * size;
        const size_t at = i * 4;
        switch (as) {
        case Format::R8:
        case Format::RGB24:
        case Format::RGBA32:
            for (int c = 0; c < size; c++)
                to[c] = byte(at + c);
            break;
        case Format::ARGB32:
            for (int c = 0; c < 4; c++)
                to[c] = byte(at + (c + 3) % 4);
            break;
        case Format::RFloat:
        case Format::RGFloat:
        case Format::ARGBFloat:
            for (int c = 0; c < size / 4; c++) {
                const float value = real(at + c);
                std::memcpy(to + 4 * c, &value, 4);
            }
            break;
        case Format::RGHalf:
        case Format::ARGBHalf:
            for (int c = 0; c < size / 2; c++) {
                const uint16_t value = glm::packHalf1x16(real(at + c));
                std::memcpy(to + 2 * c, &value, 2);
            }
            break;
        }
    }
    return image;
}

} // namespace engine
