#pragma once
// How overlays travel to other users and into recordings: each class writes its visible state as a
// sequence of values and reads it back in the same order. Records have no lengths. Main thread.

#include "engine/gpu/Shader.h"

class ISerialization {
public:
    virtual ~ISerialization() = default;
    virtual void Add(float x) = 0; // also whole numbers below 2^24
    virtual void Add(engine::Vector3 v) = 0;
    virtual void Add(engine::Quaternion q) = 0;
    virtual void Add(engine::Color col) = 0;
    virtual void AddPlainOrSilhouetteMat(engine::Ref<engine::Material> mat) = 0;
    virtual void AddUShort(uint16_t x) = 0;
    virtual void AddSByte(int8_t x) = 0;
};

// What comes from outside: anything may be wrong with it. Reading past the end throws BadRecord,
// and so does a number that isn't finite. An overlay reads its whole record before it changes.
class IDeserialization {
public:
    virtual ~IDeserialization() = default;
    virtual float NextFloat() = 0;
    virtual int NextInt() = 0;
    virtual uint16_t NextUShort() = 0;
    virtual int8_t NextSByte() = 0;
    virtual engine::Vector3 NextVector3() = 0;
    virtual engine::Quaternion NextQuaternion() = 0;
    virtual engine::Color NextColor() = 0;
    virtual engine::Ref<engine::Material> NextPlainOrSilhouetteMat() = 0;
    // The count itself, if at least that many vectors can still follow: ask before taking memory.
    virtual int CheckVectors(int count) const = 0;
};
