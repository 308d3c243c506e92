#pragma once
// The settings page with the model's scenes. A press on one leads there; its menu renames it,
// deletes it, or makes it the one at which the model opens. Below the list the model is locked in
// the room, and set free. Main thread.

#include "settings/T_PickNewScenes.h"
#include "tools/transform/T_FixingModel.h"
#include "vrui/ListLine.h"
#include "vrui/MaskVerticalLazyList.h"
#include "vrui/PageDlg.h"
#include "wire/KBase.h"

class SettingsScenes : public PageDlg, public IFixedModelPage {
public:
    struct KDeleteScene : KBase {
        std::string cmd = "edit_delete_scene";
        int index = 0;
        std::string old_name;
    };
    struct KRenameScene : KBase {
        std::string cmd = "edit_rename_scene";
        int index = 0;
        std::string old_name, new_name;
    };
    struct KChangeToScene : KBase {
        std::string cmd = "change_to_scene";
        int index = 0;
    };

    // ── Set in the template ──
    engine::Ref<MaskVerticalLazyList> list;
    engine::Ref<ListLine> warehouseItemsPrefab, sceneItemPrefab; // samples; a scene has one knob
    engine::Ref<engine::Button> addScenesPrefab;
    engine::Ref<engine::RectTransform> scrollViewRtr;
    engine::Ref<engine::ScrollView> scrollView;
    engine::Ref<engine::Text> cantTeleportText; // above the list, while the model is locked
    engine::Ref<engine::Toggle> rotateWorldToggle;
    engine::Ref<engine::Text> posButtonText;
    engine::Ref<engine::Button> orientationButton;
    engine::Ref<T_PickNewScenes> addScenesTool;

    static bool IsSceneAuto(const std::string& name);
    static std::string _AddSuffixAuto(const std::string& name);
    static std::string _RemoveSuffixAuto(const std::string& name);

    void PreparePanel() override;
    void ChangedFixedModel() override;
    void PositionModelInSpace(); // the button: locks it, or sets it free
    void ResetOrientation();

    void OnCreated() override;
    void OnDestroyed() override;

private:
    void PrepareLocked(bool locked);
    void AddScenes(); // by the hand that has asked
    void GoToWarehouse();
    void GoToScene(int scene_index);
    void ShowMenu(int scene_index, const std::string& old_name);
    void ShowPosMenu();
    void RenameScene(int scene_index, const std::string& old_name);
    static void RenameSceneNow(RecordList renames);
    static void SwapSceneAuto(int scene_index, const std::string& old_name);
    static void DeleteScene(int scene_index, const std::string& old_name);

    struct ButtonLook {
        std::string text;
        engine::Color color;
    };
    std::optional<ButtonLook> free_look; // of the position button, as the template has it
    uint64_t on_scenes = 0;
};
BOOST_DESCRIBE_STRUCT(SettingsScenes, (PageDlg),
                      (list, warehouseItemsPrefab, sceneItemPrefab, addScenesPrefab, scrollViewRtr,
                       scrollView, addScenesTool, cantTeleportText, rotateWorldToggle,
                       posButtonText, orientationButton))
BOOST_DESCRIBE_STRUCT(SettingsScenes::KDeleteScene, (KBase), (cmd, index, old_name))
BOOST_DESCRIBE_STRUCT(SettingsScenes::KRenameScene, (KBase), (cmd, index, old_name, new_name))
BOOST_DESCRIBE_STRUCT(SettingsScenes::KChangeToScene, (KBase), (cmd, index))
