#include "standalone/C_Material.h"

#include "core/SceneLoader.h"
#include "engine/gpu/Texture.h"
#include "engine/platform/Numbers.h"
#include "geometry/SourceMaterial.h"
#include "link/InboundCommands.h"
#include "render/TextureProjection.h"
#include "wire/KApplyGeometry.h"

// ── Painting ──

std::optional<Vector2d> C_Material::GetUVAtPoint(const FaceDefinition& fdef, bool back_side,
                                                 const Vector3d& pt)
{
    const auto& uv = back_side ? fdef.uv2 : fdef.uv1;
    const auto& material = fdef.GetSourceMaterial(!back_side);
    if (!uv || !material || !material->has_texture || !(material->width_inches > 0) ||
        !(material->height_inches > 0))
        return std::nullopt;
    const engine::Vector3 p(pt);
    const engine::Vector3 at = (*uv)[0] + p.x * (*uv)[1] + p.y * (*uv)[2] + p.z * (*uv)[3];
    const float divisor = at.z != 0 ? at.z : 1;
    return Vector2d(at.x / material->width_inches / divisor,
                    at.y / material->height_inches / divisor);
}

bool C_Material::IsPainted(const FaceDefinition& fdef)
{
    return !fdef.mat1->is_default_material || !fdef.mat2->is_default_material;
}

void C_Material::Paint(ContentEdit& cedit, const std::string& matname)
{
    using ESide = CSelection::ESide;
    const auto material = cedit.GetSourceMaterial(matname);
    for (auto& [face, side] : cedit.csel->FacesWithSideMarker()) {
        const bool front = side != ESide::OnlyBack, back = side != ESide::OnlyFront;
        ContentEdit* origin = cedit.csel->TryGetFaceDefinitionOrigin(face);
        ContentEdit& owner = origin ? *origin : cedit;
        if (owner.FaceEdgeDefinitionIsRemoved(face) ||
            ((!front || face->mat1 == material) && (!back || face->mat2 == material)))
            continue;
        const FaceRef painted = ContentEdit::Duplicate(*face);
        if (front)
            painted->mat1 = material;
        if (back)
            painted->mat2 = material;
        if (back && painted->uv1 && !painted->uv2) // legible, whatever the front shows
            painted->uv2 = DefaultPosition(-engine::Vector3(painted->plane.normal));
        ContentEdit::FixUVForTexture(*painted);
        owner.RemoveFaceEdgeDefinition(face);
        owner.AddFaceEdgeDefinition(painted);
    }
    for (const GroupRef& gdef : cedit.SelectedGroups()) {
        if (gdef->material == material)
            continue;
        const GroupRef painted = ContentEdit::Replacement(*gdef);
        painted->material = material;
        cedit.RemoveGroupDefinition(gdef);
        cedit.AddGroupDefinition(painted);
    }
}

// ── The table ──

// Installed when the edit is applied. Of several, the last one has all changes.
static void SetTable(BaseContentEdit& cedit, std::vector<CMat> table,
                     const std::string& texture_name_changed = {})
{
    cedit.RecordExtraTransaction(
        std::make_shared<MaterialsTransaction>(table, texture_name_changed), false);
    cedit.changed_materials = std::move(table);
}

static void Apply(BaseContentEdit& cedit, const std::string& name,
                  const std::function<void(QMaterialDef&, CMat&)>& update)
{
    std::vector<CMat> table = cedit.GetMaterialsList();
    for (CMat& material : table) {
        if (material.name != name)
            continue;
        const auto texture = material.texture;
        const auto changed = std::make_shared<QMaterialDef>(*material.qdef);
        update(*changed, material);
        material.qdef = changed;
        const bool other_texture = material.texture != texture;
        SetTable(cedit, std::move(table), other_texture ? name : "");
        return;
    }
}

static void RemoveTexture(QMaterialDef& qdef, CMat& material)
{
    qdef.width = qdef.height = -1;
    qdef.pixel_width = qdef.pixel_height = 0;
    material.texture = nullptr;
}

void C_Material::ColorMaterial(BaseContentEdit& cedit, const std::string& name, uint32_t colrgb,
                               float alpha)
{
    Apply(cedit, name, [&](QMaterialDef& qdef, CMat& material) {
        if (qdef.color != colrgb) // else only how clear it is, or its finish
            RemoveTexture(qdef, material);
        qdef.color = colrgb;
        qdef.alpha = alpha;
    });
}

