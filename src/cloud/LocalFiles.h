#pragma once
// The model files on this headset: their list, and what one does with them. A part of the dialog of
// models (CloudModelDlg.h), which shows the list; this is its header, with the menu of the page.
//
// Main thread.

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/platform/Files.h"
#include "vrui/PageDlg.h"

struct LocalFileDesc {
    using Date = std::chrono::system_clock::time_point;

    engine::Path filename; // the whole path
    std::optional<Date> mtime;
    std::optional<int64_t> size; // bytes

    std::string Name() const; // without folder and ending
    // "1.4 MB - yesterday at 09:05", in the system's time zone. Rich text.
    std::string GetSmallText(Date now) const;
    bool IsCurrentlyEditing() const;
};

class LocalFiles : public PopulationDlg {
public:
    enum Sort { ByName = 0, OldestFirst = 2, NewestFirst = 3 }; // other numbers: by name

    std::vector<LocalFileDesc> FindLocalFiles() const; // throws when the folder can't be read
    static void SortFiles(std::vector<LocalFileDesc>& files, int sort);

    void ShowMenuFixedKnob(); // bound in the template
    void ShowLocalFileMenu(const LocalFileDesc& fdesc);

    void OnCreated() override;

private:
    void SetSortOrder(int order);
    std::vector<PopupMenuItem> PageMenu();

    static void ClickOpenLocalFileDesc(const LocalFileDesc& fdesc);
    static void NewFileClick();
    void ShowCompleteFileName(const LocalFileDesc& fdesc);
    static engine::Task ExportToDae(engine::Ref<LocalFiles> page, LocalFileDesc fdesc);
    void RenameCommand(const LocalFileDesc& fdesc);
    static engine::Task DeleteCommand(engine::Ref<LocalFiles> page, LocalFileDesc fdesc);

    int local_files_sort = ByName;
};
BOOST_DESCRIBE_STRUCT(LocalFiles, (PopulationDlg), ())
