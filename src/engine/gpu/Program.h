#pragma once
// Compiled variants of shader passes: which values they read, and where these go.

#include "engine/gpu/Store.h"

namespace engine {

enum class Supplied { // what the engine itself gives to shaders, see Prelude in Program.cpp
    ViewProjection,
    View,
    Projection,
    CameraPosition,
    ObjectToWorld,
    WorldToObject,
    TargetSize,
    LightCount,
    LightDirections,
    LightColors,
    Probe,
    ReceiveShadows,
    Fog,
    FogColor,
    FirstGroup,
    None
};

struct Program {
    GLuint name = 0;
    struct Value {
        int prop;
        GLint location;
        GLenum type;
        int size;      // of an array
        int unit = -1; // of a texture or buffer texture
        Supplied supplied = Supplied::None;
        int companion = -1; // sampler whose size or mip bias this is
        bool companion_is_size = false;
    };
    struct Block {
        int prop;
        GLuint binding;
        bool storage;
    };
    std::vector<Value> values;
    std::vector<Block> blocks;
    bool writes = false; // has storage blocks
    int outputs = 0;
    ~Program() { gl::Release(gl::Kind::Program, name); }
};

constexpr uint64_t INSTANCED = uint64_t{1} << 63;

// The variant for these keywords (bits as in ShaderStore::keywords). Compiled on first use; one
// that fails is logged once and has no name.
Program& GetProgram(ShaderStore& shader, ShaderPass& pass, uint64_t variant);

} // namespace engine
