#pragma once
// Tells whoever shows them that the model's tags or scenes have changed. Main thread.
//
//     changed = LayersAndScenes::ScenesChanged().Add([this] { PreparePanel(); }); // OnCreated
//     LayersAndScenes::ScenesChanged().Remove(changed);                           // OnDestroyed

#include "engine/frame/Event.h"
#include "link/ILayersAndScenes.h"

class LayersAndScenes : public ILayersAndScenes {
public:
    static engine::Event<>& LayersChanged(); // names, order or folders
    static engine::Event<>& ScenesChanged();

    LayersAndScenes(); // from the first listener on
    ~LayersAndScenes() override;
    void UpdatedLayerList() override { layers(); }
    void UpdatedSceneList() override { scenes(); }

private:
    engine::Event<> layers, scenes;
};
