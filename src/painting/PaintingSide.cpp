#include "painting/PaintingSide.h"

#include "core/Offered.h"
#include "link/InboundCommands.h"
#include "link/NetworkConn.h"
#include "painting/EditMaterialDialog.h"
#include "painting/LocalFilesSkmReader.h"
#include "painting/MaterialsDialog.h"
#include "painting/RemoteSkmReader.h"
#include "painting/T_Bucket.h"

using namespace engine;

ENGINE_COMPONENT(PaintingSide)

void PaintingSide::OnCreated()
{
    Offer<IPaintingSide>(this);
    InboundCommands::Fill(
        "new_mat", [](const Inbound& in) { MaterialBaseContent::GotMsgNewMat(in.record.name); });
    InboundCommands::Fill("skm_loaded",
                          [](const Inbound& in) { RemoteSkmReader::CommandSkmLoaded(in.record); });
    on_folders = NetworkConn::MaterialFolders().Add([](const std::vector<std::string>& folders) {
        LocalFilesSkmReader::Initialize(folders);
        RemoteSkmReader::Initialize();
        MaterialSkmContent::ClearCache();
    });
}
void PaintingSide::OnDestroyed()
{
    TakeBack<IPaintingSide>(this);
    NetworkConn::MaterialFolders().Remove(on_folders);
}

void PaintingSide::PickAnotherMaterial()
{
    EditMaterialDialog::PickAnotherMaterial();
}
void PaintingSide::InvalidateEditor()
{
    EditMaterialDialog::Invalidate();
}
void PaintingSide::UpdateCurrentMaterial()
{
    T_Bucket::UpdateMaterialInPaintBucket(); // its picture may be another one now
    MaterialsDialog::UpdateCurrentMaterial();
}
void PaintingSide::UpdateAllMaterials()
{
    MaterialsDialog::UpdateAllMaterials();
    EditMaterialDialog::Invalidate();
}

void PaintingSide::UpdateMaterialInPaintBucket()
{
    T_Bucket::UpdateMaterialInPaintBucket();
}
void PaintingSide::ActionTakeMaterial(std::shared_ptr<SourceMaterial> srcmat,
                                      std::shared_ptr<Materials::SourceUV> source_uv)
{
    T_Bucket::ActionTakeMaterial(srcmat, std::move(source_uv));
}
void PaintingSide::SkmMaterialStillSelected(std::shared_ptr<SourceMaterial> mat_in_model,
                                            std::shared_ptr<SourceMaterial> mat_skm)
{
    MaterialSkmContent::SkmMaterialStillSelected(mat_in_model, mat_skm);
}
