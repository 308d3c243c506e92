#pragma once
// Models made by code, as the records that a desktop streams.

#include <array>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "peers/Entities.h"
#include "peers/Frames.h"

namespace peers {

// What the headset reports after a full load, by the names it uses.
using Counters = std::map<std::string, double>;

struct Model {
    std::vector<Frame> frames; // from "clearmodel" to "texturescomplete"
    Counters counters;

    // The same content as a change of the model that is already there.
    std::vector<Frame> AsUpdate() const;
    // That of one definition; empty when the model has none of that id.
    std::vector<Frame> AsUpdate(int definition) const;
};

// One face of a square metre.
Model MakeSquare();

// A cube with a loose edge beside it. Display scale 1; groups aren't opened natively.
using Line = std::array<Point, 2>;
struct BoxLook {
    double height = 1;
    std::vector<Line> edges = {};
    struct Group { // the closed unit cube, so large, with its lowest corner there
        Point corner;
        double size = 1;
    };
    std::vector<Group> groups = {}; // their ids count from 41 on
    struct Text {
        Point at, text_at;
        std::u32string text;
        Entities::Leader leader = Entities::Leader::None;
        bool sound = false;
    };
    std::vector<Text> texts = {};
    int extension = 280000; // the desktop's version
};
Model MakeBox(const BoxLook& look);
Model MakeBox(double height = 1, const std::vector<Line>& more_edges = {});

// Components that move: closed unit cubes, so large, with their lowest corners there. Their ids
// count from 41 on. Display scale 1.
struct Block {
    Point at;
    double size = 1;
    std::optional<int> inside = {}; // of that earlier block, counted from 0; `at` is a point there
    std::optional<Animation> animation = {};
    std::vector<std::string> attrs = {}; // key, value, …
    bool locked = false;
};
Model MakeBlocks(const std::vector<Block>& blocks);

// For painting: a cube whose top, 22, is "Red" and whose wall towards the viewer, 23, has "Tiles";
// and three places, 41 to 43, of the component "Panel", an upright square metre, 31. "Blue" is
// nowhere.
struct SamplesLook {
    enum { DEFAULT = -1, RED, BLUE, TILES }; // materials by their place in the table
    int wall = TILES, panel = DEFAULT;       // faces 23 and 31
    bool locked_panels = false;
    bool in_group = false;          // all of it, twice as large
    double group_x = 2;             // where the group stands, in metres
    int more_materials = 0;         // in many colours
    std::vector<std::string> named; // and these
};
Model MakeSamples(const SamplesLook& look = {});

// To walk in, display scale 1: open ground with a wall on the right, a pane of glass behind, a
// patch on the left where nobody may stand, and ahead two blocks, one low enough to step on.
Model MakeYard();

// With groups that open on the headset alone, display scale 1: on a ground of 14 x 12 m a hall, 51,
// which holds a table, 52, and two places, 53 "Throne" and 54, of the component "Chair". Each is a
// cube.
Model MakeHouse();

// Some 5,000 faces on 60 x 60 m that look like a place; size N: N x N of them, each with
// definitions of its own.
Model MakeTown(int size = 1);
struct PaintedFace {
    std::vector<Loop> loops; // the border, then holes; in the model
    uint32_t rgb = 0xffffff;
};
std::vector<PaintedFace> TownFaces(); // of one town

Model ReadModel(const std::string& file); // counters are unknown
// By name; anything else is a file.
Model MakeModel(const std::string& name, int size = 1);

// Collects the parts of a model and puts their records in order.
class ModelWriter {
public:
    struct Definition {
        int id = 0;
        std::string name;
        Entities content;
        int flags = 0; // 1: always faces the viewer
        Json dyncomp = Json::array();
    };
    struct Texture {
        double width = 1, height = 1; // metres
        int pixel_width = 0, pixel_height = 0;
        Json record = Json::object(); // further fields of "texture"
        Bytes bytes;
    };

    int AddMaterial(const std::string& name, uint32_t rgb, double alpha = 1);
    int AddMaterial(const std::string& name, uint32_t rgb, double alpha, Texture texture);
    void SetExtra(int material, std::vector<double> extra); // 0 above 0: nobody walks on it
    Definition& AddDefinition(const std::string& name); // the first one is the model's own, id 0

    std::vector<double> clear_values{0, 0, 0, 2}; // tutorial, version, initial scale, support flags
    int extension = 280000;
    std::vector<Frame> before_update; // layers, scenes and the like

    Model Finish() const;
    std::vector<PaintedFace> Faces() const; // as often as they are placed

private:
    Counters Count() const;
    // With all that is placed in it; images aside.
    std::array<Point, 2> BoundsOf(const Definition& definition) const;

    std::vector<std::unique_ptr<Definition>> definitions;
    std::vector<Frame> materials, textures;
    std::vector<uint32_t> colors; // of the materials
    Json names = Json::array();
};

} // namespace peers
