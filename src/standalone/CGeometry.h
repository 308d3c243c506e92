#pragma once
// Undo steps, materials and strokes of a local model: what it needs beyond its geometry, to which
// it belongs. Materials are a table of their records.

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "geometry/Geometry.h"
#include "standalone/Transaction.h"
#include "wire/QCommand.h"

// One material, as its records say it, in the order of the model's table. Copies share the picture.
struct CMat {
    std::string name;                         // empty: a place never filled
    std::shared_ptr<const QMaterialDef> qdef; // none: never defined
    std::shared_ptr<const QCommand> texture;  // its "texture" record; none: no picture
};

// From any thread to the main one; nothing happens if another model has come by then.
void PostForModel(std::weak_ptr<Geometry> geometry, std::function<void()> action);

class CGeometry final : public ICGeometry {
public:
    explicit CGeometry(std::weak_ptr<Geometry> geometry) : geometry(std::move(geometry)) {}
    const std::weak_ptr<Geometry> geometry;

    // ── Geometry thread ──

    using History = std::vector<Transaction::Ref>;
    std::array<History, 2> transacts; // to undo, the oldest first; to redo, the next one last
    std::vector<CMat> cmaterials;
    // To the main thread, by PostForModel.
    void Th_UpdatedHistory();
    void Th_UpdatedMaterials();              // only the newest table arrives
    void Th_UpdateTexture(const CMat& cmat); // once the newest table is there

    // ── Any thread ──

    std::mutex cnotelines_lock; // guards the next one
    std::vector<QNoteLine> cnotelines;

    // ── Main thread, while the model loads; then for its end ──

    void MaterialLoaded(const QCommand& command) override;
    void TextureLoaded(const QCommand& command) override;
    void LoadedNotes(const std::vector<QNoteLine>& note_lines) override;
    void Dispose() override; // every step is cancelled

private:
    std::atomic<IdentityToken> cmaterials_version;
    // Main thread. In the table before, these materials may have no picture.
    std::vector<std::shared_ptr<const QCommand>> textures_for_next_table;
};
