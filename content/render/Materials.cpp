#include "render/Materials.h"
#include "engine/audio/Video.h"
#include "render/VideoMaterials.h"

using namespace engine;

ENGINE_ASSET("Materials", [](Materials& m) { m.pbrBuilderShader = Resource<Shader>("PbrBuilder"); })

ENGINE_TEMPLATE("Model/Video", [](SceneObject& root) { root.Add<VideoPlayer>()->loop = true; })
ENGINE_ASSET("VideoMaterials", [](VideoMaterials& videos) {
    videos.videoPrefab = Resource<VideoPlayer>("Model/Video");
})
