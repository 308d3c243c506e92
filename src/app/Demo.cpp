#include "app/Demo.h"

#include <chrono>
#include <csignal>
#include <stdexcept>

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

#include "app/Snapshot.h"
#include "core/Offered.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/platform/Files.h"
#include "engine/xr/Xr.h"
#include "link/NetworkConn.h"
#include "link/SplashScreen.h"
#include "model/INavigationSide.h"
#include "model/Model.h"

using namespace engine;

namespace {

constexpr double LONGEST_LOAD = 120; // seconds of real time

bool ModelIsThere()
{
    for (auto& link : FindAll<NetworkConn>(true))
        for (auto& splash : FindAll<SplashScreen>(true))
            return link->model_is_updating == false &&
                   splash->Level() <= SplashScreen::ShowLevel::Ready;
    return false;
}

bool ModelHasItsPlace()
{
    auto navigation = Offered<INavigationSide>();
    return navigation &&
           navigation->TeleportsSinceLastClear() != INavigationSide::Teleports::NotYet;
}

SnapshotFrom WholeModelInView(float field_of_view)
{
    Bounds bounds = FindAll<Model>().at(0)->GetWorldBoundsIncludingY0();
    SnapshotFrom from;
    Vector3 ahead = Normalized({-0.5f, -0.45f, 0.75f});
    from.field_of_view = field_of_view;
    from.place.rotation = Look(ahead);
    const float distance = 0.95f / std::tan(glm::radians(field_of_view) / 2);
    from.place.position = bounds.center - ahead * (glm::length(bounds.extents) * distance);
    return from;
}

// A new model stands in the middle of the room, where most people do as well.
void PutBefore(const Transform& head)
{
    constexpr float FREE = 0.35f; // metres between the person and the model's edge
    Model& model = *FindAll<Model>().at(0);
    const Bounds bounds = model.GetWorldBoundsIncludingY0();
    const Vector3 ahead = Normalized(head.Forward() * Vector3(1, 0, 1));
    const float half = glm::dot(glm::abs(ahead), bounds.extents);
    const Vector3 way = head.Position() + ahead * (half + FREE) - bounds.center;
    model.transform->SetPosition(model.transform->Position() + way * Vector3(1, 0, 1));
    model.MovedOrScaled(false, true);
}

} // namespace

DemoDesktop::DemoDesktop(int port)
{
    Path program =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("quorvane-peer");
    std::string name = program.string(), number = std::to_string(port);
    char* arguments[] = {name.data(),
                         const_cast<char*>("--port"),
                         number.data(),
                         const_cast<char*>("--model"),
                         const_cast<char*>("town"),
                         nullptr};
    posix_spawn_file_actions_t files; // it prints what it receives, which nobody wants to read here
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_addopen(&files, 1, "/dev/null", O_WRONLY, 0);
    int error = posix_spawn(&process, name.c_str(), &files, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&files);
    if (error != 0)
        throw std::runtime_error("the demo needs " + name + ": " + std::strerror(error));
}
DemoDesktop::~DemoDesktop()
{
    kill(process, SIGTERM);
    waitpid(process, nullptr, 0);
}

void LookAtDemo()
{
    static Event<>::Token waiting = 0;
    waiting = Frame::before_render.Add([] {
        auto camera = Camera::Main();
        if (!camera || !ModelIsThere())
            return;
        if (TheDevice().Present()) {
            if (!TheDevice().Head().tracked || !ModelHasItsPlace())
                return;
            PutBefore(*camera->transform);
        } else {
            const auto place = WholeModelInView(camera->field_of_view).place;
            camera->transform->SetPosition(place.position);
            camera->transform->SetRotation(place.rotation);
        }
        Frame::before_render.Remove(waiting);
    });
}

bool SaveDemoPicture(const char* file)
{
    auto start = std::chrono::steady_clock::now();
    inner::SettleFrames(10);
    for (int frames_after = 0; frames_after < 30; frames_after += ModelIsThere()) {
        if (std::chrono::steady_clock::now() - start > std::chrono::duration<double>(LONGEST_LOAD))
            throw std::runtime_error("the demo's model hasn't arrived");
        Frame::Step(1 / 72.0);
        if (!Frame::Running())
            return false;
        Clock::Sleep(0.002); // the desktop needs time of its own
    }
    SaveFile(file, EncodePng(DrawSnapshot(1280, 800, WholeModelInView(40))));
    return true;
}
