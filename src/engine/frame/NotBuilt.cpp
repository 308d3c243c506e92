// What of this folder isn't written yet.
#include "engine/NotBuilt.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Steps.h"
#include "engine/frame/Task.h"

#define NB(name)                                                                                   \
    {                                                                                              \
        throw NotBuilt(name);                                                                      \
    }
namespace engine {
void Frame::Step(double) NB("Frame::Step") void Frame::Run() NB("Frame::Run") void Frame::Quit()
    NB("Frame::Quit") bool Frame::Running() NB("Frame::Running") int Frame::Number()
        NB("Frame::Number") float Frame::Delta() NB("Frame::Delta") Event<> Frame::before_render,
    Frame::on_quit;
Event<bool> Frame::on_pause, Frame::on_focus;
void Task::promise_type::Final::await_suspend(std::coroutine_handle<promise_type>) noexcept {}
void Task::await_suspend(std::coroutine_handle<>) NB("Task") bool TaskHandle::Running() const
    NB("TaskHandle::Running") TaskHandle StartTask(Ref<Component>, Task)
        NB("StartTask") void StopTask(TaskHandle)
            NB("StopTask") Awaitable::Awaitable(At at, std::function<bool()> done, double at_most,
                                                bool ask)
    : at(at), done(done), until(at_most), ask_at_once(ask)
{
}
bool Awaitable::await_ready() NB("Awaitable") void Awaitable::await_suspend(std::coroutine_handle<>)
    NB("Awaitable") Awaitable NextFrame() NB("NextFrame") Awaitable Seconds(double)
        NB("Seconds") Awaitable Until(std::function<bool()>, double) NB("Until") Awaitable
    NextFixedStep() NB("NextFixedStep") Awaitable EndOfFrame()
        NB("EndOfFrame") bool AddHook(Hook, std::function<void()>, int)
{
    return true;
}
void RunHooks(Hook)
    NB("RunHooks") void CallEach(SceneObject&, inner::Call, const std::function<void(Component&)>&)
        NB("CallEach") void CallAll(inner::Call, const std::function<void(Component&)>&)
            NB("CallAll")
} // namespace engine
