#pragma once
// A box of thin bars that pulses where a new model will stand. After the load it stays, with
// arrows, until the person presses anything.

#include <vector>

#include "core/SceneLoader.h"
#include "core/Timed.h"
#include "engine/gpu/Shader.h"

class CreateBase : public engine::Component, public IResourceWithStart {
public:
    engine::Ref<engine::SceneObject> arrows; // shown after loading

    // The model stays hidden until its extent is known; none: it shows at once.
    void StartLoadingModel(engine::Ref<engine::SceneObject> huge_sketch_go);
    void GotOriginalScale(engine::Vector3 origin,
                          engine::Vector3 size); // in the model root's frame
    void DoneLoadingModel();
    bool IsLoadingModel() const { return loading; }
    void ActivateArrows(bool active);
    engine::Color CurrentColor() const;

    void Start() override;
    void OnFrame() override;

private:
    engine::Ref<engine::Material> mat; // shared by all bars
    Timed::Time start_loading, stop_loading;
    bool loading = false;
    bool ctrl_action = false; // something was pressed since the load began
    engine::Ref<engine::SceneObject> huge_sketch_go;
};
BOOST_DESCRIBE_STRUCT(CreateBase, (engine::Component), (arrows))
