#pragma once
// Adds, changes and deletes the text labels of a definition.

#include "standalone/C_Base.h"

class C_Text : public C_Base {
public:
    const CDefRef cdef;
    TextRef old_tdef; // goes; none: the text is new
    TextRef new_tdef; // takes its place; none: it is deleted

    explicit C_Text(CDefRef cdef) : C_Base("C_Text"), cdef(std::move(cdef)) {}
    void AddText(const Vector3d& arrowend, const Vector3d& textpivot, std::string text);
    // From here on `new_tdef` is a copy, to be changed. False: there is no such text.
    bool TryDuplicateTextId(const BaseContentEdit& cedit, int text_id);
    void SetFlags(int flags); // how the change record says what the leader looks like
    // Later records find the text by its id: a changed one keeps its own, a new one gets its id
    // here.
    void Apply(BaseContentEdit& cedit) const;
};
