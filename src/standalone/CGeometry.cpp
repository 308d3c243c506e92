#include "standalone/CGeometry.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "model/Model.h"
#include "render/IModelRoot.h"
#include "render/Materials.h"

void PostForModel(std::weak_ptr<Geometry> geometry, std::function<void()> action)
{
    SceneLoader::OneShotEvent([geometry = std::move(geometry), action = std::move(action)] {
        auto root = Offered<IModelRoot>();
        auto alive = geometry.lock();
        if (root && alive && root->CurrentGeometry() == alive)
            action();
    });
}

// ── To the main thread ──

void CGeometry::Th_UpdatedHistory()
{
    auto& [undo, redo] = transacts;
    std::vector<std::string> names;
    for (auto& step : undo)
        names.push_back(step->name);
    for (auto step = redo.rbegin(); step != redo.rend(); ++step)
        names.push_back((*step)->name);
    PostForModel(geometry, [names = std::move(names), undone = int(redo.size())] {
        SceneLoader::Get<Model>()->SetUndoHistory(names, undone);
    });
}

void CGeometry::Th_UpdatedMaterials()
{
    const IdentityToken version = IdentityToken::New();
    cmaterials_version = version;
    // The model owns this, and the action runs only while the model is there.
    PostForModel(geometry, [this, version, table = cmaterials] {
        if (cmaterials_version.load() != version)
            return; // a newer table is on its way
        auto materials = SceneLoader::Get<Materials>();
        std::vector<std::string> names;
        for (size_t i = 0; i < table.size(); i++)
            names.push_back(table[i].name.empty() ? "Undefined " + std::to_string(i)
                                                  : table[i].name);
        materials->SetNames(std::move(names));
        for (auto& material : table) {
            if (!material.qdef)
                continue;
            QCommand record;
            record.cmd = "material";
            record.name = material.name;
            record.material_def = *material.qdef;
            materials->ImportMaterial(record);
        }
        for (auto& texture : std::exchange(textures_for_next_table, {}))
            if (std::any_of(table.begin(), table.end(),
                            [&](const CMat& material) { return material.texture == texture; }))
                materials->ImportTexture(*texture);
    });
}

void CGeometry::Th_UpdateTexture(const CMat& cmat)
{
    if (!cmat.texture)
        return;
    PostForModel(geometry, [this, version = cmaterials_version.load(), texture = cmat.texture] {
        if (cmaterials_version.load() != version)
            textures_for_next_table.push_back(texture);
        else
            SceneLoader::Get<Materials>()->ImportTexture(*texture);
    });
}

// ── While the model loads ──

void CGeometry::MaterialLoaded(const QCommand& command)
{
    auto materials = SceneLoader::Get<Materials>();
    const int index = materials->GetMaterialIndex(command.name);
    if (index < 0)
        return;
    cmaterials.resize(materials->GetNonDefaultMaterialCount());
    cmaterials.at(index) = {command.name,
                            std::make_shared<const QMaterialDef>(command.material_def), nullptr};
}

void CGeometry::TextureLoaded(const QCommand& command)
{
    const int index = SceneLoader::Get<Materials>()->GetMaterialIndex(command.name);
    if (index >= 0 && index < int(cmaterials.size()))
        cmaterials[index].texture = std::make_shared<const QCommand>(command);
}

void CGeometry::LoadedNotes(const std::vector<QNoteLine>& note_lines)
{
    std::lock_guard hold(cnotelines_lock);
    cnotelines = note_lines;
}

void CGeometry::Dispose()
{
    for (auto& steps : transacts) {
        for (auto& step : steps)
            step->Cancel();
        steps.clear();
    }
}
