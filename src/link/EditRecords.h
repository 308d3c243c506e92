#pragma once
// The edits that this program sends: to the desktop, or to the headset's own engine, which reads
// the same records.
//
// Points are in the desktop's inches and axes, in the opened group's own coordinates, unless they
// say otherwise.

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "wire/KBase.h"
#include "wire/QCommand.h"
#include "wire/RawBytes.h"

// ── What is picked, opened and selected ──

struct KPickFace : KBase {
    std::string cmd = "edit_pick_face";
    int id = 0;
};
struct KPickVertices : KBase {
    std::string cmd = "edit_pick_vertices";
    int id = 0; // of a face or edge that has them
    std::vector<double> v_list;
};
struct KPickGroup : KBase {
    std::string cmd = "edit_pick_group";
    int id = 0;
};
struct KPickEdge : KBase { // names the edge, not a direction
    std::string cmd = "edit_pick_edge";
    std::vector<double> v1, v2;
};
struct KPickNewEdge : KBase { // drawn first, if there is none between the two
    std::string cmd = "edit_pick_new_edge";
    std::vector<double> v1, v2;
};
struct KMove : KBase { // what was picked
    std::string cmd = "edit_move";
    int copy = 0;              // so many copies, each one step further; 0: itself
    std::vector<double> delta; // one step: a vector, or a matrix of 16 numbers
};
struct KUndoHistory : KBase {
    std::string cmd = "undo_history";
    int delta = 0; // steps; below 0 undoes, above 0 redoes
};
struct KExplode : KBase {
    std::string cmd = "edit_explode";
    int id = 0; // of the placed group
};
struct KEdgeOption : KBase { // of the edges picked before
    std::string cmd = "edit_edge_option";
    int mask = 3; // which flags change: 1 soft, 2 smooth
    int set = 0;  // what they become
};
struct KSave : KBase {
    std::string cmd = "save";
    std::string filename; // on the desktop, with its path
};
struct KOpenCloseGroup : KBase {
    static constexpr int ALL_LEVELS = 9999;
    std::string cmd = "open_close_group";
    int id = 0;          // of the placed group to open; 0: closes
    int close_group = 0; // levels to close; 0: opens
};
struct KSelection : KBase {
    std::string cmd = "selection";
    std::vector<int> id_list; // faces and groups
    std::vector<double> v;    // both ends of each edge
};

// ── Drawing and shaping ──

struct KAddEdge : KBase {
    std::string cmd = "edit_add_edge";
    std::vector<double> v1, v2;
    int signal = 0; // 1: report when it closes a face
};
struct KArc : KBase { // in the model's inches
    std::string cmd = "edit_arc";
    std::vector<double> center, xaxis, normal;
    double radius = 0, start_angle = 0, end_angle = 0; // radians
    int numsegs = 0;
};
struct KAddCurve : KBase { // one line through at least two points
    std::string cmd = "edit_add_curve";
    std::vector<double> v_list; // in the opened group's inches, three numbers each
};
struct KAddFace : KBase { // one face, without holes
    std::string cmd = "edit_add_face";
    std::vector<double> v_list; // its corners in the opened group's inches, three numbers each
};
struct KPushPull : KBase {
    std::string cmd = "edit_push_pull";
    int id = 0;
    double distance = 0; // along the normal, in the opened group's own inches
    int copy = 0;        // 1: the face at the old place stays
};
struct KCircle : KBase {
    std::string cmd = "edit_circle";
    int numsegs = 0;
    int smooth = 0;            // 1: a circle, 0: a polygon
    std::vector<double> delta; // places the unit circle; 16 numbers
};
struct KSculpt : KBase {
    std::string cmd = "edit_sculpt";
    std::vector<double> vv; // six numbers a vertex: where it is, and where it goes
    std::vector<int> edges; // two vertices an edge; the second as ~j: soft and smooth
};
struct KMoveAxes : KBase { // in the opened group's inches and axes
    std::string cmd = "edit_move_axes";
    std::vector<double> org, x, y, z; // red, green and the upright blue axis
};
struct KTutorial : KBase {
    std::string cmd = "tutorial";
    int index = 0; // of the lesson that shall come
};
struct KSavePhoto : KBase {
    std::string cmd = "save_photo";
    int rawlength = 0;

    std::vector<uint8_t> jpeg;
    std::span<const uint8_t> GetRawData() const override { return jpeg; }
};

