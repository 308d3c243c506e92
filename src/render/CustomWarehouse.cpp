/*
 * Writes the current model to a file as a room, and shows such a file in place of the standard
 * studio. DumpNew writes the new file, Reload reads it through Reader, and ConfirmNewFile moves it
 * over the kept one. StoreUpdatedRegistry then records whether a custom room is in use, and
 * LoadFromRegistry goes by that record to show the kept file again. The static methods share one
 * state, which holds the scene objects and owns the meshes and textures of the room shown, and
 * Initialize has to fill it before a room can be loaded.
 */
#include "render/CustomWarehouse.h"

#include <condition_variable>
#include <mutex>

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "render/DrawnModel.h"
#include "render/IModelRoot.h"
#include "render/LargeSketchPiece.h"
#include "render/Materials.h"
#include "render/ShadowVSM.h"
#include "render/TextureOps.h"
#include "render/WarehouseFile.h"

using namespace engine;

BOOST_DESCRIBE_STRUCT(CustomWarehouse, (),
                      (customWarehousePrefab, fadingPolygonMatQ, transparentPolygonMatQ,
                       shiftableMatQ, shiftableNoTexMat, customDepthShader))
ENGINE_COMPONENT(CustomWarehouse)

namespace {

constexpr const char* PREFERENCE = "unity_customwarehouse";

struct Contents { // what goes when the room changes
    std::vector<Owned<Mesh>> meshes;
    std::vector<Owned<Texture>> textures;
};
struct State {
    Ref<SceneObject> static_geometry, studio;
    Ref<SceneObject> custom_warehouse; // none: the studio is shown
    Contents contents;
    Quaternion light_direction{1, 0, 0, 0};
    bool new_file_was_lost = false; // it was to be kept, but couldn't be
};
RunState<State> warehouse;

// Holds the geometry thread behind all that was asked of it before, for as long as it lives.
class StandStill {
public:
    // Queues a function that reports its arrival and then sleeps on the geometry thread until the
    // destructor releases it. The constructor returns once that function runs, so work queued
    // earlier is done by then. If it couldn't be queued, there is no wait.
    explicit StandStill(GeomBkgndThread& thread)
    {
        // The function has its own share of the hold, so the mutex and condition still exist if
        // the thread wakes after this object is gone.
        const bool queued = thread.RWaitForSync([hold = hold] {
            std::unique_lock lock(hold->mutex);
            hold->reached = true;
            SceneLoader::OneShotEvent([] {}); // wakes the main thread
            hold->change.wait(lock, [&] { return hold->released; });
        });
        auto reached = [&] {
            std::lock_guard lock(hold->mutex);
            return hold->reached;
        };
        // What is queued before may itself wait for the main thread.
        while (queued && !reached())
            SceneLoader::WaitForAndRunOneShotEvents(0.1);
    }
    ~StandStill()
    {
        std::lock_guard lock(hold->mutex);
        hold->released = true;
        hold->change.notify_all();
    }
    StandStill(const StandStill&) = delete;

private:
    struct Hold {
        std::mutex mutex;
        std::condition_variable change;
        bool reached = false, released = false;
    };
    const std::shared_ptr<Hold> hold = std::make_shared<Hold>();
};

bool KeepsOne()
{
    // A missing preference reads as empty text, which counts as no.
    return Preferences::Get(PREFERENCE).value_or("").starts_with("1");
}

void RemoveQuietly(const std::filesystem::path& file)
{
    // With an error code the removal doesn't throw, and a file that isn't there is no error.
    std::error_code nobody_minds;
    std::filesystem::remove(file, nobody_minds);
}

} // namespace

Ref<SceneObject> CustomWarehouse::Initialize()
{
    // Reload puts the room below this object, so this has to run first. The studio may be missing;
    // then there is just nothing to hide.
    warehouse->static_geometry = SceneLoader::FindObjectByName("Static Geometry");
    if (auto studio = warehouse->static_geometry->transform->Find("Studio"))
        warehouse->studio = studio->object;
    return warehouse->static_geometry;
}

bool CustomWarehouse::HasGotCustomWarehouse()
{
    return bool(warehouse->custom_warehouse);
}

// ── Writing ──

