#include "engine/gpu/Window.h"

#include <SDL.h>

#include "engine/frame/Frame.h"
#include "engine/frame/Steps.h"
#include "engine/gpu/Painter.h"

namespace engine {

namespace {

struct State {
    SDL_Window* window = nullptr;
    SDL_GLContext context = nullptr;
    double refresh_time = 1e9; // of the display, if the window waits for it
    std::vector<WindowInput> now, next;
};
State& TheWindow()
{
    static State state;
    return state;
}

std::string KeyName(SDL_Keycode key)
{
    std::string name = SDL_GetKeyName(key);
    for (char& letter : name)
        if (letter >= 'A' && letter <= 'Z')
            letter += 'a' - 'A';
    return name;
}

int Button(uint8_t button)
{
    return button == SDL_BUTTON_LEFT ? 0 : button == SDL_BUTTON_RIGHT ? 1 : 2;
}

void Hear(const SDL_Event& event)
{
    auto add = [](WindowInput input) { TheWindow().next.push_back(std::move(input)); };
    using Input = WindowInput;
    switch (event.type) {
    case SDL_QUIT:
        Frame::Quit();
        break;
    case SDL_KEYDOWN:
    case SDL_KEYUP:
        add({.kind = event.type == SDL_KEYDOWN ? Input::KeyDown : Input::KeyUp,
             .key = KeyName(event.key.keysym.sym)});
        break;
    case SDL_TEXTINPUT:
        add({.kind = Input::Typed, .text = event.text.text});
        break;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP:
        add({.kind = event.type == SDL_MOUSEBUTTONDOWN ? Input::MouseDown : Input::MouseUp,
             .button = Button(event.button.button),
             .pixel = {event.button.x, event.button.y}});
        break;
    case SDL_MOUSEMOTION:
        if (event.motion.state) {
            const uint32_t held = event.motion.state;
            const int button = held & SDL_BUTTON_LMASK ? 0 : held & SDL_BUTTON_RMASK ? 1 : 2;
            add({.kind = Input::MouseDrag,
                 .button = button,
                 .pixel = {event.motion.x, event.motion.y},
                 .delta = {event.motion.xrel, event.motion.yrel}});
        } else {
            add({.kind = Input::MouseMove, .pixel = {event.motion.x, event.motion.y}});
        }
        break;
    case SDL_MOUSEWHEEL: {
        int x = 0, y = 0;
        SDL_GetMouseState(&x, &y);
        constexpr float LINES = 3; // of one notch
        add({.kind = Input::Wheel,
             .pixel = {x, y},
             .delta = {event.wheel.preciseX * LINES, -event.wheel.preciseY * LINES}});
        break;
    }
    case SDL_WINDOWEVENT:
        if (event.window.event == SDL_WINDOWEVENT_SIZE_CHANGED)
            Display::SetSize(event.window.data1, event.window.data2);
        else if (event.window.event == SDL_WINDOWEVENT_FOCUS_GAINED)
            Frame::on_focus(true);
        else if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST)
            Frame::on_focus(false);
        break;
    default:
        break;
    }
}

void Close()
{
    State& state = TheWindow();
    if (!state.window)
        return;
    SDL_GL_DeleteContext(state.context);
    SDL_DestroyWindow(state.window);
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
    state = {};
}

const bool HEARS = AddHook(
    Hook::Begin,
    [] {
        State& state = TheWindow();
        SDL_Event event;
        while (state.window && SDL_PollEvent(&event))
            Guarded([&] { Hear(event); });
        state.now = std::exchange(state.next, {});
    },
    -1);

const bool SHOWS = AddHook(
    Hook::Cameras,
    [] {
        State& state = TheWindow();
        if (!state.window)
            return;
        int width = 0, height = 0;
        SDL_GL_GetDrawableSize(state.window, &width, &height);
        Painter(nullptr).Present(Display::Target(), width, height);
        SDL_GL_SwapWindow(state.window);
        // A hidden window doesn't always wait, whatever it was told: the frame is too short then.
        if (Clock::Now() - Clock::FrameTime() > state.refresh_time / 2)
            DisplayWaited();
    },
    10);

const bool CLOSES = AddHook(Hook::Shutdown, Close);

} // namespace

bool Window::Open(const std::string& title, int width, int height)
{
    inner::RequireMainThread("the window");
    State& state = TheWindow();
    if (!std::getenv("DISPLAY") && !std::getenv("WAYLAND_DISPLAY") &&
        !std::getenv("SDL_VIDEODRIVER"))
        return false;
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, "1"); // as everywhere else
    if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0)
        return false;
    const std::string driver = SDL_GetCurrentVideoDriver();
    if (!std::getenv("SDL_VIDEODRIVER") && (driver == "offscreen" || driver == "dummy")) {
        SDL_QuitSubSystem(SDL_INIT_VIDEO); // what SDL takes when there is nothing to look at
        return false;
    }
    for (auto [what, value] :
         {std::pair(SDL_GL_CONTEXT_PROFILE_MASK, int(SDL_GL_CONTEXT_PROFILE_ES)),
          {SDL_GL_CONTEXT_MAJOR_VERSION, 3},
          {SDL_GL_CONTEXT_MINOR_VERSION, 2},
          {SDL_GL_DEPTH_SIZE, 0}})
        SDL_GL_SetAttribute(what, value);
    state.window = SDL_CreateWindow(title.c_str(), SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED,
                                    width, height, SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE);
    if (state.window)
        state.context = SDL_GL_CreateContext(state.window);
    if (!state.context) {
        Log::Warning(std::string("no window: ") + SDL_GetError());
        if (state.window)
            SDL_DestroyWindow(std::exchange(state.window, nullptr));
        SDL_QuitSubSystem(SDL_INIT_VIDEO);
        return false;
    }
    SDL_DisplayMode mode;
    if (SDL_GL_SetSwapInterval(1) == 0 && SDL_GetWindowDisplayMode(state.window, &mode) == 0)
        state.refresh_time = 1.0 / (mode.refresh_rate > 0 ? mode.refresh_rate : 60);
    Display::SetSize(width, height);
    return true;
}

bool Window::IsOpen()
{
    return TheWindow().window != nullptr;
}

std::span<const WindowInput> Window::Inputs()
{
    return TheWindow().now;
}

void Window::Feed(WindowInput input)
{
    if (!input.key.empty() && SDL_GetKeyFromName(input.key.c_str()) == SDLK_UNKNOWN)
        throw std::invalid_argument("no key is called \"" + input.key + "\"");
    TheWindow().next.push_back(std::move(input));
}

} // namespace engine
