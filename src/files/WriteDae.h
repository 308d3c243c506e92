#pragma once
// Exports a model file to COLLADA 1.4.1: a ".dae" document, and beside it a folder of the same name
// with its pictures. The last export stays until the new one is whole. One object for each export.
//
//     WriteDae(OpenModelDialog::GetExportDirectory() / "House 3.dae").Convert(model_file);
//
// Runs to its end on the calling thread, any one.

#include "engine/platform/Files.h"

class WriteDae {
public:
    explicit WriteDae(engine::Path out_filename);

    // Removes what an export that was cut short has left, never a whole one. Failures are ignored.
    void RemoveTextureFolder();
    // Throws, with a sentence for the person, when the file can't be read or the export not
    // written.
    void Convert(const engine::Path& in_filename);

private:
    void PutInPlace();

    engine::Path out_filename, out_folder_name;
};
