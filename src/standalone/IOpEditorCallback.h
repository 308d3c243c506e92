#pragma once
// The only way in which an edit reads and changes the model. Geometry thread. Each operation takes
// the locks that it needs; what it throws leaves the model as it was.

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "standalone/CGeometry.h"
#include "standalone/Transaction.h"

class IOpEditorCallback {
public:
    virtual ~IOpEditorCallback() = default;

    // An edit, undo or redo is complete: selection, searches and shadows must follow. Comes before
    // what else the edit tells the person.
    virtual void Th_ModelChanged() = 0;
    virtual void Th_Feedback(int id) = 0; // the edit with this id stops blinking; 0: all do
    // Replaces the definition's whole list, and its subgroups when they are given.
    // `removed_indices`, ascending: what went from the old list. The rest begins the new one, in
    // its order.
    virtual void Th_SetFacesEdges(const CDefRef& cdef, FaceEdgeList new_face_edge_definitions,
                                  std::optional<std::vector<GroupRef>> opt_new_group_definitions,
                                  std::vector<int> removed_indices) = 0;
    virtual void Th_Warning(const std::string& msg) = 0; // into the log

    enum Queue { UNDO = 0, REDO = 1 };
    virtual void Th_PushTransaction(Queue queue, Transaction::Ref transact) = 0;
    virtual Transaction::Ref Th_PopTransaction(Queue queue) = 0; // none: the queue is empty

    // Enters `new_cdef`, with an id and a unique name unless it has them, and takes `old_cdef` out.
    virtual void Th_ReplaceComponentDefinition(const CDefRef& old_cdef, const CDefRef& new_cdef,
                                               const std::string& new_name) = 0;
    virtual void Th_ReplaceTextObject(const CDefRef& cdef, const TextRef& old_tdef,
                                      const TextRef& new_tdef) = 0;
    // The edit's result becomes the person's selection.
    virtual void Th_Select(std::vector<FaceRef> fdefs, std::vector<SymEdge> edges,
                           std::vector<GroupRef> gdefs) = 0;

    virtual std::vector<CDefRef> Th_EnumAllCDefs() = 0;
    virtual CDefRef Th_FindCDef(int cdef_id) = 0; // or none

    // Waits for the main thread. None: the model has no such material.
    virtual std::shared_ptr<SourceMaterial> Th_GetSourceMaterial(const std::string& name) = 0;
    virtual std::vector<CMat> Th_GetMaterials() = 0;
    virtual void Th_SetMaterials(std::vector<CMat> mats) = 0; // the whole table
    virtual void Th_UpdateTexture(const CMat& cmat) = 0;      // shows its picture

    // Returns those before. `frame`: of the opened group that had them once, or a new one.
    virtual Matrix4x4d Th_SwapAxes(const Matrix4x4d& matrix,
                                   ComponentDefinition::OtherOwnFrame& frame) = 0;

    virtual std::shared_ptr<GroupGeometry> Th_CurrentNativeOpenedGroup() = 0;
    virtual void
    Th_ChangeCurrentNativeOpenedGroup(const std::shared_ptr<GroupGeometry>& new_ggeom) = 0;
    virtual IdentityToken Th_SwapStateMarker(IdentityToken new_marker) = 0; // returns the old one
    virtual NoteUpdates Th_ApplyNotes(const NoteUpdates& updates) = 0;      // returns the way back
};
