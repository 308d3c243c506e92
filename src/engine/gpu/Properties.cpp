/*
 * Gives each property name a lasting number and keeps shader values and keywords in vectors sorted
 * by it. A Prop looks its number up once, and from then on finding or replacing a value is a
 * binary search over integers. The table of names is locked for use from any thread; the
 * Properties themselves have no lock.
 */
#include "engine/gpu/Store.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <unordered_map>

namespace engine {

namespace {

struct Names { // any thread: constants of other files are made before main
    std::mutex lock;
    std::unordered_map<std::string, int> ids;
    std::deque<std::string> names; // keeps references valid while it grows
};

Names& TheNames()
{
    static Names names;
    return names;
}

// Finds the first entry whose id isn't smaller, for values and keywords alike. That may be the end
// or another id, so callers compare before they use it; if it differs, it is the place to insert.
template <class Entries>
auto Lower(Entries& entries, int id)
{
    return std::lower_bound(entries.begin(), entries.end(), id, [](const auto& entry, int wanted) {
        if constexpr (requires { entry.id; })
            return entry.id < wanted;
        else
            return entry.first < wanted;
    });
}

} // namespace

Prop::Prop(const char* name)
{
    Names& all = TheNames();
    std::lock_guard guard(all.lock);
    // The number is the count of names so far, which is also the index of the new name in the
    // deque: the third gets 2.
    auto [entry, added] = all.ids.try_emplace(name, static_cast<int>(all.names.size()));
    if (added)
        all.names.emplace_back(name);
    id = entry->second;
}

const std::string& Prop::Name() const
{
    return GpuAccess::PropName(id);
}

const std::string& GpuAccess::PropName(int id)
{
    Names& all = TheNames();
    std::lock_guard guard(all.lock);
    return all.names.at(id);
}

LinearColor::LinearColor(Color color)
    : set(color), linear(ToLinear(color.r), ToLinear(color.g), ToLinear(color.b), color.a)
{
}

void Properties::Put(Prop name, ShaderValue value)
{
    auto place = Lower(values, name.id);
    if (place != values.end() && place->id == name.id)
        place->value = std::move(value);
    else
        values.insert(place, {name.id, std::move(value)});
}

const ShaderValue* Properties::Find(int id) const
{
    auto place = Lower(values, id);
    return place != values.end() && place->id == id ? &place->value : nullptr;
}

void Properties::SetConstants(Prop block, Ref<GpuBuffer> buffer, int offset, int bytes)
{
    Put(block, BufferRange{buffer, offset, bytes});
}

// A keyword turned off stays as an entry with false, so the block no longer counts as empty.
void Properties::SetKeyword(Prop name, bool on)
{
    auto place = Lower(keywords, name.id);
    if (place != keywords.end() && place->first == name.id)
        place->second = on;
    else
        keywords.insert(place, {name.id, on});
}

bool Properties::Keyword(Prop name) const
{
    auto place = Lower(keywords, name.id);
    return place != keywords.end() && place->first == name.id && place->second;
}

void Properties::Clear()
{
    values.clear();
    keywords.clear();
}

Properties& GlobalProperties()
{
    static Properties properties;
    return properties;
}

} // namespace engine
