#pragma once
// Writes a COLLADA 1.4.1 document while the records of a model file are read. Only materials,
// strokes and what is placed where stay in memory.
//
// Faces of all definitions come first, then pictures, then the tree of groups, then materials.
// Plain groups and pictures are written out where they stand; components once, in a library.

#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "files/DaeGeometry.h"

class DaeDocument {
public:
    // Pictures go into `picture_folder`, which is made for the first one. The document refers to it
    // as `folder_name`.
    DaeDocument(const engine::Path& file, engine::Path picture_folder, std::string folder_name);

    void Process(const QCommand& record);
    bool IsComplete() const { return is_complete; }

private:
    // A definition, or the content of a picture that stands in the model.
    using Key = int64_t;
    static Key OfDefinition(int id) { return int64_t{id} << 32; }
    static Key OfPicture(int material) { return (int64_t{material} << 32) + 1; }
    struct Placed {
        Key key = 0;
        enum { Component, PlainGroup, Picture } kind = PlainGroup;
        int id = 0;                    // of the definition, or the picture's material
        int material = -1;             // of the group; -1: none
        std::array<double, 16> matrix; // row by row, metres
    };
    struct Definition {
        std::string name, geometry_id; // no id: it has no geometry
        bool has_texcoords = false;
        bool is_in_library = false;                  // a component, written once
        enum { Unseen, Open, Seen } inside = Unseen; // how far what it holds has been looked at
        std::set<int> materials;
        std::vector<Placed> placed;
    };
    struct Material {
        QMaterialDef def;
        bool seen = false;               // something in the model has it
        std::optional<bool> transparent; // its picture lets light through; none: no picture
    };

    void Materials(const QCommand& record);
    void StartDocument();
    void Strokes();
    void Entities(const QCommand& record);
    void ReadPlaced(const QCommand& record, Definition& definition);
    void PicturesInModel();
    void Texture(const QCommand& record);
    void WriteRest();

    void OpenLibrary(std::string_view name); // unless it is open
    void CloseLibrary();
    void AddGeometry(Definition& definition, const dae::Geometry& geometry, const std::string& id);
    void RefuseGroupsInsideThemselves();
    std::string WriteVisualScene();
    void WriteContent(Key key);
    void WriteInstance(const Definition& definition, int group_material);
    void WriteStrokesInstance();
    void WriteComponents();
    void WriteMaterials();
    void WriteEffect(int code);
    void WriteColor(std::string_view parent, std::string_view color);
    int MaterialIndex(const std::string& name) const; // BadRecord when there is none
    int KnownMaterial(int index) const { return index < int(materials.size()) ? index : -1; }

    XmlWriter xml;
    const engine::Path picture_folder;
    const std::string folder_name;
    dae::Ids ids;
    bool has_started = false, is_complete = false;
    std::string library; // the open one

    std::unordered_map<std::string, int> material_indices;
    std::vector<Material> materials;
    dae::EditFrame edit_frame;
    std::optional<QCommand> notes;
    std::vector<int> stroke_colors; // of strokes that were written
    OrderedMap<Key, Definition> definitions;
    std::vector<Key> pending_components;
};
