#include "painting/LocalFilesSkmReader.h"

#include <zip.h>

#include "core/BkgndThread.h"
#include "core/RunState.h"
#include "engine/frame/Log.h"
#include "engine/platform/Text.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

using Paths = std::vector<Path>;
RunState<Paths> skm_directories;

// What lies directly in a folder, by name; nothing if it can't be read.
struct Listing {
    Paths materials, folders;
    explicit Listing(const Path& folder);
};
Listing::Listing(const Path& folder)
{
    std::error_code failed;
    for (fs::directory_iterator at(folder, failed), end; !failed && at != end;
         at.increment(failed)) {
        std::error_code gone;
        const fs::file_status status = at->status(gone);
        if (fs::is_directory(status))
            folders.push_back(at->path());
        else if (fs::is_regular_file(status) &&
                 FoldCase(at->path().filename().string()).ends_with(".skm"))
            materials.push_back(at->path());
    }
    auto by_name = [](const Path& a, const Path& b) {
        return CompareText(a.filename().string(), b.filename().string()) < 0;
    };
    std::ranges::stable_sort(materials, by_name);
    std::ranges::stable_sort(folders, by_name);
}

// Links may lead to a folder again, even to one above: each counts once.
Paths FindLibraries(Paths open)
{
    Paths found;
    std::set<Path> seen;
    std::ranges::reverse(open);
    while (!open.empty() && !BkgndThread::Ending()) {
        const Path folder = open.back();
        open.pop_back();
        std::error_code missing;
        if (const Path real = fs::canonical(folder, missing); missing || !seen.insert(real).second)
            continue;
        const Listing inside(folder);
        if (!inside.materials.empty())
            found.push_back(folder);
        open.insert(open.end(), inside.folders.rbegin(), inside.folders.rend());
    }
    return found;
}

struct Close {
    void operator()(zip_t* archive) const { zip_discard(archive); }
    void operator()(zip_file_t* entry) const { zip_fclose(entry); }
};

std::vector<uint8_t> ReadThumbnail(const std::string& file)
{
    constexpr size_t PIECE = 16384, LARGEST = 16 << 20; // bytes; small pictures have some 100,000
    int code = 0;
    const std::unique_ptr<zip_t, Close> archive(zip_open(file.c_str(), ZIP_RDONLY, &code));
    if (!archive)
        throw std::runtime_error("no archive, error " + std::to_string(code));
    const std::unique_ptr<zip_file_t, Close> entry(
        zip_fopen(archive.get(), "doc_thumbnail.png", ZIP_FL_NOCASE));
    if (!entry)
        throw std::runtime_error(zip_strerror(archive.get()));
    std::vector<uint8_t> picture;
    for (;;) {
        const size_t before = picture.size();
        picture.resize(before + PIECE);
        const zip_int64_t read = zip_fread(entry.get(), picture.data() + before, PIECE);
        if (read < 0)
            throw std::runtime_error(zip_file_strerror(entry.get()));
        picture.resize(before + size_t(read));
        if (read == 0)
            return picture;
        if (picture.size() > LARGEST)
            throw std::runtime_error("its picture is too large");
    }
}

} // namespace

void LocalFilesSkmReader::Initialize(const std::vector<std::string>& directories)
{
    *skm_directories = Paths(directories.begin(), directories.end());
}

Task LocalFilesSkmReader::LoadAndWaitDirectoryNames()
{
    const BkgndThread::Compute<Paths> search([roots = *skm_directories] { // the worker's own
        return FindLibraries(roots);
    });
    std::function<bool()> answered = [search] { return search.TryGetAnswer().has_value(); };
    co_await Until(answered);
    all_skm_dirs = *search.TryGetAnswer();
}

std::vector<std::string> LocalFilesSkmReader::GetSkmDirNames() const
{
    std::vector<std::string> names;
    for (const Path& folder : all_skm_dirs)
        names.push_back((folder.has_filename() ? folder : folder.parent_path()).filename());
    return names;
}

std::vector<std::string> LocalFilesSkmReader::GetSkmFiles(int dirindex) const
{
    if (dirindex < 0 || size_t(dirindex) >= all_skm_dirs.size())
        return {};
    const Paths files = Listing(all_skm_dirs[size_t(dirindex)]).materials;
    return {files.begin(), files.end()};
}

void LocalFilesSkmReader::TriggerLoadThumbnails(
    std::vector<std::shared_ptr<PendingLoading>> pending)
{
    BkgndThread::Dispatcher().Schedule([pending = std::move(pending)] {
        for (const auto& one : pending) {
            std::vector<uint8_t> picture;
            try {
                picture = ReadThumbnail(one->filepath);
            } catch (const std::exception& failure) {
                Log::Warning("No picture of " + one->filepath + ": " + failure.what());
            }
            one->Arrive(std::move(picture));
        }
    });
}
