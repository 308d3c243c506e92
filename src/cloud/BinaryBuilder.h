#pragma once
// Small packets of little-endian values, written into memory that is used again for the next one. A
// rotation takes four bytes: three angles in steps of 360/1024 degrees.

#include <cstdint>
#include <span>
#include <vector>

#include "engine/platform/ByteReader.h"
#include "engine/scene/Value.h"
#include "wire/RawBytes.h"

class BinaryBuilder {
public:
    void Clear() { buffer.clear(); } // the memory stays
    size_t Position() const { return buffer.size(); }
    void AddByte(uint8_t b) { buffer.push_back(b); }
    void AddPadding(size_t size) { buffer.resize(buffer.size() + size); }
    void AddUShort(uint16_t x) { Append(x); }
    void AddInt(int32_t i) { Append(i); }
    void AddUInt(uint32_t i) { Append(i); }
    void AddFloat(float f) { Append(f); }
    void AddVector2(engine::Vector2 v) { Append(v); }
    void AddVector3(engine::Vector3 v) { Append(v); }
    void AddLowPrecisionQuaternion(engine::Quaternion q);
    void OverwriteInt(size_t position, int32_t i); // std::out_of_range where nothing is written yet
    // A copy of all that was written: nobody changes it any more.
    RawBytes GetBuffer() const { return RawBytes(buffer); }

private:
    template <class T>
    void Append(const T& value)
    {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
        buffer.insert(buffer.end(), bytes, bytes + sizeof(T));
    }
    std::vector<uint8_t> buffer;
};

class BinaryUnbuilder { // reading past the end throws BadRecord
public:
    explicit BinaryUnbuilder(std::span<const uint8_t> buffer) : buffer(buffer) {}
    size_t Position() const { return position; }
    void SetPosition(size_t to) { position = to; }
    size_t Left() const { return buffer.size() - position; }
    bool HasMoreData() const { return position < buffer.size(); }
    uint8_t NextByte() { return Read<uint8_t>(); }
    int16_t NextShort() { return Read<int16_t>(); }
    uint16_t NextUShort() { return Read<uint16_t>(); }
    int32_t NextInt() { return Read<int32_t>(); }
    uint32_t NextUInt() { return Read<uint32_t>(); }
    float NextFloat() { return Read<float>(); }
    engine::Vector2 NextVector2()
    {
        const float x = NextFloat(), y = NextFloat();
        return {x, y};
    }
    engine::Vector3 NextVector3()
    {
        const float x = NextFloat(), y = NextFloat(), z = NextFloat();
        return {x, y, z};
    }
    engine::Quaternion NextLowPrecisionQuaternion();

private:
    template <class T>
    T Read()
    {
        engine::ByteReader in(buffer.subspan(std::min(position, buffer.size())));
        const T value = in.Read<T>();
        position += sizeof(T);
        return value;
    }
    std::span<const uint8_t> buffer;
    size_t position = 0;
};
