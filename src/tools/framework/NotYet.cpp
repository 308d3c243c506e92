/*
 * Both functions only log: StartCustomizing warns once through its static flag,
 * SetTextOnController writes its text on each call and ignores the duration.
 */
#include "tools/framework/NotYet.h"

#include <mutex>

#include "engine/frame/Log.h"

static void Say(std::once_flag& said, const char* what)
{
    std::call_once(said, [&] { engine::Log::Warning(std::string("Not built yet: ") + what); });
}

void StartCustomizing()
{
    static std::once_flag said;
    Say(said, "colours of the controllers");
}
void SetTextOnController(const std::string& text, float)
{
    engine::Log::Info("Text at the controllers: " + text);
}
