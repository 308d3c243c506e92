#pragma once
// All renderers, cameras and lights there are, templates' ones too, in order of their making.

#include "engine/gpu/Camera.h"

namespace engine {

template <class T>
class LiveList {
public:
    void Add(T* thing) { entries.push_back({thing->Id(), thing}); } // ids rise
    void Remove(T* thing)
    {
        auto found =
            std::lower_bound(entries.begin(), entries.end(), thing->Id(),
                             [](const Entry& entry, uint64_t id) { return entry.id < id; });
        if (found != entries.end() && found->thing == thing) {
            found->thing = nullptr; // the places stay: somebody may be walking
            holes++;
        }
    }
    void Compact() // between frames
    {
        if (holes <= entries.size() / 4)
            return;
        std::erase_if(entries, [](const Entry& entry) { return !entry.thing; });
        holes = 0;
    }
    template <class F>
    void ForEachRunning(F&& see) // things may come and go meanwhile
    {
        for (size_t i = 0; i < entries.size(); i++)
            if (T* thing = entries[i].thing; thing && thing->Running())
                see(*thing);
    }

private:
    struct Entry {
        uint64_t id;
        T* thing;
    };
    std::vector<Entry> entries;
    size_t holes = 0;
};

LiveList<Renderer>& AllRenderers();
LiveList<Camera>& AllCameras();
LiveList<Light>& AllLights();

} // namespace engine
