#include "files/FileOpenDialog.h"

#include "core/SceneLoader.h"
#include "engine/platform/Files.h"
#include "engine/platform/Text.h"
#include "link/NetworkConn.h"
#include "vrui/PopupDialogsContainer.h"

using namespace engine;

ENGINE_COMPONENT(FileOpenDialog)

void FileOpenDialog::OpenFileOpenDialog(Ref<Controller> ctrl, const std::string& title,
                                        AcceptFileName accept_file_name, const FolderContext&,
                                        Ref<Transform> in_front_of,
                                        std::vector<ExtraButton> extra_buttons)
{
    auto dialog = PopupDialogsContainer::OpenDialog<FileOpenDialog>(
        {.ctrl = ctrl, .in_front_of = in_front_of});
    dialog->titleText->text = title;
    dialog->AddExtraButtons(extra_buttons);
    dialog->RefreshView("");
    dialog->accept_file_name = std::move(accept_file_name);
}

void FileOpenDialog::AddExtraButtons(const std::vector<ExtraButton>& buttons)
{
    const Ref<FileOpenDialog> dialog = this;
    float height = 0;
    for (const ExtraButton& extra : buttons) {
        auto button = Instantiate(extraButtonSample, extraButtons);
        auto rect = button->transform.As<RectTransform>();
        rect->SetLocalPosition(rect->LocalPosition() - Vector3(0, height, 0));
        button->words.As<Text>()->text = extra.text;
        button->object->SetActive(true);
        button->on_click.Add([dialog, action = extra.action] {
            action();
            if (dialog)
                dialog->Close();
        });
        height += buttonHeight;
    }
    directoriesBelow->SetOffsets(directoriesBelow->OffsetMin(),
                                 directoriesBelow->OffsetMax() - Vector2(0, height));
}

// ── Listing ──

namespace {

bool IsPicture(const Path& file)
{
    const std::string ending = FoldCase(file.extension().string());
    return ending == ".png" || ending == ".jpg" || ending == ".jpeg";
}

// Of the headset's documents, in the words of a desktop's answer.
QCommand ListOwnFolder(const Path& folder)
{
    QCommand listing;
    auto add = [](std::vector<std::string>& list, const std::string& flags, const Path& path) {
        list.insert(list.end(), {flags, path.string(), path.filename().string()});
    };
    const Path top = DocumentsFolder();
    Path on_the_way = top;
    std::string indent;
    add(listing.history, folder == top ? "c" : "", top);
    if (folder != top)
        for (const Path& step : folder.lexically_relative(top)) {
            on_the_way /= step;
            indent += '>';
            add(listing.history, indent + (on_the_way == folder ? "c" : ""), on_the_way);
        }

    std::vector<Path> folders, pictures;
    try {
        for (const auto& entry : std::filesystem::directory_iterator(folder))
            if (entry.path().filename().string().starts_with('.'))
                continue;
            else if (entry.is_directory())
                folders.push_back(entry.path());
            else if (IsPicture(entry.path()))
                pictures.push_back(entry.path());
    } catch (const std::filesystem::filesystem_error&) { // it has gone, or isn't ours to read
        Log::Exception();
    }
    for (auto& [list, flags] : {std::pair(&folders, "d"), std::pair(&pictures, "")}) {
        std::ranges::stable_sort(*list, [](const Path& a, const Path& b) {
            return CompareText(a.filename().string(), b.filename().string()) < 0;
        });
        for (const Path& path : *list)
            add(listing.names, flags, path);
    }
    return listing;
}

} // namespace

