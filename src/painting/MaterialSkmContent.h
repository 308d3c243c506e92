#pragma once
// The page of a material library: a tile for each file. Their small pictures come one by one, and
// are kept until the next model.

#include "painting/ISkmReader.h"
#include "painting/MaterialBaseContent.h"

class MaterialSkmContent : public MaterialBaseContent {
public:
    engine::Ref<engine::Texture> loadingPicture; // on a tile whose picture hasn't come

    void Show(std::shared_ptr<ISkmReader> reader, std::vector<std::string> files);
    static void ClearCache();
    // The desktop has made a material of the model out of the tile in the paint bucket: the tile
    // stays framed as long as that one is in there.
    static void SkmMaterialStillSelected(const Material& in_model, const Material& of_library);

    std::vector<Material> PageFetchMats() override;
    Material PageCurrentMaterial() const override;
    Thumbnail GetMaterialThumbnail(const SourceMaterial& material) const override;
    void OnFrame() override; // shows the pictures that have come
    void OnDisabled() override { SkmMaterialStillSelected(nullptr, nullptr); }

private:
    std::shared_ptr<ISkmReader> skm_reader;
    std::vector<std::string> skm_files;
    std::deque<std::string> awaited; // files of this page, in order
};
BOOST_DESCRIBE_STRUCT(MaterialSkmContent, (MaterialBaseContent), (loadingPicture))
