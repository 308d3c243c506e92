/*
 * Prepares a text's old and new state, then records the exchange. AddText or a successful
 * TryDuplicateTextId must come before SetFlags, which writes to the new text. Apply comes last and
 * notes the result by id, so that later changes in the same edit build on it.
 */
#include "standalone/C_Text.h"

void C_Text::AddText(const Vector3d& arrowend, const Vector3d& textpivot, std::string text)
{
    new_tdef = ContentEdit::NewTextDefinition();
    new_tdef->text = std::move(text);
    new_tdef->v1 = arrowend;
    new_tdef->v2 = textpivot;
}

bool C_Text::TryDuplicateTextId(const BaseContentEdit& cedit, int text_id)
{
    // The edit's own state goes before the definition's. An entry without a text means deleted: it
    // must end the search, or the old text would come back.
    if (auto changed = cedit.changed_texts.find(text_id); changed != cedit.changed_texts.end())
        old_tdef = changed->second;
    else
        for (const TextRef& tdef : cdef->text_definitions)
            if (!old_tdef && tdef->entity_id == text_id)
                old_tdef = tdef;
    if (!old_tdef)
        return false;
    new_tdef = ContentEdit::Duplicate(*old_tdef);
    new_tdef->entity_id = text_id;
    return true;
}

void C_Text::SetFlags(int flags)
{
    // 0x20 alone gives a plain leader, 0xE0 a dot, since the dot goes before the arrow, and 0x40
    // without 0x20 no leader at all.
    enum { LEADER = 0x20, ARROW_END = 0x40, DOT_END = 0x80 };
    using Style = TextDefinition::Style;
    new_tdef->style = !(flags & LEADER)   ? Style::NoLeader
                      : flags & DOT_END   ? Style::Dot
                      : flags & ARROW_END ? Style::Arrow
                                          : Style::NoArrow;
}

// Neither a text nor a face or an edge of the definition has it.
static int FreeId(const ComponentDefinition& cdef, const BaseContentEdit& cedit)
{
    FreshIds ids;
    for (const TextRef& tdef : cdef.text_definitions)
        ids.Mix(tdef->entity_id);
    for (auto& [id, tdef] : cedit.changed_texts)
        ids.Mix(id);
    auto has = [](const auto& entities, int id) {
        return std::any_of(entities.begin(), entities.end(),
                           [&](const auto& entity) { return entity->entity_id == id; });
    };
    while (true)
        if (const int id = ids.Draw(); !cedit.changed_texts.contains(id) &&
                                       !has(cdef.text_definitions, id) &&
                                       !has(cdef.FacesEdges(), id))
            return id;
}

void C_Text::Apply(BaseContentEdit& cedit) const
{
    if (new_tdef && new_tdef->entity_id == ContentEdit::NEWID)
        new_tdef->entity_id = FreeId(*cdef, cedit);
    // A deletion is stored as an empty entry under the old id.
    cedit.changed_texts[(new_tdef ? new_tdef : old_tdef)->entity_id] = new_tdef;
    cedit.RecordExtraTransaction(std::make_shared<TextObjectTransaction>(cdef, old_tdef, new_tdef),
                                 false);
}
