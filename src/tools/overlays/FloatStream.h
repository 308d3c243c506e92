/*
 * Writes overlay values to the end of a vector and reads them back from a span. Neither class owns
 * the floats: the caller's storage must outlive both, and must not be reallocated while a reader
 * is at work. No types are stored, so reads must follow the order of the writes.
 */
#pragma once
// Overlays as one list of 32-bit floats, as recordings hold them. Main thread.

#include <span>
#include <vector>

#include "tools/overlays/ISerialization.h"

class Serialization : public ISerialization { // appends
public:
    explicit Serialization(std::vector<float>& pos_update) : pos_update(pos_update) {}
    void Add(float x) override { pos_update.push_back(x); }
    void Add(engine::Vector3 v) override;
    void Add(engine::Quaternion q) override;
    void Add(engine::Color col) override { Add(float(Col2Int(col))); }
    void AddPlainOrSilhouetteMat(engine::Ref<engine::Material> mat) override;
    void AddUShort(uint16_t x) override { Add(float(x)); }
    void AddSByte(int8_t x) override { Add(float(x)); }

    static int Col2Int(engine::Color col); // 0xRRGGBB; -1: fully transparent

private:
    std::vector<float>& pos_update;
};

class Deserialization : public IDeserialization {
public:
    explicit Deserialization(std::span<const float> pos_update) : pos_update(pos_update) {}
    // True for even one float left, which need not be a whole record.
    bool HasMoreData() const { return position < pos_update.size(); }
    float NextFloat() override;
    int NextInt() override;
    uint16_t NextUShort() override { return uint16_t(NextInt()); }
    int8_t NextSByte() override { return int8_t(NextInt()); }
    engine::Vector3 NextVector3() override;
    engine::Quaternion NextQuaternion() override;
    engine::Color NextColor() override { return Int2Col(NextInt()); }
    engine::Ref<engine::Material> NextPlainOrSilhouetteMat() override;
    int CheckVectors(int count) const override;

    static engine::Color Int2Col(int raw);

private:
    std::span<const float> pos_update;
    // The next float to read. It advances only after the check for the end, so it never passes the
    // size and CheckVectors can subtract it.
    size_t position = 0;
};
