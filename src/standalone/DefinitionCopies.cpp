// Private copies of definitions that are placed more than once.

#include "standalone/C_Group.h"
#include "standalone/ContentEdit.h"

CDefRef C_Group::DuplicateComponentDefinition(const ComponentDefinition& cdef)
{
    auto copy = std::make_shared<ComponentDefinition>();
    copy->is_component_instance = cdef.is_component_instance;
    copy->is_image = cdef.is_image;
    copy->cdef_flags = cdef.cdef_flags;
    // While it is open, its points stand in the model's coordinates, and this leads back.
    copy->native_transform = cdef.native_transform;
    copy->face_edge_definitions.emplace();
    copy->face_edge_definitions->reserve(cdef.FacesEdges().size());
    for (auto& fedef : cdef.FacesEdges()) {
        auto same = ContentEdit::Duplicate(*fedef);
        same->entity_id = fedef->entity_id;
        copy->drawn_places.TakeOver(cdef.drawn_places, *fedef, same);
        copy->face_edge_definitions->push_back(std::move(same));
    }
    copy->face_edge_definitions_version = IdentityToken::New();
    for (auto& tdef : cdef.text_definitions) {
        auto same = ContentEdit::Duplicate(*tdef);
        same->entity_id = tdef->entity_id;
        copy->text_definitions.push_back(std::move(same));
    }
    for (auto& [id, gdef] : cdef.subgroups()) {
        auto same = ContentEdit::Replacement(*gdef);
        same->group_id = id;
        copy->AddSubgroup(std::move(same));
    }
    return copy;
}

bool C_Group::ComponentDefinitionIsUnique(IOpEditorCallback& callback, ComponentDefinition& cdef)
{
    if (cdef.known_unique)
        return true;
    int placements = 0;
    for (auto& parent : callback.Th_EnumAllCDefs())
        for (auto& [id, gdef] : parent->subgroups())
            if (gdef->cdef.get() == &cdef && ++placements > 1)
                return false;
    return cdef.known_unique = true;
}
