// The model's renderer, with its materials and colours. The model's root makes one for each model.

#include "engine/scene/Template.h"
#include "render/ZozeRevezu.h"

using namespace engine;

ENGINE_MATERIAL("Model/FacesOpaque", "ModelFacesOpaque", [](Material&) {})
ENGINE_MATERIAL("Model/FacesTransparent", "ModelFacesTransparent", [](Material&) {})
ENGINE_MATERIAL("Model/FacesDepth", "ModelFacesDepth", [](Material&) {})
ENGINE_MATERIAL("Model/Edges", "ModelEdges", [](Material&) {})
ENGINE_MATERIAL("Model/HQEdges", "ModelHQEdges", [](Material&) {})
ENGINE_MATERIAL("Model/ProfileEdges", "ModelProfileEdges", [](Material&) {})

ENGINE_TEMPLATE("Model/Renderer", [](SceneObject& root) {
    Ref<ZozeRevezu> renderer = root.Add<ZozeRevezu>();
    renderer->faceOpaqueMaterial = Resource<Material>("Model/FacesOpaque");
    renderer->faceTransparentMaterial = Resource<Material>("Model/FacesTransparent");
    renderer->faceEarlyDepthMaterial = Resource<Material>("Model/FacesDepth");
    renderer->edgeMaterial = Resource<Material>("Model/Edges");
    renderer->hqEdgeMaterial = Resource<Material>("Model/HQEdges");
    renderer->profileEdgeMaterial = Resource<Material>("Model/ProfileEdges");
    renderer->shadowVSMDepthShader = Resource<Shader>("ModelShadowDepth");
    renderer->hsComputeShader = Resource<ComputeProgram>("ModelKernels");
    renderer->alternateStemColor = {0.45f, 0.55f, 0.5f, 1};
    renderer->skippedContentFrameColor = {0.9f, 0.35f, 0.1f, 1};
    renderer->meshCollidersPrefab = Resource<SceneObject>("Model/Collider");
})

// Takes the mesh colliders of the model's faces, one object each.
ENGINE_TEMPLATE("Model/Collider", [](SceneObject& root) { root.layer = 10; })
