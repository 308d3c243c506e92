#pragma once
// The program's folders, and files that are replaced, never overwritten. Any thread; failures throw
// std::filesystem::filesystem_error.

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

using Path = std::filesystem::path;
Path DataFolder();      // exists
Path DocumentsFolder(); // the documents that the device shares with the person; exists
Path CacheFolder();     // this run's own: may be missing until created, and goes at the end
// In place of the person's own folders: for the start of the program, and for tests.
void UseFolders(Path data, Path documents);

std::vector<uint8_t> ReadFile(const Path& file);
void SaveFile(const Path& file, std::span<const uint8_t> bytes); // wholly, or the old one stays
// In one step; the old target goes only if it worked.
void ReplaceFile(const Path& from, const Path& to);
void MoveNew(const Path& from, const Path& to); // fails when the target exists

// Files too large to be held in memory, from their beginning on.
class FileHandle;
class FileReader {
public:
    explicit FileReader(const Path& file);
    ~FileReader();
    uint64_t Size() const { return size; } // when it was opened
    size_t Read(std::span<uint8_t> into);  // how much came; 0 only at the end

private:
    std::unique_ptr<FileHandle> handle;
    uint64_t size;
};
// To be written beside the file that it replaces:
//
//     FileWriter out(path + ".new");
//     while (…)
//         out.Write(bytes);
//     out.Finish();
//     ReplaceFile(path + ".new", path);
class FileWriter {
public:
    explicit FileWriter(const Path& file); // made, or emptied
    ~FileWriter();
    void Write(std::span<const uint8_t> bytes);
    void Finish(); // returns when the disk has it all

private:
    std::unique_ptr<FileHandle> handle;
};

struct FileEntry {
    std::string name;
    uint64_t size = 0;
    std::chrono::system_clock::time_point written, used;
};
std::vector<FileEntry> ListFiles(const Path& folder, std::string_view ending = {}); // by name
void MarkUsed(const Path& file); // reading alone doesn't change `used`

} // namespace engine
