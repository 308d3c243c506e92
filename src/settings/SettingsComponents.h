#pragma once
// The settings page with the model's components, as the desktop lists them. A press on a line
// places another instance; its menu renames, deletes, selects and replaces. Main thread.

#include <unordered_map>

#include "engine/frame/Task.h"
#include "geometry/GroupGeometry.h"
#include "settings/T_PlaceComponent.h"
#include "vrui/ListLine.h"
#include "vrui/MaskVerticalLazyList.h"
#include "vrui/PageDlg.h"

struct KReplaceInstances : KBase { // of what was picked before
    std::string cmd = "edit_replace_instances";
    std::string name; // of the component that they become
};
BOOST_DESCRIBE_STRUCT(KReplaceInstances, (KBase), (cmd, name))

class SettingsComponents : public PageDlg {
public:
    using Component = Model::ExternalComponent;

    // ── Set in the template ──
    engine::Ref<MaskVerticalLazyList> lines;
    engine::Ref<ListLine> sample;       // with a RawPicture and a Knob
    engine::Ref<engine::Text> noneText; // a sample, too: in place of components
    engine::Ref<T_PlaceComponent> placeTool;

    // "components" and "component_thumbnail"
    static void UpdateComponentList(const QCommand& record);
    static void UpdateComponentThumbnail(const QCommand& record);

    enum class Listed { NotAComponent = 0, Yes = 1, No = -1 };
    static Listed CanGoToComponentDefinition(const ComponentDefinition& cdef);
    // Shows its line in the open dialog.
    static void GoToComponentDefinition(const ComponentDefinition& cdef);

    void PreparePanel() override;
    void OnCreated() override;
    void OnDestroyed() override;

private:
    struct Thumbnail {
        engine::Owned<engine::Texture> icon;
        engine::Ref<engine::RawPicture> shown_in; // while its line exists
        bool asked = false;
        void Show() const;
    };
    using Groups = std::vector<std::shared_ptr<GroupGeometry>>;

    void Fill(ListLine& line, const Component& comp, bool even, bool focused);
    void AskForThumbnail(int cdef_id);
    static engine::Task AskForThumbnails(engine::Ref<SettingsComponents> page);

    static Groups Instances(int cdef_id); // in the opened group
    void ShowMenu(const Component& comp);
    void RenameComponent(const Component& comp);
    static void DeleteComponent(const Component& comp);
    static void SelectInstances(engine::Ref<Controller> ctrl, const Component& comp);
    void ReplaceSelected(engine::Ref<Controller> ctrl, const Component& comp);
    void PlaceComponent(engine::Ref<Controller> ctrl, engine::Ref<ListLine> line,
                        const Component& comp);
    bool TryingToInsertIntoItself(engine::Ref<Controller> ctrl, const Component& comp);

    std::unordered_map<int, Thumbnail> thumbnails; // by the component's id
    std::vector<int> wanted;                       // thumbnails; the last one is asked for first
    engine::TaskHandle asking;
    uint64_t on_new_model = 0;
};
BOOST_DESCRIBE_STRUCT(SettingsComponents, (PageDlg), (lines, sample, noneText, placeTool))

// Hears of the desktop's components from the start on, page or not.
class ComponentRecords : public engine::Component {
public:
    void OnCreated() override;
};
BOOST_DESCRIBE_STRUCT(ComponentRecords, (engine::Component), ())
