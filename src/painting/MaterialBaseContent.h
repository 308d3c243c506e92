#pragma once
// A page of the materials panel: a grid of materials, of which only those near what shows exist as
// objects. One is framed because it is in the paint bucket, one because a hand or the bucket's
// laser is at it.
//
// Main thread.

#include "painting/MaterialCommands.h"
#include "painting/MaterialSphere.h"
#include "vrui/MaskVerticalLazyList.h"

class MaterialBaseContent : public engine::Component, public MaterialCommands {
public:
    using EState = MaterialSphere::EState;

    // ── Set in the template: samples that don't show themselves ──
    engine::Ref<MaterialSphere> itemSample;
    engine::Ref<MaterialFrame> currentFrameSample, handFrameSample;
    engine::Vector2 gridMin{125, 125}; // the least width of a column, the height of a row
    float extraY = 0;                  // above the first row

    // ── What the pages differ in ──
    virtual std::vector<Material> PageFetchMats() = 0;
    virtual Material PageCurrentMaterial() const; // that of the paint bucket
    struct Thumbnail {
        engine::Color color{1, 1, 1, 1};
        engine::Ref<engine::Texture> texture; // none: the colour alone
    };
    virtual Thumbnail GetMaterialThumbnail(const SourceMaterial& material) const = 0;

    // ── The panel calls these. They do nothing while the page doesn't show ──
    void UpdateMatList();         // the page has other materials
    void UpdateCurrentMaterial(); // the paint bucket has another one, or a new look
    void PageUpdateMat(const Material& material);
    void SetState(int index, EState state);

    // ── The bucket's laser on the open panel ──
    struct FarHit {
        int index = -1;     // -1: between the spheres
        float distance = 0; // in the model
    };
    static std::optional<FarHit> TryPickMaterialFromRay(Controller& ctrl, const engine::Ray& ray);
    static void EnterTemporarilyFromAfar(int index); // for this frame and the next one
    static void ClickOnTemporaryMaterial();

    // The desktop has made a material that was asked for.
    static void GotMsgNewMat(const std::string& name);

    void OnStart() override;
    void OnEnabled() override { UpdateMatList(); }
    void OnFrame() override; // lets go of what the laser has left
    void OnResized() override;

private:
    struct Grid {
        int columns = 1;
        float width = 0; // of a column
        bool operator==(const Grid&) const = default;
    };
    enum class From { Hand, PressingHand, Laser };

    Grid MakeGrid() const;
    void PlaceItem(MaterialSphere& item) const;
    engine::Ref<engine::SceneObject> BuildSphere(engine::Ref<engine::Transform> parent, int index);
    engine::Ref<MaterialSphere> ItemAt(int index) const; // none: it isn't near what shows
    void PageUpdateMat(int index);
    int IndexOf(const Material& material) const; // or -1

    void DoHighlight(int index, From from);
    void DoClicked(int index);
    void UpdateSphereBorders(int index);
    void UpdateSphereBorders(MaterialSphere& item);
    void FillHandFrame(MaterialSphere& item, MaterialFrame& frame);
    void PlaceName(MaterialSphere& item, MaterialFrame& frame) const;

    static engine::Task ShowMenu(engine::Ref<MaterialBaseContent> page, Material material);
    static engine::Task EditMaterial(engine::Ref<MaterialBaseContent> page, Material material);

    engine::Ref<MaskVerticalLazyList> list; // from the start on
    std::vector<Material> materials;
    std::unordered_map<const SourceMaterial*, int> indices;
    Grid grid;
    int current_index = -1;  // the paint bucket's
    int selected_index = -1; // where a hand or a laser is
    From selected_from = From::Hand;
    int far_frames = 0; // until the laser's highlight goes
};
BOOST_DESCRIBE_STRUCT(MaterialBaseContent, (engine::Component),
                      (itemSample, currentFrameSample, handFrameSample, gridMin, extraY))

class MaterialSphereContent : public MaterialBaseContent { // of the model
public:
    std::vector<Material> PageFetchMats() override;
    Thumbnail GetMaterialThumbnail(const SourceMaterial& material) const override;
};
BOOST_DESCRIBE_STRUCT(MaterialSphereContent, (MaterialBaseContent), ())
