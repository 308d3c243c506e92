#pragma once
// The graphics device as error reports describe it, beside its name (Gpu() in Camera.h).

namespace engine {

struct GpuDevice {
    const char* api = "OpenGL ES";
    int id = 0, vendor_id = 0; // 0: the platform doesn't tell
    int memory = 0;            // MB; likewise
};
const GpuDevice& DescribeGpu(); // main thread

} // namespace engine