void CustomWarehouse::DumpNew(bool force_identity_matrix)
{
    auto root = Offered<IModelRoot>();
    const auto geometry = root->CurrentGeometry();
    if (geometry && geometry->bkgnd_thread->UpdateIsOpen())
        throw std::runtime_error("the model is being updated and can't become the room now");
    std::vector<uint8_t> file;
    if (geometry) {
        StandStill hold(*geometry->bkgnd_thread);
        // While it waited, StandStill ran events of the main thread, and one of them may have
        // changed the model. The geometry held would then no longer be the one written.
        if (root->CurrentGeometry() != geometry)
            throw std::runtime_error("another model was opened meanwhile");
        root->Renderer()->Inside().MainThreadFlushGeometry(*root->Renderer());
        file = warehouse_file::Write(force_identity_matrix);
    } else {
        file = warehouse_file::Write(force_identity_matrix);
    }
    // The hold has ended by now, so the geometry thread doesn't stand still while the file is
    // saved.
    SaveFile(GetNewWarehouseFilename(), file);
}

// ── Reading ──

namespace {

void Check(bool holds)
{
    if (!holds)
        throw InvalidDataException();
}

class Reader {
public:
    Reader(const CustomWarehouse& assets, std::span<const uint8_t> file) : assets(assets), in(file)
    {
    }

    // Everything goes below that object, which takes its place.
    void Read(Ref<SceneObject> into)
    {
        // The second number is read only if the first one matches, and always after it.
        const bool signed_twice = in.Read<int32_t>() == warehouse_file::SIG1 &&
                                  in.Read<int32_t>() == warehouse_file::SIG2;
        Check(signed_twice);
        warehouse_file::Header header;
        FromJson(warehouse_file::ReadText(in), header);
        // These values go straight into the transform and the light's rotation. A direction
        // without length would give no rotation, and the scale must be above zero.
        Check(CheckFinite::IsFinite(header.position) && CheckFinite::IsFinite(header.rotation) &&
              CheckFinite::IsFinite(header.light) && CheckFinite::IsFinite(header.scale) &&
              header.scale > 0 && Normalized(header.light) != Vector3(0));
        into->transform->SetLocalPosition(header.position);
        into->transform->SetLocalRotation(Euler(header.rotation));
        into->transform->SetLocalScale(Vector3(header.scale));
        light_direction = Look(header.light);
        // Only pieces count down, so a picture can stand anywhere before the piece that names it.
        // With two pieces and the blocks picture, piece, picture, piece, the loop ends after the
        // fourth, and bytes behind that aren't looked at.
        while (header.piece_count > 0) {
            switch (in.Read<int32_t>()) {
            case warehouse_file::BLK_TEXTURE:
                ReadPicture();
                break;
            case warehouse_file::BLK_PIECE:
                ReadPiece(into->transform);
                header.piece_count--;
                break;
            default:
                throw InvalidDataException();
            }
        }
    }

    Contents contents;
    Quaternion light_direction{1, 0, 0, 0};

private:
    struct Picture {
        warehouse_file::TextureDef def;
        Ref<Texture> texture; // none: its pixels make no picture
    };

    void ReadPicture()
    {
        Picture picture;
        auto& def = picture.def;
        FromJson(warehouse_file::ReadText(in), def);
        // The sizes in inches are divided by later, in MaterialFor; isnormal keeps out zero,
        // infinity and NaN, but lets negative sizes pass.
        Check((def.bytes_per_pixel == 3 || def.bytes_per_pixel == 4) && def.width > 0 &&
              def.height > 0 && std::isnormal(def.width_inches) &&
              std::isnormal(def.height_inches));
        // Multiplied in 64 bits, as 70000 by 70000 pixels would already overflow an int.
        const auto pixels = in.CheckCount(int64_t{def.width} * def.height,
                                          static_cast<size_t>(def.bytes_per_pixel));
        const auto bytes = in.ReadBytes(pixels * static_cast<size_t>(def.bytes_per_pixel));
        const int longest_side = SceneLoader::Get<Materials>()->GetMaximumTextureSize(nullptr);
        if (auto image = TextureOps::LoadPlainRows({def.width, def.height, 0, bytes}, longest_side,
                                                   "CustomWarehouseMat")) {
            picture.texture = Texture::Create(*image);
            picture.texture->filter = Filter::Trilinear;
            contents.textures.emplace_back(picture.texture);
        }
        // Added even if it has no texture: pieces name pictures by their place in this list, and
        // leaving one out would shift those behind it.
        pictures.push_back(std::move(picture));
    }

