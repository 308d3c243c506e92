/*
 * Turns edits of materials into lists of records, which end with one that names the edit, and
 * sends them through NetworkConn. What changes on this side, such as a display name or the
 * bucket's material, follows only after the sending has succeeded. The pages and the editor use
 * the checks here to decide what to offer. Between calls, just the folder context of the picture
 * dialog is kept.
 */
#include "painting/MaterialCommands.h"

#include "engine/platform/Files.h"
#include "files/FileOpenDialog.h"
#include "link/NetworkConn.h"
#include "painting/T_Bucket.h"
#include "tools/framework/ToolSelectionUI.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

namespace {

Materials& Table()
{
    return *SceneLoader::Get<Materials>();
}
NetworkConn& Link()
{
    return *SceneLoader::Get<NetworkConn>();
}
bool Send(const RecordList& records)
{
    return Link().ExecuteOperations(records, true);
}

// Empty until the first picture dialog opens, then used for the later ones too.
RunState<std::optional<FileOpenDialog::FolderContext>> texture_ctx;

} // namespace

void MaterialCommands::TakeMaterial(const Material& material, bool quick)
{
    T_Bucket::ActionTakeMaterial(material);
    if (quick)
        Table().AddQuickAccessMaterial(material);
}

bool MaterialCommands::IsInModel(const Material& material)
{
    // The lookup by name must give this very object. A material that was deleted, or replaced by
    // another of the same name, no longer counts; null gives false.
    return material && !material->is_default_material && material->external_file_name.empty() &&
           Table().GetSourceMaterialByName(material->name) == material;
}
bool MaterialCommands::CanBeEdited(const Material& material)
{
    return Link().IsConnectedForEdits() && IsInModel(material);
}

std::shared_ptr<KColorMaterial> MaterialCommands::MakeKColorMaterial(const SourceMaterial& material,
                                                                     bool pbr)
{
    auto record = NewRecord<KColorMaterial>();
    record->name = material.name;
    record->color = KApplyGeometry::ColRGB(material.color);
    record->alpha = material.color.a;
    // Without `pbr` the record carries colour and alpha alone, and its pbr fields stay as they
    // were made.
    if (!pbr)
        return record;
    record->pbr = "mr"; // without values: there are none of its own any more
    // Names and values are matched by position, so they grow together. With metal set to 0.8 and
    // no roughness setting, they are "metal" and 0.8 alone.
    auto add = [&](const char* name, float value) {
        record->pbr_names.push_back(name);
        record->pbr_values.push_back(value);
    };
    // Metal is in y and roughness in x of the same vector.
    if (material.metal_settings)
        add("metal", material.uniform_rough_metal.y);
    if (material.rough_settings)
        add("rough", material.uniform_rough_metal.x);
    return record;
}

bool MaterialCommands::ExecuteMaterialChanges(const Material& material, Changes changes)
{
    RecordList records;
    // The pbr values travel in the colour record, so a change of them alone sends the colour as
    // well.
    if (changes.color || changes.pbr)
        records.push_back(MakeKColorMaterial(*material, changes.pbr));
    if (changes.extra) {
        auto record = NewRecord<KSetMaterialExtra>();
        record->name = material->name;
        record->extra = material->extra;
        records.push_back(record);
    }
    records.push_back(KApplyGeometry::Named("Edit Material"));
    return Send(records);
}

bool MaterialCommands::ExecuteRenameMaterial(const Material& material, const std::string& new_name)
{
    auto record = NewRecord<KRenameMaterial>();
    record->name = material->name;
    record->new_display_name = new_name;
    if (!Send({record, KApplyGeometry::Named("Rename Material")}))
        return false;
    // Changed once the record is out, so a failed sending leaves the old name on show. `name`, by
    // which the records find the material, stays.
    material->display_name = new_name;
    return true;
}

bool MaterialCommands::SetTextureFileName(const Material& material, const std::string& file_name)
{
    auto record = NewRecord<KSetMaterialTexture>();
    record->name = material->name;
    record->texture_file_name = file_name;
    // In standalone editing the bytes of the picture go along with its name; otherwise the name is
    // enough. An empty name removes the texture, so there is nothing to read.
    if (!file_name.empty() && Link().IsStandaloneEditing()) {
        try {
            record->rawdata = RawBytes(ReadFile(file_name));
        } catch (const std::exception&) {
            NetworkConn::ShowMessageBox(
                {.title = "Texture Error", .is_red = true, .text = "Can't read " + file_name});
            // Nothing has been sent yet, so the material keeps the texture it had.
            return false;
        }
        record->rawlength = int(record->rawdata.size());
    }
    if (!Send({record, KApplyGeometry::Named("Edit Material")}))
        return false;
    TakeMaterial(material, false);
    return true;
}

void MaterialCommands::EditTexture(Ref<Controller> ctrl, Ref<Transform> in_front_of,
                                   const Material& material)
{
    if (!*texture_ctx)
        *texture_ctx = FileOpenDialog::FolderContext::NewPictureContext();
    FileOpenDialog::OpenFileOpenDialog(
        ctrl, "Texture image file",
        [material](const std::string& path) {
            // The material may have been deleted while the person was looking for a file; the
            // choice is then dropped.
            if (IsInModel(material))
                SetTextureFileName(material, path);
        },
        **texture_ctx, in_front_of);
}

bool MaterialCommands::DuplicateMaterial(const Material& material)
{
    auto record = NewRecord<KNewMaterial>();
    // The default material has no name to copy from: leaving it out asks for a new material.
    if (!material->is_default_material)
        record->name = material->name;
    return Send({record, KApplyGeometry::Named("Create Material")});
}

bool MaterialCommands::DeleteMaterial(const Material& material)
{
    auto record = NewRecord<KDeleteMaterial>();
    record->name = material->name;
    return Send({record, KApplyGeometry::Named("Delete Material")});
}

void MaterialCommands::SwitchToBucketTool(Ref<Controller> ctrl)
{
    // Both the controller and the tool are tested when the event runs, since either may be gone by
    // then.
    SceneLoader::OneShotEvent([ctrl] {
        const auto bucket = ToolBase::FindTool<T_Bucket>();
        if (ctrl && bucket)
            SceneLoader::Get<ToolSelectionUI>()->ChangeSelectedTool(
                *ctrl, *bucket->object->Get<GrayTool>());
    });
}
