#pragma once
// What people do to the model's materials. Each leaves as one list of records, to the desktop or to
// the headset's own engine. What can't be sent changes nothing here; the person reads why at the
// controller.
//
// Main thread.

#include "link/EditRecords.h"
#include "render/Materials.h"

class Controller;

inline constexpr const char* ABOUT_PALETTE = "The quick palette is the list of\nthe 11 most recent "
                                             "materials shown\nabove the paint bucket in "
                                             "the tools.";

struct MaterialCommands { // the pages of the materials panel inherit them
    using Material = std::shared_ptr<SourceMaterial>;

    // Into the paint bucket; `quick`: and to the front of the quick palette.
    static void TakeMaterial(const Material& material, bool quick);
    static bool IsInModel(const Material& material);   // not the default one, nor from a library
    static bool CanBeEdited(const Material& material); // and edits can be sent

    // True: it was sent.
    struct Changes {
        bool color = false, pbr = false, extra = false; // pbr goes with the colour
    };
    static bool ExecuteMaterialChanges(const Material& material, Changes changes);
    static bool ExecuteRenameMaterial(const Material& material, const std::string& new_name);
    static std::shared_ptr<KColorMaterial> MakeKColorMaterial(const SourceMaterial& material,
                                                              bool pbr);
    // Without a file: removes the texture.
    static bool SetTextureFileName(const Material& material, const std::string& file_name);
    static bool DuplicateMaterial(const Material& material); // of the default one: a new material
    static bool DeleteMaterial(const Material& material);
    // Lets the person look for a picture on the desktop.
    static void EditTexture(engine::Ref<Controller> ctrl,
                            engine::Ref<engine::Transform> in_front_of, const Material& material);
    // The hand takes the paint bucket, when the present event is over.
    static void SwitchToBucketTool(engine::Ref<Controller> ctrl);
};
