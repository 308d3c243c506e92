#pragma once
// The records that a model file is made of, with the fields that are stored. They are read into
// QCommand, as those of a desktop. Numbers are the desktop's: inches, Z up.

#include <string>
#include <vector>

#include "wire/QCommand.h"

struct QCmdClearModel {
    std::string cmd = "clearmodel";
    int id = 0; // the version of the program
    // Number of definitions, tutorial, modeller, initial scale, support flags
    std::vector<double> v;
    std::vector<double> transform; // lowest and highest corner
};
struct QCmdNotes { // followed by the points of all strokes, in single precision
    std::string cmd = "notes";
    std::vector<QNoteLine> notes;
    int rawlength = 0;
};
struct QCmdMaterials {
    std::string cmd = "materials";
    std::vector<std::string> names;
    std::vector<double> transform;
};
struct QCmdMaterial {
    std::string cmd = "material";
    std::string name;
    QMaterialDef material_def;
};
struct QCmdStartUpdate {
    std::string cmd = "start_update";
    std::vector<int> id_list;
    std::vector<double> v;
    std::vector<double> transform; // the model's axes
};
struct QCmdSetEntities { // followed by the definition's content (DefinitionWriter.h)
    std::string cmd = "setentities";
    int id = 0;
    std::string name;
    std::vector<double> transform; // lowest and highest corner
    std::vector<double> v;         // its flags
    std::vector<QDynComp> dyncomp;
    int rawlength = 0;
};
struct QCmdModelComplete {
    std::string cmd = "modelcomplete";
    std::vector<double> v; // how many pictures follow
};
struct QCmdSetConfig {
    std::string cmd = "setconfig";
    std::string name;
    std::vector<double> v;
};
struct QCmdTexture { // followed by the picture file
    std::string cmd = "texture";
    std::string name; // of its material
    // 255: no pixel lets light through, so nobody needs to look
    int undone_ops = 255;
    std::vector<double> v; // 1: of a picture that stands in the model
    int rawlength = 0;
};
struct QCmdTexturesComplete {
    std::string cmd = "texturescomplete";
};
BOOST_DESCRIBE_STRUCT(QCmdClearModel, (), (cmd, id, v, transform))
BOOST_DESCRIBE_STRUCT(QCmdNotes, (), (cmd, notes, rawlength))
BOOST_DESCRIBE_STRUCT(QCmdMaterials, (), (cmd, names, transform))
BOOST_DESCRIBE_STRUCT(QCmdMaterial, (), (cmd, name, material_def))
BOOST_DESCRIBE_STRUCT(QCmdStartUpdate, (), (cmd, id_list, v, transform))
BOOST_DESCRIBE_STRUCT(QCmdSetEntities, (), (cmd, id, name, transform, v, dyncomp, rawlength))
BOOST_DESCRIBE_STRUCT(QCmdModelComplete, (), (cmd, v))
BOOST_DESCRIBE_STRUCT(QCmdSetConfig, (), (cmd, name, v))
BOOST_DESCRIBE_STRUCT(QCmdTexture, (), (cmd, name, undone_ops, v, rawlength))
BOOST_DESCRIBE_STRUCT(QCmdTexturesComplete, (), (cmd))
