#include "link/MessageBoxes.h"

#include <algorithm>

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "link/NetworkConn.h"

using namespace engine;

bool MessageBoxes::OneIsOpen()
{
    auto user = Offered<IUserSide>();
    return user && user->IsMessageBoxVisible();
}

void MessageBoxes::Open(const MessageBoxRequest& box)
{
    if (auto user = Offered<IUserSide>())
        user->OpenMessageBox(box);
    else
        Log::Warning("No dialog can show \"" + box.title + "\": " + box.text);
}

static std::string Words(const MessageBoxRequest& box)
{
    return box.title + "\n" + box.text;
}

// Every minute a full disk says the same. A question isn't dropped: somebody waits for the answer.
bool MessageBoxes::IsStillToBeRead(const MessageBoxRequest& box) const
{
    if (box.click_ok || box.click_yes_no)
        return false;
    const std::string words = Words(box);
    return (OneIsOpen() && open_words == words) ||
           (pending && std::ranges::any_of(
                           *pending, [&](const auto& other) { return Words(other) == words; }));
}

void MessageBoxes::Add(Ref<NetworkConn> hub, MessageBoxRequest box)
{
    if (IsStillToBeRead(box))
        return;
    const bool running = pending.has_value();
    if (!running)
        pending.emplace();
    pending->push_back(std::move(box));
    if (!running)
        StartTask(hub, ShowAll(hub)); // ends with the hub, which this belongs to
}

Task MessageBoxes::ShowAll(Ref<NetworkConn> hub)
{
    co_await NextFrame();
    while (!pending->empty()) {
        if (!OneIsOpen() && hub->model_is_updating != true) {
            const MessageBoxRequest box = std::move(pending->front());
            pending->pop_front();
            open_words = Words(box);
            Guarded([&box] { Open(box); }); // one that fails must not keep the others away
            SceneLoader::OneShotEvent([hub] {
                if (hub)
                    hub->CmdCancelWait(0);
            });
        }
        co_await NextFrame();
    }
    pending.reset();
}
