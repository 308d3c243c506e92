#pragma once
// A mesh that the renderer draws among the transparent faces, such as a window to the real room. At
// most one shows: the latest.
//
// Main thread.

#include "engine/frame/Event.h"
#include "engine/gpu/CommandBuffer.h"

class PassthroughMeshObj : public engine::Component {
public:
    engine::Ref<engine::Material> material;

    static void DrawPassthroughMesh(engine::CommandBuffer& commands);
    static engine::Event<>& onChangePassthrough(); // the command buffers are to be built anew

    void OnEnabled() override;
    void OnFrame() override;
    void OnDisabled() override;

private:
    engine::Ref<engine::Mesh> mesh; // as last looked at, like the next one
    engine::Matrix4x4 matrix{1};
    double next_look = 0;

    bool Look(); // true: something has changed
    void Become(engine::Ref<PassthroughMeshObj> instance);
};
BOOST_DESCRIBE_STRUCT(PassthroughMeshObj, (engine::Component), (material))
