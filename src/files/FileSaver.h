#pragma once
// Writes a model into a file, as the records that a desktop would stream. The file that is there
// stays until the new one is whole. One object for each save.
//
//     FileSaver(geometry).Th_SaveFile(path);
//
// Geometry thread, without the write lock: nobody changes the model meanwhile, and the main thread,
// which has a share in the work, may read it.

#include <functional>
#include <memory>
#include <optional>

#include "engine/platform/Files.h"
#include "files/DefinitionWriter.h"
#include "files/FileRecords.h"

class Geometry;

class FileSaver {
public:
    using WriteFunc = std::function<void(std::span<const uint8_t> bytes)>;

    explicit FileSaver(std::shared_ptr<Geometry> geometry);

    // Throws SaveFailureShown when the file wasn't written. A box says why, except when the file
    // has been renamed or deleted meanwhile.
    void Th_SaveFile(const engine::Path& path);
    void Th_SaveToStream(WriteFunc write);

private:
    // What the main thread knows of the model, at one moment.
    struct Material {
        std::shared_ptr<SourceMaterial> source;
        QMaterialDef def;
        bool textured = false, for_image = false, transparent = false;
        bool has_shown_picture = false;
        std::shared_ptr<const QCommand> own_picture; // the file from which that was made
    };
    struct Surroundings {
        std::vector<QNoteLine> strokes;
        std::vector<Material> materials;
        std::vector<double> axes, length_format, allowed_actions;
    };
    Surroundings LookRound() const; // main thread
    static Material Describe(const std::shared_ptr<SourceMaterial>& source);
    void ChooseOwnPictures(std::vector<Material>& materials) const;

    void EmitClearModel();
    void EmitNotes(std::vector<QNoteLine> strokes);
    void EmitMaterials(const std::vector<Material>& materials);
    void EmitDefinitions(const std::vector<Material>& materials);
    void EmitTextures(const std::vector<Material>& materials);
    void EmitTexture(const Material& material, std::span<const uint8_t> picture);
    void EmitSetConfig(const std::string& name, std::vector<double> v);
    template <class Record>
    void Emit(const Record& record);
    template <class Record, class Value>
    void Emit(Record record, std::span<const Value> raw);
    std::vector<double> BoundsOf(ComponentDefinition& cdef) const;

    const std::shared_ptr<Geometry> geometry;
    WriteFunc write;
};
