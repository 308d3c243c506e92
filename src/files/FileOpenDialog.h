#pragma once
// Lets the person pick a picture on the desktop computer. Its desktop lists one folder at a time.
//
//     FileOpenDialog::OpenFileOpenDialog(
//         ctrl, "Texture image file", [material](const std::string& path) { … }, context,
//         transform);
//
// Main thread.

#include <functional>
#include <string>
#include <vector>

#include "vrui/PageDlg.h"

class FileOpenDialog : public PopulationDlg {
public:
    struct ExtraButton { // above the folders; closes the browser after its action
        std::string text;
        std::function<void()> action;
    };
    // Browsers for the same purpose share one. Each begins in the desktop's default folder so far.
    struct FolderContext {
        std::string last_seen_directory;
        static FolderContext NewPictureContext() { return {}; }
    };
    // At most once, with the picture's path on the desktop. The browser closes by itself.
    using AcceptFileName = std::function<void(const std::string& path)>;

    static void OpenFileOpenDialog(engine::Ref<Controller> ctrl, const std::string& title,
                                   AcceptFileName accept_file_name,
                                   const FolderContext& folder_context,
                                   engine::Ref<engine::Transform> in_front_of,
                                   std::vector<ExtraButton> extra_buttons = {});
};
BOOST_DESCRIBE_STRUCT(FileOpenDialog, (PopulationDlg), ())