    void ReadPiece(Ref<Transform> parent)
    {
        const auto color = in.Read<std::array<uint8_t, 4>>();
        const auto picture = in.Read<int32_t>();
        // An empty read gives the current position, which the next line widens to all that is
        // left. The loader shortens that span by what it used, and the reader then skips as much:
        // 500 bytes before and 320 after mean 180 to skip.
        auto rest = in.ReadBytes(0);
        rest = {rest.data(), in.Left()};
        const size_t before = rest.size();
        auto mesh = LoadLargeSketchMesh(rest);
        in.ReadBytes(before - rest.size());
        // The bytes are already skipped, so a piece without a mesh is passed over and the next
        // block is still found. Read counts it as a piece all the same.
        if (!mesh)
            return;
        auto piece = SceneObject::Create("piece", parent);
        piece->layer = CustomWarehouse::CUSTOM_WAREHOUSE_MESH_LAYER;
        piece->Add<MeshHolder>()->mesh = mesh.Get();
        // The piece only refers to its mesh. Contents owns it and has to live as long as the piece
        // does.
        contents.meshes.push_back(std::move(mesh));
        auto renderer = piece->Add<MeshRenderer>();
        Properties block;
        renderer->materials = {MaterialFor(color, picture, block)};
        renderer->SetBlock(block);
    }

    Ref<Material> MaterialFor(std::array<uint8_t, 4> bytes, int picture, Properties& block)
    {
        const Color color{float(bytes[0]) / 255, float(bytes[1]) / 255, float(bytes[2]) / 255,
                          float(bytes[3]) / 255};
        // Brightness by the usual luma weights; it serves only to choose the z shift.
        const float grey = 0.299f * color.r + 0.587f * color.g + 0.114f * color.b;
        // A picture number that is negative or not yet read isn't an error: the piece gets its
        // plain colour.
        const bool known = picture >= 0 && static_cast<size_t>(picture) < pictures.size();
        if (!known || !pictures[static_cast<size_t>(picture)].texture) {
            block.Set("_Color", color);
            // In bytes, an alpha of 252 (0.988) is still transparent, and 253 (0.992) counts as
            // opaque.
            if (color.a < 0.99f)
                return assets.transparentPolygonMatQ;
            CustomWarehouse::ApplyZShift(block, grey, false);
            return assets.shiftableNoTexMat;
        }
        const auto& [def, texture] = pictures[static_cast<size_t>(picture)];
        block.Set("_MainTex", texture);
        block.Set("_MainTexSize", Vector4(1 / def.width_inches, 1 / def.height_inches, 0, 0));
        // White leaves the texture's own colours as they are; of the piece's colour, only the
        // alpha is passed on.
        block.Set("_Color", Color{1, 1, 1, color.a});
        if (def.base_mat == "fade")
            return assets.fadingPolygonMatQ;
        if (def.base_mat == "transparent")
            return assets.transparentPolygonMatQ;
        CustomWarehouse::ApplyZShift(block, grey, def.for_image > 0);
        return assets.shiftableMatQ;
    }

    const CustomWarehouse& assets;
    ByteReader in;
    std::vector<Picture> pictures;
};

} // namespace

void CustomWarehouse::ApplyZShift(Properties& block, float grey, bool for_image)
{
    // Brighter pieces are shifted more: black gets 0.1 and white 0.2, or 0.0375 and 0.075 for an
    // image.
    const float shift = grey * 0.1f + 0.1f;
    block.Set("_ZShift", for_image ? shift * 0.375f : shift);
}

void CustomWarehouse::Reload(bool old)
{
    // The old room goes before the file is even read, so after a failure the studio is shown, not
    // the room before.
    ResetStandardWarehouse();
    const auto file = ReadFile(old ? GetCustomWarehouseFilename() : GetNewWarehouseFilename());
    const auto assets = SceneLoader::Get<CustomWarehouse>();
    Reader reader(*assets, file);
    auto made = Instantiate(assets->customWarehousePrefab, warehouse->static_geometry->transform);
    try {
        reader.Read(made);
    } catch (const BadRecord&) {
        // Destroyed while the reader still owns the meshes and textures, so that no object is left
        // with ones already freed. The shared state hasn't been touched yet.
        DestroyNow(made);
        throw InvalidDataException();
    } catch (...) {
        DestroyNow(made);
        throw;
    }
    warehouse->custom_warehouse = made;
    warehouse->contents = std::move(reader.contents);
    // ComputeVSMShadow takes the direction from here, so this has to be set before the call at the
    // end.
    warehouse->light_direction = reader.light_direction;
    if (warehouse->studio)
        warehouse->studio->SetActive(false);
    if (auto root = Offered<IModelRoot>())
        root->SetCurrentFixedSunDirection(reader.light_direction);
    ComputeVSMShadow();
}

