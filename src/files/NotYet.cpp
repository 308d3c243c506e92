// Until they are built: the export, and the browser of the desktop's files.

#include "core/NotYet.h"

#include <stdexcept>

#include "files/FileOpenDialog.h"
#include "files/WriteDae.h"

WriteDae::WriteDae(engine::Path out_filename) : out_filename(std::move(out_filename)) {}

void WriteDae::RemoveTextureFolder()
{
    NotYet("removing what a broken export has left");
}

void WriteDae::Convert(const engine::Path&)
{
    NotYet("exporting a model to COLLADA");
    throw std::runtime_error("models can't be exported yet");
}

void FileOpenDialog::OpenFileOpenDialog(engine::Ref<Controller>, const std::string&, AcceptFileName,
                                        const FolderContext&, engine::Ref<engine::Transform>,
                                        std::vector<ExtraButton>)
{
    NotYet("choosing a picture on the desktop computer");
}
