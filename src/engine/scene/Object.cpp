#include "engine/scene/Object.h"

#include <deque>
#include <thread>
#include <vector>

#include "engine/scene/Life.h"

namespace engine {

namespace {

// Only the main thread takes and gives back slots; other threads read the numbers in them.
struct Slots {
    std::deque<inner::Slot> all;
    std::vector<inner::Slot*> free;
    uint64_t last_id = 0;
};
Slots& TheSlots()
{
    static auto* slots = new Slots; // never freed: references may outlive everything
    return *slots;
}
std::thread::id MainThread()
{
    static const std::thread::id main = std::this_thread::get_id();
    return main;
}
[[maybe_unused]] const std::thread::id MAIN_THREAD =
    MainThread(); // asked first by whoever starts the program

} // namespace

DeadReference::DeadReference(uint64_t id)
    : std::runtime_error(id ? "object " + std::to_string(id) + " is used after its end"
                            : "no object is there to be used")
{
}
WrongThread::WrongThread(const std::string& what)
    : std::logic_error(what + " belongs to the main thread")
{
}

Object::Object()
{
    inner::RequireMainThread("creating an object");
    auto& slots = TheSlots();
    if (slots.free.empty()) {
        slot = &slots.all.emplace_back();
    } else {
        slot = slots.free.back();
        slots.free.pop_back();
    }
    id = ++slots.last_id;
    slot->object = this;
    slot->id = id;
}
Object::~Object()
{
    slot->id = 0;
    slot->object = nullptr;
    TheSlots().free.push_back(slot);
}

namespace inner {

bool OnMainThread()
{
    return std::this_thread::get_id() == MainThread();
}
void RequireMainThread(const char* what)
{
    if (!OnMainThread())
        throw WrongThread(what);
}
void ForEachLive(const std::function<void(Object&)>& see)
{
    RequireMainThread("the list of objects");
    auto& slots = TheSlots().all;
    for (size_t i = 0; i < slots.size(); i++) // see may create objects
        if (slots[i].id)
            see(*slots[i].object);
}

} // namespace inner
} // namespace engine
