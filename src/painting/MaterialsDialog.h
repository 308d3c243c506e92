#pragma once
// The panel with the model's materials and the desktop's libraries, a page for each. The material
// editor docks to its edge, where its tab is (EditorDocking.cpp).
//
// Main thread. What is static does nothing while the panel is closed.

#include "painting/MaterialSkmContent.h"
#include "vrui/PopupDialogsContainer.h"

class EditMaterialDialog;

class MaterialsDialog : public engine::Component {
public:
    // ── Set in the template ──
    engine::Ref<MaterialSphereContent> spheresContent;
    engine::Ref<MaterialSkmContent> skmSquaresContent;
    engine::Ref<engine::Dropdown> choosePageDropdown; // its first option is the model's page
    engine::Ref<engine::Button> buttonHome;
    engine::Ref<engine::SceneObject> mainHomePanel, mainSkmPanel;
    engine::Ref<engine::Texture> duplicateIcon, changeColorIcon, quickPaletteIcon; // of the menu
    engine::Ref<GraphicWithDrag> tabEditButton;
    engine::Ref<engine::Transform> tabEditAttachPt;     // where the editor's half of the icon docks
    engine::Ref<engine::Transform> tabEditAutoDetachPt; // before which a torn-off editor appears
    engine::Ref<engine::SceneObject> attachIconGameObj; // this panel's half

    static engine::Ref<MaterialBaseContent> ShownPage(); // none: it is closed
    static void UpdateAllMaterials();
    static void UpdateCurrentMaterial();

    void ChoosePage(int page); // 0: the model's
    void DoClickHome() { choosePageDropdown->Set(0); }

    // ── The docked editor ──
    static engine::Ref<MaterialsDialog> DockOfEditor(); // none: it is free, or closed
    static void DetachEditMaterials();
    void AttachEditMaterials();
    void MoveAttachedEditDialog();
    void ShowOrHideTabEditButton();
    engine::Ref<PopupDialogCanvas> Canvas() const;

    void OnStart() override;
    void OnDestroyed() override;

private:
    static engine::Task PopulateChoosePage(engine::Ref<MaterialsDialog> dialog);
    engine::Ref<engine::RectTransform> Content() const; // what scrolls on the present page
    void ListenToTab();
    void TearOffEditor(engine::Ref<Controller> ctrl);

    std::shared_ptr<ISkmReader> skm_reader;
    std::vector<float> scrolled{0}; // by page, as it was left
    int active_page = 0;
    bool edit_material_attached = false;
};
BOOST_DESCRIBE_STRUCT(MaterialsDialog, (engine::Component),
                      (spheresContent, skmSquaresContent, choosePageDropdown, buttonHome,
                       mainHomePanel, mainSkmPanel, duplicateIcon, changeColorIcon,
                       quickPaletteIcon, tabEditButton, tabEditAttachPt, tabEditAutoDetachPt,
                       attachIconGameObj))