void FileOpenDialog::RefreshView(const std::string& path)
{
    files->ClearItemsList();
    filesView->SetPosition({0, 1});
    waitIcon->SetActive(true);
    auto hub = SceneLoader::Get<NetworkConn>();
    const bool is_local = hub->IsStandaloneEditing();
    if (hub->IsConnectedForEdits() && !is_local) {
        auto list_files = NewRecord<KListFiles>();
        list_files->path = path;
        hub->ExecuteOperations({list_files}, true);
        return;
    }
    std::optional<QCommand> listing;
    if (is_local)
        listing = ListOwnFolder(path.empty() ? DocumentsFolder() : Path(path));
    SceneLoader::OneShotEvent([dialog = Ref(this), listing = std::move(listing)] {
        if (dialog)
            dialog->CmdListFiles(listing ? &*listing : nullptr);
    });
}

void FileOpenDialog::CommandListFiles(const QCommand& command)
{
    if (auto open = PopupDialogsContainer::GetDialog<FileOpenDialog>())
        open->CmdListFiles(&command);
}

// Each entry is three texts: flags, path and name. A rest is ignored.
std::vector<FileOpenDialog::Entry>
FileOpenDialog::ReadEntries(const std::vector<std::string>& triples, bool are_files)
{
    std::vector<Entry> entries;
    for (size_t i = 0; i + 2 < triples.size(); i += 3) {
        const std::string& flags = triples[i];
        Entry entry{triples[i + 1], triples[i + 2]};
        auto has = [&](char flag) { return flags.find(flag) != flags.npos; };
        if (are_files) {
            entry.is_image = !has('d');
        } else {
            entry.is_current = has('c');
            entry.space_before = has('s');
            entry.indent_level = int(std::ranges::count(flags, '>'));
        }
        entries.push_back(std::move(entry));
    }
    return entries;
}

void FileOpenDialog::CmdListFiles(const QCommand* reply)
{
    const bool is_listing = reply && !reply->history.empty();
    waitIcon->SetActive(false);
    notConnectedToSketchup->SetActive(!reply);
    enableMeInSketchup->SetActive(reply && !is_listing);
    noPictures->SetActive(is_listing && reply->names.empty());
    directories->ClearItemsList();
    files->ClearItemsList();
    if (!is_listing)
        return;
    std::vector<Entry> folders = ReadEntries(reply->history, false);
    std::string current;
    for (const Entry& folder : folders)
        if (folder.is_current)
            current = FoldCase(folder.path);
    for (Entry& folder : folders) { // it may be listed twice
        folder.is_current = !current.empty() && FoldCase(folder.path) == current;
        AddEntry(*directories, directoryLine, folder);
    }
    for (Entry& file : ReadEntries(reply->names, true))
        AddEntry(*files, file.is_image ? pictureLine : folderLine, file);
}

// ── Entries ──

void FileOpenDialog::AddEntry(MaskVerticalLazyList& list, const Ref<ListLine>& sample, Entry entry)
{
    if (entry.space_before)
        list.AddGap(extraSpacingHeight);
    const float inset = indentationWidth * float(entry.indent_level);
    list.AddLine(sample,
                 std::function<void(ListLine&)>(
                     [dialog = Ref(this), entry = std::move(entry)](ListLine& line) {
                         line.words->text = entry.display_name;
                         if (entry.is_current) { // one is there already
                             line.SetColors({1, 1, 1, 0}, {1, 1, 1, 0});
                             line.words->style.bold = true;
                             return;
                         }
                         line.onPointerDown = [dialog, entry] {
                             if (dialog)
                                 dialog->EntryClicked(entry);
                         };
                     }),
                 inset);
}

// The line that was pressed is gone afterwards: `entry` is a copy of the caller's.
void FileOpenDialog::EntryClicked(const Entry& entry)
{
    const Entry clicked = entry;
    if (!clicked.is_image)
        return RefreshView(clicked.path);
    const Ref<FileOpenDialog> dialog = this;
    if (const auto accept = std::exchange(accept_file_name, nullptr))
        accept(clicked.path);
    if (dialog)
        dialog->Close();
}

void FileOpenDialog::Close()
{
    object->Get<PopupDialog>()->DoCloseDialog();
}
