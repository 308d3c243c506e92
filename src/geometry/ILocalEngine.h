#pragma once
// The headset's own engine, as the model sees it. It offers this (core/Offered.h). Main thread.

#include <memory>

class Geometry;
class ICGeometry;

class ILocalEngine {
public:
    virtual ~ILocalEngine() = default;
    // What it keeps beside a model that it shall edit.
    virtual std::shared_ptr<ICGeometry> NewState(const std::shared_ptr<Geometry>& geometry) = 0;
};
