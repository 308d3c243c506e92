#pragma once
// Lets the person pick a picture: on the left the folders, what is in the current one on the right.
// The desktop lists its files, one folder at a time. For a local model it is the headset's own
// documents.
//
//     FileOpenDialog::OpenFileOpenDialog(
//         ctrl, "Texture image file", [material](const std::string& path) { … }, context,
//         transform);
//
// Main thread.

#include <functional>
#include <string>
#include <vector>

#include "vrui/ListLine.h"
#include "vrui/MaskVerticalLazyList.h"
#include "vrui/PageDlg.h"
#include "wire/KBase.h"
#include "wire/QCommand.h"

class FileOpenDialog : public PopulationDlg {
public:
    struct ExtraButton { // above the folders; closes the browser after its action
        std::string text;
        std::function<void()> action;
    };
    // Browsers for the same purpose share one. Each begins in the default folder so far.
    struct FolderContext {
        std::string last_seen_directory;
        static FolderContext NewPictureContext() { return {}; }
    };
    // At most once, with the picture's path: on the desktop, or for a local model on the headset.
    // The browser closes by itself.
    using AcceptFileName = std::function<void(const std::string& path)>;

    static void OpenFileOpenDialog(engine::Ref<Controller> ctrl, const std::string& title,
                                   AcceptFileName accept_file_name,
                                   const FolderContext& folder_context,
                                   engine::Ref<engine::Transform> in_front_of,
                                   std::vector<ExtraButton> extra_buttons = {});
    // The desktop's answer. Dropped when no browser is open.
    static void CommandListFiles(const QCommand& command);

    struct KListFiles : KBase {
        std::string cmd = "list_files";
        std::string path; // empty: the default folder
    };

    // ── Set in the template ──
    engine::Ref<engine::Text> titleText;
    engine::Ref<engine::RectTransform> extraButtons;     // a row high
    engine::Ref<engine::RectTransform> directoriesBelow; // makes room for them
    engine::Ref<ButtonWithTransition> extraButtonSample;
    engine::Ref<engine::ScrollView> filesView;
    engine::Ref<MaskVerticalLazyList> directories, files;
    engine::Ref<ListLine> directoryLine, folderLine, pictureLine; // samples
    engine::Ref<engine::SceneObject> waitIcon;
    engine::Ref<engine::SceneObject> enableMeInSketchup, notConnectedToSketchup,
        noPictures; // hints
    float indentationWidth = 30, extraSpacingHeight = 24, buttonHeight = 94;

private:
    struct Entry {
        std::string path, display_name;
        bool is_image = false, is_current = false, space_before = false;
        int indent_level = 0;
    };
    static std::vector<Entry> ReadEntries(const std::vector<std::string>& triples, bool are_files);
    void AddExtraButtons(const std::vector<ExtraButton>& buttons);
    void RefreshView(const std::string& path);
    void CmdListFiles(const QCommand* reply); // none: no desktop is connected
    void AddEntry(MaskVerticalLazyList& list, const engine::Ref<ListLine>& sample, Entry entry);
    void EntryClicked(const Entry& entry);
    void Close();

    AcceptFileName accept_file_name;
};
BOOST_DESCRIBE_STRUCT(FileOpenDialog, (PopulationDlg),
                      (titleText, extraButtons, directoriesBelow, extraButtonSample, filesView,
                       directories, files, directoryLine, folderLine, pictureLine, waitIcon,
                       enableMeInSketchup, notConnectedToSketchup, noPictures, indentationWidth,
                       extraSpacingHeight, buttonHeight))
BOOST_DESCRIBE_STRUCT(FileOpenDialog::KListFiles, (KBase), (cmd, path))
