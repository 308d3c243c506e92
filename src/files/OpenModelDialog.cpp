#include "files/OpenModelDialog.h"

#include <climits>
#include <set>

#include "core/MessageBox.h"
#include "engine/frame/Log.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"
#include "link/NetworkConn.h"

using engine::Path;
namespace fs = std::filesystem;

namespace {

const std::string MODELS = "Quorvane", EXPORTS = "VRExport";

std::string KeyOf(const std::string& folder)
{
    return "unity_directory_" + folder;
}

bool IsModelFile(const std::string& name)
{
    return engine::FoldCase(name).ends_with(OpenModelDialog::EXTENSION);
}

// Earlier versions kept the models among the program's own data. The new folder gets its name only
// when all of them are in it: what is cut short begins anew the next time.
void MakeModelFolder(const Path& path)
{
    const Path filled = path.string() + ".new";
    fs::remove_all(filled);
    fs::create_directories(filled);
    try {
        for (const auto& old : engine::ListFiles(engine::DataFolder(), OpenModelDialog::EXTENSION))
            try {
                engine::SaveFile(filled / old.name,
                                 engine::ReadFile(engine::DataFolder() / old.name));
            } catch (const std::exception&) {
                engine::Log::Exception(); // the others still come
            }
    } catch (const std::exception&) {
        engine::Log::Exception();
    }
    engine::ReplaceFile(filled, path);
}

std::string_view WithoutTrailing(std::string_view text, std::string_view dropped)
{
    return text.substr(0, text.find_last_not_of(dropped) + 1);
}

constexpr std::string_view DIGITS = "0123456789";

// Of the files that are called `base` and a number, whatever the case of their letters.
std::set<int> NumbersInUse(const Path& folder, const std::string& base)
{
    const std::string folded_base = engine::FoldCase(base);
    std::set<int> numbers;
    for (const auto& file : engine::ListFiles(folder)) {
        if (!IsModelFile(file.name))
            continue;
        const std::string stem = engine::FoldCase(Path(file.name).stem().string());
        const auto name = WithoutTrailing(stem, DIGITS);
        const auto number = engine::ParseInt(std::string_view(stem).substr(name.size()));
        if (number && WithoutTrailing(name, " ") == WithoutTrailing(folded_base, " "))
            numbers.insert(*number);
    }
    return numbers;
}

int FirstFreeNumber(const std::set<int>& in_use)
{
    if (in_use.empty())
        return 1;
    if (*in_use.rbegin() != INT_MAX)
        return *in_use.rbegin() + 1;
    int free = 1;
    while (in_use.contains(free))
        ++free;
    return free;
}

} // namespace

// ── Folders ──

Path OpenModelDialog::GetModelDirectory()
{
    return GetStorageDirectory(MODELS);
}

Path OpenModelDialog::GetExportDirectory()
{
    return GetStorageDirectory(EXPORTS);
}

Path OpenModelDialog::GetStorageDirectory(const std::string& folder)
{
    const std::string chosen = MessageBox::ReadRegistry(KeyOf(folder), "");
    try {
        const Path path = chosen.empty() ? engine::DocumentsFolder() / folder : Path(chosen);
        if (fs::is_directory(path))
            return path;
        if (chosen.empty() && folder == MODELS)
            MakeModelFolder(path);
        else
            fs::create_directories(path);
        return path;
    } catch (const fs::filesystem_error&) {
        engine::Log::Exception();
        return RetryStorageDirectory(folder);
    }
}

// The program's own data folder serves from now on.
Path OpenModelDialog::RetryStorageDirectory(const std::string& folder)
{
    try {
        const Path path = engine::DataFolder() / folder;
        fs::create_directories(path);
        MessageBox::WriteRegistry(KeyOf(folder), path.string());
        return path;
    } catch (const fs::filesystem_error&) {
        engine::Log::Exception();
        const std::string text =
            "Failed to find or create a suitable folder to store " + folder + " files!";
        NetworkConn::ShowMessageBox({.title = "Directory error", .is_red = true, .text = text});
        throw std::runtime_error(text);
    }
}

std::string OpenModelDialog::GetUserDisplayDirectory(const Path& path)
{
    constexpr std::string_view SHARED = "/sdcard/";
    const std::string text = path.string();
    return text.starts_with(SHARED) ? "(Internal shared storage)/" + text.substr(SHARED.size())
                                    : text;
}

// ── Names ──

std::optional<Path> OpenModelDialog::TryGetNextFreeFileName(const std::string& opt_orgname)
{
    Path folder;
    try {
        folder = GetModelDirectory();
    } catch (const std::runtime_error&) {
        return std::nullopt; // a box says why
    }
    std::string base = ValidFileName(WithoutTrailing(opt_orgname, std::string(DIGITS) + " "));
    if (base.empty())
        base = "Untitled";
    try {
        const int number = FirstFreeNumber(NumbersInUse(folder, base));
        return folder / (base + " " + std::to_string(number) + std::string(EXTENSION));
    } catch (const fs::filesystem_error&) {
        engine::Log::Exception();
        NetworkConn::ShowMessageBox(
            {.title = "Cannot access save location",
             .is_red = true,
             .text = "Local models would be saved in '" + folder.string() +
                     "' on this device, but Quorvane lacks permission to access this directory. "
                     "There may be a conflict with a different application or other version of "
                     "Quorvane. You need to use an external tool like SideQuest to investigate "
                     "and possibly rename that directory."});
        return std::nullopt;
    }
}

std::string OpenModelDialog::ValidFileName(std::string_view name)
{
    constexpr size_t LONGEST = 128; // letters, as UTF-16 counts them
    // A file system takes 255 bytes: these, " 2147483647", the extension and ".new".
    constexpr size_t MOST_BYTES = 230;
    std::u16string letters = engine::ToUtf16(name);
    for (char16_t& letter : letters)
        if (letter < u' ' || letter == u'/')
            letter = u'_';
    auto is_second_half = [](char16_t unit) { return unit >= 0xDC00 && unit < 0xE000; };
    if (letters.size() > LONGEST)
        letters.resize(is_second_half(letters[LONGEST]) ? LONGEST - 1 : LONGEST);
    std::string valid = engine::ToUtf8(letters);
    if (valid.size() > MOST_BYTES) {
        size_t end = MOST_BYTES;
        while ((valid[end] & 0xC0) == 0x80)
            --end; // in the middle of a letter
        valid.resize(end);
    }
    return valid;
}
