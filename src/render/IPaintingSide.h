#pragma once
// What the paint bucket, the list of materials and the material editor do when the model's table of
// materials changes. The room for painting offers this (core/Offered.h); without one nobody is
// told.
//
// Main thread.

#include <memory>

#include "render/Materials.h"

class IPaintingSide {
public:
    virtual ~IPaintingSide() = default;

    virtual void PickAnotherMaterial() = 0;         // the editor forgets the one being edited
    virtual void InvalidateEditor() = 0;            // it reads that one again
    virtual void UpdateCurrentMaterial() = 0;       // another one is selected
    virtual void UpdateAllMaterials() = 0;          // the table has changed
    virtual void UpdateMaterialInPaintBucket() = 0; // so has the look of the selected one, maybe
    // The bucket takes this one up, if there is a bucket.
    virtual void ActionTakeMaterial(std::shared_ptr<SourceMaterial> srcmat,
                                    std::shared_ptr<Materials::SourceUV> source_uv) = 0;
    // What was taken from the library now is a material of the model.
    virtual void SkmMaterialStillSelected(std::shared_ptr<SourceMaterial> mat_in_model,
                                          std::shared_ptr<SourceMaterial> mat_skm) = 0;
};
