#pragma once
// The part of the engine's callback that needs nothing but the model's geometry. Who shows the
// results to the person derives from it.

#include <atomic>
#include <memory>

#include "standalone/IOpEditorCallback.h"

class GeomBkgndThread;

class ModelEditor : public IOpEditorCallback {
public:
    void Th_SetFacesEdges(const CDefRef& cdef, FaceEdgeList new_face_edge_definitions,
                          std::optional<std::vector<GroupRef>> opt_new_group_definitions,
                          std::vector<int> removed_indices) override;
    void Th_Warning(const std::string& msg) override;
    void Th_PushTransaction(Queue queue, Transaction::Ref transact) override;
    Transaction::Ref Th_PopTransaction(Queue queue) override;
    void Th_ReplaceComponentDefinition(const CDefRef& old_cdef, const CDefRef& new_cdef,
                                       const std::string& new_name) override;
    void Th_ReplaceTextObject(const CDefRef& cdef, const TextRef& old_tdef,
                              const TextRef& new_tdef) override;
    std::vector<CDefRef> Th_EnumAllCDefs() override;
    CDefRef Th_FindCDef(int cdef_id) override;
    std::vector<CMat> Th_GetMaterials() override;
    void Th_SetMaterials(std::vector<CMat> mats) override;
    void Th_UpdateTexture(const CMat& cmat) override;
    std::shared_ptr<GroupGeometry> Th_CurrentNativeOpenedGroup() override;
    void
    Th_ChangeCurrentNativeOpenedGroup(const std::shared_ptr<GroupGeometry>& new_ggeom) override;
    IdentityToken Th_SwapStateMarker(IdentityToken new_marker) override;
    // Of the opened group, if there is one: its own frame. Else of the model.
    Matrix4x4d Th_SwapAxes(const Matrix4x4d& matrix,
                           ComponentDefinition::OtherOwnFrame& frame) final;

    // Which state the content is in, and which one its file has. Equal: there is nothing to save.
    std::atomic<IdentityToken> state_marker, saved_state_marker;

protected:
    virtual Matrix4x4d Th_SwapModelAxes(const Matrix4x4d& matrix) = 0; // returns those before

    static constexpr size_t AT_MOST_UNDO_STEPS = 100;

    // Set on the main thread before the first edit. The model owns it.
    std::weak_ptr<Geometry> geometry;
    std::shared_ptr<Geometry> Th_Geometry() const; // BadInternalState: the model has gone
    CGeometry& Th_CGeometry() const;
};
