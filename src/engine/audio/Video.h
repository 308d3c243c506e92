#pragma once
// Video files played into a texture, without their sound.

#include "engine/frame/Event.h"
#include "engine/gpu/Texture.h"

namespace engine {

class VideoPlayer : public Component {
public:
    VideoPlayer();
    ~VideoPlayer() override;
    std::string file;
    bool loop = true;
    void Play();                  // from the start
    void Stop();                  // the picture stays
    Ref<Texture> Picture() const; // the one that belongs to this time; none before the first
    Event<> on_prepared;          // any thread: the first picture is there
    Event<> on_failed;            // any thread: no more pictures will come
    void OnFrame() override;
    void OnDisabled() override;

private:
    struct Film;
    std::shared_ptr<Film> film; // while it plays
    mutable Owned<Texture> texture;
};

} // namespace engine
