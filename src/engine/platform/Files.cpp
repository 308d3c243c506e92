/*
 * Wraps Linux file descriptors and renames so that a saved file appears whole or not at all.
 * SaveFile writes to a uniquely named neighbour, syncs it and renames it over the target.
 * ReplaceFile and MoveNew share Move, which falls back to a synced copy between file systems.
 * FileHandle does the reading and writing for the whole-file functions and for FileReader and
 * FileWriter. The folder paths sit in one static object behind a mutex, whose destructor also
 * removes the cache folder.
 */
#include "engine/platform/Files.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <mutex>
#include <random>
#include <utility>

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace engine {

namespace fs = std::filesystem;

namespace {

// Reads errno, so nothing that could change it may come between the failed call and this one.
[[noreturn]] void Fail(const char* what, const Path& file)
{
    throw fs::filesystem_error(what, file, {errno, std::generic_category()});
}

} // namespace

// Owns one descriptor, or holds -1 after Finish. It stands outside the unnamed namespaces because
// the header declares it for its unique_ptr members.
class FileHandle {
public:
    FileHandle(const Path& file, int flags, const char* what)
        : path(file), handle(open(file.c_str(), flags | O_CLOEXEC, 0644))
    {
        if (handle < 0)
            Fail(what, file);
    }
    ~FileHandle()
    {
        if (handle >= 0)
            close(handle);
    }
    FileHandle(const FileHandle&) = delete;

    size_t Read(uint8_t* into, size_t size)
    {
        // A signal can interrupt the call before a byte has come; then it is simply repeated.
        // Fewer bytes than asked for are a normal result.
        for (;;) {
            auto count = read(handle, into, size);
            if (count >= 0)
                return count;
            if (errno != EINTR)
                Fail("can't read", path);
        }
    }
    void Write(std::span<const uint8_t> bytes)
    {
        while (!bytes.empty()) {
            // One call may take only a part: if 60 of 100 bytes went out, the next round offers
            // the other 40.
            auto count = write(handle, bytes.data(), bytes.size());
            if (count >= 0)
                bytes = bytes.subspan(count);
            else if (errno != EINTR)
                Fail("can't write", path);
        }
    }
    // The bytes must have reached the disk before the name points to them.
    void Finish()
    {
        if (fsync(handle) != 0)
            Fail("can't write", path);
        // Linux frees the descriptor even when close reports an error. Giving it up first keeps
        // the destructor from closing the number again, which another thread may have been given
        // by then.
        int done = std::exchange(handle, -1);
        if (close(done) != 0 && errno != EINTR)
            Fail("can't write", path);
    }

private:
    Path path;
    int handle;
};

namespace {

// A file beside another one, removed again unless it took its place.
class Beside {
public:
    explicit Beside(const Path& file)
    {
        // The process id keeps programs apart and the count keeps threads apart, as in
        // "a.txt.new-812-3". Appending to the whole path keeps the file in its target's folder,
        // where a rename takes one step.
        static std::atomic<int> count = 0;
        path = file;
        path += ".new-" + std::to_string(getpid()) + "-" + std::to_string(++count);
    }
    ~Beside()
    {
        std::error_code ignored; // nothing to remove is the usual case
        fs::remove(path, ignored);
    }
    Beside(const Beside&) = delete;
    Path path;
};

void Rename(const Path& from, const Path& to, unsigned flags)
{
    if (syscall(SYS_renameat2, AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), flags) == 0)
        return;
    if (errno == EINVAL && flags == RENAME_NOREPLACE) {
        // Some file systems don't know the flag. A second name refuses an existing target, too.
        if (link(from.c_str(), to.c_str()) == 0) {
            // Both names stand for the same file now, so removing the old one completes the move.
            fs::remove(from);
            return;
        }
    }
    throw fs::filesystem_error("can't move", from, to, {errno, std::generic_category()});
}

// Also from one disk to another, where nothing can be moved in one step: then a copy is.
void Move(const Path& from, const Path& to, unsigned flags)
{
    try {
        Rename(from, to, flags);
    } catch (const fs::filesystem_error& error) {
        if (error.code() != std::errc::cross_device_link || !fs::is_regular_file(from))
            throw;
        // The copy is made on the target's own file system, so that the last Rename can work in
        // one step.
        Beside copy(to);
        fs::copy_file(from, copy.path);
        // Opened again just to sync what copy_file wrote. It must be done before the rename, and
        // the source goes last, so a failure on the way leaves it in place.
        FileHandle(copy.path, O_WRONLY, "can't write").Finish();
        Rename(copy.path, to, flags);
        fs::remove(from);
    }
}

std::chrono::system_clock::time_point ToTime(timespec time)
{
    // The clock may tick more coarsely than nanoseconds, hence the explicit cast.
    auto since = std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
    return std::chrono::system_clock::time_point(
        std::chrono::duration_cast<std::chrono::system_clock::duration>(since));
}

Path FromEnvironment(const char* variable, const char* below_home)
{
    // A variable that is set but empty counts as missing. Without HOME, the temporary folder
    // stands in.
    if (const char* value = std::getenv(variable); value && *value)
        return value;
    const char* home = std::getenv("HOME");
    return (home && *home ? Path(home) : fs::temp_directory_path()) / below_home;
}

struct Folders {
    std::mutex lock; // guards the fields below
    Path data, documents, cache;

    ~Folders()
    {
        std::error_code ignored; // the program is at its end
        // An empty path means that nobody asked for a cache folder in this run.
        if (!cache.empty())
            fs::remove_all(cache, ignored);
    }
};

Folders& TheFolders()
{
    static Folders folders;
    return folders;
}

} // namespace

