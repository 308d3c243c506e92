#pragma once
// Paints what is selected, and changes the model's table of materials. Changes of the table in one
// edit build on each other.

#include <functional>
#include <string>

#include "core/Vector2d.h"
#include "standalone/ContentEdit.h"
#include "wire/RawBytes.h"

struct C_Material {
    // Which point of the texture lies there, counted in whole pictures. None: the side has none.
    static std::optional<Vector2d> GetUVAtPoint(const FaceDefinition& fdef, bool back_side,
                                                const Vector3d& pt);

    static bool IsPainted(const FaceDefinition& fdef); // on any side
    // The picked sides of faces, and groups. The default material for a name that isn't there.
    static void Paint(ContentEdit& cedit, const std::string& matname);

    // ── The table; `name` is the internal one. Nothing happens when there is none ──

    // A copy has no picture. Empty: a new white one.
    static void NewMaterial(BaseContentEdit& cedit, const std::string& old_name);
    // What has it gets the default one.
    static void DeleteMaterial(BaseContentEdit& cedit, const std::string& name);
    static void ColorMaterial(BaseContentEdit& cedit, const std::string& name, uint32_t colrgb,
                              float alpha); // without texture
    static void RenameMaterial(BaseContentEdit& cedit, const std::string& name,
                               const std::string& new_display_name);
    static void SetExtra(BaseContentEdit& cedit, const std::string& name,
                         const std::vector<double>& extra);
    // The bytes of a picture file. Empty: without texture.
    static void SetTexture(BaseContentEdit& cedit, const std::string& name,
                           const RawBytes& rawdata);

    // As people see it, with a number when another material has that name.
    static std::string UniqueMaterialDisplayName(const BaseContentEdit& cedit,
                                                 const std::string& display_name,
                                                 const std::string& ignore_existing_name);
};
