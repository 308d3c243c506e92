#include "cloud/CollabSession.h"

#include <algorithm>

#include "cloud/MultiPlayerNetworking.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "core/Trimmed.h"
#include "link/NetworkConn.h"
#include "link/SplashScreen.h"

namespace {

RunState<std::shared_ptr<MultiPlayerNetworking>> current;

} // namespace

std::optional<std::string> CollabSession::ValidCode(std::string_view code)
{
    constexpr size_t DIGITS = 9, LONGEST = 99;
    if (code.size() < DIGITS || code.size() > LONGEST)
        return std::nullopt;
    std::string digits = Trimmed(code);
    std::erase(digits, ' ');
    if (digits.size() != DIGITS ||
        !std::ranges::all_of(digits, [](char c) { return c >= '0' && c <= '9'; }))
        return std::nullopt;
    return digits.substr(0, 3) + " " + digits.substr(3, 3) + " " + digits.substr(6);
}

void CollabSession::Start(const std::string& code, Listener listener, const Entrance& entrance)
{
    Stop();
    SceneLoader::Get<NetworkConn>()->ShutdownConn();
    *current = MultiPlayerNetworking::Create(code, std::move(listener), entrance);
}

void CollabSession::Stop()
{
    if (auto session = std::exchange(*current, nullptr))
        session->Shutdown();
}

void CollabSession::SayThatItHasEnded(const std::string& why)
{
    NetworkConn::ShowMessageBox({.title = "The session has ended",
                                 .text = why + "\n\nTo join again, choose \"Main Menu\" in the "
                                               "toolbox, then \"Collaborate\".",
                                 .force_non_modal = true});
}

std::shared_ptr<MultiPlayerNetworking> CollabSession::Current()
{
    return *current;
}

void CollabSession::Reload(const std::string& code, Entrance entrance)
{
    // A round later what ends now has ended. Who has left or joined another one meanwhile stays.
    entrance.reloading = true;
    SceneLoader::OneShotEvent([code, entrance] {
        SceneLoader::OneShotEvent([code, entrance, ended = *current] {
            if (ended && *current == ended)
                Start(code, {.on_error = SayThatItHasEnded}, entrance);
        });
    });
}

void CollabSession::ModelBegins()
{
    if (*current && (*current)->IsComingBack())
        Stop();
}

void CollabSession::CodeFromDesktop(const std::string& code)
{
    SceneLoader::OneShotEvent([code] {
        if (!Offered<ICodePanel>())
            SceneLoader::Get<SplashScreen>()->ShowCollabScreenNote(true); // has one
        Offered<ICodePanel>()->JoinWithCode(code);
    });
}
