#pragma once
// The graphics library, for the sources of this folder: its one context, what is freed later, and
// errors with the name of what was being done.

#include <GLES3/gl32.h>

#include <cstdint>
#include <new>
#include <string>
#include <vector>

#include "engine/gpu/Camera.h"

namespace engine::gl {

void Use(); // before any call of the library: makes the context when there is none; main thread
bool IsUsed();
// Ends the context with which nothing has been made yet, as if it had never been there: a window
// that opens later brings its own.
void GiveBack();
enum class Kind { Buffer, Texture, Renderbuffer, Framebuffer, VertexArray, Program };
void Release(Kind kind, GLuint name); // any thread; freed at the next Use

// Its log line begins with its name, by which error reports know it.
class OutOfGpuMemory : public std::bad_alloc {
public:
    explicit OutOfGpuMemory(std::string text) : text(std::move(text)) {}
    const char* what() const noexcept override { return text.c_str(); }

private:
    std::string text;
};
// After calls of the library: throws OutOfGpuMemory, and logs every other error.
void Check(const char* what, const std::string& name = {}, const std::string& part = {});
// The same for what each frame does, which takes no new memory and goes on: logs that, too. Some
// drivers can't work beside the program when it asks each time, so a release asks once a frame
// alone.
void CheckDraw(const char* what, const std::string& name = {}, const std::string& part = {});
void CheckFrame();

// Depth runs from 1 at the near plane to 0 far away, in floats: these are dense near 0, where the
// perspective leaves little room, so that things stay apart at any distance. A device that can't do
// so has it the usual way round.
bool ReversedDepth();
inline float FarDepth()
{
    return ReversedDepth() ? 0 : 1;
}

// Shaders may have written to storage blocks: call before the next reader.
void MarkWritten();
void Barrier();

struct Counters {
    int draws = 0;
    int64_t triangles = 0, uploaded = 0, read_back = 0;
    std::vector<int> instances;
    bool in_frame = false; // only the frame's own draws go into `instances`
};
Counters& TheCounters();

} // namespace engine::gl
