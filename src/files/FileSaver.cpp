#include "files/FileSaver.h"

#include "core/CheckFinite.h"
#include "core/HeapQ.h"
#include "core/InMainThread.h"
#include "core/Offered.h"
#include "core/QuorvaneVersion.h"
#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "engine/gpu/Texture.h"
#include "files/IShownStrokes.h"
#include "geometry/HSMaterial.h"
#include "geometry/OwnFrame.h"
#include "link/NetworkConn.h"
#include "model/Model.h"
#include "render/Materials.h"
#include "standalone/C_Notes.h"
#include "standalone/IUpperSides.h"
#include "wire/KApplyGeometry.h"

using engine::Path;
namespace fs = std::filesystem;

namespace {

// Somebody gave the file another name, or removed it. It mustn't come back.
struct FileIsGone : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// None until it has come: then a single pixel stands in for it.
engine::Ref<engine::Texture> ShownPicture(SourceMaterial& material)
{
    const auto shown = material.GetHSMaterial(false, false)->texture;
    if (!shown || !shown->texture)
        return {};
    const bool is_stand_in = shown->texsize == engine::Vector2(1, 1) &&
                             shown->texture->Width() == 1 && shown->texture->Height() == 1;
    return is_stand_in ? engine::Ref<engine::Texture>() : shown->texture;
}

} // namespace

FileSaver::FileSaver(std::shared_ptr<Geometry> geometry) : geometry(std::move(geometry)) {}

// ── The file ──

void FileSaver::Th_SaveFile(const Path& path)
{
    if (path.empty())
        throw std::runtime_error("cannot save with empty file name");
    const Path fresh = path.string() + ".new"; // the next save overwrites what a crash has left
    std::string failure;
    try {
        const bool replaces = fs::exists(path);
        engine::FileWriter out(fresh);
        Th_SaveToStream([&](std::span<const uint8_t> bytes) { out.Write(bytes); });
        out.Finish();
        // People rename and delete files on the main thread.
        RunInMainThread([&] {
            if (replaces && !fs::exists(path))
                throw FileIsGone(path.string() + " was renamed or deleted while it was saved");
            engine::ReplaceFile(fresh, path);
        });
        return;
    } catch (const FileIsGone& gone) {
        engine::Log::Warning(gone.what());
        failure = gone.what();
    } catch (const std::exception& error) {
        engine::Log::Exception();
        failure = error.what();
        NetworkConn::ShowMessageBox(
            {.title = "Error",
             .is_red = true,
             .text = "Failed to save '" + path.string() + "'!\n\n" + failure});
    }
    std::error_code ignored; // the next save empties it
    fs::remove(fresh, ignored);
    throw SaveFailureShown(failure);
}

void FileSaver::Th_SaveToStream(WriteFunc write_func)
{
    write = std::move(write_func);
    Surroundings now;
    RunInMainThread([&] { now = LookRound(); });
    ChooseOwnPictures(now.materials);

    EmitClearModel();
    EmitNotes(std::move(now.strokes));
    EmitMaterials(now.materials);
    QCmdStartUpdate update;
    update.id_list = {0};
    update.transform = now.axes;
    Emit(update);
    EmitDefinitions(now.materials);
    QCmdModelComplete complete;
    complete.v = {double(std::ranges::count_if(now.materials, [](const Material& material) {
        return material.own_picture || material.has_shown_picture;
    }))};
    Emit(complete);
    EmitSetConfig("length_format", now.length_format);
    EmitSetConfig("allowed_actions", now.allowed_actions);
    EmitSetConfig("snap_scale", {0.022});
    EmitTextures(now.materials);
    Emit(QCmdTexturesComplete());
    write = nullptr;
}

template <class Record>
void FileSaver::Emit(const Record& record)
{
    const std::string text = engine::ToJson(record);
    // With the zero byte that ends it.
    write({reinterpret_cast<const uint8_t*>(text.c_str()), text.size() + 1});
}

