// The part of BigMeshes that finds a place for each pair of materials.

#include "render/BigMeshes.h"

using namespace engine;

bool BigMeshes::TwoMats::operator==(const TwoMats& other) const
{
    return flags == other.flags &&
           ((m1 == other.m1 && m2 == other.m2) || (m1 == other.m2 && m2 == other.m1));
}

size_t BigMeshes::HashTwoMats::operator()(const TwoMats& key) const
{
    std::hash<const HSMaterial*> hash;
    return hash(key.m1) + hash(key.m2) + key.flags;
}

MaterialPair& BigMeshes::Th_BuildMaterialPair(const std::shared_ptr<HSMaterial>& m1,
                                              const std::shared_ptr<HSMaterial>& m2, int face_flags)
{
    if (auto found = mat_pairs.find({m1.get(), m2.get(), face_flags}); found != mat_pairs.end())
        return *found->second;

    // O before T before C; the kinds follow from the two letters.
    static constexpr std::string_view ORDER = "OTC";
    auto rank = [](const HSMaterial& m) { return int(ORDER.find(m.TransparencyKind())); };
    std::shared_ptr<HSMaterial> first = m1, second = m2;
    if (rank(*second) < rank(*first))
        std::swap(first, second);
    static constexpr int KINDS[3][3] = {{0, 1, 3}, {1, 2, 4}, {3, 4, 5}};
    int kind = KINDS[rank(*first)][rank(*second)];
    if ((m1->flags | m2->flags) & HSMaterial::Passthrough) {
        kind = int(TransparentSides::Passthrough);
        bool front = m1->flags & HSMaterial::Passthrough;
        first = front ? m1 : m2;
        second = front ? m2 : m1;
    }
    if (first->flags & HSMaterial::PseudoOpacity && kind <= 2)
        kind += int(TransparentSides::PseudoOpaque);

    size_t meshes_before = th_bigmeshes.size();
    MaterialPair* pair;
    {
        std::lock_guard hold(updates_lock);
        MeshInfo& mesh = FindMeshFor(*first, *second, TransparentSides(kind));
        // A texture that takes two slots goes first.
        bool second_first = second->texture && second->texture->has_pbr_texture;
        mesh.InstallTexture(second_first ? second->texture : first->texture);
        mesh.InstallTexture(second_first ? first->texture : second->texture);

        uint32_t slot = mesh.material_pairs_free_list;
        auto& place = mesh.material_pairs[slot];
        if (!place) {
            place = std::make_unique<MaterialPair>();
            place->InitUnassigned(slot + 1);
        }
        mesh.material_pairs_free_list = place->materialpair_index;
        auto index = std::find_if(th_bigmeshes.begin(), th_bigmeshes.end(),
                                  [&](auto& m) { return m.get() == &mesh; }) -
                     th_bigmeshes.begin();
        *place = {first, second, uint16_t(index), slot, face_flags};
        for (const HSMaterial* material : {first.get(), second.get()})
            if (material->texture)
                ++mesh.texture_usage_count[mesh.TextureSlot(material->texture.get())];
        mesh.materials_updated = true;
        pair = place.get();
    }
    mat_pairs[{first.get(), second.get(), face_flags}] = pair;
    if (th_bigmeshes.size() > meshes_before)
        Th_TriggerFacesAdded(); // the new mesh began with a page for its faces
    return *pair;
}

