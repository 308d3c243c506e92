#include "painting/MaterialSkmContent.h"

#include "painting/RemoteSkmReader.h"

using namespace engine;

ENGINE_COMPONENT(MaterialSkmContent)

namespace {

constexpr int PICTURES_A_FRAME = 4, LARGEST_PICTURE = 256; // pixels a side

struct Tile {
    std::shared_ptr<SourceMaterial> material;
    std::shared_ptr<PendingLoading> awaited; // none: its picture has come
};
struct Shared {
    std::map<std::string, Tile> loaded_cache; // by file
    std::shared_ptr<SourceMaterial> hack_mat_in_model, hack_mat_skm;
};
RunState<Shared> shared;

std::string NameOfFile(const std::string& path)
{
    const std::string_view name = SplitPath(path).name;
    const size_t dot = name.find_last_of('.');
    return std::string(name.substr(0, dot == 0 ? name.npos : dot));
}

Ref<Texture> MakePicture(const std::vector<uint8_t>& bytes)
{
    std::optional<Image> image;
    Guarded([&] { image = DecodeImage(bytes, LARGEST_PICTURE); });
    return Texture::Create(image ? *image : Image{1, 1, Format::RGBA32, {205, 205, 205, 255}});
}

} // namespace

void MaterialSkmContent::Show(std::shared_ptr<ISkmReader> reader, std::vector<std::string> files)
{
    skm_reader = std::move(reader);
    skm_files = std::move(files);
    UpdateMatList();
}

// The paint bucket may hold one of them: its picture stays.
void MaterialSkmContent::ClearCache()
{
    const Ref<Materials> table = SceneLoader::Get<Materials>();
    const auto in_bucket = table->GetSelectedMaterial();
    for (auto& [path, tile] : std::exchange(shared->loaded_cache, {}))
        if (tile.material != in_bucket)
            table->DestroyBehindFaces(std::exchange(tile.material->must_free_tex, {}));
}

void MaterialSkmContent::SkmMaterialStillSelected(const Material& in_model,
                                                  const Material& of_library)
{
    shared->hack_mat_in_model = in_model;
    shared->hack_mat_skm = of_library;
}

std::vector<MaterialSkmContent::Material> MaterialSkmContent::PageFetchMats()
{
    std::vector<Material> page;
    std::vector<std::shared_ptr<PendingLoading>> pending;
    awaited.clear();
    for (const std::string& path : skm_files) {
        Tile& tile = shared->loaded_cache[path];
        if (!tile.material) {
            tile.material = Materials::BuildTemporaryMaterialFromTexture(NameOfFile(path), path);
            tile.awaited = std::make_shared<PendingLoading>(path);
            pending.push_back(tile.awaited);
        }
        if (tile.awaited)
            awaited.push_back(path);
        page.push_back(tile.material);
    }
    if (!pending.empty())
        skm_reader->TriggerLoadThumbnails(std::move(pending));
    return page;
}

void MaterialSkmContent::OnFrame()
{
    MaterialBaseContent::OnFrame();
    for (int i = 0; i < PICTURES_A_FRAME && !awaited.empty(); ++i) {
        const auto found = shared->loaded_cache.find(awaited.front());
        if (found != shared->loaded_cache.end() && found->second.awaited) {
            Tile& tile = found->second;
            const auto bytes = tile.awaited->Take();
            if (!bytes)
                return; // those behind it wait, too
            tile.awaited = nullptr;
            // Not through the table, which would build the whole panel anew for each picture.
            tile.material->must_free_tex = MakePicture(*bytes);
            PageUpdateMat(tile.material);
        }
        awaited.pop_front();
    }
}

MaterialSkmContent::Material MaterialSkmContent::PageCurrentMaterial() const
{
    const Material current = MaterialBaseContent::PageCurrentMaterial();
    if (shared->hack_mat_in_model && current == shared->hack_mat_in_model)
        return shared->hack_mat_skm;
    SkmMaterialStillSelected(nullptr, nullptr);
    return current;
}

MaterialBaseContent::Thumbnail
MaterialSkmContent::GetMaterialThumbnail(const SourceMaterial& material) const
{
    return {{1, 1, 1, 1}, material.must_free_tex ? material.must_free_tex : loadingPicture};
}