Path DataFolder()
{
    auto& folders = TheFolders();
    std::lock_guard guard(folders.lock);
    if (folders.data.empty())
        folders.data = FromEnvironment("XDG_DATA_HOME", ".local/share") / "quorvane";
    // Done at each call, so a folder deleted during the run comes back.
    fs::create_directories(folders.data);
    return folders.data;
}

Path DocumentsFolder()
{
    auto& folders = TheFolders();
    std::lock_guard guard(folders.lock);
    if (folders.documents.empty())
        folders.documents = FromEnvironment("XDG_DOCUMENTS_DIR", "Documents") / "Quorvane";
    fs::create_directories(folders.documents);
    return folders.documents;
}

Path CacheFolder()
{
    auto& folders = TheFolders();
    std::lock_guard guard(folders.lock);
    if (folders.cache.empty()) {
        std::random_device random;
        // Process ids come round again; the random number keeps this run apart from a folder that
        // an earlier one left behind.
        folders.cache = fs::temp_directory_path() /
                        ("quorvane-" + std::to_string(getpid()) + "-" + std::to_string(random()));
    }
    return folders.cache;
}

void UseFolders(Path data, Path documents)
{
    auto& folders = TheFolders();
    std::lock_guard guard(folders.lock);
    // Made absolute now, so a later change of the working directory doesn't move the folders.
    folders.data = fs::absolute(data);
    folders.documents = fs::absolute(documents);
}

std::vector<uint8_t> ReadFile(const Path& file)
{
    FileHandle in(file, O_RDONLY, "can't open");
    std::vector<uint8_t> bytes(fs::file_size(file) + 1); // one more shows the end without growing
    size_t size = 0;
    while (auto count = in.Read(bytes.data() + size, bytes.size() - size)) {
        size += count;
        // A full buffer must grow before the next read: asking for 0 bytes returns 0, which would
        // pass for the end. A file of 100 bytes fits its 101 and never gets here; one that reports
        // no size, as in /proc, goes from 1 to 2 to 4.
        if (size == bytes.size())
            bytes.resize(size * 2);
    }
    bytes.resize(size);
    return bytes;
}

void SaveFile(const Path& file, std::span<const uint8_t> bytes)
{
    // Declared before `out`, so it is destroyed after it, and on failure the file is closed before
    // it is removed.
    Beside fresh(file);
    FileHandle out(fresh.path, O_WRONLY | O_CREAT | O_EXCL, "can't create");
    out.Write(bytes);
    out.Finish();
    ReplaceFile(fresh.path, file);
}

FileReader::FileReader(const Path& file)
    : handle(std::make_unique<FileHandle>(file, O_RDONLY, "can't open")), size(fs::file_size(file))
{
}
// Defined here because the unique_ptr needs the complete FileHandle to delete it.
FileReader::~FileReader() = default;

size_t FileReader::Read(std::span<uint8_t> into)
{
    return handle->Read(into.data(), into.size());
}

FileWriter::FileWriter(const Path& file)
    : handle(std::make_unique<FileHandle>(file, O_WRONLY | O_CREAT | O_TRUNC, "can't create"))
{
}
// Without Finish the file is closed unsynced, and errors of that close go unnoticed.
FileWriter::~FileWriter() = default;

void FileWriter::Write(std::span<const uint8_t> bytes)
{
    handle->Write(bytes);
}

void FileWriter::Finish()
{
    handle->Finish();
}

void ReplaceFile(const Path& from, const Path& to)
{
    Move(from, to, 0);
}

void MoveNew(const Path& from, const Path& to)
{
    Move(from, to, RENAME_NOREPLACE);
}

std::vector<FileEntry> ListFiles(const Path& folder, std::string_view ending)
{
    std::vector<FileEntry> entries;
    for (auto& entry : fs::directory_iterator(folder)) {
        auto name = entry.path().filename().string();
        struct stat facts;
        // One that went away since the folder was read is simply not there.
        if (!name.ends_with(ending) || stat(entry.path().c_str(), &facts) != 0 ||
            !S_ISREG(facts.st_mode))
            continue;
        entries.push_back({name, static_cast<uint64_t>(facts.st_size), ToTime(facts.st_mtim),
                           ToTime(facts.st_atim)});
    }
    // A folder lists its entries in no particular order.
    std::ranges::stable_sort(entries, {}, &FileEntry::name);
    return entries;
}

void MarkUsed(const Path& file)
{
    // The first entry is the time of access, the second that of writing, which has to stay as it
    // is.
    const timespec times[2]{{0, UTIME_NOW}, {0, UTIME_OMIT}};
    if (utimensat(AT_FDCWD, file.c_str(), times, 0) != 0)
        Fail("can't mark as used", file);
}

} // namespace engine
