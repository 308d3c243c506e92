/*
 * Gives GPU objects their storage on a second thread, whose context shares objects with the main
 * one, so that the main thread can go on meanwhile. LookForMemory starts the thread at its first
 * call and queues a job; Serve runs the jobs in order, and a future brings the end or the
 * exception back. Without a second context the caller's thread does the job itself.
 */
#include "engine/gpu/MemoryThread.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>

#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "engine/frame/Steps.h"
#include "engine/gpu/Gl.h"

namespace engine::gl {

namespace {

class MemoryThread {
public:
    MemoryThread() : display(eglGetCurrentDisplay())
    {
        const EGLint wanted[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_CONTEXT_MINOR_VERSION, 2,
                                 EGL_NONE};
        context = eglCreateContext(display, EGL_NO_CONFIG_KHR, eglGetCurrentContext(), wanted);
        if (context != EGL_NO_CONTEXT) {
            std::promise<bool> started;
            thread = StartThread("gpu memory", [&] { Serve(started); });
            // Waits until the thread has answered, since `started` lives on this stack and Serve
            // holds a reference to it.
            works = started.get_future().get();
        }
        if (!works)
            Log::Info("GPU memory is found between frames: there is no second context");
    }
    ~MemoryThread()
    {
        {
            std::lock_guard hold(lock);
            over = true;
        }
        change.notify_all();
        if (thread.joinable())
            thread.join();
        // After the join, when the thread has let go of the context.
        if (context != EGL_NO_CONTEXT)
            eglDestroyContext(display, context);
    }

    std::future<void> Add(std::packaged_task<void()> job)
    {
        std::future<void> result = job.get_future();
        if (!works) {
            // The task keeps what it throws in its future, so callers see failures the same way in
            // both cases.
            job();
            return result;
        }
        {
            std::lock_guard hold(lock);
            jobs.push_back(std::move(job));
        }
        change.notify_all();
        return result;
    }

private:
    void Serve(std::promise<bool>& started)
    {
        Busy busy;
        eglBindAPI(EGL_OPENGL_ES_API);
        const bool current = eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context);
        started.set_value(current); // which ends with that
        while (current) {
            constexpr double FOREVER = 1e9;
            std::unique_lock hold(lock);
            Clock::Wait(change, hold, FOREVER, [&] { return over || !jobs.empty(); });
            // Jobs that are left when `over` is set still run first, so that their futures get a
            // result.
            if (jobs.empty())
                break;
            std::packaged_task<void()> job = std::move(jobs.front());
            jobs.pop_front();
            // Without the lock, or Add would make the main thread wait for the whole job.
            hold.unlock();
            job();
        }
        eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    }

    const EGLDisplay display;
    EGLContext context = EGL_NO_CONTEXT;
    bool works = false;
    std::mutex lock;
    std::condition_variable_any change;
    std::deque<std::packaged_task<void()>> jobs; // under the lock
    bool over = false;                           // likewise
    std::thread thread;
};
std::unique_ptr<MemoryThread>& TheThread()
{
    static auto* thread = new std::unique_ptr<MemoryThread>; // it ends with the contexts
    return *thread;
}

const bool ENDS = AddHook(Hook::Shutdown, [] { TheThread().reset(); }, -1);

} // namespace

std::future<void> LookForMemory(std::function<void()> give_storage)
{
    Use();
    if (!TheThread())
        TheThread() = std::make_unique<MemoryThread>();
    return TheThread()->Add(std::packaged_task<void()>([give_storage = std::move(give_storage)] {
        give_storage();
        glFinish(); // the other context finds all of it
        // What this throws lands in the future, not in the thread.
        Check("looking for memory");
    }));
}

} // namespace engine::gl
