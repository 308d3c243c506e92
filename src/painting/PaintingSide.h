#pragma once
// How the rest of the program reaches this room: the table of materials tells what has changed in
// it, the desktop answers.

#include "engine/scene/SceneObject.h"
#include "render/IPaintingSide.h"

class PaintingSide : public engine::Component, public IPaintingSide {
public:
    void OnCreated() override;
    void OnDestroyed() override;

    void PickAnotherMaterial() override;
    void InvalidateEditor() override;
    void UpdateCurrentMaterial() override;
    void UpdateAllMaterials() override;
    void UpdateMaterialInPaintBucket() override;
    void ActionTakeMaterial(std::shared_ptr<SourceMaterial> srcmat,
                            std::shared_ptr<Materials::SourceUV> source_uv) override;
    void SkmMaterialStillSelected(std::shared_ptr<SourceMaterial> mat_in_model,
                                  std::shared_ptr<SourceMaterial> mat_skm) override;

private:
    uint64_t on_folders = 0;
};
BOOST_DESCRIBE_STRUCT(PaintingSide, (engine::Component), ())