void CustomWarehouse::ResetStandardWarehouse()
{
    if (warehouse->custom_warehouse) {
        // The objects go first, and the meshes and textures they use are freed only at the end.
        DestroyNow(warehouse->custom_warehouse);
        warehouse->custom_warehouse = nullptr;
        if (auto root = Offered<IModelRoot>())
            root->SetCurrentFixedSunDirection({});
        if (warehouse->studio)
            warehouse->studio->SetActive(true);
    }
    warehouse->contents = {};
}

void CustomWarehouse::ComputeVSMShadow()
{
    if (!warehouse->custom_warehouse)
        return;
    auto maps = warehouse->custom_warehouse->Below<ShadowVSM>(true);
    if (maps.empty())
        return;
    const auto assets = SceneLoader::Get<CustomWarehouse>();
    // Filled in just once for each room, and before the check below, so that a hidden room has its
    // materials too.
    if (maps[0]->custom_materials.empty())
        maps[0]->custom_materials = {assets->fadingPolygonMatQ, assets->transparentPolygonMatQ,
                                     assets->shiftableMatQ, assets->shiftableNoTexMat};
    if (!warehouse->custom_warehouse->Active())
        return;
    ShadowVSM::ShadowParameters parameters;
    parameters.position = {0, 1, 0};
    parameters.rotation = warehouse->light_direction;
    parameters.renderCamera = [shader = assets->customDepthShader](Ref<Camera> camera) {
        // Only the pieces are on this layer, which ReadPiece gives them, so nothing else in the
        // scene casts a shadow here.
        camera->culling_mask = 1u << CUSTOM_WAREHOUSE_MESH_LAYER;
        camera->Render(shader, "VSMCustomShadow");
    };
    maps[0]->UpdateShadowsFull(parameters);
}

// ── Files ──

std::filesystem::path CustomWarehouse::GetCustomWarehouseFilename()
{
    return DataFolder() / "customwarehouse.dat";
}

std::filesystem::path CustomWarehouse::GetNewWarehouseFilename()
{
    return DataFolder() / "customwarehouse.new";
}

void CustomWarehouse::LoadFromRegistry(bool reset_if_null)
{
    if (KeepsOne()) {
        try {
            // Leaves at once on success. If Reload fails, it has already gone back to the studio
            // by itself, whatever the parameter says.
            Reload(true);
            return;
        } catch (const std::exception& failure) {
            Log::Warning(std::string("The custom warehouse can't be shown: ") + failure.what());
        }
    }
    // Without this flag, a room that is shown now stays when the preference says no.
    if (reset_if_null)
        ResetStandardWarehouse();
}

void CustomWarehouse::ConfirmNewFile()
{
    warehouse->new_file_was_lost = false;
    try {
        // Until here the kept file is untouched, so a new room can be tried with Reload and given
        // up again.
        ReplaceFile(GetNewWarehouseFilename(), GetCustomWarehouseFilename());
    } catch (const std::filesystem::filesystem_error& failure) {
        // Remembered for StoreUpdatedRegistry, which has to come after this call. The caller gets
        // no exception.
        warehouse->new_file_was_lost = true;
        Log::Error(std::string("The new warehouse can't be kept: ") + failure.what());
    }
}

void CustomWarehouse::StoreUpdatedRegistry()
{
    // Reading the flag also clears it, so just one call is skipped and the next one stores as
    // usual.
    if (std::exchange(warehouse->new_file_was_lost, false))
        return; // what was kept before still is
    // Has to come before RemoveOldFile, which reads this preference again: with "1" still in it,
    // the file of a room given up would stay.
    Preferences::Set(PREFERENCE, HasGotCustomWarehouse() ? "1" : "0");
    Preferences::Save();
    RemoveOldFile();
}

void CustomWarehouse::RemoveOldFile()
{
    // The file goes only if no custom room is shown and none is recorded either; one of the two is
    // enough to keep it.
    if (!HasGotCustomWarehouse() && !KeepsOne())
        RemoveQuietly(GetCustomWarehouseFilename());
}

void CustomWarehouse::RemoveNewFile()
{
    RemoveQuietly(GetNewWarehouseFilename());
}
