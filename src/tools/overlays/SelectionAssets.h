#pragma once
// The looks that all tools share: templates of overlays, materials in any colour, and how the sizes
// at the hand turn into sizes in the model. The selection, further up, is this one asset; until the
// main scene has started nobody offers it.
//
// Main thread.

#include <memory>

#include "engine/scene/Template.h"
#include "tools/overlays/O_Instanced.h"
#include "tools/overlays/O_Pointer.h"
#include "tools/overlays/O_Shapes.h"

class SelectionAssets : public engine::DataAsset {
public:
    // ── Set in the asset ──
    engine::Ref<O_Mesh> emptyMeshPrefab;
    engine::Ref<O_InstancedEdges> instancedEdgesPrefab;
    engine::Ref<O_InstancedThickEdges> instancedThickEdgesPrefab;
    engine::Ref<O_InstancedFaces> instancedFacesPrefab;
    engine::Ref<O_InstancedSelFaces> instancedSelFacesPrefab;
    engine::Ref<O_InstancedCylinders> instancedCylindersPrefab;
    engine::Ref<O_PointerWithMat> smallSpherePrefab, verySmallSpherePrefab;
    engine::Ref<O_Pointer> inputPointPrefab, inputPointFromTapeMeasurePrefab;
    engine::Ref<O_Pointer> crossPointerPrefab, crossTransparentPointerPrefab; // of the other hand
    engine::Ref<O_Pointer> lockPrefab, lockUnlockedPrefab, lockRedPrefab, lockRedUnlockedPrefab;
    engine::Ref<O_Pointer> tinySpherePrefab, cantUseToolPrefab;
    engine::Ref<O_SnapDistance> snapDistancePrefab;
    engine::Ref<O_TextHint> textHintPrefab;
    engine::Ref<O_Cylinder> cylinderPrefab;
    std::vector<engine::Ref<O_PointerWithMat>> rulerPrefabs;
    // By the icon's number; the second for what lies in a group.
    std::vector<engine::Ref<O_Pointer>> snatchIconPrefabs, snatchIconGroupPrefabs;

    struct Looks {
        engine::Ref<engine::Material> defaultMaterial, defaultTransparentMaterial;
        engine::Ref<engine::Material> selectedTintMaterial, selectedOutlineMaterial;
        engine::Ref<engine::Material> selectedFaceMaterial, selectedFaceRemoteMaterial;
        engine::Ref<engine::Material> selectedEdgeMaterial, groupBoundingBoxMaterial;
        engine::Ref<engine::Material> hiddenEdgeMaterial, replayMaterial;
        engine::Ref<engine::Material> toolTransferTempMaterial, groupFlashMaterial;
        engine::Ref<engine::Material> thickDashedLineMaterial, unlitMaterial;
        engine::Ref<engine::Material> noteMaterial; // of freehand strokes: NoteRibbons
        engine::Ref<engine::Shader> silhouetteShader;
        std::vector<engine::Ref<engine::Material>> nearbyVerticesMaterials; // corners, edges
        std::vector<engine::Ref<engine::Material>> blinkMaterials; // ISelectionSide::BlinkMaterial
    } looks;

    static constexpr engine::Color ADD_COLOR{0.25f, 1, 0.25f, 1};
    static constexpr engine::Color SELECTED_COLOR{0.75f, 0.44f, 0.81f, 1};
    static constexpr engine::Color DELETE_COLOR{1, 0.211f, 0.293f, 1};
    static constexpr engine::Color SELECTION_COLOR{0.1f, 0.1f, 1, 1};
    static constexpr engine::Color REMOTE_ALIGN_COLOR{0.475f, 0, 0.5f, 1};
    static constexpr engine::Color ISOCELE_ALIGN_COLOR{0.6f, 0.2f, 0.65f, 1};
    static constexpr engine::Color LOCKED_GROUP_COLOR{0.75f, 0, 0, 1};
    // By the axes along which a direction runs: x 1, y 2, z 4.
    static constexpr std::array<engine::Color, 8> COLOR_FOR_ALIGNMENT{{{0.5f, 0.5f, 0.5f, 1},
                                                                       {1, 0, 0, 1},
                                                                       {0, 0, 1, 1},
                                                                       {0, 0.5f, 0, 1},
                                                                       {0, 1, 0, 1},
                                                                       {0, 0, 0.5f, 1},
                                                                       {0.5f, 0, 0, 1},
                                                                       {0.5f, 0.5f, 0.5f, 1}}};

    static SelectionAssets& Current(); // NotOffered before the main scene has started

    // ── From the room to the model ──
    double correction_model_scale = 1;      // metres in the world to metres in the model
    double correction_model_scale_ctrl = 1; // the same, and by the snap distance that people chose
    void ChangedTopLevelScale(float model_scale);
    double DistanceVertexMin() const { return correction_model_scale_ctrl * 0.05; }
    double DistanceEdgeMin() const { return correction_model_scale_ctrl / 30; }
    double DistanceFaceMin() const { return correction_model_scale_ctrl / 45; }
    double ScaleDistance(double distance) const { return correction_model_scale * distance; }
    double ScaleDistanceCtrl(double factor) const { return correction_model_scale_ctrl * factor; }
    float InverseScaleDistance(float d) const { return d / float(correction_model_scale); }
    float InverseScaleDistanceCtrl(float d) const { return d / float(correction_model_scale_ctrl); }

    // ── Materials by colour, shared ──
    static engine::Ref<engine::Material> GetMaterial(engine::Color col); // solid from alpha 0.99 on
    static engine::Ref<engine::Material> GetTintMaterial(engine::Color col);
    static engine::Ref<engine::Material> GetSilhouetteMaterial(engine::Color col);
    static engine::Ref<engine::Material> GetUnlitMaterial(engine::Color col);
    static engine::Ref<engine::Material> GetMaterialReplay(engine::Color col);
    static engine::Ref<engine::Material> GetThickDashedLineMaterial(engine::Color col);
    static engine::Ref<engine::Material> GetSelectedFaceMaterial(engine::Color col);
    static engine::Ref<engine::Material> GetSelectedFaceRemoteMaterial(engine::Color col);
    static engine::Ref<engine::Material> GetSelectedEdgeMaterial(engine::Color col);
    static engine::Ref<engine::Material> GetToolTransferTempMaterial(engine::Color col);
    static engine::Ref<engine::Material> GetGroupFlashMaterial(engine::Color col);
};
BOOST_DESCRIBE_STRUCT(SelectionAssets, (),
                      (emptyMeshPrefab, instancedEdgesPrefab, instancedThickEdgesPrefab,
                       instancedFacesPrefab, instancedSelFacesPrefab, instancedCylindersPrefab,
                       smallSpherePrefab, verySmallSpherePrefab, inputPointPrefab,
                       inputPointFromTapeMeasurePrefab, crossPointerPrefab,
                       crossTransparentPointerPrefab, lockPrefab, lockUnlockedPrefab, lockRedPrefab,
                       lockRedUnlockedPrefab, tinySpherePrefab, cantUseToolPrefab,
                       snapDistancePrefab, textHintPrefab, cylinderPrefab, rulerPrefabs,
                       snatchIconPrefabs, snatchIconGroupPrefabs))