template <class Record, class Value>
void FileSaver::Emit(Record record, std::span<const Value> raw)
{
    if (raw.size_bytes() > size_t(std::numeric_limits<int>::max()))
        throw std::runtime_error("a part of the model is too large for a file");
    record.rawlength = int(raw.size_bytes());
    Emit(record);
    if (!raw.empty())
        write({reinterpret_cast<const uint8_t*>(raw.data()), raw.size_bytes()});
}

void FileSaver::EmitSetConfig(const std::string& name, std::vector<double> v)
{
    QCmdSetConfig config;
    config.name = name;
    config.v = std::move(v);
    Emit(config);
}

// ── What the main thread knows ──

FileSaver::Surroundings FileSaver::LookRound() const
{
    Model& model = *SceneLoader::Get<Model>();
    if (model.geometry != geometry)
        throw std::runtime_error("another model was opened");
    Surroundings now;
    if (auto* local = dynamic_cast<CGeometry*>(geometry->cgeometry.get()))
        now.strokes = C_Notes::CopyAllNoteLinesForSave(local);
    else if (auto shown = Offered<IShownStrokes>())
        now.strokes = shown->Strokes();
    for (auto& source : model.materials->GetNonDefaultModelMaterials())
        if (source)
            now.materials.push_back(Describe(source));
    now.length_format = {double(model.length_format)};
    now.allowed_actions.assign(model.allowed_actions.begin(), model.allowed_actions.end());
    std::lock_guard hold(model.axes_transform_lock);
    now.axes = KApplyGeometry::Matrix16a(model.nonnative_axes_transform);
    return now;
}

FileSaver::Material FileSaver::Describe(const std::shared_ptr<SourceMaterial>& source)
{
    Material material;
    material.source = source;
    material.textured = source->has_texture;
    material.for_image = source->for_image;
    material.transparent = source->transparency_in_texture;
    QMaterialDef& def = material.def;
    const engine::Color color = source->color;
    def.display_name = source->display_name;
    def.alpha = color.a;
    def.color = KApplyGeometry::ColRGB(color);
    def.extra = source->extra;
    def.width = -1;
    if (!material.textured)
        return material;
    def.width = KApplyGeometry::Scale(source->width_meters);
    def.height = KApplyGeometry::Scale(source->height_meters);
    if (const auto picture = ShownPicture(*source)) {
        material.has_shown_picture = true;
        def.pixel_width = picture->Width();
        def.pixel_height = picture->Height();
    }
    return material;
}

// What is shown may have been scaled down, and costs time to be encoded. A local model keeps the
// picture files themselves, and they are as good as ever.
void FileSaver::ChooseOwnPictures(std::vector<Material>& materials) const
{
    auto* local = dynamic_cast<CGeometry*>(geometry->cgeometry.get());
    if (!local)
        return;
    std::unordered_map<std::string, std::shared_ptr<const QCommand>> pictures;
    for (const CMat& known : local->cmaterials)
        if (known.texture)
            pictures[known.name] = known.texture;
    for (Material& material : materials) {
        const auto found = pictures.find(material.source->name);
        if (!material.textured || found == pictures.end())
            continue;
        const QCommand& record = *found->second;
        constexpr int NEEDS_NO_LOOK = 255;
        const bool is_recolored = !record.transform.empty() && record.undone_ops < NEEDS_NO_LOOK;
        if (record.rawdata.empty() || !record.id_list.empty() || is_recolored)
            continue; // it isn't the picture that is shown
        material.own_picture = found->second;
        const auto size = engine::ImageSize(record.rawdata).value_or(std::pair{0, 0});
        std::tie(material.def.pixel_width, material.def.pixel_height) = size;
    }
}

// ── Records ──

std::vector<double> FileSaver::BoundsOf(ComponentDefinition& cdef) const
{
    const engine::Bounds bounds = OwnBounds(*geometry, cdef); // only this thread changes anything
    return KApplyGeometry::Vec3a({Vector3d(bounds.Min()), Vector3d(bounds.Max())});
}

void FileSaver::EmitClearModel()
{
    constexpr int TUTORIAL = 0, MODELLER = 0, SCALE = 0;
    QCmdClearModel clear;
    clear.id = RB_VERSION_ID;
    clear.v = {double(Geometry::ReadAccess(*geometry).CountTotalCDefs()), TUTORIAL, MODELLER, SCALE,
               NetworkConn::ESF_EDIT_NATIVE_GROUP};
    clear.transform = BoundsOf(*geometry->topggeom->gdef->cdef);
    Emit(clear);
}

