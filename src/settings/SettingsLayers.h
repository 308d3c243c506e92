#pragma once
// The settings page with the model's tags, in their folders. The mark before a tag shows and hides
// it, the pencil chooses the tag of new notes, and the menu changes it. The desktop owns the tags:
// each change is an edit, and the page changes when the new tags come. Only while
// Model::cloud_layers is set does the headset show and hide them by itself. Main thread.

#include "model/Model.h"
#include "settings/T_ApplyLayer.h"
#include "vrui/ListLine.h"
#include "vrui/MaskVerticalLazyList.h"
#include "vrui/PageDlg.h"
#include "wire/KBase.h"

// What a line has besides its ListLine, on the same object. Its menu is all that shows only under
// the hand.
class LayerLine : public engine::Component {
public:
    engine::Ref<ListLine> line;
    engine::Ref<engine::Toggle> visible;
    engine::Ref<Knob> menu;
    engine::Ref<Knob> notes;  // tags only, as the next one
    engine::Ref<Knob> group;  // gives the tag to groups
    engine::Ref<Knob> expand; // folders only; its icon points to the right
};

class SettingsLayers : public PageDlg {
public:
    using Layer = std::shared_ptr<Model::Layer>; // or a folder

    struct KChangeLayer : KBase {
        std::string cmd = "edit_change_layer";
        std::string name, op;
    };
    struct KChangeLFolder : KBase {
        std::string cmd = "edit_change_layer_folder";
        int id = 0;
        std::string op;
    };
    struct KAddLayer : KBase {
        std::string cmd = "edit_add_layer";
        int folder_id = 0; // 0: top level
    };
    struct KRenameLayer : KBase {
        std::string cmd = "edit_rename_layer";
        std::string name, new_name;
    };
    struct KDeleteLayer : KBase {
        std::string cmd = "edit_delete_layer";
        std::string name;
        int remove_geometry = 0; // 0: it moves to the default tag
    };
    struct KLayerTransferNotes : KBase {
        std::string cmd = "edit_layer_transfer_notes";
        std::string old_layer, new_layer;
    };

    // ── Set in the template ──
    engine::Ref<MaskVerticalLazyList> list;
    engine::Ref<LayerLine> layerItemPrefab, folderItemPrefab; // samples, like the next two
    engine::Ref<engine::Button> addLayerPrefab;
    engine::Ref<engine::Text> helpText; // in place of the button where tags can't be changed
    engine::Ref<T_ApplyLayer> applyTool;

    struct Line {
        Layer item;
        int level = 0;
        int folders_end = 0; // after this line
    };
    // The first tag, then folders before tags, by name; without what is in closed folders.
    static std::vector<Line> LinesOf(const std::vector<Layer>& all_layers);
    static std::string DisplayName(const std::string& name);

    // After each change of the tags: new notes get a tag that exists and shows.
    static void UpdatedLayerList();
    // `recursive`: with all folders around it, so that it really shows.
    static void ChangeLayerVisibility(bool is_first, const Layer& item, bool visible,
                                      bool recursive);
    static void AddLayer(const Layer& folder); // none: at the top level

    void PreparePanel() override;

private:
    void FillLine(LayerLine& line, const Layer& item, bool switchable);
    void FillLayer(LayerLine& line, const Layer& layer, bool is_first);
    void FillFolder(LayerLine& line, const Layer& folder);
    void ShowMenu(const Layer& layer);
    void ShowFolderMenu(const Layer& folder);
    void RenameLayer(const std::string& name);
    // Waits until the press on the line's knob is over.
    static engine::Task ApplyLayer(engine::Ref<SettingsLayers> page, engine::Ref<Controller> ctrl,
                                   engine::Ref<ListLine> line, Layer layer);
};

// Keeps the tag of new notes right while the dialog is closed.
class LayersWatch : public engine::Component {
public:
    void OnCreated() override;
    void OnDestroyed() override;

private:
    static engine::Task CheckOnceLoaded(); // the new model

    uint64_t on_layers = 0, on_new_model = 0;
};

BOOST_DESCRIBE_STRUCT(LayerLine, (engine::Component), (line, visible, menu, notes, group, expand))
BOOST_DESCRIBE_STRUCT(SettingsLayers, (PageDlg),
                      (list, layerItemPrefab, folderItemPrefab, addLayerPrefab, helpText,
                       applyTool))
BOOST_DESCRIBE_STRUCT(LayersWatch, (engine::Component), ())
BOOST_DESCRIBE_STRUCT(SettingsLayers::KChangeLayer, (KBase), (cmd, name, op))
BOOST_DESCRIBE_STRUCT(SettingsLayers::KChangeLFolder, (KBase), (cmd, id, op))
BOOST_DESCRIBE_STRUCT(SettingsLayers::KAddLayer, (KBase), (cmd, folder_id))
BOOST_DESCRIBE_STRUCT(SettingsLayers::KRenameLayer, (KBase), (cmd, name, new_name))
BOOST_DESCRIBE_STRUCT(SettingsLayers::KDeleteLayer, (KBase), (cmd, name, remove_geometry))
BOOST_DESCRIBE_STRUCT(SettingsLayers::KLayerTransferNotes, (KBase), (cmd, old_layer, new_layer))
