#pragma once
// Both hands hold the paint bucket, and dialogs of this room can open.

#include "engine/xr/Xr.h"
#include "painting/PaintingSide.h"
#include "painting/T_Bucket.h"
#include "tools/drawing/DrawingTest.h"

class PaintingTest : public DrawingTest<T_Bucket> {
protected:
    PaintingTest() { engine::UseDevice(nullptr); } // other tests leave theirs

    void Prepare(T_Bucket& bucket) override
    {
        bucket.editUVTool = engine::Resource<T_EditUV>("Painting/Edit Texture");
        engine::SceneObject::Create("Painting side", bucket.transform)->Add<PaintingSide>();
    }
    std::shared_ptr<SourceMaterial> Material(const char* name)
    {
        return SceneLoader::Get<Materials>()->GetSourceMaterialByName(name);
    }
};