// ── Notes and labels ──

struct KSetNote : KBase { // sets or deletes one freehand stroke
    std::string cmd = "edit_set_note";
    int key = 0;
    int erase = 0;      // not 0: deletes it
    uint32_t color = 0; // red | green << 8 | blue << 16
    std::string layer;
    std::vector<float> pts; // three a point, in the model's inches
    float scale = 0;

    KSetNote() = default;
    explicit KSetNote(const QNoteLine& stroke); // std::invalid_argument: fewer than two points
    KSetNote(int key, int erase, std::string layer)
        : key(key), erase(erase), layer(std::move(layer))
    {
    }
};
using NoteUpdates = std::vector<std::shared_ptr<const KSetNote>>;

struct KAddText : KBase {
    std::string cmd = "edit_add_text";
    std::vector<double> arrowend, textpivot; // the point it speaks of, and where it stands
    std::string text;
};
struct KMoveText : KBase { // changes only what is given
    std::string cmd = "edit_move_text";
    int id = 0;
    int erase = 0;  // 1: deletes it
    int flags = 0;  // the leader's new style; 0: stays
    int record = 0; // 1: attach the recording just sent, -1: remove it
    std::vector<double> arrowend, textpivot;
    std::string text;
    int settext = 0; // 1: `text` counts
};

// ── Paint ──

struct KPaint : KBase { // what was picked before
    std::string cmd = "edit_paint";
    std::string matname; // empty: the default material
    int matid = 0;       // in the model's table; -1: not there, -3: of a library
    std::string matextfile;
    std::vector<double> v_list; // how the texture lies: none or 18 numbers
};
struct KPickSubface : KBase {
    std::string cmd = "edit_pick_subface";
    std::vector<int> id_list; // groups from the opened one inwards, then the face
};
struct KSetUV : KBase {
    std::string cmd = "edit_setuv";
    int id = 0;                 // of the face
    int front = 0;              // 1: front side, 0: back
    std::vector<double> v_list; // where the texture has its corner, and one width and height on
};

// ── Materials; `name` is the internal one ──

struct KRenameMaterial : KBase {
    std::string cmd = "edit_rename_material";
    std::string name, new_display_name;
};
struct KColorMaterial : KBase {
    std::string cmd = "edit_color_material";
    std::string name;
    uint32_t color = 0;
    float alpha = 0;
    std::string pbr; // "mr": the next two count
    std::vector<std::string> pbr_names;
    std::vector<float> pbr_values;
};
struct KSetMaterialExtra : KBase {
    std::string cmd = "edit_set_material_extra";
    std::string name;
    std::vector<double> extra; // flags, as SourceMaterial::extra
};
struct KSetMaterialTexture : KBase {
    std::string cmd = "edit_set_material_texture";
    std::string name;
    std::string texture_file_name; // empty: removes the texture
    int rawlength = 0;             // of the next one
    RawBytes rawdata;              // the file's bytes; only for the headset's own engine

    std::span<const uint8_t> GetRawData() const override { return rawdata; }
};
struct KNewMaterial : KBase {
    std::string cmd = "edit_new_material";
    std::string name; // of the one to copy; empty: the default material
};
struct KDeleteMaterial : KBase {
    std::string cmd = "edit_delete_material";
    std::string name;
};

// ── Animations, components, sun ──

struct KSetAnimation : KBase {
    enum Mask { M_SET_AMOUNT = 1, M_SET_SPEED = 2, M_REMOVE = 4 };
    std::string cmd = "edit_set_animation";
    int group_id = 0;
    int mask = 0;
    int varindex = 0;  // moves along x, y, z, turns about x, y, z, in the desktop's axes
    double amount = 0; // inches or degrees
    double speed = 0;  // seconds
    double easein = 0, easeout = 0; // percent
};
struct KShadowTime : KBase {
    std::string cmd = "shadow_time";
    int64_t time_t = 0; // whole seconds since 1970
};
struct KDeleteComponent : KBase {
    std::string cmd = "edit_delete_component";
    std::string name;
};
struct KRenameComponent : KBase {
    std::string cmd = "edit_rename_component";
    std::string name, new_name;
};
struct KComponentImage : KBase { // asks for its small picture
    std::string cmd = "component_image";
    int cdef_id = 0;
};

