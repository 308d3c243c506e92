#pragma once
// Video files played into a texture.

#include "engine/frame/Event.h"
#include "engine/gpu/Texture.h"

namespace engine {

class VideoPlayer : public Component {
public:
    std::string file;
    bool loop = true;
    void Play();
    void Stop();
    Ref<Texture> Picture() const;
    Event<> on_prepared; // any thread: the first picture is there
};

} // namespace engine
