// Until it is built: the browser of the desktop's files.

#include "core/NotYet.h"

#include "files/FileOpenDialog.h"

void FileOpenDialog::OpenFileOpenDialog(engine::Ref<Controller>, const std::string&, AcceptFileName,
                                        const FolderContext&, engine::Ref<engine::Transform>,
                                        std::vector<ExtraButton>)
{
    NotYet("choosing a picture on the desktop computer");
}
