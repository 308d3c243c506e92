#include "files/WriteDae.h"

#include "engine/frame/Log.h"
#include "files/DaeDocument.h"
#include "files/ModelFileReader.h"

using engine::Path;
namespace fs = std::filesystem;

static Path With(Path path, const char* ending)
{
    path += ending;
    return path;
}

WriteDae::WriteDae(Path out_filename)
    : out_filename(std::move(out_filename)), out_folder_name(this->out_filename)
{
    out_folder_name.replace_extension();
}

void WriteDae::RemoveTextureFolder()
{
    try {
        fs::remove(With(out_filename, ".new"));
        fs::remove_all(With(out_folder_name, ".new"));
        // The pictures of the last export, if their place was never taken.
        const Path old = With(out_folder_name, ".old");
        if (fs::exists(old) && !fs::exists(out_folder_name))
            fs::rename(old, out_folder_name);
        fs::remove_all(old);
    } catch (const fs::filesystem_error&) {
        engine::Log::Exception(); // if it matters, the export will fail
    }
}

void WriteDae::Convert(const Path& in_filename)
{
    try {
        RemoveTextureFolder();
        ModelFileReader file(in_filename);
        DaeDocument document(With(out_filename, ".new"), With(out_folder_name, ".new"),
                             out_folder_name.filename().string());
        while (!document.IsComplete())
            if (const auto record = file.Next())
                document.Process(*record);
            else
                throw engine::BadRecord("truncated file");
        PutInPlace();
    } catch (...) {
        RemoveTextureFolder();
        throw;
    }
}

// Pictures and document can't change in one step. In between, the old pictures wait beside.
void WriteDae::PutInPlace()
{
    const Path fresh = With(out_folder_name, ".new"), old = With(out_folder_name, ".old");
    if (fs::exists(out_folder_name))
        fs::rename(out_folder_name, old);
    try {
        if (fs::exists(fresh))
            fs::rename(fresh, out_folder_name);
        engine::ReplaceFile(With(out_filename, ".new"), out_filename);
    } catch (...) {
        if (fs::exists(old))
            fs::remove_all(out_folder_name); // RemoveTextureFolder brings the old one back
        throw;
    }
    fs::remove_all(old);
}
