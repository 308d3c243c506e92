#pragma once
// A rendered model whose materials come from the table, as the desktop's records fill it.

#include <algorithm>
#include <future>

#include "core/Offered.h"
#include "geometry/HSMaterial.h"
#include "render/IModelRoot.h"
#include "render/IPaintingSide.h"
#include "render/RenderedModel.h"
#include "render/VSM_Quorvane.h"

class MaterialTable : public RenderedModel, public IModelRoot, public IPaintingSide {
protected:
    MaterialTable()
    {
        using namespace engine;
        SceneLoader::Register(Instantiate(Resource<SceneObject>("Model_Shadows"), root->transform)
                                  ->Get<VSM_Quorvane>());
        materials = Resource<Materials>("Materials");
        SceneLoader::Register(materials);
        materials->Start();
        default_material = materials->default_material;
        NewModel();
        Offer<IModelRoot>(this);
        Offer<IPaintingSide>(this);
        listening = Log::Listen([this](const LogLine& line) {
            std::lock_guard hold(lines_lock);
            lines.push_back(line.text);
        });
    }
    ~MaterialTable() override
    {
        materials->ClearMaterials();
        Frames();
        engine::Log::Unlisten(listening);
        TakeBack<IPaintingSide>(this);
        TakeBack<IModelRoot>(this);
    }

    // Posted actions follow each other, from the geometry thread too.
    static void Frames(int count = 4)
    {
        for (int i = 0; i < count; i++) {
            Settle();
            RunPosted();
            engine::Frame::Step(0.01);
        }
    }
    static QCommand Record(std::string name, QMaterialDef def = {})
    {
        QCommand record;
        record.name = std::move(name);
        record.material_def = std::move(def);
        return record;
    }
    static QCommand WithBytes(std::string name, std::span<const uint8_t> bytes)
    {
        QCommand record = Record(std::move(name));
        record.rawdata = RawBytes(bytes);
        return record;
    }
    static QMaterialDef Plain(uint32_t color, float alpha = 1)
    {
        QMaterialDef def;
        def.color = color;
        def.alpha = alpha;
        def.width = -1;
        return def;
    }
    static QMaterialDef Textured(int pixel_width = 4, int pixel_height = 4, std::string pbr = {})
    {
        QMaterialDef def;
        def.alpha = 1;
        def.width = def.height = 39.37;
        def.pixel_width = pixel_width;
        def.pixel_height = pixel_height;
        def.pbr = std::move(pbr);
        return def;
    }
    std::shared_ptr<SourceMaterial> Add(const std::string& name, const QMaterialDef& def)
    {
        materials->ImportMaterial(Record(name, def));
        return materials->GetSourceMaterialByName(name);
    }
    static std::vector<uint8_t> Png(int width, int height, std::array<uint8_t, 4> pixel)
    {
        engine::Image image{width, height, engine::Format::RGBA32, {}};
        for (int i = 0; i < width * height; i++)
            image.pixels.insert(image.pixels.end(), pixel.begin(), pixel.end());
        return engine::EncodePng(image);
    }
    static engine::Ref<engine::Texture> Shown(const SourceMaterial& material)
    {
        auto front = material.variants.Get()->front;
        return front && front->texture ? front->texture->texture : nullptr;
    }
    static std::array<int, 4> FirstPixel(engine::Ref<engine::Texture> texture)
    {
        auto pixels = engine::ReadTexture(texture, engine::Format::RGBA32).pixels;
        return {pixels[0], pixels[1], pixels[2], pixels[3]};
    }
    // A square metre with material 0 on its front.
    void ShowSquare()
    {
        auto table = materials->GetAllModelMaterials();
        table.erase(table.begin());
        Update({{0, EntityStream().Square(1, 1, 0)}}, table);
        Frames();
    }
    bool Logged(std::string_view text)
    {
        std::lock_guard hold(lines_lock);
        return std::any_of(lines.begin(), lines.end(), [&](const std::string& line) {
            return line.find(text) != std::string::npos;
        });
    }

    // ── IModelRoot ──
    engine::Ref<engine::Transform> RootTransform() const override { return root->transform; }
    engine::Ref<engine::Transform> SunLightTransform() const override { return sun->transform; }
    std::shared_ptr<Geometry> CurrentGeometry() const override { return geometry; }
    engine::Ref<ZozeRevezu> Renderer() const override { return renderer; }
    engine::Matrix4x4 EditTransform() const override { return engine::Matrix4x4(1); }
    engine::Matrix4x4 EditTransformInverse() const override { return engine::Matrix4x4(1); }

    // ── IPaintingSide ──
    void PickAnotherMaterial() override {}
    void InvalidateEditor() override {}
    void UpdateCurrentMaterial() override {}
    void UpdateAllMaterials() override { refreshes++; }
    void UpdateMaterialInPaintBucket() override {}
    void ActionTakeMaterial(std::shared_ptr<SourceMaterial> srcmat,
                            std::shared_ptr<Materials::SourceUV>) override
    {
        in_bucket = srcmat;
    }
    void SkmMaterialStillSelected(std::shared_ptr<SourceMaterial>,
                                  std::shared_ptr<SourceMaterial>) override
    {
    }

    engine::Ref<Materials> materials;
    int refreshes = 0;
    std::shared_ptr<SourceMaterial> in_bucket;

private:
    std::mutex lines_lock;
    std::vector<std::string> lines;
    uint64_t listening = 0;
};
