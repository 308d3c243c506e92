#pragma once
// Edits a local model in place of a desktop, and owns its file. One for each local model; it works
// from the moment it is installed in the link (Done) until another model comes.
//
//     auto handler = std::make_shared<StandaloneHandler>();
//     handler->LoadStandaloneModel(path); // main thread; installs itself once the file is read
//
// Edits run on the model's geometry thread, one list after the other, in the order in which they
// were submitted.

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "link/IStandaloneHandler.h"
#include "standalone/ModelEditor.h"

class StandaloneHandler final : public IStandaloneHandler,
                                public ModelEditor,
                                public std::enable_shared_from_this<StandaloneHandler> {
public:
    // ── Main thread ──

    bool NewStandaloneModel(); // false: no file name; the person has been told
    void LoadStandaloneModel(const std::string& filename);
    // Installs this handler for the model that has just been built.
    void Done(const std::string& local_filename, bool is_new_file);
    // A copy of the current model, wherever it comes from. Editing goes on in the open file.
    static void SaveExistingModelToLocalFile();
    // False, with a warning: another model has come, or there is no name.
    bool StartSavingFile(bool auto_save, const std::string& save_explanation);
    static std::optional<bool> AnyUnsavedChanges(); // none: the model is being changed
    // For a person who opens another model: saves this one first. When that fails, they are asked
    // whether they stay. Another one than a local model is left at once.
    static void SaveAndLeave(std::function<void()> open_other);
    // Something has changed that the file holds and no edit is about: its units.
    void ChangedWithoutEdit();

    void ExecuteOperations(const RecordList& descriptions) override;
    bool CanExecute(const KBase& operation) const override;
    bool IssueAutoSave() override; // also when nothing has changed: the save then ends at once
    void FileWasDeleted() override;

    // ── Any thread ──

    // Of the open file, with its path. Whoever renames the file sets it: a waiting save then writes
    // under the new name.
    std::string local_filename() const;
    void set_local_filename(const std::string& path);

    // ── IOpEditorCallback, what the person sees ──

    void Th_Feedback(int id) override;
    void Th_Select(std::vector<FaceRef> fdefs, std::vector<SymEdge> edges,
                   std::vector<GroupRef> gdefs) override;
    std::shared_ptr<SourceMaterial> Th_GetSourceMaterial(const std::string& name) override;
    NoteUpdates Th_ApplyNotes(const NoteUpdates& updates) override;
    void Th_ModelChanged() override;
    void Th_SetFacesEdges(const CDefRef& cdef, FaceEdgeList new_face_edge_definitions,
                          std::optional<std::vector<GroupRef>> opt_new_group_definitions,
                          std::vector<int> removed_indices) override;
    void Th_ReplaceComponentDefinition(const CDefRef& old_cdef, const CDefRef& new_cdef,
                                       const std::string& new_name) override;

private:
    Matrix4x4d Th_SwapModelAxes(const Matrix4x4d& matrix) override;
    bool IsInstalled() const;
    // Behind all that was queued before. No path: that of the open file when it is its turn.
    bool QueueSave(const std::string& path, bool auto_save, std::function<void()> save_completed);
    void Th_SaveFile(const std::string& filename, bool auto_save,
                     const std::function<void()>& save_completed);
    void Th_ReportComponents(); // as a desktop does, for the page that lists them
    void Th_CheckModel();       // in builds for development: an error when an edit has harmed it

    std::function<void()> way_back; // of a copy: it opens where one stood in the model; else none

    // Geometry thread.
    QCommand reported_components;
    bool components_changed = true; // maybe, since then
    IdentityToken checked_state;
    std::optional<bool> was_whole = false; // then; none: it is large, and isn't checked any more

    std::atomic<bool> file_was_deleted = false;
    std::atomic<bool> last_save_failed = false; // of the open file
    mutable std::mutex filename_lock;           // guards the next one
    std::string _local_filename;
};

// For the start of the program: offers the engine to the model, and opens what the setting
// "local_model" says, "new" or the path of a file.
void OfferLocalEngine();