void C_Material::RenameMaterial(BaseContentEdit& cedit, const std::string& name,
                                const std::string& new_display_name)
{
    Apply(cedit, name, [&](QMaterialDef& qdef, CMat&) {
        qdef.display_name = UniqueMaterialDisplayName(cedit, new_display_name, name);
    });
}

void C_Material::SetExtra(BaseContentEdit& cedit, const std::string& name,
                          const std::vector<double>& extra)
{
    Apply(cedit, name, [&](QMaterialDef& qdef, CMat&) { qdef.extra = extra; });
}

void C_Material::SetTexture(BaseContentEdit& cedit, const std::string& name,
                            const RawBytes& rawdata)
{
    constexpr int UNKNOWN_SIZE = 256;
    constexpr double PIXELS_PER_INCH = 72;

    Apply(cedit, name, [&](QMaterialDef& qdef, CMat& material) {
        RemoveTexture(qdef, material);
        if (rawdata.empty())
            return;
        auto [width, height] = engine::ImageSize(rawdata).value_or(std::pair{0, 0});
        if (width < 1 || height < 1)
            width = height = UNKNOWN_SIZE;
        qdef.pixel_width = width;
        qdef.pixel_height = height;
        qdef.width = width / PIXELS_PER_INCH;
        qdef.height = height / PIXELS_PER_INCH;
        auto texture = std::make_shared<QCommand>();
        texture->cmd = "texture";
        texture->name = name;
        texture->rawdata = rawdata;
        material.texture = std::move(texture);
    });
}

// No other material has it, and the same edits give the same one.
static std::string NewInternalName(const std::vector<CMat>& table)
{
    constexpr std::string_view DIGITS = "0123456789ABCDEF";

    FreshIds draws;
    for (const CMat& material : table)
        for (size_t i = 0; i < material.name.size(); i++)
            draws.Mix(int(i) << 8 | uint8_t(material.name[i]));
    while (true) {
        std::string name;
        for (int i = 0; i < 16; i++) {
            const int byte = draws.Draw() & 0xFF;
            name += {DIGITS[byte >> 4], DIGITS[byte & 0xF], '-'};
        }
        name.pop_back();
        if (std::none_of(table.begin(), table.end(),
                         [&](const CMat& material) { return material.name == name; }))
            return name;
    }
}

namespace {
// Once the new material is in the table, the paint bucket hears its name, as from a desktop. When
// the edit is done again after an undo, nobody asks for it.
class TellNewMaterial final : public SubTransaction {
public:
    explicit TellNewMaterial(std::string name) : name(std::move(name)) {}
    SubTransactionRef Apply(IOpEditorCallback&) override
    {
        if (!name.empty())
            SceneLoader::OneShotEvent([name = name] {
                QCommand record;
                record.cmd = "new_mat";
                record.name = name;
                InboundCommands::Dispatch({record, nullptr, true});
            });
        return std::make_shared<TellNewMaterial>("");
    }

private:
    const std::string name; // empty: it has been told
};
} // namespace

void C_Material::NewMaterial(BaseContentEdit& cedit, const std::string& old_name)
{
    std::vector<CMat> table = cedit.GetMaterialsList();
    QMaterialDef qdef;
    qdef.display_name = "Material 1";
    qdef.alpha = 1;
    qdef.color = KApplyGeometry::ColRGB({1, 1, 1, 1});
    qdef.width = qdef.height = -1;
    const std::string name = NewInternalName(table);
    std::shared_ptr<QCommand> texture;
    for (const CMat& material : table)
        if (!old_name.empty() && material.name == old_name) {
            qdef = *material.qdef;
            if (material.texture) {
                texture = std::make_shared<QCommand>(*material.texture); // the bytes are shared
                texture->name = name;
            }
        }
    qdef.display_name = UniqueMaterialDisplayName(cedit, qdef.display_name, "");
    table.push_back({name, std::make_shared<const QMaterialDef>(std::move(qdef)), texture});
    SetTable(cedit, std::move(table), texture ? name : "");
    cedit.RecordExtraTransaction(std::make_shared<TellNewMaterial>(name), false);
}

