#pragma once
// The material of one side of a face, as the renderer sees it. The material table makes these,
// placed groups carry them, the renderer packs them into its tables. They are shared: two faces
// have the same material when they hold the same object.
//
// Flags never change after construction, so any thread may read them. Colours, textures and sizes
// belong to the main thread.

#include <memory>

#include "engine/gpu/Texture.h"

class HSTexture {
public:
    HSTexture(engine::Ref<engine::Texture> texture, engine::Vector2 texsize,
              bool any_transparent_pixels, engine::Ref<engine::Texture> pbr_texture = {})
        : any_transparent_pixels(any_transparent_pixels), has_pbr_texture(pbr_texture.Id() != 0),
          texture(texture), texsize(texsize), pbr_texture(pbr_texture)
    {
    }
    HSTexture(const HSTexture&) = delete;
    HSTexture& operator=(const HSTexture&) = delete;

    const bool any_transparent_pixels; // some pixel is not fully opaque
    const bool has_pbr_texture;        // takes a second texture slot

    engine::Ref<engine::Texture> texture;     // may be none
    engine::Vector2 texsize;                  // repeats per texture coordinate
    engine::Ref<engine::Texture> pbr_texture; // normal, roughness, metalness

    engine::Ref<engine::Texture> TextureOrGray() const
    {
        return texture ? texture : engine::Texture::Grey();
    }

    // Takes over the pictures of `other` when the renderer can do so without new slots or another
    // transparency; else changes nothing.
    bool TryUpdateWith(const HSTexture& other)
    {
        if (any_transparent_pixels != other.any_transparent_pixels ||
            has_pbr_texture != other.has_pbr_texture)
            return false;
        texture = other.texture;
        texsize = other.texsize;
        pbr_texture = other.pbr_texture;
        return true;
    }
};

class HSMaterial {
public:
    enum EFlags : uint8_t {
        UseTexcoordQ = 1,
        Transparent = 2,
        HasTexture = 4,
        Cutout = 8,
        PseudoOpacity = 16,
        Passthrough = 32,
    };

    explicit HSMaterial(engine::Color color, unsigned flags = 0,
                        std::shared_ptr<HSTexture> texture = {})
        : HSMaterial(color, flags, std::move(texture), DefaultUniformRoughMetal(color.a))
    {
    }
    HSMaterial(engine::Color color, unsigned flags, std::shared_ptr<HSTexture> texture,
               engine::Vector2 uniform_rough_metal)
        : flags(uint8_t(flags | AutomaticFlags(color, texture.get()))), texture(std::move(texture)),
          color(color), uniform_rough_metal(uniform_rough_metal)
    {
    }
    HSMaterial(const HSMaterial&) = delete;
    HSMaterial& operator=(const HSMaterial&) = delete;

    const uint8_t flags; // EFlags
    const std::shared_ptr<HSTexture> texture;
    engine::Color color;
    engine::Vector2 uniform_rough_metal; // roughness, metalness
    bool for_image = false;              // of an image entity

    bool IsTransparent() const { return flags & Transparent; }
    bool UsesTexcoordQ() const { return flags & UseTexcoordQ; }
    // 'O' opaque, 'C' cutout (clear and solid texels), 'T' transparent
    char TransparencyKind() const
    {
        return !(flags & Transparent) ? 'O' : flags & Cutout ? 'C' : 'T';
    }

    // Takes over the values of `other` when no face has to be packed anew for it; else changes
    // nothing.
    bool TryUpdateWith(const HSMaterial& other)
    {
        if (flags != other.flags || texture != other.texture)
            return false;
        color = other.color;
        uniform_rough_metal = other.uniform_rough_metal;
        return true;
    }

    static engine::Vector2 DefaultUniformRoughMetal(float alpha)
    {
        return {alpha < 0.99f ? 0.5f : 1.0f, 0.0f};
    }
    static unsigned AutomaticFlags(engine::Color color, const HSTexture* texture)
    {
        unsigned flags = texture ? HasTexture : 0;
        if (color.a < 0.99f)
            flags |= Transparent;
        else if (texture && texture->any_transparent_pixels)
            flags |= Transparent | Cutout;
        return flags;
    }
};