void FileSaver::EmitNotes(std::vector<QNoteLine> strokes)
{
    if (strokes.empty())
        return;
    std::vector<float> points;
    for (const QNoteLine& stroke : strokes)
        for (engine::Vector3 point : stroke.pts) {
            const auto numbers = KApplyGeometry::Vec3a(point);
            points.insert(points.end(), numbers.begin(), numbers.end());
        }
    QCmdNotes notes;
    notes.notes = std::move(strokes);
    Emit(std::move(notes), std::span<const float>(points));
}

void FileSaver::EmitMaterials(const std::vector<Material>& materials)
{
    QCmdMaterials names;
    names.transform = KApplyGeometry::Matrix16a(Matrix4x4d::identity);
    for (const Material& material : materials)
        names.names.push_back(material.source->name);
    Emit(names);
    for (const Material& material : materials) {
        QCmdMaterial record;
        record.name = material.source->name;
        record.material_def = material.def;
        Emit(record);
    }
}

// The model itself first, then what looks largest in it; each once, wherever it is placed.
void FileSaver::EmitDefinitions(const std::vector<Material>& materials)
{
    DefinitionWriter::StoredMaterials stored;
    for (const Material& material : materials) {
        DefinitionWriter::StoredMaterial known{int(stored.size())};
        if (material.textured) {
            known.width = float(material.def.width);
            known.height = float(material.def.height);
        }
        stored[material.source.get()] = known;
    }
    DefinitionWriter writer(std::move(stored));

    struct Waiting {
        std::shared_ptr<ComponentDefinition> cdef;
        float scale;
    };
    HeapQ<Waiting> queue;
    std::unordered_set<const ComponentDefinition*> already_saved;
    queue.Push(0, {geometry->topggeom->gdef->cdef, 1});
    while (!queue.Empty()) {
        const auto [cdef, scale] = queue.Pop();
        if (!already_saved.insert(cdef.get()).second)
            continue;
        writer.Write(*cdef);
        QCmdSetEntities record;
        record.id = cdef->cdef_id.value_or(0);
        record.name = cdef->cdef_name;
        record.transform = BoundsOf(*cdef);
        if (record.id != 0 && cdef->CfAlwaysFacingCamera())
            record.v = {ComponentDefinition::CF_ALWAYS_FACING_CAMERA};
        record.dyncomp = std::move(writer.dyncomps);
        Emit(std::move(record), std::span<const double>(writer.payload));

        for (auto& [inner, matrix] : writer.placed) {
            const engine::Vector3 scales = matrix.ExtractScale();
            const float inner_scale = scale * std::max({scales.x, scales.y, scales.z});
            const auto corners = QCommand::Vec3dList(BoundsOf(*inner));
            const float size = float((corners[1] - corners[0]).magnitude());
            queue.Push(inner_scale * size, {inner, inner_scale});
        }
    }
}

// ── Pictures ──

void FileSaver::EmitTexture(const Material& material, std::span<const uint8_t> picture)
{
    constexpr int LOOK_FOR_CLEAR_PIXELS = 128;
    QCmdTexture record;
    record.name = material.source->name;
    if (material.transparent)
        record.undone_ops = LOOK_FOR_CLEAR_PIXELS;
    if (material.for_image)
        record.v = {1};
    Emit(std::move(record), picture);
}

void FileSaver::EmitTextures(const std::vector<Material>& materials)
{
    for (const Material& material : materials) {
        if (material.own_picture) {
            const RawBytes& file = material.own_picture->rawdata;
            EmitTexture(material, {file.data(), file.size()});
        } else if (material.has_shown_picture) {
            std::vector<uint8_t> file;
            RunInMainThread([&] { // one a frame, since this holds up what the person sees
                if (const auto picture = ShownPicture(*material.source))
                    file = Materials::GetTextureAsPng(picture, material.transparent);
            });
            EmitTexture(material, file);
        }
    }
}
