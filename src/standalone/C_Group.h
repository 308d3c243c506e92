#pragma once
// Makes and unmakes groups and components, and manages component definitions by their name.

#include <string>

#include "core/Matrix4x4d.h"
#include "standalone/DefinitionRefs.h"

class BaseContentEdit;
class ContentEdit;
class IOpEditorCallback;

struct C_Group {
    // ── On the selection ──

    // Faces, edges and groups move into a new definition, placed where they were.
    static void MakeGroup(ContentEdit& cedit, bool make_component);
    static void LockGroup(ContentEdit& cedit, bool locked);
    static void TurnGroupIntoComponent(ContentEdit& cedit);

    // ── By id or name; nothing happens when there is none ──

    static void Explode(ContentEdit& cedit, int id);
    static void DeleteComponent(BaseContentEdit& cedit, const std::string& name); // all placements
    static void RenameComponent(BaseContentEdit& cedit, const std::string& name,
                                const std::string& new_name);
    static CDefRef TryFindCDefByName(IOpEditorCallback& callback, const std::string& name);

    // ── Definitions that are placed more than once (DefinitionCopies.cpp) ──

    // A copy of all its content, with the same ids inside, but without id and name of its own. A
    // copy of an opened definition is open, too.
    static CDefRef DuplicateComponentDefinition(const ComponentDefinition& cdef);
    static bool ComponentDefinitionIsUnique(IOpEditorCallback& callback, ComponentDefinition& cdef);

    // ── Axes ──

    static Matrix4x4d GetAxesMatrix(const Vector3d& new_origin, const Vector3d& new_x,
                                    const Vector3d& new_y, const Vector3d& new_z);
};