MeshInfo& BigMeshes::FindMeshFor(const HSMaterial& first, const HSMaterial& second,
                                 TransparentSides kind)
{
    // Pass once over the meshes, from the one that last took a pair without new textures.
    int one_slot = -1, two_slots = -1;
    int count = int(th_bigmeshes.size());
    for (int step = 0; step < count; ++step) {
        int i = (round_robin_install_matpair + step) % count;
        MeshInfo& mesh = *th_bigmeshes[i];
        if (mesh.transparent_sides != kind || mesh.material_pairs_free_list == NUM_MATPAIR ||
            mesh.adder->TooFull(stop_adding_matpairs))
            continue;
        int singles = 0, doubles = 0; // texture slots that the pair would need here
        auto need = [&](const HSTexture* texture) {
            if (texture && mesh.TextureSlot(texture) < 0)
                ++(texture->has_pbr_texture ? doubles : singles);
        };
        need(first.texture.get());
        if (second.texture != first.texture)
            need(second.texture.get());

        const TextureUsageMarker& slots = mesh.textures_installed_bits;
        switch (doubles * 10 + singles) {
        case 0:
            round_robin_install_matpair = i;
            return mesh;
        case 1:
            one_slot = slots.AnySingleFreeBit() ? i : one_slot;
            break;
        case 10:
            one_slot = slots.AnyDoubleFreeBit() ? i : one_slot;
            break;
        case 2:
            two_slots = slots.AnyTwoSingleFreeBits() ? i : two_slots;
            break;
        case 11:
            two_slots = slots.AnyDoubleAndSingleFreeBits() ? i : two_slots;
            break;
        case 20:
            two_slots = slots.AnyTwoDoubleFreeBits() ? i : two_slots;
            break;
        }
    }
    if (one_slot >= 0)
        return *th_bigmeshes[one_slot];
    if (two_slots >= 0)
        return *th_bigmeshes[two_slots];
    th_bigmeshes.push_back(std::make_shared<MeshInfo>(std::make_unique<AddRemoveFaces>(), kind));
    return *th_bigmeshes.back();
}

// Later faces with these materials get a pair in another mesh.
void BigMeshes::StopAddingToBigmesh(uint16_t mesh_index)
{
    std::erase_if(mat_pairs, [&](auto& entry) { return entry.second->mesh_index == mesh_index; });
}

void BigMeshes::Th_ReplaceMaterialsStart(const std::set<std::shared_ptr<HSMaterial>>& old)
{
    std::lock_guard hold(updates_lock);
    for (auto& mesh : th_bigmeshes) {
        mesh->incomplete_replacements.reset();
        for (auto& pair : mesh->material_pairs) {
            if (!pair)
                break;
            if (!pair->IsAssigned() || !(old.contains(pair->hsmat1) || old.contains(pair->hsmat2)))
                continue;
            if (!mesh->incomplete_replacements)
                mesh->incomplete_replacements.emplace();
            mesh->incomplete_replacements->insert(pair->materialpair_index);
        }
    }
}

bool BigMeshes::Th_RemoveFaceIfReplacedMaterial(DrawnName name)
{
    MeshInfo& mesh = *th_bigmeshes[name.mesh];
    if (!mesh.faces || !mesh.incomplete_replacements)
        return false;
    uint32_t pair =
        mesh.faces->GetPackedInfoForRandomVertexOfFace(name.number) & VertexWord::MATERIALPAIR_MASK;
    if (!mesh.incomplete_replacements->contains(pair))
        return false;
    mesh.faces->Remove(name.number);
    return true;
}

void BigMeshes::Th_ReplaceMaterialsDone()
{
    {
        std::lock_guard hold(updates_lock);
        for (auto& mesh : th_bigmeshes) {
            if (!mesh->incomplete_replacements)
                continue;
            for (uint32_t slot : *mesh->incomplete_replacements)
                RemoveMaterialPair(*mesh, *mesh->material_pairs[slot]);
            mesh->incomplete_replacements.reset();
        }
    }
    MaterialsHaveBeenUpdated();
}

void BigMeshes::RemoveMaterialPair(MeshInfo& mesh, MaterialPair& pair)
{
    auto found = mat_pairs.find({pair.hsmat1.get(), pair.hsmat2.get(), pair.face_flags});
    if (found != mat_pairs.end() && found->second == &pair)
        mat_pairs.erase(found);
    mesh.ReleaseTexture(pair.hsmat1->texture.get());
    mesh.ReleaseTexture(pair.hsmat2->texture.get());
    uint32_t slot = pair.materialpair_index;
    pair.InitUnassigned(mesh.material_pairs_free_list);
    mesh.material_pairs_free_list = slot;
    mesh.materials_updated = true;
}