namespace {
// Puts the default material in the place of another one, wherever that is when its turn comes.
class TakeMaterialOff final : public SubTransaction {
public:
    TakeMaterialOff(std::string name, std::shared_ptr<SourceMaterial> default_material)
        : name(std::move(name)), default_material(std::move(default_material))
    {
    }
    SubTransactionRef Apply(IOpEditorCallback& callback) override
    {
        SubTransactionRef all;
        for (const CDefRef& cdef : callback.Th_EnumAllCDefs())
            all = std::move(all) + TakeOff(cdef);
        return all ? all->Apply(callback) : nullptr;
    }

private:
    bool IsIt(const std::shared_ptr<SourceMaterial>& material) const
    {
        return material && !material->is_default_material && material->name == name;
    }
    SubTransactionRef TakeOff(const CDefRef& cdef) const // none: it isn't there
    {
        FaceEdgeList faces;
        std::vector<int> ids; // the same before and after
        for (const FaceEdgeRef& fedef : cdef->FacesEdges()) {
            const FaceDefinition* face = fedef->IfFace();
            if (!face || (!IsIt(face->mat1) && !IsIt(face->mat2)))
                continue;
            const FaceRef plain = ContentEdit::Duplicate(*face);
            plain->entity_id = face->entity_id;
            for (auto* side : {&plain->mat1, &plain->mat2})
                if (IsIt(*side))
                    *side = default_material;
            faces.push_back(plain);
            ids.push_back(face->entity_id);
        }
        FacesEdgesTransaction::GroupChanges groups;
        for (auto& [id, gdef] : cdef->subgroups())
            if (IsIt(gdef->material)) {
                const GroupRef plain = ContentEdit::Replacement(*gdef);
                plain->group_id = id;
                plain->material = default_material;
                groups.emplace_back(id, plain);
            }
        if (faces.empty() && groups.empty())
            return nullptr;
        return std::make_shared<FacesEdgesTransaction>(
            cdef, std::move(faces), std::move(ids),
            groups.empty() ? std::nullopt : std::optional(std::move(groups)));
    }

    const std::string name;
    const std::shared_ptr<SourceMaterial> default_material;
};
} // namespace

void C_Material::DeleteMaterial(BaseContentEdit& cedit, const std::string& name)
{
    std::vector<CMat> table = cedit.GetMaterialsList();
    if (std::erase_if(table, [&](const CMat& material) { return material.name == name; }) == 0)
        return;
    cedit.RecordExtraTransaction(
        std::make_shared<TakeMaterialOff>(name, cedit.GetSourceMaterial("")), false);
    SetTable(cedit, std::move(table));
}

// ── Display names ──

// "Brick 12" is "Brick" with the digits "12", and so is "Brick 12 old".
static std::optional<std::pair<std::string, std::string>> SplitNumber(const std::string& text)
{
    constexpr const char* DIGITS = "0123456789";

    for (size_t blank = text.rfind(' '); blank != std::string::npos && blank > 0;
         blank = text.rfind(' ', blank - 1)) {
        const size_t end = std::min(text.find_first_not_of(DIGITS, blank + 1), text.size());
        if (end > blank + 1)
            return std::pair{text.substr(0, blank), text.substr(blank + 1, end - blank - 1)};
    }
    return std::nullopt;
}

std::string C_Material::UniqueMaterialDisplayName(const BaseContentEdit& cedit,
                                                  const std::string& display_name,
                                                  const std::string& ignore_existing_name)
{
    constexpr size_t TOO_MANY_DIGITS = 9;

    std::vector<std::string> others;
    for (const CMat& material : cedit.GetMaterialsList())
        if (ignore_existing_name.empty() || material.name != ignore_existing_name)
            others.push_back(material.qdef->display_name);
    if (std::find(others.begin(), others.end(), display_name) == others.end())
        return display_name;

    std::string base = display_name;
    int number = 1;
    if (auto parts = SplitNumber(display_name)) {
        base = parts->first;
        if (parts->second.size() < TOO_MANY_DIGITS)
            number = engine::ParseInt(parts->second).value_or(0) + 1;
    }
    std::unordered_set<int> taken;
    for (const std::string& other : others)
        if (auto parts = SplitNumber(other); parts && parts->first == base)
            if (auto used = engine::ParseInt(parts->second))
                taken.insert(*used);
    while (taken.contains(number))
        number++;
    return base + " " + std::to_string(number);
}
