#include "painting/PaintingSide.h"

#include "core/Offered.h"
#include "painting/T_Bucket.h"

using namespace engine;

ENGINE_COMPONENT(PaintingSide)

void PaintingSide::OnCreated()
{
    Offer<IPaintingSide>(this);
}
void PaintingSide::OnDestroyed()
{
    TakeBack<IPaintingSide>(this);
}

void PaintingSide::PickAnotherMaterial() {}
void PaintingSide::InvalidateEditor() {}
void PaintingSide::UpdateCurrentMaterial() {}
void PaintingSide::UpdateAllMaterials() {}

void PaintingSide::UpdateMaterialInPaintBucket()
{
    T_Bucket::UpdateMaterialInPaintBucket();
}
void PaintingSide::ActionTakeMaterial(std::shared_ptr<SourceMaterial> srcmat,
                                      std::shared_ptr<Materials::SourceUV> source_uv)
{
    T_Bucket::ActionTakeMaterial(srcmat, std::move(source_uv));
}
void PaintingSide::SkmMaterialStillSelected(std::shared_ptr<SourceMaterial>,
                                            std::shared_ptr<SourceMaterial>)
{
}
