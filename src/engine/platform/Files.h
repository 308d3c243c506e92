#pragma once
// The program's folders, and files that are replaced, never overwritten. Any thread; failures throw
// std::filesystem::filesystem_error.

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

using Path = std::filesystem::path;
Path DataFolder();
Path CacheFolder();
Path DocumentsFolder(); // the cache folder is this run's own, may be missing until created, and
                        // goes at the end
void ReplaceFile(const Path& from,
                 const Path& to); // in one step; the old target goes only if it worked
void MoveNew(const Path& from, const Path& to); // fails when the target exists
struct FileEntry {
    std::string name;
    uint64_t size = 0;
    std::chrono::system_clock::time_point written, used;
};
std::vector<FileEntry> ListFiles(const Path& folder, std::string_view ending = {});
void MarkUsed(const Path& file);

} // namespace engine
