#include "cloud/LocalFiles.h"

#include <algorithm>
#include <ctime>
#include <tuple>

#include <boost/core/demangle.hpp>

#include "cloud/CollabSession.h"
#include "cloud/T_PlaceWarehouseModel.h"
#include "core/MessageBox.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/Text.h"
#include "files/OpenModelDialog.h"
#include "files/WriteDae.h"
#include "geometry/Geometry.h"
#include "link/NetworkConn.h"
#include "standalone/IUpperSides.h"
#include "standalone/StandaloneHandler.h"
#include "vrui/MessageBoxDialog.h"
#include "vrui/Pelmora.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;

ENGINE_COMPONENT(LocalFiles)

namespace {

constexpr const char* SORT = "unity_local_files_sort";

NetworkConn& Hub()
{
    return *SceneLoader::Get<NetworkConn>();
}
std::shared_ptr<StandaloneHandler> LocalEditor() // none: no local file is being edited
{
    return std::dynamic_pointer_cast<StandaloneHandler>(Hub().StandaloneHandler());
}

std::tm LocalTime(LocalFileDesc::Date date)
{
    const std::time_t seconds = std::chrono::system_clock::to_time_t(date);
    std::tm local{};
    localtime_r(&seconds, &local);
    return local;
}

std::string TwoDigits(int number)
{
    return (number < 10 ? "0" : "") + std::to_string(number);
}

// English in every locale.
std::string DateText(LocalFileDesc::Date date, LocalFileDesc::Date now)
{
    constexpr std::array DAYS{"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    constexpr std::array MONTHS{"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const std::tm then = LocalTime(date), today = LocalTime(now);
    auto day = [](const std::tm& time) {
        return std::chrono::sys_days(std::chrono::year(time.tm_year + 1900) / (time.tm_mon + 1) /
                                     time.tm_mday);
    };
    const auto days_ago = (day(today) - day(then)).count();
    if (days_ago == 0 || days_ago == 1)
        return (days_ago == 0 ? "today at " : "yesterday at ") + TwoDigits(then.tm_hour) + ":" +
               TwoDigits(then.tm_min);
    return std::string(DAYS[size_t(then.tm_wday)]) + ", " + TwoDigits(then.tm_mday) + " " +
           MONTHS[size_t(then.tm_mon)] + " " + std::to_string(then.tm_year + 1900);
}

void TellList()
{
    if (auto list = Offered<ILocalFileList>())
        list->UpdatedLocalFiles();
}

// Nobody changes the model meanwhile, if there is one.
template <class F>
void WhileModelRests(F act)
{
    const auto geometry = SceneLoader::Get<Model>()->geometry;
    if (!geometry)
        return act();
    const auto access = geometry->WaitReadAccess();
    act();
}

} // namespace

// ── One file ──

std::string LocalFileDesc::Name() const
{
    return filename.stem().string();
}

std::string LocalFileDesc::GetSmallText(Date now) const
{
    if (IsCurrentlyEditing())
        return "<b>opened</b>";
    const std::string size_text = size ? T_PlaceWarehouseModel::GetModelSizeHint(*size) : "";
    const std::string date_text = mtime ? DateText(*mtime, now) : "";
    return size_text + (size && mtime ? " - " : "") + date_text;
}

bool LocalFileDesc::IsCurrentlyEditing() const
{
    const auto editor = LocalEditor();
    return editor && editor->local_filename() == filename;
}

// ── The list ──

void LocalFiles::OnCreated()
{
    local_files_sort = ParseInt(MessageBox::ReadRegistry(SORT, "")).value_or(ByName);
}

std::vector<LocalFileDesc> LocalFiles::FindLocalFiles() const
{
    const Path folder = OpenModelDialog::GetModelDirectory();
    std::vector<LocalFileDesc> files;
    for (const FileEntry& entry : ListFiles(folder, OpenModelDialog::EXTENSION))
        files.push_back({folder / entry.name, entry.written, int64_t(entry.size)});
    SortFiles(files, local_files_sort);
    return files;
}

void LocalFiles::SortFiles(std::vector<LocalFileDesc>& files, int sort)
{
    std::ranges::stable_sort(files, [sort](const LocalFileDesc& a, const LocalFileDesc& b) {
        int order = 0;
        if (sort != NewestFirst && sort != OldestFirst)
            order = CompareText(a.Name(), b.Name());
        else if (a.mtime != b.mtime) // unknown dates come first in both orders
            order =
                !b.mtime || (a.mtime && (*a.mtime < *b.mtime) != (sort == OldestFirst)) ? 1 : -1;
        return (order ? order : CompareText(a.filename.string(), b.filename.string())) < 0;
    });
}

void LocalFiles::SetSortOrder(int order)
{
    local_files_sort = order;
    TellList();
    MessageBox::WriteRegistry(SORT, std::to_string(order));
}

// ── Menus ──

void LocalFiles::ShowMenuFixedKnob()
{
    StartTask(this, ShowMenuCoroutine(PageMenu(), false));
}

std::vector<PopupMenuItem> LocalFiles::PageMenu()
{
    using Format = Model::LengthFormat;
    const Ref<Model> model = SceneLoader::Get<Model>();
    const char* save_hint =
        !model->geometry ? "There is no opened model"
        : LocalEditor()  ? "Copy the model into a new, initially identical, local file"
                         : "Save the opened model into a new local file\nand start editing it";
    std::vector<PopupMenuItem> items{
        {"new local file", NewFileClick, "Make a new, empty local file"},
        {"save model to new local file",
         PopupMenuItem::ActionIf(bool(model->geometry),
                                 StandaloneHandler::SaveExistingModelToLocalFile),
         save_hint},
        PopupMenuItem::separator()};

    const int sort = local_files_sort;
    for (auto [text, order] :
         {std::pair("sort files by name", ByName), std::pair("sort most recent first", NewestFirst),
          std::pair("sort oldest first", OldestFirst)})
        items.emplace_back(text, PopupMenuItem::CheckedIf(sort == order),
                           [page = Ref(this), order = order] {
                               if (page)
                                   page->SetSortOrder(order);
                           });
    items.push_back(PopupMenuItem::separator());

    constexpr std::array FORMATS{Format::Decimal, Format::Engineering, Format::Fractional,
                                 Format::Architectural};
    std::vector<std::string> units{" meters ", " feet ", " inches ", " feet+inches "};
    for (size_t i = 0; i < FORMATS.size(); ++i)
        if (model->length_format == FORMATS[i])
            units[i] = "✓" + units[i];
    items.emplace_back("model units", PopupMenuItem::ECheckbox::Centered, PopupMenuItem::Action());
    items.emplace_back(units, [model, FORMATS](int column) {
        model->SetConfig("length_format", {double(FORMATS.at(size_t(column)))}, nullptr, false);
        if (const auto editor = LocalEditor())
            editor->ChangedWithoutEdit();
    });
    return items;
}

void LocalFiles::ShowLocalFileMenu(const LocalFileDesc& fdesc)
{
    const Ref<LocalFiles> page = this;
    auto with_page = [page](auto act) {
        return [page, act] {
            if (page)
                act(*page);
        };
    };
    std::vector<PopupMenuItem> items;
    if (fdesc.IsCurrentlyEditing())
        items.emplace_back("currently opened file", PopupMenuItem::ECheckbox::Centered,
                           PopupMenuItem::Action());
    else
        items.emplace_back("open", [fdesc] { ClickOpenLocalFileDesc(fdesc); });
    items.emplace_back("show file name",
                       with_page([fdesc](LocalFiles& p) { p.ShowCompleteFileName(fdesc); }));
    items.emplace_back("export to COLLADA (.dae)", with_page([fdesc](LocalFiles& p) {
                           StartTask(&p, ExportToDae(&p, fdesc));
                       }));
    items.push_back(PopupMenuItem::separator());
    items.emplace_back("rename...", with_page([fdesc](LocalFiles& p) { p.RenameCommand(fdesc); }));
    items.emplace_back("delete...", with_page([fdesc](LocalFiles& p) {
                           StartTask(&p, DeleteCommand(&p, fdesc));
                       }));
    StartTask(this, ShowMenuCoroutine(std::move(items), true));
}

// ── Opening ──

void LocalFiles::ClickOpenLocalFileDesc(const LocalFileDesc& fdesc)
{
    StandaloneHandler::SaveAndLeave([filename = fdesc.filename.string()] {
        std::make_shared<StandaloneHandler>()->LoadStandaloneModel(filename);
        CollabSession::Stop(); // or one that hasn't begun yet would replace the file
    });
}

void LocalFiles::NewFileClick()
{
    StandaloneHandler::SaveAndLeave([] {
        if (std::make_shared<StandaloneHandler>()->NewStandaloneModel())
            CollabSession::Stop();
    });
}

// ── What else one does with a file ──

namespace {

std::string AccessInstructions()
{
    const std::string page = Settings::Get("manual_files_page");
    return page.empty() ? "" : "\n\nFor access instructions, see " + page;
}

} // namespace

void LocalFiles::ShowCompleteFileName(const LocalFileDesc& fdesc)
{
    Hub().IssueAutoSaveAndSync();
    NetworkConn::ShowMessageBox({.title = "File name",
                                 .text = "This model's file is stored in:\n\n" +
                                         OpenModelDialog::GetUserDisplayDirectory(fdesc.filename) +
                                         AccessInstructions(),
                                 .in_front_of = InFrontOf()->object,
                                 .extra_wide = 1200});
}

Task LocalFiles::ExportToDae(Ref<LocalFiles> page, LocalFileDesc fdesc)
{
    static constexpr Color BLACK{0, 0, 0, 1}, CLEAR{0, 0, 0, 0};
    constexpr float FADE = 0.4f;
    constexpr double UNTIL_BLACK = 0.5;
    struct Darkness { // ends with the task, wherever that is
        ~Darkness() { Pelmora::FadeToColor(CLEAR, FADE); }
    } darkness;
    Pelmora::FadeToColor(BLACK, FADE);
    co_await Seconds(UNTIL_BLACK);
    MessageBoxRequest box;
    try {
        Hub().IssueAutoSaveAndSync();
        const Path out = OpenModelDialog::GetExportDirectory() / (fdesc.Name() + ".dae");
        const bool again = std::filesystem::exists(out);
        WriteDae writer(out);
        writer.RemoveTextureFolder();
        writer.Convert(fdesc.filename);
        box.title = "Export successful";
        box.text = "The .dae file and the textures have been written\n" +
                   std::string(again ? "again " : "") + "on the headset in this path:\n\n" +
                   OpenModelDialog::GetUserDisplayDirectory(out) + AccessInstructions();
        box.extra_wide = 1200;
    } catch (const std::exception& failure) {
        Log::Exception();
        const std::string support = Settings::Get("support_email");
        box.title = "Export error";
        box.is_red = true;
        box.text = "Error converting this file to .dae!\n" +
                   boost::core::demangle(typeid(failure).name()) + ": " + failure.what() +
                   (support.empty() ? "" : "\nPlease report this bug to " + support);
        box.extra_wide = 1800;
    }
    box.in_front_of = page->InFrontOf()->object;
    NetworkConn::ShowMessageBox(std::move(box));
}

void LocalFiles::RenameCommand(const LocalFileDesc& fdesc)
{
    auto rename = [fdesc](const std::string& text) {
        const std::string name = OpenModelDialog::ValidFileName(text);
        const Path to =
            fdesc.filename.parent_path() / (name + std::string(OpenModelDialog::EXTENSION));
        if (name.empty() || to == fdesc.filename)
            return;
        Hub().IssueAutoSaveAndSync(); // or a save that is under way brings the old name back
        const bool is_open = fdesc.IsCurrentlyEditing();
        WhileModelRests([&] {
            try {
                MoveNew(fdesc.filename, to);
            } catch (const std::exception& failure) {
                return Log::Warning("can't rename a model file: " + std::string(failure.what()));
            }
            if (is_open) {
                LocalEditor()->set_local_filename(to.string());
                SceneLoader::Get<Model>()->local_filename = to.string();
            }
            TellList();
        });
    };
    StartTask(this, ShowTextKeypadCoroutine(PopupDialogCanvas::most_recent_ctrl(), "Rename File",
                                            fdesc.Name(), rename));
}

Task LocalFiles::DeleteCommand(Ref<LocalFiles> page, LocalFileDesc fdesc)
{
    const Ref<Controller> ctrl = PopupDialogCanvas::most_recent_ctrl(); // none: the mouse
    co_await NextFrame();
    MessageBoxDialog::Box box;
    box.ctrl = ctrl;
    box.title = "Delete File";
    box.text = fdesc.IsCurrentlyEditing()
                   ? "Are you sure you want to delete the current model?"
                   : "Are you sure you want to delete '" + fdesc.Name() + "'?";
    box.in_front_of = page->InFrontOf()->object;
    box.force_ok_text_with_cancel = "Delete";
    box.click_ok = [fdesc](Ref<Controller>) {
        const bool is_open = fdesc.IsCurrentlyEditing();
        if (is_open)
            Hub().IssueAutoSaveAndSync(); // or a save that is under way brings the file back
        WhileModelRests([&] {
            Guarded([&] {
                std::filesystem::remove(fdesc.filename);
                TellList();
            });
        });
        if (is_open)
            Hub().SetStandaloneHandler(nullptr); // the model stays, and is saved nowhere
    };
    MessageBoxDialog::OpenMessageBoxDialog(box);
}