BOOST_DESCRIBE_STRUCT(KPickFace, (KBase), (cmd, id))
BOOST_DESCRIBE_STRUCT(KPickVertices, (KBase), (cmd, id, v_list))
BOOST_DESCRIBE_STRUCT(KPickGroup, (KBase), (cmd, id))
BOOST_DESCRIBE_STRUCT(KPickEdge, (KBase), (cmd, v1, v2))
BOOST_DESCRIBE_STRUCT(KPickNewEdge, (KBase), (cmd, v1, v2))
BOOST_DESCRIBE_STRUCT(KMove, (KBase), (cmd, copy, delta))
BOOST_DESCRIBE_STRUCT(KUndoHistory, (KBase), (cmd, delta))
BOOST_DESCRIBE_STRUCT(KExplode, (KBase), (cmd, id))
BOOST_DESCRIBE_STRUCT(KEdgeOption, (KBase), (cmd, mask, set))
BOOST_DESCRIBE_STRUCT(KSave, (KBase), (cmd, filename))
BOOST_DESCRIBE_STRUCT(KOpenCloseGroup, (KBase), (cmd, id, close_group))
BOOST_DESCRIBE_STRUCT(KSelection, (KBase), (cmd, id_list, v))
BOOST_DESCRIBE_STRUCT(KAddEdge, (KBase), (cmd, v1, v2, signal))
BOOST_DESCRIBE_STRUCT(KArc, (KBase),
                      (cmd, center, xaxis, normal, radius, start_angle, end_angle, numsegs))
BOOST_DESCRIBE_STRUCT(KAddCurve, (KBase), (cmd, v_list))
BOOST_DESCRIBE_STRUCT(KAddFace, (KBase), (cmd, v_list))
BOOST_DESCRIBE_STRUCT(KPushPull, (KBase), (cmd, id, distance, copy))
BOOST_DESCRIBE_STRUCT(KCircle, (KBase), (cmd, numsegs, smooth, delta))
BOOST_DESCRIBE_STRUCT(KSculpt, (KBase), (cmd, vv, edges))
BOOST_DESCRIBE_STRUCT(KMoveAxes, (KBase), (cmd, org, x, y, z))
BOOST_DESCRIBE_STRUCT(KTutorial, (KBase), (cmd, index))
BOOST_DESCRIBE_STRUCT(KSavePhoto, (KBase), (cmd, rawlength))
BOOST_DESCRIBE_STRUCT(KSetNote, (KBase), (cmd, key, erase, color, layer, pts, scale))
BOOST_DESCRIBE_STRUCT(KAddText, (KBase), (cmd, arrowend, textpivot, text))
BOOST_DESCRIBE_STRUCT(KMoveText, (KBase),
                      (cmd, id, erase, flags, record, arrowend, textpivot, text, settext))
BOOST_DESCRIBE_STRUCT(KPaint, (KBase), (cmd, matname, matid, matextfile, v_list))
BOOST_DESCRIBE_STRUCT(KPickSubface, (KBase), (cmd, id_list))
BOOST_DESCRIBE_STRUCT(KSetUV, (KBase), (cmd, id, front, v_list))
BOOST_DESCRIBE_STRUCT(KRenameMaterial, (KBase), (cmd, name, new_display_name))
BOOST_DESCRIBE_STRUCT(KColorMaterial, (KBase),
                      (cmd, name, color, alpha, pbr, pbr_names, pbr_values))
BOOST_DESCRIBE_STRUCT(KSetMaterialExtra, (KBase), (cmd, name, extra))
BOOST_DESCRIBE_STRUCT(KSetMaterialTexture, (KBase), (cmd, name, texture_file_name, rawlength))
BOOST_DESCRIBE_STRUCT(KNewMaterial, (KBase), (cmd, name))
BOOST_DESCRIBE_STRUCT(KDeleteMaterial, (KBase), (cmd, name))
BOOST_DESCRIBE_STRUCT(KSetAnimation, (KBase),
                      (cmd, group_id, mask, varindex, amount, speed, easein, easeout))
BOOST_DESCRIBE_STRUCT(KShadowTime, (KBase), (cmd, time_t))
BOOST_DESCRIBE_STRUCT(KDeleteComponent, (KBase), (cmd, name))
BOOST_DESCRIBE_STRUCT(KRenameComponent, (KBase), (cmd, name, new_name))
BOOST_DESCRIBE_STRUCT(KComponentImage, (KBase), (cmd, cdef_id))
